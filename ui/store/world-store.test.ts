// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import { UNREAD } from "../../common/persistence.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { draftFor, expectedTokenFor } from "./edit-drafts.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { findEntryById } from "./entry-index.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { installFakeBridge, type FakeBridge, type FakeBridgeOptions } from "./testing/fake-bridge.ts";
import { useWorldStore } from "./world-store.ts";

/**
 * Drives the real world store against a fake core and checks what the store shows, what the fake's
 * files hold and which requests were sent. Most tests open a world through one helper; those that
 * must replace an answer before the opening install the fake themselves. core.answer wraps or
 * replaces one bridge call, which is how late, short or refused answers are staged. The store is
 * one module-wide object, so the world is closed and the fake removed after each test.
 */
const world = useWorldStore.getState;

/**
 * Each test must set this before it touches the store, through openWorld or directly, because the
 * teardown uses it too.
 */
let core: FakeBridge;

/**
 * Loads without activate, because this path is the one that the fake's settings already name.
 * Tests that move to another world pass activate: true.
 */
async function openWorld(options: FakeBridgeOptions): Promise<void> {
  core = installFakeBridge(options);
  await world().loadInto(core.settings.doverodizPath!);
}

/**
 * Looks the row up at the moment of the call, so it shows what the store holds now. A row kept in
 * a variable stays the old copy, and the tests about stale edits rest on that difference.
 */
function entry(id: string, type?: string) {
  const row = findEntryById(world().entries, id, type);
  if (!row) throw new Error(`no entry ${id}`);
  return row;
}

beforeEach(() => {
  vi.spyOn(console, "debug").mockReturnValue();
  vi.spyOn(console, "log").mockReturnValue();
});

afterEach(async () => {
  // Closing calls the bridge, so it has to come before the fake is uninstalled.
  await world().closeWorld();
  core.uninstall();
  vi.restoreAllMocks();
});

const ann = { type: "character", fields: { id: "ann", name: "Ann" }, body: "Born in [[york|the city]]." };
const bob = { type: "character", fields: { id: "bob", name: "Bob" } };

// ---- Opening -------------------------------------------------------------------------------------------------

test("opens a world with its entries, its links back and its findings", async () => {
  // York links to itself in seen_with, and Ann links to York both in a field and in her body. The
  // one backlink expected below shows that an entry's link to itself does not count and that two
  // links from one source are merged into one record with both flags set.
  await openWorld({
    entries: [
      { type: "place", fields: { id: "york", name: "York", seen_with: ["[[ann]]", "[[york]]"] } },
      {
        type: "character",
        fields: { id: "ann", name: "Ann", born_in: "[[york]]" },
        body: "Of [[york]], [[nowhere]].",
      },
    ],
  });

  expect(world().status).toBe("ready");
  // York is given first and listed second: the rows come in the order of their paths, not in that
  // of the input.
  expect(world().entries.map((row) => row.relativePath)).toEqual(["characters/ann.md", "places/york.md"]);
  expect(world().backlinksFor("york")).toEqual([
    { sourceId: "ann", sourceType: "character", sourceName: "Ann", inFrontmatter: true, inBody: true },
  ]);
  // [[nowhere]] names no entry of this world, which is what the broken-link finding under Ann's id
  // reports.
  expect(
    world()
      .report?.warningsByEntryId.get("ann")
      ?.map((finding) => finding.rule),
  ).toContain("broken-link");
});

