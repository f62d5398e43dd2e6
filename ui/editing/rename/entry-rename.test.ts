/*
 * Runs renames against a fake bridge and the real world store, from the preview to the files, the
 * loaded entries and the kept drafts. Each test starts with a mill and an inn whose text links to
 * it, and then changes how the fake answers or what it holds. Together they check that a refused
 * save leaves the files alone, that later failures are only reported, and that a change of world
 * stops links from being followed.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { keepDraft, loadKeptDraft, recoveryDraftKey, setDraftDatabase } from "../../store/kept-drafts.ts";
import { FAKE_WORLD, type FakeBridge, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { applyEntryRename, buildRenamePreview, followMovedEntry } from "./entry-rename.ts";

const OTHER_WORLD = "/worlds/other";

let core: FakeBridge;
beforeEach(async () => {
  setDraftDatabase(createMemoryDraftDatabase());
  core = installFakeBridge({
    entries: [
      { type: "place", fields: { id: "mill" }, body: "A mill." },
      { type: "place", fields: { id: "inn" }, body: "Beside [[mill]]." },
    ],
  });
  // The usual answer for the step after the save; a test that needs a failure there replaces it.
  core.answer("entryRenameFollowUp", () => async () => ({ worldPaths: [], changed: ["pins"], failed: [] }));
  await useWorldStore.getState().loadInto(FAKE_WORLD);
});
afterEach(async () => {
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Looks in the store anew at each call, so the same id can be compared before and after a rename.
 */
const entry = (id: string) => useWorldStore.getState().getEntryById(id, "place");
const preview = () => buildRenamePreview(entry("mill")!, "old-mill");

test("lands as one save; what fails after it is told and undoes nothing", async () => {
  // The follow-up runs once the save has landed, so its failure ends up in `followUp.failed` while
  // the outcome stays ok. The one link counted is the inn's.
  core.answer("entryRenameFollowUp", () => () => Promise.reject(new Error("the core was busy")));
  expect(await applyEntryRename(await preview(), "place")).toEqual({
    ok: true,
    links: 1,
    followUp: { changed: [], failed: ["the follow-up"] },
  });
  expect(core.requestsOf("crossFamilySaveIntent")).toHaveLength(1);
  expect(core.file("place", "mill")).toBeUndefined();
  expect([entry("mill"), entry("old-mill")?.body, entry("inn")?.body]).toEqual([
    undefined,
    "A mill.",
    "Beside [[old-mill]].",
  ]);
});

test("changes nothing when a file that names the entry was written meanwhile", async () => {
  const planned = await preview();
  // Written straight into the fake's file, behind the back of the store. The preview still holds
  // the token of the older text, so the save is refused.
  core.file("place", "inn")!.body = "Burnt down, like [[mill]].";
  expect(await applyEntryRename(planned, "place")).toEqual({
    ok: false,
    message: "Something changed while you were looking. Nothing was changed. Preview again.",
  });
  expect(core.file("place", "mill")).toBeDefined();
  // The follow-up belongs to the landing, so a refused save must not ask for it.
  expect(core.requestsOf("entryRenameFollowUp")).toEqual([]);
});

test("says which file the disk did not give out", async () => {
  const reason = "Another program holds inn.md at the moment.";
  // This error carries no status, so the general sentence is used and the reason is put after it.
  core.answer("crossFamilySaveIntent", () => () => Promise.reject(new Error(reason)));
  expect(await applyEntryRename(await preview(), "place")).toEqual({
    ok: false,
    message: `The file name could not be changed. Nothing was changed. ${reason}`,
  });
});

test("changes that were kept and never saved go along, with their links and under the new name", async () => {
  // Keeps a draft as if typed over the loaded version: `loadedAs` is the token of that version,
  // and only the body differs.
  const keep = (id: string, body: string) =>
    keepDraft(recoveryDraftKey(FAKE_WORLD, "place", id), {
      loadedAs: entry(id)!.byteHash,
      entry: entry(id)!.entry,
      body,
    });
  keep("mill", "A mill on the river.");
  keep("inn", "Beside [[mill]], and loud.");
  await applyEntryRename(await preview(), "place");

  for (const [id, body] of [
    ["old-mill", "A mill on the river."],
    ["inn", "Beside [[old-mill]], and loud."],
  ] as const) {
    const draft = await loadKeptDraft(recoveryDraftKey(FAKE_WORLD, "place", id));
    expect(draft).toMatchObject({ body, entry: { id } });
    // The draft must now rest on the token of the version just saved, not on the one it was typed
    // over.
    expect(draft!.loadedAs).toBe(entry(id)!.byteHash);
  }
  // Nothing may stay behind under the old name.
  expect(await loadKeptDraft(recoveryDraftKey(FAKE_WORLD, "place", "mill"))).toBeNull();
});

test("a world that is opened while links follow a name from another computer keeps its own", async () => {
  // Starts again with a world where the file already has its new name, and a second world whose
  // inn links to the old one.
  core.uninstall();
  core = installFakeBridge({
    entries: [{ type: "place", fields: { id: "old-mill", object_uid: "m" } }],
    worlds: { [OTHER_WORLD]: [{ type: "place", fields: { id: "inn" }, body: "Beside [[mill]]." }] },
  });
  const { loadInto } = useWorldStore.getState();
  await loadInto(FAKE_WORLD);
  // Opens the other world while the preview is reading its lists, which is after
  // `followMovedEntry` has marked the open world. Once the path has changed, further lists are
  // answered as usual.
  core.answer("oneFileListWithTokens", (list) => async (kind) => {
    if (useWorldStore.getState().path === FAKE_WORLD) await loadInto(OTHER_WORLD, { activate: true });
    return list(kind);
  });
  await followMovedEntry({ objectUid: "m", fromPath: "places/mill.md", toPath: "places/old-mill.md" });
  // The other world has no old-mill, so its link must stay as written.
  expect(entry("inn")?.body).toBe("Beside [[mill]].");
  expect(core.requestsOf("entryRenameFollowUp")).toEqual([]);
});
