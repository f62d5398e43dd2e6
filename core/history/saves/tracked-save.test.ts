/*
 * Runs recorded saves against temporary worlds on disk, and checks the answer together with what
 * the files, the journal's sets and the activity list hold afterwards. Crashes, full disks and
 * other programs are played by spies on the journal, recovery-record, revision-state and fs
 * modules, mostly for a single call, or by writing to the world's files directly. A member carries
 * the token of its file from the moment it was built, so the order of building a member, changing
 * the file and saving decides whether a save is current or stale. Activity rows are listed newest
 * first, set states oldest first.
 */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import fs from "node:fs";
import { appendFile, copyFile, cp, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { afterEach, expect, test, vi } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { turnHistoryOnIn } from "../../../test/history-on.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import * as records from "../../disk/recovery-records.ts";
import { type AssetManifestChange, assetManifestRelativePath } from "../../formats/asset-manifest.ts";
import { tombstonePayloadPath } from "../../formats/tombstone-record.ts";
import { serialiseCalendarYaml } from "../../formats/calendar-format.ts";
import { restoreFileToCommit } from "../../git/restore.ts";
import { attestIdentityMigrationLocked } from "../../identity/identity-attestation.ts";
import { reidentifyByUser } from "../../identity/reidentify.ts";
import { resolveIdentitiesOnLoad } from "../../identity/resolve-on-load.ts";
import { persistEntryIntent } from "../../entries/entry-intents.ts";
import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { recoverTrackedWorldForLoad } from "../../saving/persistence-dispatcher.ts";
import { upsertCalendar } from "../../schemas/calendars.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { upsertVariable } from "../../singletons/variables.ts";
import { fileTrashToken } from "../../world/bin/bin-file-scopes.ts";
import { setTrashChangedListener } from "../../world/bin/trash-announcements.ts";
import { emptyWorldTrash, listWorldTrash, restoreWorldTrashItem } from "../../world/bin/world-bin.ts";
import { setInterruptedSavesAside } from "../../world/recovery-before-load.ts";
import { readWorldActivity } from "../activity/world-activity.ts";
import { bytesIn, place, temporaryWorld, trackedWorld } from "../history-testing.ts";
import * as journal from "../journal/change-journal.ts";
import { frameRecord } from "../journal/journal-frames.ts";
import { compareWithJournal } from "../journal/revision-catch-up.ts";
import * as revisionState from "../journal/revision-state.ts";
import type { TrackedCrossFamilyIntent } from "./tracked-save-types.ts";
import { persistTrackedCrossFamilyIntentLocked } from "./tracked-save.ts";

// The spies sit on modules that all tests here share. A one-time failure that a test never used up
// would otherwise strike in the next one.
afterEach(() => vi.restoreAllMocks());

type World = Awaited<ReturnType<typeof trackedWorld>>;
/**
 * Tests that need a second variable spread this one under the name "moon", so that the two differ
 * in nothing else.
 */
const tide = { name: "tide", type: "boolean", scope: "global" };
const VARIABLES = "_world/variables.yaml";

/** Another program acts once the set is open and the landing has not begun. */
function onceRecorded(act: () => Promise<unknown>): void {
  // The real append runs first, so the operations are in the journal by the time act runs. If act
  // rejects, the save sees a failed append although the records are there, which is how a crash at
  // this point is played.
  const { appendOperations } = journal;
  vi.spyOn(journal, "appendOperations").mockImplementationOnce(async (...given) => {
    await appendOperations(...given);
    await act();
  });
}

/**
 * Only the commit fails, so mill and pond have both landed while their set is still open. Recovery
 * then finds every member at its after-bytes and can commit the set, unless a test changes
 * something in between.
 */
async function leaveSetOpen({ save, writing }: World): Promise<void> {
  vi.spyOn(journal, "commitChangeSet").mockRejectedValueOnce(new Error("the disk is full"));
  await expect(save(await writing("mill", "New."), await writing("pond", "New."))).rejects.toThrow("full");
}

/**
 * Goes past world.save, so that a test can name the base revisions itself. The intent is spread
 * last and may therefore add an origin or a proposal, or replace the default wording.
 */
async function saveDirectly(
  world: World,
  intent: Pick<TrackedCrossFamilyIntent, "members" | "bases"> & Partial<TrackedCrossFamilyIntent>,
) {
  const attestation = await attestIdentityMigrationLocked(world.root);
  return persistTrackedCrossFamilyIntentLocked(
    world.root,
    { intent: "Accept", subsystem: "test", ...intent },
    world.maps,
    attestation,
  );
}

/**
 * Reads the token when it is called. A removal built after another program's edit is therefore
 * current, while a member built before that edit is not.
 */
const trashing = async ({ tokenOf }: World, id: string): Promise<CrossFamilyMember> => ({
  family: "entry-lifecycle",
  action: "trash",
  type: "place",
  id,
  expected: await tokenOf(`places/${id}.md`),
  derivation: "authored",
});

// Covers entries and a settings file in one world, because both must put the outside change into
// the history ahead of the person's own.
test("what another program changed is recorded as its own change, and the person saves on", async () => {
  const world = await trackedWorld();
  await world.save(await world.writing("mill", "Ours."), await world.writing("pond", "Ours."));
  await upsertVariable(world.root, tide);
  // Built before the outside edits, so its token is that of the old bytes and the first save below
  // is refused as stale. The later save builds its members anew and goes through.
  const read = await world.writing("mill", "Again.");
  for (const path of ["places/mill.md", "places/pond.md"])
    await appendFile(join(world.root, path), "Theirs.");
  await appendFile(join(world.root, VARIABLES), "# Theirs\n");

  expect(await world.save(read)).toMatchObject({ status: "editor-stale" });
  expect(
    await world.save(await world.writing("mill", "Again."), await trashing(world, "pond")),
  ).toMatchObject({ status: "saved" });
  await upsertVariable(world.root, { ...tide, name: "moon" });
  // [^] also matches line breaks, so this asks for both variables in the file: the second upsert
  // must build on the file with the foreign line and not lose what was there.
  expect(await world.read(VARIABLES)).toMatch(/tide[^]*moon/);
  expect(await compareWithJournal(world.root, world.worldUid)).toMatchObject({ status: "in-sync" });
  // Read from the bottom: the first save, the upsert of tide, the outside edits of both entries as
  // one row, the save that rewrites mill and removes pond, the outside edit of the settings, and
  // the upsert of moon. The refused save leaves no row of the person's.
  expect(await readWorldActivity(world.root)).toMatchObject({
    rows: [
      { who: "You" },
      { who: "Another program", action: "Changed", objects: ["World settings (variables)"] },
      { who: "You" },
      { who: "Another program", action: "Changed", objects: ["The mill", "Pond"] },
      { who: "You" },
      { who: "You" },
    ],
  });
});

test("a settings file that another program removed is made again, and goes on from its last revision", async () => {
  const world = await trackedWorld();
  await upsertVariable(world.root, tide);
  // The first round writes the variable that the lost file held, the second a different one. An
  // array must match in length too, so each answer holds exactly one variable and nothing of the
  // removed file returns.
  for (const variable of [tide, { ...tide, name: "moon" }]) {
    await rm(join(world.root, VARIABLES));
    expect(await upsertVariable(world.root, variable)).toMatchObject([variable]);
  }
  // The same when it is saved together with other files.
  await rm(join(world.root, VARIABLES));
  // The file is gone, so the settings member has to expect "absent"; the entry beside it carries
  // an ordinary token.
  expect(
    await world.save(await world.writing("mill", "New."), {
      family: "singleton",
      action: { family: "variables", action: { kind: "upsert", variable: tide } },
      expected: "absent",
      derivation: "authored",
    }),
  ).toMatchObject({ status: "saved" });
  // One set for the first upsert, two for the loop and one for the joint save make 4. The removals
  // do not add sets of their own.
  expect(await compareWithJournal(world.root, world.worldUid)).toEqual({
    status: "in-sync",
    committed_sets: 4,
  });
});

// Plays the return to an older commit by hand: the manifest says that no identity migration took
// place, and pond is written again from the plain template.
test("a world that git took back to before its identities is saved in as before", async () => {
  const world = await trackedWorld();
  const manifest = await world.read("_world/world.yaml");
  await writeFile(
    join(world.root, "_world/world.yaml"),
    manifest.replace(/identity_migration: \d/, "identity_migration: 0"),
  );
  await writeFile(join(world.root, "places/pond.md"), place("pond"));
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
  // The first save has to bring the manifest back byte for byte. Pond is saved only afterwards, to
  // show that a file without its identity can be written in as well.
  expect(await world.read("_world/world.yaml")).toBe(manifest);
  expect(await world.save(await world.writing("pond", "New."))).toMatchObject({ status: "saved" });
});

test("notes that another program added get an identity, and stop no save; nor does what it damaged", async () => {
  const world = await trackedWorld();
  // The second colon makes this frontmatter invalid YAML, so the entry cannot be parsed. It must
  // not hold up the save of mill.
  await writeFile(join(world.root, "places/bob.md"), "---\nname: Bob: the builder\n---\n");
  await mkdir(join(world.root, ".trash", randomUUID()), { recursive: true });
  // A lone brace is broken JSON, so no record in the Bin can be read during the saves that follow.
  for (const folder of await readdir(join(world.root, ".trash")))
    await writeFile(join(world.root, ".trash", folder, "tombstone.json"), "{");
  // Two kinds of foreign notes: ford has frontmatter, plain has none at all. For plain the save of
  // mill must add a block with nothing but the identity and leave the text as it was.
  await writeFile(join(world.root, "places/ford.md"), place("ford", "Theirs."));
  await writeFile(join(world.root, "places/plain.md"), "Theirs.\n");
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
  expect(await world.read("places/plain.md")).toMatch(/^---\nobject_uid: [-0-9a-f]{36}\n---\nTheirs\.\n$/);
  expect(await world.save(await world.writing("ford", "Ours."))).toMatchObject({ status: "saved" });

  // The same goes for a calendar that was written by hand, with a name that YAML takes for a number.
  const calendar = { ...GREGORIAN_DEFINITION, id: "tides", name: "1984" };
  // The serialiser puts the name in quotes because it looks like a number. Taking them away makes
  // YAML read the number 1984 where a text is expected, and the upsert below must write the quoted
  // text again.
  const byHand = serialiseCalendarYaml(calendar).replace("name: '1984'", "name: 1984");
  await writeFile(join(world.root, "calendars/tides.yaml"), byHand);
  await upsertCalendar(world.root, { ...calendar, description: "Ours" });
  expect(await world.read("calendars/tides.yaml")).toMatch(/name: '1984'\ndescription: Ours/);

  // At the next opening the page reads them with their identity, or its first save would meet another file.
  await writeFile(join(world.root, "places/later.md"), "Theirs.");
  // No save takes part here: resolving the identities at load must by itself write one into the
  // new file.
  await resolveIdentitiesOnLoad(
    world.root,
    () => world.root,
    async () => world.maps,
  );
  expect(await world.read("places/later.md")).toContain("object_uid");
});

test("an entry with a value that no record can hold is changed, removed and brought back like any other", async () => {
  // A number that is not finite, another one inside a list, and a binary value: the cases in which
  // inWords records something other than the value itself, one of them below the top level.
  const fields = "depth: .inf\nflow: [.nan]\nseal: !!binary aGk=\n";
  // Replacing a string touches its first occurrence only, so the fields land right behind the
  // opening fence.
  const world = await trackedWorld({
    "places/mill.md": place("mill").replace("---\n", `---\n${fields}`),
    "places/pond.md": place("pond"),
  });
  // Uses the parsed values, so the save carries a real infinity and real bytes, as an editor would
  // that passes on what it read.
  const read = parseMarkdownUncached(await world.read("places/mill.md")).data;
  const save = async (frontmatter: Record<string, unknown>, body: string) =>
    world.save({ ...(await world.writing("mill", body)), frontmatter });
  expect(await save(read, "New.")).toMatchObject({ status: "saved" });
  // The history records such a value in words, but the file must keep the value. A save that wrote
  // the recorded form to disk would turn the number into a quoted text.
  expect(await world.read("places/mill.md")).toContain("depth: .inf");
  expect(await world.save(await trashing(world, "mill"))).toMatchObject({ status: "saved" });
  const { root, maps } = world;
  const [item] = await listWorldTrash(root, maps.folderToType);
  const persist = (intent: CrossFamilyIntent) => persistCrossFamilyIntent(root, intent, maps.typeToFolder);
  expect(await restoreWorldTrashItem(root, item!.id, item!.token, maps.folderToType, persist)).toMatchObject({
    ok: true,
  });
  // Saves without the three fields, which shows that a person can take them out again after the
  // entry has been through the Bin.
  expect(await save({ id: "mill", name: "The mill" }, "New.")).toMatchObject({ status: "saved" });
  expect(await world.read("places/mill.md")).not.toContain("inf");
  expect(await compareWithJournal(world.root, world.worldUid)).toMatchObject({ status: "in-sync" });
});

test("a refused save names the file that another program changed, and what the disk said", async () => {
  const { root, maps, writing } = await trackedWorld();
  // Turns the members into the shape that persistEntryIntent takes, where the token is called
  // expectedByteHash. They are built once, so both calls of save below carry the same tokens.
  const members = [await writing("mill", "New."), await writing("pond", "New.")].map(
    ({ expected: expectedByteHash, ...member }) => ({
      ...member,
      expectedByteHash,
      derivation: "authored" as const,
    }),
  );
  const save = () =>
    persistEntryIntent(root, { intent: "Save", subsystem: "test", members }, maps.typeToFolder);
  // Fails the writing of the recovery record, which comes before any file is replaced. The message
  // may therefore promise that nothing was replaced.
  vi.spyOn(records, "writeRecoveryIntent").mockRejectedValueOnce(
    Object.assign(new Error("ENOSPC"), { code: "ENOSPC" }),
  );
  // The pattern allows no opening parenthesis before that promise, so the reason has to stand in
  // the sentence itself and not as a bracketed code.
  expect(await save()).toMatchObject({
    error: expect.stringMatching(/^[^(]*disk[^(]*\. No file was replaced: every object still holds/),
  });
  // The first try replaced nothing, so the tokens are still good until this edit. Only pond is out
  // of date now, and the message has to name pond although mill comes first.
  await appendFile(join(root, "places/pond.md"), "Theirs.");
  expect(await save()).toMatchObject({ error: expect.stringContaining("(places/pond.md)") });
});

// Mill exists, so the lost race shows as a stale editor. Ford does not exist when its member is
// built, so the file that turns up shows as an occupied target.
test.each([
  ["mill", "editor-stale"],
  ["ford", "target-exists"],
])(
  "a race lost over %s leaves the other program's file, and a world that still saves",
  async (id, status) => {
    const world = await trackedWorld();
    const theirs = `---\nobject_uid: ${randomUUID()}\n---\nTheirs.`;
    // The foreign file arrives after the operations are in the journal but before the landing. The
    // token was right when the member was built, so the check has to be made again at the landing.
    onceRecorded(() => writeFile(join(world.root, `places/${id}.md`), theirs));
    expect(
      await world.save(await world.writing("pond", "Ours."), await world.writing(id, "Ours.")),
    ).toMatchObject({ status });
    expect(await world.read(`places/${id}.md`)).toBe(theirs);
    expect(await world.save(await world.writing("pond", "Later."))).toMatchObject({ status: "saved" });
    // The lost save must end its own set as abandoned. Left open, it would be in the way of the
    // later save, which commits the second set.
    expect(await world.states()).toEqual(["abandoned", "committed"]);
  },
);

// With an earlier variable the file exists and gets replaced; without one the other program makes
// it. The earlier upsert explains the additional "committed" in the first row.
test.each([
  ["replaced", [tide], ["committed", "abandoned"]],
  ["made", [], ["abandoned"]],
])(
  "a settings file that another program %s at the last moment stays that program's",
  async (_how, earlier, states) => {
    const world = await trackedWorld();
    for (const variable of earlier) await upsertVariable(world.root, variable);
    // Armed only after the earlier upserts, because the next append uses it up. It has to strike
    // the upsert of moon.
    onceRecorded(() => writeFile(join(world.root, VARIABLES), "variables: []\n"));
    await expect(upsertVariable(world.root, { ...tide, name: "moon" })).rejects.toThrow(
      "Nothing was written",
    );
    // The other program's text must be there unchanged, and the set of the refused upsert must be
    // abandoned and not left open.
    expect([await world.read(VARIABLES), await world.states()]).toEqual(["variables: []\n", states]);
  },
);

// A member is guarded twice, by the token of its bytes and by its base revision. This holds the
// token right and lets only the base be old.
test("bytes that match do not make an old revision current", async () => {
  const world = await trackedWorld();
  const members = async (body: string) => [await world.writing("mill", body)];
  expect(await saveDirectly(world, { members: await members("One."), bases: [0] })).toMatchObject({
    canonicalRevision: 1,
    members: [{ entityRevision: 1 }],
  });
  // The member is built again after the first save, so its token matches the disk. The base still
  // says 0 while the first save moved the entry to 1, and that alone must refuse it.
  expect(await saveDirectly(world, { members: await members("Two."), bases: [0] })).toMatchObject({
    status: "revision-stale",
    expected: 0,
    actual: 1,
  });
});

// Each row spoils one thing in an intent that would otherwise be accepted: no base for its one
// member, an origin that is not a person, and a proposal. The words must turn up in the refusal.
test.each<[string, Partial<TrackedCrossFamilyIntent>]>([
  ["one base revision per member", { bases: [] }],
  ["no system ChangeSet route", { origin: { kind: "system", writer: "readme:ensure" } }],
  ["proposal provenance", { proposal: {} as never }],
])("an intent that history could not describe touches nothing (%s)", async (words, more) => {
  const world = await trackedWorld();
  const before = await bytesIn(world.root);
  const answer = await saveDirectly(world, {
    members: [await world.writing("mill", "New.")],
    bases: [0],
    ...more,
  });
  expect(answer).toEqual({ status: "invalid-intent", detail: expect.stringContaining(words) });
  // Compares the whole world, journal included, so the refusal has to come before a set is opened
  // and not only before a file is replaced.
  expect(await bytesIn(world.root)).toEqual(before);
});

test("a picture is recorded only with its row, and one that it displaces is recorded as deleted first", async () => {
  const world = await trackedWorld();
  const path = "images/a.png";
  // Builds the two members that belong together: the bytes of the picture and the change to the
  // asset manifest. The identities in removed are taken out ahead of the new row, in the order
  // that the activity is expected to show.
  const picture = (bytes: Buffer, expected: string, removed: string[] = []) => {
    const record = {
      asset_uid: randomUUID(),
      sha256: sha256OfBytes(bytes),
      path,
      kind: "image",
      imported_at: "",
    } as const;
    const copy = {
      relativePath: path,
      sourceBytes: bytes,
      contentHash: record.sha256,
      size: bytes.length,
      media: "image",
    };
    const changes = [
      ...removed.map((assetUid) => ({ op: "remove" as const, assetUid, path })),
      { op: "add" as const, record },
    ];
    return {
      record,
      copy: { family: "opaque", ...copy, expected, derivation: "authored" } as const,
      // A function and not a value, since the manifest's token must be read right before each
      // save. The second picture would otherwise carry a token from before the first one was
      // registered.
      row: async () =>
        ({
          family: "asset-manifest",
          changes,
          expected: await world.tokenOf("_world/asset-manifest.yaml"),
          derivation: "generated",
          causedByIndex: 0,
        }) as const,
    };
  };
  // The byte 0xff occurs nowhere in UTF-8, so the content cannot pass for text.
  const one = picture(Buffer.from([0xff, 1]), "absent");
  // Without the row nothing gives the picture an identity, so the copy alone is refused. The same
  // member is then saved together with its row.
  expect(await world.save(one.copy)).toMatchObject({ error: expect.stringContaining("no asset identity") });
  await world.save(one.copy, await one.row());
  // Expects the hash of the first picture, which lies at the same path, and removes that picture's
  // identity in the same change.
  const two = picture(Buffer.from([0xff, 2]), one.record.sha256, [one.record.asset_uid]);
  await world.save(two.copy, await two.row());
  expect(await readWorldActivity(world.root)).toMatchObject({
    rows: [{ action: "Deleted, then added", objects: ["Picture “a.png”"] }, { action: "Added" }],
  });
});

const PICTURE = "images/a.png";

/** A world with one registered picture that is older than its history, and a way to save other bytes with these rows. */
async function worldWithPicture() {
  // The picture and its row are written straight to disk, past any save, so the journal knows
  // nothing of them when a test begins.
  const world = await trackedWorld();
  // Makes a new identity on each call unless one is passed. A test that needs the same row twice
  // has to keep the result or name the uid.
  const rowOf = (text: string, asset_uid: string = randomUUID()) =>
    ({
      asset_uid,
      sha256: sha256OfBytes(Buffer.from(text)),
      path: PICTURE,
      kind: "image",
      imported_at: "",
    }) as const;
  const old = rowOf("old");
  await mkdir(join(world.root, "images"));
  await writeFile(join(world.root, PICTURE), "old");
  // JSON is valid YAML, so the manifest can be written without its serialiser.
  await writeFile(join(world.root, assetManifestRelativePath), JSON.stringify({ assets: [old] }));
  // Reads both tokens when it is called, so the same changes can be tried again after a crash or a
  // recovery. The row names member 0, the picture, as its cause.
  const savePicture = async (relativePath: string, ...changes: AssetManifestChange[]) =>
    world.save(
      {
        family: "opaque",
        relativePath,
        sourceBytes: Buffer.from("new"),
        contentHash: rowOf("new").sha256,
        size: 3,
        media: "image",
        expected: await world.tokenOf(relativePath),
        derivation: "authored",
      },
      {
        family: "asset-manifest",
        changes,
        expected: await world.tokenOf(assetManifestRelativePath),
        derivation: "generated",
        causedByIndex: 0,
      },
    );
  return { ...world, assetUid: old.asset_uid, rowOf, savePicture };
}

// The three cases differ in what lies at the path before the landing: the registered picture,
// nothing, or bytes that no row describes. Recovery must recognise each of them as the state
// before.
test.each(["displaces another", "had gone missing", "another program had retouched"])(
  "a crash before the landing of a picture that %s leaves a world that opens",
  async (how) => {
    const { assetUid, rowOf, savePicture, ...world } = await worldWithPicture();
    const { sha256, path, kind } = rowOf("new");
    if (how === "had gone missing") await rm(join(world.root, path));
    // Turns "old" into "older", so the file no longer has the hash that its row gives.
    if (how === "another program had retouched") await appendFile(join(world.root, path), "er");
    const changes: AssetManifestChange[] =
      how === "displaces another"
        ? [
            { op: "remove", assetUid, path },
            { op: "add", record: rowOf("new") },
          ]
        : [{ op: "update", assetUid, sha256, path, kind }];
    // The operations are recorded and then the save breaks off. The abandoning that would follow
    // is made to fail as well, since after a real crash nothing is left running to close the set.
    onceRecorded(() => Promise.reject(new Error("the power is off")));
    vi.spyOn(journal, "abandonChangeSet").mockRejectedValueOnce(new Error("the power is off"));
    await savePicture(path, ...changes);
    expect(await recoverTrackedWorldForLoad(world.root)).toEqual({ kind: "recovered", detail: "abandoned" });
    // The same changes go through once the open set is abandoned, including the identity that the
    // broken save had already named in the journal.
    expect(await savePicture(path, ...changes)).toMatchObject({ status: "saved" });
  },
);

// The first case removes an identity and adds it again in one change. The second moves the row of
// the "old" picture to a path where the save puts the bytes "new", so the row's hash would not fit
// the file.
test.each(["one identity twice", "a row of other bytes"])(
  "a change that history could never get past is refused before it lands: %s",
  async (what) => {
    const { assetUid, rowOf, savePicture, ...world } = await worldWithPicture();
    const before = await bytesIn(world.root);
    const toPath = "images/b.png";
    const answer = await (what === "one identity twice"
      ? savePicture(
          PICTURE,
          { op: "remove", assetUid, path: PICTURE },
          { op: "add", record: rowOf("new", assetUid) },
        )
      : savePicture(toPath, { op: "relocate", assetUid, fromPath: PICTURE, toPath }));
    expect(answer).toMatchObject({ status: "invalid-intent" });
    // Nothing may differ, not even the journal: the refusal has to come before the first record is
    // written.
    expect(await bytesIn(world.root)).toEqual(before);
  },
);

// The picture has no row in the manifest and so no identity that a record could name. The removal
// happens without the journal, but the listener must still hear of it, exactly once.
test("a file without an identity goes to the Bin without a change set, and the Bin is told", async () => {
  const world = await trackedWorld();
  await mkdir(join(world.root, "images"));
  await writeFile(join(world.root, "images/a.png"), "a");
  const told = vi.fn<(scope: string) => void>();
  setTrashChangedListener(told);
  const scope = { kind: "asset-file", path: "images/a.png" } as const;
  const expected = (await fileTrashToken(world.root, scope, world.maps.folderToType))!;
  expect(
    await world.save({ family: "file-lifecycle", action: "trash", scope, expected, derivation: "authored" }),
  ).toMatchObject({ status: "saved" });
  expect([await world.tokenOf(scope.path), await world.states(), told.mock.calls]).toEqual([
    "absent",
    [],
    [["world"]],
  ]);
});

// Removing the journal and the revision state after the two removals leaves a Bin whose contents
// the history has never met.
test("what went to the Bin before the history began comes back, or goes for good", async () => {
  const world = await trackedWorld();
  const { root, maps } = world;
  const pond = await world.read("places/pond.md");
  await world.save(await trashing(world, "mill"), await trashing(world, "pond"));
  for (const file of [world.journalFile, revisionState.revisionStatePath(root, world.worldUid)])
    await rm(file);

  const persist = (intent: CrossFamilyIntent) => persistCrossFamilyIntent(root, intent, maps.typeToFolder);
  const item = (await listWorldTrash(root, maps.folderToType)).find(({ label }) => label === "The pond")!;
  expect(await restoreWorldTrashItem(root, item.id, item.token, maps.folderToType, persist)).toMatchObject({
    ok: true,
  });
  expect(await world.read("places/pond.md")).toBe(pond);
  // Another entry may have taken the name by now.
  await world.save(await world.writing("mill", "A new mill."));
  await emptyWorldTrash(root, maps.folderToType, persist);
  expect(await listWorldTrash(root, maps.folderToType)).toEqual([]);
  const activity = await readWorldActivity(root);
  // Read from the bottom: pond's removal is recorded together with its return, then the new mill
  // is added, and the old mill's removal comes just before its final deletion. The history needs
  // the removal first, or the later step would have nothing to follow from.
  expect("rows" in activity && activity.rows.map(({ who, action }) => `${who}: ${action}`)).toEqual([
    "You: Deleted permanently from the Bin",
    "You: Moved to the Bin",
    "You: Added",
    "You: Restored from the Bin",
    "You: Moved to the Bin",
  ]);
  expect(await compareWithJournal(root, world.worldUid)).toMatchObject({ status: "in-sync" });
});

test("what left the world before it had identities comes back, and can be written in", async () => {
  // Starts without identities, unlike trackedWorld, so that pond goes into the Bin before the
  // history is turned on.
  const { world: root, read } = await temporaryWorld({
    "places/mill.md": place("mill"),
    "places/pond.md": place("pond"),
  });
  const maps = await buildSchemaFolderMaps(root);
  const persist = (intent: CrossFamilyIntent) => persistCrossFamilyIntent(root, intent, maps.typeToFolder);
  const save = (member: CrossFamilyMember) =>
    persist({ intent: "Change", subsystem: "test", members: [member] });
  // Reads the token on every call, because pond is first removed and later saved in the form in
  // which it came back.
  const onPond = async () => ({
    type: "place",
    id: "pond",
    expected: entryByteHash(await read("places/pond.md")),
    derivation: "authored" as const,
  });
  await save({ ...(await onPond()), family: "entry-lifecycle", action: "trash" });
  await turnHistoryOnIn(root);

  const [item] = await listWorldTrash(root, maps.folderToType);
  expect(await restoreWorldTrashItem(root, item!.id, item!.token, maps.folderToType, persist)).toMatchObject({
    ok: true,
  });
  const activity = await readWorldActivity(root);
  expect("rows" in activity && activity.rows).toMatchObject([
    { who: "You", action: "Restored from the Bin", objects: ["The pond"] },
    { who: "You", action: "Moved to the Bin" },
  ]);
  // As the page reads it now, and saves over it.
  const frontmatter = { id: "pond", name: "The pond" };
  // The frontmatter that is sent names no identity, and the save has to be accepted all the same.
  expect(await save({ ...(await onPond()), family: "entry", frontmatter, body: "More." })).toMatchObject({
    status: "saved",
  });
});

// Lays out two older forms of the Bin: entries directly under .trash by folder, and items with an
// item.json beside their files. Of each form one entry is restored and the other is left for the
// emptying.
test("what older versions put into the Bin comes back and can be written in, or goes for good", async () => {
  const world = await trackedWorld();
  const { root, maps } = world;
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  // Inn and well carry an identity, barn and gate do not, so both the restoring and the deleting
  // are tried with and without one.
  const withIdentity = (id: string) => place(id).replace("---\n", `---\nobject_uid: ${randomUUID()}\n`);
  for (const id of ["inn", "well"]) await put(`.trash/places/${id}.md`, withIdentity(id));
  for (const id of ["barn", "gate"]) {
    const path = `places/${id}.md`;
    const item = `.trash/.items/${id}-0c9e44b7`;
    const files = [{ path, role: "entry", type: "place" }];
    await put(`${item}/item.json`, JSON.stringify({ kind: "entry", label: id, files }));
    await put(`${item}/files/${path}`, place(id));
  }

  const persist = (intent: CrossFamilyIntent) => persistCrossFamilyIntent(root, intent, maps.typeToFolder);
  // The first label comes from the name in the entry, the second from item.json, which is why they
  // are written differently.
  for (const [id, label] of [
    ["inn", "The inn"],
    ["barn", "barn"],
  ] as const) {
    const item = (await listWorldTrash(root, maps.folderToType)).find((one) => one.label === label)!;
    expect(await restoreWorldTrashItem(root, item.id, item.token, maps.folderToType, persist)).toMatchObject({
      ok: true,
    });
    expect(await world.save(await world.writing(id, "More."))).toMatchObject({ status: "saved" });
  }
  // Well and gate are what is left of the four, so two are removed and none is kept.
  expect(await emptyWorldTrash(root, maps.folderToType, persist)).toMatchObject({ removed: 2, kept: 0 });
  expect(await compareWithJournal(root, world.worldUid)).toMatchObject({ status: "in-sync" });
});

// Copies only the record of the removal into a second folder, without the removed text, as if the
// two folders had met through a sync. The Bin then holds two records of one object.
test("an entry that was removed on two computers stops no save of the others", async () => {
  const world = await trackedWorld();
  await world.save(await trashing(world, "pond"));
  const [here = ""] = await readdir(join(world.root, ".trash"));
  const there = randomUUID();
  await mkdir(join(world.root, ".trash", there));
  // The record names its own folder, so each mention is changed to the new one. The copy would
  // otherwise still point to the first folder.
  const record = (await world.read(`.trash/${here}/tombstone.json`)).replaceAll(here, there);
  await writeFile(join(world.root, ".trash", there, "tombstone.json"), record);
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
});

// Here the second folder is complete. With an empty edit both hold the same text; otherwise the
// second text is longer and has a hash of its own.
test.each([
  ["with one text", ""],
  ["with two texts", "Edited there.\n"],
])("an entry that two computers removed %s goes for good, and saving goes on", async (_texts, edit) => {
  const world = await trackedWorld();
  const { root, maps } = world;
  await world.save(await trashing(world, "pond"));
  const [here = ""] = await readdir(join(root, ".trash"));
  const there = randomUUID();
  const twin = join(root, ".trash", there);
  await cp(join(root, ".trash", here), twin, { recursive: true });
  const kept = tombstonePayloadPath(there, "places/pond.md");
  const before = await world.read(kept);
  await writeFile(join(root, kept), before + edit);
  // Folder name and hash are both brought in line with the copied text, so that the second record
  // is right in itself. With an empty edit the hash stays the same.
  const record = (await world.read(`.trash/${there}/tombstone.json`))
    .replaceAll(here, there)
    .replaceAll(entryByteHash(before), entryByteHash(before + edit));
  await writeFile(join(twin, "tombstone.json"), record);
  // Without the journal and its state the history knows neither removal and has to take in two for
  // one object while the Bin is emptied.
  for (const file of [world.journalFile, revisionState.revisionStatePath(root, world.worldUid)])
    await rm(file);

  await emptyWorldTrash(root, maps.folderToType, (intent) =>
    persistCrossFamilyIntent(root, intent, maps.typeToFolder),
  );
  expect(await listWorldTrash(root, maps.folderToType)).toEqual([]);
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
});

test("an entry that is not UTF-8 goes to the Bin without leaving its set open", async () => {
  const world = await trackedWorld();
  // In Latin-1 the last letter is the single byte 0xe9, which is incomplete as UTF-8 at the end of
  // a file. Decoding and encoding it again would change the bytes and so the hash.
  await appendFile(join(world.root, "places/mill.md"), Buffer.from("caf\xe9", "latin1"));
  expect(await world.save(await trashing(world, "mill"))).toMatchObject({ status: "saved" });
});

test("what follows from the removal of a damaged entry is recorded all the same", async () => {
  const world = await trackedWorld();
  // The second colon makes the frontmatter invalid YAML, so the history cannot read what the
  // removed entry said.
  await writeFile(join(world.root, "places/mill.md"), "---\nname: Mill: the old one\n---\n");
  // Index 0 is the removal of mill in the same intent. Spread last, this replaces the "authored"
  // of the written member, so pond's operation depends on one whose content is unreadable.
  const follows = { derivation: "generated", causedByIndex: 0 } as const;
  expect(
    await world.save(await trashing(world, "mill"), { ...(await world.writing("pond", "New.")), ...follows }),
  ).toMatchObject({ status: "saved" });
  expect([await world.states(), await world.tokenOf("places/mill.md")]).toEqual([["committed"], "absent"]);
});

test("a copied file gets its own identity as a recorded change, and saving goes on", async () => {
  const world = await trackedWorld();
  await copyFile(join(world.root, "places/mill.md"), join(world.root, "places/copy.md"));
  // Mill and its copy now claim the same identity, and that refuses even a save of pond, which has
  // no part in it.
  expect(await world.save(await world.writing("pond", "New."))).toMatchObject({ status: "lineage-refused" });
  const fromUid = /object_uid: "?([0-9a-f-]+)/.exec(await world.read("places/mill.md"))![1];
  expect(await reidentifyByUser(world.root, { path: "places/copy.md", fromUid }, world.maps)).toMatchObject({
    route: "tracked",
  });
  expect(await world.save(await world.writing("copy", "New."))).toMatchObject({ status: "saved" });
  // Giving the copy its identity is one set and the save of the copy another. The refused save
  // adds none, so 2 are committed.
  expect(await compareWithJournal(world.root, world.worldUid)).toEqual({
    status: "in-sync",
    committed_sets: 2,
  });
});

test("a copied file that is not UTF-8 gets its own identity too, and keeps every other byte", async () => {
  const world = await trackedWorld();
  const file = (id: string) => join(world.root, `places/${id}.md`);
  await appendFile(file("mill"), Buffer.from("caf\xe9", "latin1"));
  // Saves once before the copy is made, so the foreign bytes in mill are already dealt with and
  // only the double identity is left to settle.
  expect(await world.save(await world.writing("pond", "New."))).toMatchObject({ status: "saved" });
  await copyFile(file("mill"), file("copy"));
  const fromUid = /object_uid: "?([0-9a-f-]+)/.exec(await world.read("places/mill.md"))![1]!;
  expect(await reidentifyByUser(world.root, { path: "places/copy.md", fromUid }, world.maps)).toMatchObject({
    ok: true,
  });
  // Latin-1 maps each byte to one character, so comparing the strings compares the bytes. With the
  // old identity put back, the copy must equal mill exactly.
  const [mill, copy] = await Promise.all(["mill", "copy"].map((id) => readFile(file(id), "latin1")));
  expect(copy!.replace(/object_uid: .*/, `object_uid: ${fromUid}`)).toBe(mill);
  expect(await world.save(await world.writing("pond", "Again."))).toMatchObject({ status: "saved" });
});

test("an earlier version from git comes back as a recorded change", async () => {
  const world = await trackedWorld();
  // Name and mail address are passed with each command, so the commit does not depend on the git
  // settings of the machine.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Ann", "-c", "user.email=ann@example.test", ...args], {
      cwd: world.root,
      encoding: "utf8",
    });
  // The commands are split at spaces, which is why the commit message is a single word.
  for (const command of ["init -q", "add places", "commit -qm First"]) git(...command.split(" "));
  const path = "places/mill.md";
  const earlier = await world.read(path);
  await world.save(await world.writing("mill", "Later."));
  await restoreFileToCommit(world.root, path, git("rev-parse", "HEAD").trim(), await world.tokenOf(path));
  // The save is the first committed set and the return to the earlier text the second. Bringing a
  // version back adds to the history and takes nothing out of it.
  expect([await world.read(path), await world.states()]).toEqual([earlier, ["committed", "committed"]]);
});

test("a record that could not be removed is not hidden behind a plain success", async () => {
  const world = await trackedWorld();
  // By the time the recovery record is cleared the files have landed. The answer must therefore
  // still count as saved, but tell why the record remains.
  vi.spyOn(records, "clearRecoveryIntent").mockRejectedValueOnce(new Error("EBUSY"));
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({
    status: "saved-cleanup-pending",
    notice: expect.stringContaining("EBUSY"),
  });
});

test("a save whose revision state could not be written has landed, and the next one catches up", async () => {
  const world = await trackedWorld();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Arms the failure only once the save's operations are recorded. A state write that comes
  // earlier, such as catching up on the save before, cannot use it up.
  const failNextWrite = () =>
    onceRecorded(async () =>
      vi.spyOn(revisionState, "writeUnlocked").mockRejectedValueOnce(new Error("EIO")),
    );
  failNextWrite();
  expect(await world.save(await world.writing("mill", "One."))).toMatchObject({ status: "saved" });
  failNextWrite();
  expect(await upsertVariable(world.root, tide)).toMatchObject([tide]);
  // The journal has the commit but the state file does not, so the comparison must say "behind"
  // although both saves were reported as done.
  expect(await compareWithJournal(world.root, world.worldUid)).toMatchObject({ status: "behind" });
  await world.save(await world.writing("mill", "Two."));
  // All three saves count, the two whose state was not written and the one that caught up.
  expect(await compareWithJournal(world.root, world.worldUid)).toEqual({
    status: "in-sync",
    committed_sets: 3,
  });
});

test("a change that a full disk keeps out of the history is refused in plain words", async () => {
  const world = await trackedWorld();
  const full = Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" });
  // Unlike onceRecorded this appends nothing at all: the call fails before an operation reaches
  // the journal.
  vi.spyOn(journal, "appendOperations").mockRejectedValueOnce(full);
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({
    ok: false,
    error: expect.stringContaining("The disk is full."),
  });
});

// Leaves a set open three times and has it settled by a settings save, by an entry save and by the
// opening of the world. Both files have landed each time, so each set ends as committed.
test("a set that a full disk left open is settled by the next save, or as the world opens", async () => {
  const world = await trackedWorld();
  await leaveSetOpen(world);
  expect(await upsertVariable(world.root, tide)).toMatchObject([tide]);
  await leaveSetOpen(world);
  expect(await world.save(await world.writing("pond", "More."))).toMatchObject({ status: "saved" });
  await leaveSetOpen(world);
  expect(await recoverTrackedWorldForLoad(world.root)).toEqual({ kind: "recovered", detail: "committed" });
  // Only the kinds of state matter here, not how many sets there are.
  expect(new Set(await world.states())).toEqual(new Set(["committed"]));
});

/** The journal as it was before its latest set, as a backup or a slow sync would bring it. */
async function withoutLastSet({ journalFile }: World): Promise<void> {
  const text = await readFile(journalFile, "utf8");
  // Looks for the last "open" record and then for the nearest HJRN1 before it, and cuts there, so
  // the record goes together with all that was written after it.
  await writeFile(journalFile, text.slice(0, text.lastIndexOf("HJRN1", text.lastIndexOf('"record":"open"'))));
}

// Each row gives the damage, words that the explanation must contain, and the act that does the
// damage while a set is open.
test.each<[string, string, (world: World) => Promise<unknown>]>([
  [
    "a file changed by hand",
    "Nobody can say truthfully",
    ({ root }) => appendFile(join(root, "places/pond.md"), "!"),
  ],
  [
    "a journal damaged in its middle",
    "not healthy",
    async ({ journalFile }) =>
      writeFile(journalFile, (await readFile(journalFile, "utf8")).replace("Change", "Chance")),
  ],
  [
    "another world's journal",
    "not healthy",
    ({ journalFile }) =>
      writeFile(
        journalFile,
        frameRecord({ record: "journal-header", format_version: 1, world_uid: randomUUID() }),
      ),
  ],
  [
    "an older journal",
    "still be on its way",
    async (world) => {
      // Commits the open set first and then cuts it out of the journal. The revision state now
      // knows a set that the journal lacks, which is what settleLocked reports as a missing part
      // of the history.
      await recoverTrackedWorldForLoad(world.root);
      await withoutLastSet(world);
    },
  ],
  ["a lost identity", "no trustworthy manifest", ({ root }) => rm(join(root, "_world/world.yaml"))],
  [
    "another world's identity",
    "another world's",
    async ({ root, worldUid, read }) => {
      // Changes the identity in the manifest only, so it no longer agrees with the history that
      // lies in the world.
      const other = (await read("_world/world.yaml")).replace(worldUid, randomUUID());
      await writeFile(join(root, "_world/world.yaml"), other);
    },
  ],
])(
  "%s keeps the world closed and unchanged, until its owner goes on without it",
  async (_what, words, damage) => {
    // The settings save gives the world a committed set before the open one, so there is earlier
    // history to lose or to keep.
    const world = await trackedWorld();
    const { root, writing } = world;
    await upsertVariable(root, tide);
    // The landing's record stays as well: finishing it would be a change.
    if (words === "not healthy")
      vi.spyOn(records, "clearRecoveryIntent").mockRejectedValueOnce(new Error("EBUSY"));
    await leaveSetOpen(world);
    await damage(world);
    // Taken after the damage, because from here on neither the recovery nor the refused save may
    // change a byte.
    const before = await bytesIn(root);
    expect(await recoverTrackedWorldForLoad(root)).toEqual({
      // Only the file that was changed by hand keeps a save from being finished.
      kind: words.startsWith("Nobody") ? "blocked" : "unusable",
      detail: expect.stringContaining(words),
    });
    expect(await world.save(await writing("mill", "More."))).toMatchObject({ ok: false });
    expect(await bytesIn(root)).toEqual(before);

    // Stands for the owner's decision to go on. The three files must come out as they were; other
    // files, such as the journal, may change.
    expect(await setInterruptedSavesAside(root, () => root)).toMatchObject({ ok: true });
    const after = await bytesIn(root);
    for (const path of ["places/mill.md", "places/pond.md", VARIABLES])
      expect(after[path]).toBe(before[path]);
    // Going on must leave nothing half settled: the next opening finds a world it can recover, and
    // entries and settings can both be saved.
    expect(await recoverTrackedWorldForLoad(root)).toMatchObject({ kind: "recovered" });
    expect(await world.save(await writing("mill", "More."), await writing("pond", "More."))).toMatchObject({
      status: "saved",
    });
    await upsertVariable(root, { ...tide, name: "moon" });
    expect(await compareWithJournal(root, world.worldUid)).toMatchObject({ status: "in-sync" });
  },
);

test("a revision state that is damaged or not the journal's is made anew once its owner opens the world anyway", async () => {
  const world = await trackedWorld();
  const file = revisionState.revisionStatePath(world.root, world.worldUid);
  // Puts a removed object into the history, so the state that is made anew has to cover more than
  // the entries on disk.
  await world.save(await trashing(world, "pond"));
  // The damages are an empty file, the identity of another world, and hashes that are well formed
  // but not those of the journal. The last one can only be noticed by comparing the state with the
  // journal.
  for (const damage of [
    () => "",
    (text: string) => text.replace(/"world_uid": "[^"]+/, `"world_uid": "${randomUUID()}`),
    (text: string) => text.replaceAll(/"byteHash": "\w+/g, `"byteHash": "${"0".repeat(64)}`),
  ]) {
    // A random text makes each round a real change, since mill still holds "New." from the round
    // before.
    await world.save(await world.writing("mill", randomUUID()));
    await writeFile(file, damage(await readFile(file, "utf8")));
    expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ ok: false });
    expect(await recoverTrackedWorldForLoad(world.root)).toMatchObject({ kind: "unusable" });
    expect(await setInterruptedSavesAside(world.root, () => world.root)).toMatchObject({ ok: true });
    expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
  }
  // One set for the removal and two saves in each of three rounds make 7. The refused save of each
  // round adds none.
  expect(await compareWithJournal(world.root, world.worldUid)).toEqual({
    status: "in-sync",
    committed_sets: 7,
  });
});

// The number says how many of the three later acts are done and then cut out of the journal. Each
// act is one set, so the journal always ends with pond's first removal while the disk is further
// on.
test.each([
  ["came back from the Bin", 1],
  ["came back from the Bin and was written in", 2],
  ["came back from the Bin, was written in and removed again", 3],
])("a history that misses how an entry %s does not hold it up", async (_what, lost) => {
  const world = await trackedWorld();
  const { root, maps, save, writing } = world;
  const persist = (intent: CrossFamilyIntent) => persistCrossFamilyIntent(root, intent, maps.typeToFolder);
  const bringBack = async () => {
    const [item] = await listWorldTrash(root, maps.folderToType);
    return restoreWorldTrashItem(root, item!.id, item!.token, maps.folderToType, persist);
  };
  const remove = async () => save(await trashing(world, "pond"));
  await remove();
  // With lost at 2, for example, pond is brought back and written in, and both sets are then cut
  // away.
  for (const act of [bringBack, async () => save(await writing("pond", "More.")), remove].slice(0, lost)) {
    expect(await act()).toMatchObject({ ok: true });
  }
  for (let sets = 0; sets < lost; sets++) await withoutLastSet(world);
  await setInterruptedSavesAside(root, () => root);
  // Only after all three acts is pond in the Bin again, and it has to be brought back before it
  // can be written in. In the other cases the file is already there.
  expect(lost < 3 || (await bringBack()).ok).toBe(true);
  expect(await save(await writing("pond", "Again."))).toMatchObject({ status: "saved" });
  expect(await compareWithJournal(root, world.worldUid)).toMatchObject({ status: "in-sync" });
});

test("what a backup brings back after it was deleted for good is saved under an identity of its own", async () => {
  const world = await trackedWorld();
  const paths = ["places/mill.md", "places/pond.md"];
  const backup = await Promise.all(paths.map(world.read));
  for (const id of ["mill", "pond"]) {
    // Takes the member for a removal and changes its action, so the entry is deleted for good and
    // not moved to the Bin.
    const removal = { ...(await trashing(world, id)), action: "delete" } as CrossFamilyMember;
    expect(await world.save(removal)).toMatchObject({ ok: true });
  }
  await rm(join(world.root, ".trash"), { recursive: true });
  // Writes the old bytes back with the old identities, which the history has recorded as deleted
  // for good.
  for (const [index, path] of paths.entries()) await writeFile(join(world.root, path), backup[index]!);

  // Mill is written in and pond removed in one save, so both uses of a spent identity are tried
  // together.
  const saved = await world.save(await world.writing("mill", "Again."), await trashing(world, "pond"));
  expect(saved).toMatchObject({ status: "saved" });
  // Takes the identity from the backup's text. The saved file must have one of the same form that
  // is not this one.
  const [, spent] = /object_uid: (\S+)/.exec(backup[0]!)!;
  expect(await world.read("places/mill.md")).toMatch(/object_uid: [-0-9a-f]{36}\n---\nAgain\./);
  expect(await world.read("places/mill.md")).not.toContain(spent);
});

test("a file that is written over between its landing and its proof is not committed", async () => {
  const world = await trackedWorld();
  const { clearRecoveryIntent } = records;
  // Clears the record for real and only then changes the file. The landing is over by this point,
  // so nothing but the comparison with the recorded hash can notice the foreign text.
  vi.spyOn(records, "clearRecoveryIntent").mockImplementationOnce(async (...given) => {
    await clearRecoveryIntent(...given);
    await appendFile(join(world.root, "places/mill.md"), "Theirs.");
  });
  expect(await world.save(await world.writing("mill", "Ours."))).toMatchObject({
    status: "interrupted-recoverable",
  });
  // A committed set would claim bytes that are not on disk, so the set has to stay open.
  expect(await world.states()).toEqual(["open"]);
});

test("a save whose file another program holds open is refused alone, and the next one is recorded", async () => {
  const world = await trackedWorld();
  // Taken before the spy is in place. This mock stays active, so a call to fs.renameSync from
  // inside it would call the mock again without end.
  const { renameSync } = fs;
  // Fails each rename onto mill.md, however often it is tried, and lets all others through, so the
  // journal and its state can still be written.
  vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (String(to).endsWith("mill.md")) throw Object.assign(new Error("held"), { code: "EBUSY" });
    renameSync(from, to);
  });
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({
    status: "write-failed",
    error: expect.stringContaining("Another program is using the file"),
  });
  // The mock would refuse the second save too, so it is lifted here and not left to afterEach.
  vi.restoreAllMocks();
  expect(await world.save(await world.writing("mill", "New."))).toMatchObject({ status: "saved" });
  // The refused save closed its own set, so the next one did not have to settle anything first.
  expect(await world.states()).toEqual(["abandoned", "committed"]);
});