test("the newest of two openings wins, whatever answers last", async () => {
  core = installFakeBridge({ entries: [ann], worlds: { "/worlds/other": [bob] } });
  // Starts as a function that does nothing, so that it can be called by type; the held answer puts
  // its own resolve here once the first opening reaches it.
  let answerLate = (): void => {};
  // Holds back the recovery of the first world alone. The other path is answered at once, so the
  // second opening can finish while the first still waits.
  core.answer("recoverInterruptedSaves", (recover) => async (path) => {
    if (path !== "/worlds/other") await new Promise<void>((resolve) => (answerLate = resolve));
    return recover(path);
  });

  // Not awaited, since it hangs in the held answer. It is released after the second opening has
  // ended and then awaited, so its remaining steps have run before the assertions; had they
  // written to the store, the path and the entries would be those of the first world.
  const first = world().loadInto(core.settings.doverodizPath!);
  await world().loadInto("/worlds/other", { activate: true });
  answerLate();
  await first;

  expect(world()).toMatchObject({ status: "ready", path: "/worlds/other" });
  expect(world().entries.map((row) => row.entry.id)).toEqual(["bob"]);
});

test.each([true, false])(
  "of a world known as large (%s), a few entries are asked for at once",
  async (isLarge) => {
    // With setTimeout alone faked, promises still settle by themselves and the test moves the
    // clock by hand.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    // Registered at once, so that real timers come back even when an assertion below fails.
    onTestFinished(() => void vi.useRealTimers());
    core = installFakeBridge({ entries: [ann] });
    // The flag travels in the answer of the recovery, so it is laid over what the fake answers
    // there.
    core.answer("recoverInterruptedSaves", (recover) => async (path) => ({
      ...(await recover(path)),
      isLarge,
    }));
    let isAsked = false;
    core.answer("loadFirstEntries", () => async () => {
      isAsked = true;
      return { ok: true, entries: [] };
    });
    // A snapshot that never arrives keeps the opening unfinished for as long as the test looks.
    // The opening therefore never settles either, which is why its promise is dropped and not
    // awaited.
    core.answer("loadWorldSnapshot", () => () => new Promise(() => undefined));
    void world().loadInto(core.settings.doverodizPath!);
    // The claim covers these first 100 milliseconds: a large world has asked for its first entries
    // by then, another has not.
    await vi.advanceTimersByTimeAsync(100);
    expect(isAsked).toBe(isLarge);
  },
);

test("a world whose interrupted save cannot be finished stays closed, and says why", async () => {
  core = installFakeBridge({ entries: [ann] });
  // Replaces the recovery outright and never calls the fake's own, so the opening meets a save
  // that is still pending.
  core.answer(
    "recoverInterruptedSaves",
    () => () => Promise.resolve({ state: "cleanup-pending", detail: "the note is locked" }),
  );
  await world().loadInto(core.settings.doverodizPath!);

  // The opening does not reject. Its failure is left in status and errorMessage, with the core's
  // own detail in brackets, so a caller has to look there.
  expect(world()).toMatchObject({ status: "error", entries: [] });
  expect(world().errorMessage).toMatch(/^Your entries are safe .*\(the note is locked\)$/);
  // Creating an entry does reject in this state, so the refusal reaches whoever asked for the
  // save.
  await expect(world().createEntry("character", { id: "new" })).rejects.toThrow("nothing was saved");
});

test("nothing of one world is left when another opens, not even what was asked for meanwhile", async () => {
  await openWorld({ entries: [ann], worlds: { "/worlds/other": [] } });
  // The list is put straight into the fake's data after the opening, so the store has to be
  // refreshed before it can open a draft of it.
  core.openWorld().oneFile.enum_list = [{ id: "moods" }];
  await useEnumListsStore.getState().refresh();
  const { draft } = useEnumListsStore.getState().openDraft("moods")!;

  // Holds the moment at which the core changes worlds. Until moveOn is called, the store is
  // already opening the other world while the core still answers for the first.
  let moveOn = (): void => {};
  core.answer("setDoverodizFolder", (activate) => async (path) => {
    await new Promise<void>((resolve) => (moveOn = resolve));
    return activate(path);
  });
  const opening = world().loadInto("/worlds/other", { activate: true });
  // Checked without waiting for anything: the lists are emptied in the part of loadInto that runs
  // before its first pause, so no screen can draw the old ones in between.
  expect(useEnumListsStore.getState().lists).toEqual([]);
  // A screen that is still there reads again before the core has moved on.
  await useEnumListsStore.getState().load();
  moveOn();
  await opening;
  // The load made during the gap could have been answered with the first world's moods. Loading
  // again after the move must give the other world's lists, not keep that earlier answer.
  await useEnumListsStore.getState().load();

  expect(useEnumListsStore.getState().lists).toEqual([]);
  // The draft remembers the world it was opened in. Asking for its token after the move throws, so
  // a save cannot carry it into the other world.
  expect(() => expectedTokenFor(draft, "moods")).toThrow(
    `"moods" was opened in a different world. Nothing was written. Reopen it here to edit it.`,
  );
});

