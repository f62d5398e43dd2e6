/*
 * Checks how the stores of a world's reference data and settings behave when reads and saves
 * overlap, when a file changed underneath them, and when another world is opened midway. The
 * stores are shared module state, driven without a screen against a fake core whose answers a test
 * can delay, refuse or replace. The fake is installed anew and the world's stores are reset around
 * each test. The tests that set the world's path or the view filter to something else put it back
 * themselves at their end.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import type { CalendarDefinition } from "../../common/calendars.ts";
import type { RelationshipEdge } from "../../common/relationships.ts";
import { useNamingIgnoresStore } from "../editing/warnings/finding-stores.ts";
import { useCalendarsStore } from "./calendars-store.ts";
import { draftFor, newDraft } from "./edit-drafts.ts";
import { findMirrorEdge, planEdgePairNotes } from "./edge-pairs.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { useGitStore } from "./git-store.ts";
import { useRelationshipEdgesStore } from "./relationship-edges-store.ts";
import { useSchemasStore } from "./schemas-store.ts";
import { useSettingsStore } from "./settings-store.ts";
import { installFakeBridge, type FakeBridge } from "./testing/fake-bridge.ts";
import { useVariablesStore } from "./variables-store.ts";
import { useWorldManifestStore } from "./world-identity-store.ts";
import { useWorldProfileStore, EMPTY_WORLD_PROFILE } from "./world-profile-store.ts";
import { resetWorldStores } from "./world-reset.ts";
import { useWorldStore } from "./world-store.ts";

let core: FakeBridge;

beforeEach(() => {
  core = installFakeBridge();
});

afterEach(() => {
  resetWorldStores();
  core.uninstall();
});

test("the answer of the latest read is the one that stays", async () => {
  // Collects the resolvers of the reads, so that the test decides in which order they are
  // answered.
  const answers: ((types: string[]) => void)[] = [];
  core.answer(
    "readEventTypes",
    () => () =>
      new Promise((resolve) =>
        answers.push((ids) =>
          resolve({ types: ids.map((id) => ({ id, name: id, fill: "", stroke: "" })), token: "t" }),
        ),
      ),
  );
  const store = useEventTypesStore.getState();
  const reads = [store.refresh(), store.refresh()];
  // The later read is answered first. A store that took whatever arrives last would end with
  // "old".
  answers[1]!(["new"]);
  answers[0]!(["old"]);
  await Promise.all(reads);
  expect(useEventTypesStore.getState().types).toMatchObject([{ id: "new" }]);
});

test("a read that began before a save does not bring the old list back", async () => {
  // This is the getter itself, not a state: each `store()` sees the current token, where a state
  // kept from earlier would still hold the old one.
  const store = useEventTypesStore.getState;
  await store().load();
  let answerLate!: () => void;
  const isLate = new Promise<void>((resolve) => (answerLate = resolve));
  // The list is read at once and only its delivery is held back, so what arrives after the save is
  // the content from before it.
  core.answer("readEventTypes", (read) => async () => {
    const answer = await read();
    await isLate;
    return answer;
  });
  const reading = store().refresh();
  const battle = { id: "battle", name: "Battle", fill: "", stroke: "" };
  const token = await store().save([battle], store().token!);
  answerLate();
  await reading;
  expect(store()).toMatchObject({ types: [battle], status: "ready" });
  // The next save is made over the last one.
  expect(await store().save([], store().token!)).not.toBeNull();
  expect(token).not.toBeNull();
});

test("whoever has the types read again gets the newest, though another read has overtaken theirs", async () => {
  const answers: ((id: string) => void)[] = [];
  core.answer(
    "oneFileListWithTokens",
    () => () =>
      new Promise((resolve) => answers.push((id) => resolve({ items: [{ id }], tokens: { [id]: id } }))),
  );
  const reloading = useSchemasStore.getState().reload();
  const other = useSchemasStore.getState().refresh();
  answers[0]!("old");
  // Lets the reload deal with "old" while the newer read is still open. It must not settle on that
  // answer.
  await new Promise((resolve) => setTimeout(resolve));
  answers[1]!("new");
  await other;
  // The reload's own read answered "old", yet its promise gives the list of the read that overtook
  // it.
  expect((await reloading).tokens).toEqual({ new: "new" });
});

test("a refused list of event types is shown as it is on the disk, with the reason", async () => {
  const store = useEventTypesStore.getState;
  await store().load();
  // Changes the fake's disk behind the store's back, so the token that the store holds no longer
  // fits.
  core.openWorld().eventTypes = [{ id: "battle" }];
  // A refusal does not throw here: the save answers null, and the reason stands in `refusal`
  // beside the list as read again.
  expect(await store().save([], store().token!)).toBeNull();
  expect(store()).toMatchObject({
    types: [{ id: "battle" }],
    refusal: expect.stringContaining("changed on disk"),
  });
});

test("the world's profile is saved over the one that was read, and over no other", async () => {
  const store = useWorldProfileStore.getState;
  core.openWorld().singletons["world-profile"] = EMPTY_WORLD_PROFILE;
  await store().save({ ...EMPTY_WORLD_PROFILE, world_type: "rpg" });
  expect(store().profile.world_type).toBe("rpg");
  // Another program's change: the store still goes by the profile that it saved, so its next save
  // must be refused, not written over "horror".
  core.openWorld().singletons["world-profile"] = { ...EMPTY_WORLD_PROFILE, genre: "horror" };
  await expect(store().save(EMPTY_WORLD_PROFILE)).rejects.toThrow("changed on disk");
});

test("a profile is not saved into the world that was opened while its own was still read", async () => {
  const store = useWorldProfileStore.getState;
  // Both worlds answer with the same profile and token, so the token cannot tell them apart. Only
  // a check of the world itself can stop the save.
  const listing = { items: EMPTY_WORLD_PROFILE, token: "a".repeat(64) };
  let answerFirst: (answer: typeof listing) => void;
  // The first read hangs until `answerFirst` is called; once this list is empty, later reads are
  // answered at once.
  const answers = [new Promise<typeof listing>((resolve) => (answerFirst = resolve))];
  core.answer("singletonsListWithToken", () => async () => answers.shift() ?? listing);
  useWorldStore.setState({ path: "/worlds/one" });

  // Not awaited: the save needs the profile read first and hangs on it while the other world is
  // opened and loaded. The late answer then lets it go on, and it has to notice the switch before
  // it asks the core to write.
  const saving = store().save({ ...EMPTY_WORLD_PROFILE, genre: "horror" });
  resetWorldStores();
  useWorldStore.setState({ path: "/worlds/two" });
  await store().load();
  answerFirst!(listing);
  await expect(saving).rejects.toMatchObject({ status: "draft-mismatch" });
  expect(core.requestsOf("worldProfileSet")).toEqual([]);
  useWorldStore.setState({ path: null });
});

const edge = (id: string, mirror_of?: string): RelationshipEdge => ({
  id,
  from_entry_id: "ann",
  to_entry_id: "bob",
  type: "friend",
  score: 0,
  created_at: "",
  updated_at: "",
  ...(mirror_of && { mirror_of }),
});

test("notes of a pair that changed meanwhile present what the screen started from", async () => {
  const store = useRelationshipEdgesStore.getState;
  const pair = [edge("one", "two"), edge("two", "one")];
  await store().saveEdges(pair, { one: newDraft(), two: newDraft() });
  // Takes a picture of the store at this moment: the first edge, its partner, and a draft for each
  // edge made with the token held now. Calling it again later gives the newer state.
  const planOf = () => {
    const [first] = store().edges;
    const partner = findMirrorEdge(first!, store().edges);
    const { edges, tokens } = store();
    const drafts = Object.fromEntries(edges.map(({ id }) => [id, draftFor(id, tokens[id])]));
    return { edge: first!, partner, drafts };
  };
  const held = planOf();
  // Somebody else's save, made with the same drafts. It succeeds, and from here on the tokens in
  // `held` are out of date.
  await store().saveEdges(
    pair.map((one) => ({ ...one, notes: "theirs" })),
    held.drafts,
  );

  // The plan is made from what the screen held and what is there now. The notes are trimmed and
  // set on both edges, but the drafts still carry the tokens from the start, so the save is
  // refused and "theirs" is not lost.
  const { planned, drafts } = planEdgePairNotes(held, planOf(), " mine ")!;
  expect([planned.edge.notes, planned.partner?.notes]).toEqual(["mine", "mine"]);
  await expect(store().saveEdges([planned.edge, planned.partner!], drafts)).rejects.toMatchObject({
    status: "editor-stale",
  });
  // With no pair left to write to, there is no plan.
  expect(planEdgePairNotes(held, undefined, "mine")).toBeNull();
});

test("what a screen saves by itself goes into the world's git history", async () => {
  // From this answer the git store learns that the world is a repository. The fake's other status
  // values are kept.
  core.answer("gitStatus", (original) => async () => ({ ...(await original()), isRepo: true }));
  await useGitStore.getState().load();
  const calendar = { id: "tides", name: "Tides" } as CalendarDefinition;
  const edge = { id: "e1" } as RelationshipEdge;
  await useRelationshipEdgesStore.getState().saveEdges([edge], { e1: newDraft() });
  await useCalendarsStore.getState().save(calendar, newDraft());
  // Bare answers are enough for these three, since the test looks only at the commits that follow.
  core.answer("variablesSave", () => async () => []);
  core.answer("namingIgnoresSave", () => async () => []);
  core.answer("worldIdentityAdopt", () => async () => ({
    ok: true,
    status: { state: "no-manifest", path: "" },
  }));
  await useVariablesStore.getState().load();
  await useVariablesStore.getState().save({ name: "tide", type: "boolean", scope: "global" });
  await useEventTypesStore.getState().load();
  const { types, token, save } = useEventTypesStore.getState();
  // Refused for its token, so it must leave no commit: "Save event types" appears once below, for
  // the save after it. Nothing was written, so the token taken before still fits there.
  await save([], "of an older version");
  await save(types, token!);
  await useWorldProfileStore.getState().save(EMPTY_WORLD_PROFILE);
  await useNamingIgnoresStore.getState().upsertIgnore({ phrase: "Old Tom" });
  await useWorldManifestStore.getState().adopt();
  // Polled, because commits may still be under way when the saves have resolved. The list is
  // compared whole, so an extra commit or another order fails too.
  await expect
    .poll(() => core.requestsOf("gitCommitPaths"))
    .toEqual([
      [["relationships/e1.yaml"], "Save relationship e1"],
      [["calendars/tides.yaml"], "Save calendar Tides"],
      [["_world/variables.yaml"], "Save variable tide"],
      [["event-types.json"], "Save event types"],
      [["_config/world-profile.yaml"], "Save the world's type and genre"],
      [["_config/naming-ignores.yaml"], "Save what the checks ignore"],
      [["_world/world.yaml"], "Save the world's identity"],
    ]);
});

test("what was saved while another world was opened is not committed in that one", async () => {
  core.answer("gitStatus", (original) => async () => ({ ...(await original()), isRepo: true }));
  await useGitStore.getState().load();
  // The file is written first and the other world opened before the answer gets back, which is the
  // moment when a commit could go to the wrong world.
  core.answer("calendarsSave", (save) => async (calendar, token) => {
    const saved = await save(calendar, token);
    useWorldStore.setState({ path: await core.bridge.setDoverodizFolder("/worlds/other") });
    return saved;
  });
  const { save } = useCalendarsStore.getState();
  await save({ id: "tides", name: "Tides" } as CalendarDefinition, newDraft());
  // Gives the fake its own answer back, so the second save does not switch worlds again.
  core.answer("calendarsSave", (original) => original);
  // Commits are made in turn, so this one comes after any other.
  await save({ id: "moons", name: "Moons" } as CalendarDefinition, newDraft());
  await expect
    .poll(() => core.requestsOf("gitCommitPaths"))
    .toEqual([[["calendars/moons.yaml"], "Save calendar Moons"]]);
  useWorldStore.setState({ path: null });
});

// "one" names "two" as its mirror, but "two" names "three". A pair counts only when each edge
// points at the other.
test("a partner that points elsewhere is no partner", () => {
  expect(findMirrorEdge(edge("one", "two"), [edge("two", "three")])).toBeUndefined();
});

test("a setting that cannot be saved is taken back, unless it was changed again", async () => {
  const settings = useSettingsStore.getState;
  core.answer(
    "updateView",
    (update) => (next) =>
      next.worldFilter === "refused" ? Promise.reject(new Error("disk full")) : update(next),
  );
  // Not awaited, so the next line sees the new value while the core has yet to refuse it.
  const refused = settings().updateView({ worldFilter: "refused" });
  expect(settings().view.worldFilter).toBe("refused");
  await expect(refused).rejects.toThrow("disk full");
  expect(settings().view.worldFilter).toBe("all");

  // The second change is made before the refusal of the first comes back. Taking the first one
  // back must then leave "north" alone and not restore "all".
  const changes = [
    settings().updateView({ worldFilter: "refused" }),
    settings().updateView({ worldFilter: "north" }),
  ];
  // The first change rejects, so `Promise.all` would fail the test here.
  await Promise.allSettled(changes);
  expect(settings().view.worldFilter).toBe("north");
  await settings().updateView({ worldFilter: "all" });
});
