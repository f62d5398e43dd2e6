/*
 * Tries switching history on against real folders: once where nothing stands in the way, then with
 * one obstacle at a time. The tests start from readyWorld, a world that owes no update, and spoil
 * just the part they are about. Where a call must change nothing, the bytes of the whole world are
 * taken before and compared after.
 */
import { mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { activateIn, giveIdentitiesIn, OWN_WORLD } from "../../../test/history-world.ts";
import { systemWritesQuiescing, withSystemWriteSlot } from "../../disk/system-write-quiesce.ts";
import { localRecordsIn } from "../../collab/outbox/local-records.ts";
import { provideCollaborationRecords } from "../../world/removal/collaboration-records.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import { bytesIn, place, temporaryWorld } from "../history-testing.ts";
import { collaboratorWithCopy } from "./history-authority.ts";
import {
  activateWorldLineage,
  lineageActivationStatus,
  recoverInterruptedLineageActivation,
} from "./turn-on-history.ts";

/**
 * The mill entry carries a stamp of the pack "rivers", but the world has no registry yet, so
 * nothing is owed until a test adds one. Identities are given once, here: an entry put in later
 * has none unless its text brings one.
 */
async function readyWorld() {
  const home = await temporaryWorld({ "places/mill.md": "---\nid: mill\nworld: pack/rivers\n---\n" });
  await giveIdentitiesIn(home.world);
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(home.world, path)), { recursive: true });
    await writeFile(join(home.world, path), text);
  };
  return { ...home, root: home.world, put };
}

test("calls that meet switch history on once, and a later one writes nothing", async () => {
  const { root } = await readyWorld();
  const [one, two] = await Promise.all([
    activateWorldLineage(root, OWN_WORLD),
    activateWorldLineage(root, OWN_WORLD),
  ]);
  // The second call gets the first one's very answer, not "already-activated", so the two shared
  // one run.
  expect([one.status, two]).toEqual(["activated", one]);
  expect(await lineageActivationStatus(root)).toMatchObject({ state: "on", origin: "owner" });
  const before = await bytesIn(root);
  expect(await activateWorldLineage(root, OWN_WORLD)).toMatchObject({ status: "already-activated" });
  expect(await bytesIn(root)).toEqual(before);
});

/**
 * Gives the guild an identity, so that its row below owes the faction update and not the identity
 * one as well.
 */
const identified = "object_uid: 00000000-0000-4000-8000-000000000001";

test.each([
  ["migration:entry-identity-backfill", "places/pond.md", place("pond")],
  [
    "migration:faction-organisation",
    "factions/guild.md",
    `---\n${identified}\nmembers: [{character: '[[a]]', role: Cook}]\n---\n`,
  ],
  ["pack-registry:membership-migration", "_packs/registry.yaml", "version: 1\npacks: [{pack_id: rivers}]"],
  ["pack-registry:membership-migration", "_config/pack-author.yaml", "pack_id: rivers"],
])("an update that is still owed keeps history off (%s)", async (id, path, text) => {
  const { root, put } = await readyWorld();
  await put(path, text);
  const answer = await activateWorldLineage(root, OWN_WORLD);
  // Becomes false when the answer is no refusal, and then the match below fails. That match also
  // compares the length of the list, so exactly one requirement may be open.
  const open =
    answer.status === "refused" && answer.requirements?.filter(({ state }) => state !== "complete");
  expect(open).toMatchObject([{ id, state: "incomplete" }]);
  expect(await lineageActivationStatus(root)).toEqual({ state: "off" });
});

// The first registry already lists the mill, so no stamp is left over. The second names the same
// pack without entries, which under version 1 is owed in the test above, but under version 7 holds
// nothing back.
test.each([
  ["lists its entries", "version: 1\npacks: [{pack_id: rivers, entry_ids: [{type: place, id: mill}]}]"],
  ["is in a list that nobody can read", "version: 7\npacks: [{pack_id: rivers, entry_ids: []}]"],
])("updates that need no consent are made on the way, and a pack that %s owes none", async (_name, packs) => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { root, put } = await readyWorld();
  // Takes away what two automatic updates had left, so history can come on only if they run again
  // on the way. The second removal has no force and would fail if the marker had not been there.
  await rm(join(root, "relationships"), { recursive: true, force: true });
  await rm(join(root, "_schemas/.do-not-delete-item-labels-applied"));
  await put("_packs/registry.yaml", packs);
  expect(await activateWorldLineage(root, OWN_WORLD)).toMatchObject({ status: "activated" });
});