// ---- Saving --------------------------------------------------------------------------------------------------

test("an edit of an old copy is refused and changes nothing here", async () => {
  await openWorld({ entries: [ann] });
  const opened = entry("ann");
  // Changes the file behind the store's back. The store still holds the row from the opening, so
  // the save presents a state that the file has left.
  core.file("character", "ann")!.body = "Written by another program.";

  const saving = world().updateEntry({ ...opened, body: "Mine." });
  await expect(saving).rejects.toMatchObject({ status: "editor-stale" });
  // toBe asks for the very same object: the refused edit neither replaced the row nor altered the
  // store's list.
  expect(entry("ann")).toBe(opened);
  expect(core.file("character", "ann")!.body).toBe("Written by another program.");
});

test("an entry whose file the core lists as Windows writes paths is saved to that file", async () => {
  core = installFakeBridge({ entries: [ann] });
  // Lets the fake read as usual and then rewrites its paths, so characters/ann.md arrives with a
  // backslash. A string pattern replaces one slash, which is enough for paths with one folder.
  core.answer("loadWorldSnapshot", (read) => async (lease) => {
    const snapshot = await read(lease);
    for (const one of snapshot.ok ? snapshot.entries : [])
      one.relativePath = one.relativePath.replace("/", "\\");
    return snapshot;
  });
  await world().loadInto(core.settings.doverodizPath!);
  await world().updateEntry({ ...entry("ann"), body: "Newer." });
  // The fake keeps its files under slashed paths, so the new body can be found here only if the
  // save was sent to the existing file.
  expect(core.file("character", "ann")!.body).toBe("Newer.");
});

test("a folder that the disk no longer gives out keeps what it showed, and is told", async () => {
  await openWorld({ entries: [ann] });
  const shown = entry("ann");
  // The answer succeeds with no entries but names characters as closed. Without that name, Ann's
  // absence would look the same as a deletion.
  core.answer("loadWorldSnapshot", () => async () => ({
    ok: true,
    entries: [],
    closedFolders: ["characters"],
  }));
  await world().takeInChanges();
  expect(entry("ann")).toBe(shown);
  expect(useNotificationStore.getState().current?.message).toContain("the folder characters");
});

test("a world that is read again is read with its settings", async () => {
  await openWorld({});
  const eventTypes = useEventTypesStore.getState;
  await eventTypes().load();
  // Replaced after the first load, so this token can reach the store only through a second read of
  // the event types.
  core.answer("readEventTypes", () => async () => ({ types: [], token: "of the new file" }));
  await world().reload();
  // Polled, because the settings may still be on their way when reload has resolved.
  await vi.waitFor(() => expect(eventTypes().token).toBe("of the new file"));
});

test("nobody is told of a damaged settings file that another program has mended", async () => {
  await openWorld({});
  core.answer("settingsFilesDamaged", () => async () => ["anchors.json"]);
  await world().takeInChanges();
  await vi.waitFor(() => expect(world().damagedSettings).toEqual(["anchors.json"]));
  // The second answer is empty, so the list in the store has to be replaced by each check; adding
  // to it would keep anchors.json there for good.
  core.answer("settingsFilesDamaged", () => async () => []);
  await world().takeInChanges();
  await vi.waitFor(() => expect(world().damagedSettings).toEqual([]));
});

