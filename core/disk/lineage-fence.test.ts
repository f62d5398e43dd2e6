/*
 * Runs the lineage fence against real files, so that the folder walk, the reading of records and
 * the choice of a route are checked as one chain. Every test starts with an empty temporary world
 * in `root`, lays evidence into it with `history`, and then asks for the state, the route, the
 * write preview or the opening verdict. Calls of `history` add up within a test, so a later
 * question is answered from the earlier files and the new ones together.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import {
  NEWER_HISTORY_FORMAT_MESSAGE,
  persistenceRouteOf,
  readLineageActivation,
  worldOpenCompatibility,
  worldWritePreview,
} from "./lineage-fence.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "lineage-"));
});
// The promise is returned so that the runner waits for the removal before it goes on.
afterEach(() => rm(root, { recursive: true, force: true }));

/** Writes files below `.halvek`; a name that ends in "/" makes a folder. */
async function history(files: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    const target = path.join(root, ".halvek", name);
    // For "a/revision-state.json/" the name itself becomes a folder, while for
    // "a/revision-state.json" only "a" is made. `recursive` also lets several files share a folder
    // that already exists.
    await mkdir(name.endsWith("/") ? target : path.dirname(target), { recursive: true });
    if (!name.endsWith("/")) await writeFile(target, text);
  }
}

const record = (members: object): string => JSON.stringify(members);
const routeNow = async () => persistenceRouteOf(await readLineageActivation(root));

test("a world without evidence is saved the ordinary way", async () => {
  expect(await routeNow()).toEqual({ route: "ordinary" });
  // Evidence counts only under its exact name and directly inside a subfolder: "one.json" is no
  // evidence name, "empty" holds nothing, and the journal here lies beside the subfolders, where
  // the fence does not look.
  await history({ "uid/campaigns/one.json": "{}", "empty/": "", "change-journal.log": "not in a subfolder" });
  // Following this link fails because its target is missing. That has to be skipped, since
  // reporting it as unreadable would refuse every save in the world.
  await symlink(path.join(root, "gone"), path.join(root, ".halvek", "dangling"));
  expect(await routeNow()).toEqual({ route: "ordinary" });
});

test("a plain file named like the history folder is no history", async () => {
  // Listing a plain file fails with ENOTDIR rather than ENOENT, and this too has to mean "no
  // folders" instead of "unreadable".
  await writeFile(path.join(root, ".halvek"), "");
  expect(await readLineageActivation(root)).toEqual({ state: "not-activated" });
});

test("a history that this build may extend is tracked, also through a link", async () => {
  await history({
    "uid/revision-state.json": "{}",
    "uid/lineage-activation.json": record({ minimum_reader: 2 }),
  });
  // The evidence follows the order of `LINEAGE_EVIDENCE_FILES`, not the order of writing, so the
  // record comes first. The journal is absent, which does not matter: one folder with one record
  // asking for reader 2 is enough for the tracked route.
  const activation = {
    state: "activated",
    evidence: [".halvek/uid/lineage-activation.json", ".halvek/uid/revision-state.json"],
    minimumReader: 2,
  };
  expect(await routeNow()).toEqual({ route: "tracked", activation, historyUid: "uid" });
  expect(await worldWritePreview(root)).toEqual({ writable: true });

  // The link is followed but listed under its own name, so the same files are found once below
  // "uid" and once below "zz". Two records in two folders are no longer one history, and the route
  // turns to refused.
  await symlink(path.join(root, ".halvek", "uid"), path.join(root, ".halvek", "zz"));
  expect((await routeNow()).route).toBe("refused");
});

// In all these cases evidence exists and nothing is unreadable or malformed, so the state is
// "activated" and the refusal comes from `persistenceRouteOf`. A folder in a file's place still
// counts as evidence, because only its presence is checked. A record without a reader is taken as
// 0 and falls short of 2, just as 1 does.
test.each<[name: string, files: Record<string, string>, why: string]>([
  ["a journal without a record", { "a/change-journal.log": "" }, "not as Tavro left it"],
  ["a folder in the place of a history file", { "a/revision-state.json/": "" }, "not as Tavro left it"],
  ["a record that names no reader", { "a/lineage-activation.json": "{}" }, "did not start"],
  [
    "a record of an earlier reader",
    { "a/lineage-activation.json": record({ minimum_reader: 1 }) },
    "did not start",
  ],
  [
    "histories in two folders",
    { "a/lineage-activation.json": record({ minimum_reader: 2 }), "b/change-journal.log": "" },
    "not as Tavro left it",
  ],
])("%s counts as a history that nothing may write to", async (_, files, why) => {
  await history(files);
  expect(await routeNow()).toMatchObject({ route: "refused", activation: { state: "activated" } });
  expect(await worldWritePreview(root)).toMatchObject({ message: expect.stringContaining(why) });
});

// A `minimum_reader` of null is invalid, not absent, because the key itself is what counts. The
// reader is checked before the state: with reader 3 and state "later", the newer reader is
// reported and the unknown state is never looked at. Unknown states are shown as JSON, hence
// quotes around "paused" and none around null.
test.each<[text: string, reason: string, detail: string]>([
  ["{", "malformed-record", "is not readable JSON"],
  ["[]", "malformed-record", "is not a JSON object"],
  [record({ minimum_reader: 0 }), "malformed-record", "has an invalid minimum_reader"],
  [record({ minimum_reader: null }), "malformed-record", "has an invalid minimum_reader"],
  [record({ minimum_reader: "2" }), "malformed-record", "has an invalid minimum_reader"],
  [
    record({ minimum_reader: 3, state: "later" }),
    "requires-newer-reader",
    "needs Tavro lineage reader 3; this build reads 2",
  ],
  [record({ state: "activating" }), "activating", "records an activation that was started and not finished"],
  [record({ state: "paused" }), "unknown-state", 'records a state this build does not know ("paused")'],
  [record({ state: null }), "unknown-state", "records a state this build does not know (null)"],
])("the record %s leaves the history in doubt and the world unwritten", async (text, reason, detail) => {
  await history({ "a/lineage-activation.json": text });
  const activation = {
    state: "indeterminate",
    reason,
    detail: `.halvek/a/lineage-activation.json ${detail}`,
  };
  expect(await readLineageActivation(root)).toEqual(activation);
  expect(await routeNow()).toMatchObject({
    route: "refused",
    message: expect.stringContaining("Nothing was written."),
  });
});

test("of several problems the strongest is reported, and only a newer format closes the world", async () => {
  // The first record ranks 1 as "activating". The second is a folder, so it is found but cannot be
  // read as text, which ranks 4 and wins.
  await history({
    "a/lineage-activation.json": record({ state: "activating" }),
    "b/lineage-activation.json/": "",
  });
  expect(await readLineageActivation(root)).toMatchObject({ reason: "unreadable" });
  // The world may still be opened here, although the same state would refuse a save.
  expect(await worldOpenCompatibility(root)).toEqual({ ok: true });

  // Folders "a" and "b" are still there. Reader 9 is above 2 and ranks 5, so it replaces the
  // unreadable record as the reported problem even though it is found last.
  await history({ "c/lineage-activation.json": record({ minimum_reader: 9 }) });
  expect(await worldOpenCompatibility(root)).toMatchObject({
    ok: false,
    message: NEWER_HISTORY_FORMAT_MESSAGE,
  });
  expect(await routeNow()).toMatchObject({
    message: `${NEWER_HISTORY_FORMAT_MESSAGE} Nothing was written.`,
  });
});