test("a collaborator's copy is refused, and another folder of that world is not", async () => {
  const { root, dataFolder, folder } = await readyWorld();
  const load = await loadManifest(root);
  const worldUid = load.state === "valid" && load.manifest.world_uid;
  const services = {
    ...OWN_WORLD,
    copyRefusal: (asked: string) => collaboratorWithCopy(asked, dataFolder),
  };
  provideCollaborationRecords(localRecordsIn);
  // Uid and role stay the same and it is always root that is switched on; only the folder named in
  // the receipt changes. So the comparison of paths in collaboratorWithCopy decides between the
  // two answers.
  const askAs = async (worldRoot: string) => {
    const receipts = [{ worldUid, accountId: "bo", role: "editor", worldRoot, verifiedAtMs: 1 }];
    await writeFile(
      join(dataFolder, "halvek-collab-scope-receipts.json"),
      JSON.stringify({ formatVersion: 1, receipts }),
    );
    return activateWorldLineage(root, services);
  };
  expect(await askAs(root)).toMatchObject({ reason: "collaborator-copy" });
  expect(await askAs(folder)).toMatchObject({ status: "activated" });
});

test("no history begins over one whose state and record were lost", async () => {
  const { root, put } = await readyWorld();
  const folder = `.halvek/${await activateIn(root)}`;
  // The journal outlives its record, and its being there must be enough to stop a new history.
  await put(`${folder}/change-journal.log`, "what was saved before");
  await rm(join(root, folder, "lineage-activation.json"));
  const before = await bytesIn(root);
  expect(await activateWorldLineage(root, OWN_WORLD)).toMatchObject({ reason: "history-unavailable" });
  expect(await bytesIn(root)).toEqual(before);
});

test("no record is written through a link that leads out of the world", async () => {
  const { root, dataFolder } = await readyWorld();
  // ensureRecordDirLocked looks with lstat, which sees the link itself and not the folder behind
  // it.
  await symlink(dataFolder, join(root, ".halvek"));
  expect(await activateWorldLineage(root, OWN_WORLD)).toMatchObject({ reason: "record-folder-unsafe" });
});

test("an automatic writer that does not finish keeps history off, and may write again afterwards", async () => {
  const { root } = await readyWorld();
  // This promise never settles, so the slot stays taken for the whole test.
  void withSystemWriteSlot(root, () => new Promise(() => {}));
  // Only the timeouts are faked. setImmediate must stay real, since the loop below uses it to let
  // the disk work go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const answer = activateWorldLineage(root, OWN_WORLD);
  while (!systemWritesQuiescing(root)) await new Promise(setImmediate);
  // Ends the wait at once. It must come after the loop, when the activation has begun to hold
  // writers back.
  vi.runOnlyPendingTimers();
  // The answer is awaited before the second element is read, so false shows that the hold was
  // lifted again.
  expect([await answer, systemWritesQuiescing(root)]).toMatchObject([
    { reason: "system-writers-busy" },
    false,
  ]);
});

// The first row leaves a valid unfinished record with a journal beside it. The second drops
// activated_at, and parseActivationRecordV2 takes only an explicit null there, so the record no
// longer counts as one of ours.
test.each<[string, string, (record: Record<string, unknown>) => object]>([
  ["revision history exists beside", "change-journal.log", (record) => record],
  ["not written by this version", "notes.txt", ({ activated_at: _missing, ...record }) => record],
])("an unfinished record is kept when it may not be all there is (%s)", async (words, beside, change) => {
  const { root, put } = await readyWorld();
  const folder = `.halvek/${await activateIn(root)}`;
  const record = JSON.parse(await readFile(join(root, folder, "lineage-activation.json"), "utf8"));
  // Starts from a record that was really written and turns it back to "activating", so its other
  // fields stay valid.
  await put(
    `${folder}/lineage-activation.json`,
    JSON.stringify(change({ ...record, state: "activating", activated_at: null })),
  );
  await put(`${folder}/${beside}`, "");
  const before = await bytesIn(root);
  expect(await recoverInterruptedLineageActivation(root)).toEqual({
    kind: "kept",
    detail: expect.stringContaining(words),
  });
  expect(await activateWorldLineage(root, OWN_WORLD)).toMatchObject({ reason: "interrupted-activation" });
  expect(await bytesIn(root)).toEqual(before);
});