test("an edit that began before a newer save does not write over it", async () => {
  await openWorld({ entries: [ann] });
  // Taken before the first save. Edits spread from it carry the state of the opening, although the
  // store has moved on to "Newer." by then.
  const opened = entry("ann");
  await world().updateEntry({ ...opened, body: "Newer." });

  const older = { ...opened, body: "Older." };
  // Kept as functions so that each save starts after the one before it was refused. All three ways
  // of changing an entry have to refuse the old copy, since each is called by its own screens.
  const saves = [
    () => world().updateEntry(older),
    () => world().bulkUpdateEntries([older], () => ({ tags: ["x"] }), "Tag"),
    () => world().persistCrossFamily({ intent: "x", subsystem: "ui:x", authored: [], entryEdits: [older] }),
  ];
  for (const save of saves) await expect(save()).rejects.toMatchObject({ status: "editor-stale" });
  expect(core.file("character", "ann")!.body).toBe("Newer.");
});

test("a second edit presents the token of the first", async () => {
  await openWorld({ entries: [ann] });
  await world().updateEntry({ ...entry("ann"), body: "One." });
  // Reads the entry again after the first save. Had the store kept the token of the opening, the
  // core would refuse this second edit as stale.
  await world().updateEntry({ ...entry("ann"), body: "Two." });
  expect(core.file("character", "ann")).toMatchObject({
    body: "Two.",
    frontmatter: { id: "ann", name: "Ann" },
  });
  // Asked for separately, because toMatchObject passes over extra keys and would not notice the
  // type being written into the file.
  expect(core.file("character", "ann")!.frontmatter).not.toHaveProperty("entry_type");
});

test("a relationship is told by both characters, in one save and once", async () => {
  await openWorld({ entries: [ann, bob] });
  // The first link has a label and its type a capital letter, and both are still understood: Bob
  // gets "parent" with the same spoiler level. The second link points from Ann to herself and
  // brings no further file into the save.
  const relationships = [
    { person: "[[bob|Bobby]]", type: "Daughter", spoiler_level: "hidden" },
    { person: "[[ann]]", type: "friend" },
  ];
  // A function, so that the second save starts from Ann as the first one left her and is not
  // refused as stale.
  const withRelationships = () => ({ ...entry("ann"), entry: { ...entry("ann").entry, relationships } });

  await world().updateEntry(withRelationships());
  expect(core.file("character", "bob")!.frontmatter["relationships"]).toEqual([
    { person: "[[ann]]", type: "parent", spoiler_level: "hidden", notes: "" },
  ]);
  await world().updateEntry(withRelationships());
  expect(core.file("character", "bob")!.frontmatter["relationships"]).toHaveLength(1);
  // The first request carries both characters, and causedByIndex 0 points at Ann as the member
  // from which Bob's change follows. In the second, Bob already answers the relationship, so Ann
  // is its one member.
  expect(core.requestsOf("saveEntryIntent")).toMatchObject([
    [
      {
        intent: "Update ann",
        members: [
          { id: "ann", derivation: "authored" },
          { id: "bob", causedByIndex: 0 },
        ],
      },
    ],
    [{ members: [{ id: "ann" }] }],
  ]);
});

test("an unmarried partner is not married to the other side, and a spouse there is not doubled", async () => {
  const partnerOf = (id: string) => [{ person: `[[${id}]]`, type: "partner" }];
  const cleo = { fields: { id: "cleo", relationships: [{ person: "[[ann]]", type: "spouse" }] } };
  await openWorld({ entries: [ann, bob, { type: "character", ...cleo }] });
  // Ann calls both of them partner. Bob has nothing about her yet and gets "partner" back, while
  // Cleo already calls her spouse, which counts as the answer.
  const relationships = [...partnerOf("bob"), ...partnerOf("cleo")];
  await world().updateEntry({ ...entry("ann"), entry: { ...entry("ann").entry, relationships } });

  expect(core.file("character", "bob")!.frontmatter["relationships"]).toMatchObject(partnerOf("ann"));
  expect(core.file("character", "cleo")!.frontmatter["relationships"]).toHaveLength(1);
});

test("who no longer appears in an event is no longer among its participants", async () => {
  // Ann's record has a role and Bob's has none, so the result below shows that her whole record
  // goes and his is left as it was.
  const participants = [{ character: "[[ann]]", role: "guest" }, { character: "[[bob]]" }];
  await openWorld({
    entries: [
      { type: "character", fields: { id: "ann", appearances: ["[[feast]]", "[[war]]"] } },
      { type: "event", fields: { id: "feast", participants } },
      { type: "event", fields: { id: "war" } },
    ],
  });
  await world().updateEntry({ ...entry("ann"), entry: { ...entry("ann").entry, appearances: [] } });
  expect(core.file("event", "feast")!.frontmatter["participants"]).toEqual([{ character: "[[bob]]" }]);
  // The war never listed Ann, so there was nothing to take out. The absence of an updated field
  // shows that the event was not saved along with her.
  expect(core.file("event", "war")!.frontmatter).not.toHaveProperty("updated");
});

test("the picture that was made for an entry is hidden and shown with it, and no other one is", async () => {
  // The id is also the file name, so the first asset lies at images/generated/character/ann-2.png,
  // which starts with Ann's id; york.png does not.
  const asset = (id: string, name: string) => ({
    type: "asset",
    fields: { id, name, file_path: `images/generated/character/${id}.png` },
  });
  await openWorld({ entries: [ann, asset("ann-2", "Ann"), asset("york", "李")] });
  // The type is given in the lookup so that it finds the asset itself. An asset without a spoiler
  // level is counted as public.
  const levels = () => ["ann-2", "york"].map((id) => entry(id, "asset").entry["spoiler_level"] ?? "public");
  const show = async (level: string) => {
    const row = entry("ann", "character");
    // Names in such letters leave nothing for a file name, and are not alike for that.
    await world().updateEntry({ ...row, entry: { ...row.entry, name: "王", spoiler_level: level } });
  };
  await show("hidden");
  expect(levels()).toEqual(["hidden", "public"]);
  // By now the entry is called 王, and its picture still follows it back to public.
  await show("public");
  expect(levels()).toEqual(["public", "public"]);
});

test("what other entries do with an objective follows it to its new key", async () => {
  // By default the objective belongs to the quest lamps; the third quest below passes bells to get
  // the same key under another quest.
  const completing = (objective: string, quest = "[[lamps]]") => ({
    failures: [{ kind: "quest-state", quest, state: "complete-objective", objective }],
  });
  // The text comes from the position: tower and lighthouse both stand second and both read "Light
  // 1". The edit below thus changes a key while place and description stay.
  const objectives = (...ids: string[]) => ids.map((id) => ({ id, description: `Light ${ids.indexOf(id)}` }));
  await openWorld({
    entries: [
      { type: "quest", fields: { id: "lamps", objectives: objectives("harbour", "tower") } },
      { type: "quest", fields: { id: "storm", ...completing("tower") } },
      { type: "quest", fields: { id: "other", ...completing("tower", "[[bells]]") } },
    ],
  });
  const lamps = world().getEntryById("lamps")!;
  await world().updateEntry({
    ...lamps,
    entry: { ...lamps.entry, objectives: objectives("harbour", "lighthouse") },
  });
  expect(core.file("quest", "storm")!.frontmatter).toMatchObject(completing("lighthouse"));
  // The key tower is the same here, but it belongs to bells, so a change in lamps must leave it
  // alone.
  expect(core.file("quest", "other")!.frontmatter).toMatchObject(completing("tower", "[[bells]]"));
});

test("an answer that comes after another world was opened changes and commits nothing there", async () => {
  await openWorld({ entries: [ann], worlds: { "/worlds/other": [bob] } });
  // The fake has to report a repository, or the absence of commits at the end would prove nothing.
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true }));
  let answer = (): void => {};
  // The save is carried out first and its answer held back: the file is written in the first
  // world, and the store hears of it after the second has opened.
  core.answer("saveEntryIntent", (save) => async (request) => {
    const saved = await save(request);
    await new Promise<void>((resolve) => (answer = resolve));
    return saved;
  });

  const saving = world().updateEntry({ ...entry("ann"), body: "Late." });
  const opening = world().loadInto("/worlds/other", { activate: true });
  // While the opening is under way, a new entry is refused, since it could not be told to which
  // world it belongs.
  await expect(world().createEntry("character", { id: "new" })).rejects.toThrow("still opening");
  await opening;
  answer();
  await saving;

  expect(world().entries.map((row) => row.entry.id)).toEqual(["bob"]);
  // Waits until the state of the repository has been asked for again, so that the check for
  // commits is not made too early.
  await vi.waitFor(() => expect(core.requestsOf("gitStatus").length).toBeGreaterThan(1));
  expect(core.requestsOf("gitCommitPaths")).toEqual([]);
});

test("a save that reports too little is a failure and changes nothing", async () => {
  await openWorld({ entries: [ann] });
  core.answer("saveEntryIntent", (save) => async (request) => {
    const saved = await save(request);
    // The fake has saved the entry by now; only the list of results is emptied, so one entry was
    // sent and none is reported.
    return saved.ok ? { ...saved, results: [] } : saved;
  });
  const before = world().entries;
  await expect(world().updateEntry({ ...entry("ann"), body: "?" })).rejects.toThrow(
    "the save reported a different number of entries than it was given",
  );
  // The very same array: the store takes over nothing from an answer whose count does not fit.
  expect(world().entries).toBe(before);
});

test("entries saved with something else follow from it, unless the person edited them too", async () => {
  await openWorld({ entries: [ann] });
  const action = { family: "variables" } as const;
  const authored = [{ family: "singleton", action, expected: "absent", derivation: "authored" }] as const;
  // Runs one save and answers the derivation of each member in the order sent. extra is spread
  // last, so a call can also replace the authored members.
  const derivations = async (extra: object): Promise<unknown[]> => {
    await world().persistCrossFamily({
      intent: "Change it",
      subsystem: "ui:test",
      authored,
      entryEdits: [entry("ann")],
      ...extra,
    });
    const [request] = core.requestsOf("crossFamilySaveIntent").at(-1) as [
      { members: { derivation: string }[] },
    ];
    return request.members.map((member) => member.derivation);
  };
  // The entry counts as generated beside an authored member. The flag makes it authored, and so
  // does an empty authored list, since then nothing else is there for it to follow from.
  expect(await derivations({})).toEqual(["authored", "generated"]);
  expect(await derivations({ entryEditsAuthored: true })).toEqual(["authored", "authored"]);
  expect(await derivations({ authored: [] })).toEqual(["authored"]);
});

test("a rename takes the links along and leaves one entry under the new name", async () => {
  await openWorld({ entries: [ann, { type: "place", fields: { id: "york" }, body: "Home of [[ann]]." }] });
  const from = entry("ann");
  // The caller brings the new path, the new id and the edited link in York; persistEntryRename has
  // to land them together and drop the old file.
  await world().persistEntryRename({
    from,
    renamed: { ...from, relativePath: "characters/anne.md", entry: { ...from.entry, id: "anne" } },
    entryEdits: [{ ...entry("york"), body: "Home of [[anne]]." }],
    generated: [],
    afterLanding: () => Promise.resolve([]),
  });
  expect(world().entries.map((row) => row.relativePath)).toEqual(["characters/anne.md", "places/york.md"]);
  // Found under the new id, so the backlinks were worked out again from York's edited body.
  expect(world().backlinksFor("anne")).toHaveLength(1);
  expect([...core.openWorld().files.keys()].toSorted()).toEqual(["characters/anne.md", "places/york.md"]);
});

test("a membership is written on both sides, in place of the one before", async () => {
  await openWorld({
    entries: [
      ann,
      {
        type: "faction",
        fields: { id: "guild", members: [{ character: "[[ann]]", oath: "salt" }, { character: "[[bob]]" }] },
      },
    ],
  });
  // The guild already lists Ann with an oath and no role, so this call changes an existing
  // membership on one side and makes a new one on the other.
  await world().setFactionMembership("ann", "guild", "novice", { joinedYear: 1201 });
  await world().setFactionMembership("ann", "guild", " master ", { notes: "" });
  // The second call replaces Ann's record whole: the year 1201 from the first is gone, and "
  // master " is stored without its spaces.
  expect(core.file("character", "ann")!.frontmatter["faction_memberships"]).toEqual([
    { faction: "[[guild]]", role: "master" },
  ]);
  // On the guild's side, the oath survives because the call says nothing about it. Ann's record is
  // written anew at the end, which puts Bob first.
  expect(core.file("faction", "guild")!.frontmatter["members"]).toEqual([
    { character: "[[bob]]" },
    { character: "[[ann]]", role: "master", oath: "salt" },
  ]);
  await world().removeFactionMembership("ann", "guild");
  expect(core.file("faction", "guild")!.frontmatter["members"]).toEqual([{ character: "[[bob]]" }]);
});

test("a bulk change saves only what it changes", async () => {
  await openWorld({ entries: [ann, bob] });
  const tag = (value: string) =>
    world().bulkUpdateEntries(
      world().entries,
      (one) => (one.id === value ? { tags: ["x"] } : null),
      "Tag them",
    );
  expect(await tag("nobody")).toBe(0);
  expect(core.requestsOf("saveEntryIntent")).toEqual([]);
  expect(await tag("bob")).toBe(1);
  expect(core.file("character", "bob")!.frontmatter["tags"]).toEqual(["x"]);
});

test("a new entry is there at once, and can be edited again", async () => {
  await openWorld({ entries: [] });
  const created = await world().createEntry("character", { id: "cleo", name: "Cleo" }, "Queen.");
  expect(world().entries).toEqual([created]);
  // Edits the row that createEntry returned, not one read again, so that row must already carry
  // what the next save has to present.
  await world().updateEntry({ ...created, body: "Queen of Egypt." });
  expect(core.file("character", "cleo")!.body).toBe("Queen of Egypt.");
});

test("two imports of one entry are one entry, the later one", async () => {
  await openWorld({ entries: [] });
  const items = ["one", "two"].map((body) => ({ type: "place", base: { id: "york" }, body }));
  // Three items go in, York twice, and the later body wins. The intent therefore counts two
  // entries, and a single request carries them.
  await world().bulkCreateEntries([...items, { type: "place", base: { id: "leeds" } }]);
  expect(core.file("place", "york")!.body).toBe("two");
  expect(core.requestsOf("saveEntryIntent")).toMatchObject([[{ intent: "Imported 2 entries" }]]);
});

test("a draft without a token can never write over a file", () => {
  // No world is opened here, but the teardown still closes and uninstalls through this fake.
  core = installFakeBridge();
  expect(expectedTokenFor(draftFor("moods", ""), "moods")).toBe(UNREAD);
  // A draft is bound to the key it was made for, so handing it in under another key throws before
  // a token is given out.
  expect(() => expectedTokenFor(draftFor("moods", "abc"), "other")).toThrow(
    `this draft belongs to "moods", not "other". Nothing was written.`,
  );
});
