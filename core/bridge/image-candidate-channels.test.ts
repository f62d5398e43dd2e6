import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";

import type { RequestHandler } from "../../runtime/index.ts";
import { turnHistoryOnIn } from "../../test/history-on.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { imageServerStandIn, paintedPicture } from "../../test/services/image-server.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { followEntryRename } from "../entries/entry-rename-follow-up.ts";
import { assetManifestPath, loadAssetManifest } from "../formats/asset-manifest.ts";
import { registerComfyIpcHandlers } from "./image-candidate-channels.ts";
import { createBridgeRegistry, noOwnerService } from "./registry.ts";

afterEach(() => vi.unstubAllEnvs());

/**
 * The fake bridge has only `handle`, which keeps each handler under its channel name, so
 * `confirmPack` is found as `comfy:confirmPack`. Handlers are called with no sender, and a verb
 * that was not registered throws at the lookup.
 */
function channelsOn(root: string) {
  const handlers = new Map<string, RequestHandler>();
  const messages = { handle: (channel: string, handler: RequestHandler) => handlers.set(channel, handler) };
  registerComfyIpcHandlers(createBridgeRegistry(messages as never, noOwnerService), {
    getWorldRoot: () => root,
  });
  return async (verb: string, request?: object) =>
    handlers.get(`comfy:${verb}`)!(undefined as never, request);
}

const oda = { entryType: "character", entryId: "oda" };
const first = { ...oda, batchN: 0, candidateIdx: 0 };
const CANDIDATE = "_assets/generated/character/oda/batch-0/candidate-00.png";
const PORTRAIT = "images/generated/character/oda.png";

test("candidates are painted, one becomes the portrait, another replaces it, and the rest are removed", async () => {
  await using standIns = await startStandIns();
  vi.stubEnv("DEVADIDOV_COMFY_HOST", (await standIns.use(imageServerStandIn)).server.url);
  await using home = await worldOnDisk({
    "characters/oda.md": "---\nname: Oda\nimages: [old.png]\n---\nHer text.\n",
  });
  const call = channelsOn(home.world);
  const batch = { ...oda, description: "Oda", presetId: "classical_high_fantasy", options: { batchSize: 1 } };

  // All three start at once for the same entry. The request with the preset `none` fails without
  // using up a number, and the other two must get 0 and 1 rather than share a folder.
  const asked = [{ ...batch, presetId: "none" }, batch, batch].map((one) => call("generateCandidates", one));
  expect(await Promise.all(asked)).toMatchObject([
    { ok: false },
    { batchId: "batch-0" },
    { batchId: "batch-1" },
  ]);
  expect(await call("listEntryBatches", oda)).toMatchObject({
    batches: [{ batchN: 0, candidatePaths: [join(home.world, CANDIDATE)] }, { batchN: 1 }],
  });

  expect(await call("promoteCandidate", first)).toMatchObject({ ok: true, frontmatterUpdated: true });
  const entry = await home.read("characters/oda.md");
  // `[^]*` also matches line breaks, so this checks the order in the whole file: the old picture
  // is kept, the portrait comes after it, and the body still follows.
  expect(entry).toMatch(/old\.png[^]*AI-generated portrait[^]*Her text\./);
  // Batch 0 is promoted again and then batch 1. The entry already lists the portrait's path, so
  // its front matter stays as it is both times, even when the picture's bytes change.
  for (const batchN of [0, 1])
    expect(await call("promoteCandidate", { ...first, batchN })).toMatchObject({
      ok: true,
      frontmatterUpdated: false,
    });
  // The manifest must hold one record for the portrait, with the hash of the picture promoted last
  // and the same uid that the entry got at the first promotion.
  const second = paintedPicture("batch-1_candidate_00.png");
  expect(await loadAssetManifest(home.world)).toMatchObject({
    assets: [
      { path: PORTRAIT, sha256: sha256OfBytes(second), asset_uid: /asset_uid: (\S+)/.exec(entry)?.[1] },
    ],
  });

  // With an unreadable manifest the promotion has to fail without touching the portrait. The last
  // line of this test proves it: the file still holds the picture of batch 1, not of batch 0.
  await writeFile(assetManifestPath(home.world), "{damaged");
  expect(await call("promoteCandidate", first)).toMatchObject({
    message: expect.stringContaining("previous portrait was kept"),
  });
  // Both batches belong to one entry, hence two files but an entry count of one.
  expect(await call("measureCandidates")).toEqual({
    ok: true,
    bytes: 2 * second.length,
    entryCount: 1,
    fileCount: 2,
  });
  expect(await call("confirmPack")).toEqual({
    ok: true,
    deletedBytes: 2 * second.length,
    deletedEntryCount: 1,
  });
  // Removing when nothing is left is a success with zeros, not a failure.
  expect(await call("confirmPack")).toEqual({ ok: true, deletedBytes: 0, deletedEntryCount: 0 });
  expect(await readFile(join(home.world, PORTRAIT))).toEqual(second);
});

test("the rest of a batch goes along when its entry gets another file name", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(imageServerStandIn);
  vi.stubEnv("DEVADIDOV_COMFY_HOST", server.url);
  // Holding back the answer on `/view` keeps the batch unfinished for as long as the test needs;
  // `goOn` releases it.
  const goOn = server.fault({ kind: "stall", on: "/view" });
  await using home = await worldOnDisk({});
  const call = channelsOn(home.world);
  const batch = { ...oda, description: "", presetId: "classical_high_fantasy", options: { batchSize: 1 } };
  const painted = call("generateCandidates", batch);
  // The rename must fall in the middle of the painting. Without this wait it could run before the
  // batch has begun, and the test would prove nothing.
  await vi.waitUntil(() => server.received.some(({ path }) => path === "/view"));
  const renamed = { type: "character", fromId: "oda", toId: "oda-vane", ambiguous: false };
  await followEntryRename(home.world, renamed);
  goOn();
  expect(await painted).toMatchObject({ ok: true });
  expect(await call("listEntryBatches", { ...oda, entryId: "oda-vane" })).toMatchObject({
    batches: [{ candidatePaths: [join(home.world, CANDIDATE.replace("oda", "oda-vane"))] }],
  });
});

test("odd requests are refused, and `images` that is no list is not lost", async () => {
  const text = "---\nname: Oda\nimages: old.png\n---\n";
  await using home = await worldOnDisk({ "characters/oda.md": text, [CANDIDATE]: "png" });
  const call = channelsOn(home.world);
  // Each request gets one step further than a plain bad one would: a name that every object
  // inherits, an id that climbs out of its folder, a number sent as text, a batch that does not
  // exist, and finally a real candidate whose entry has a text where the list of images belongs.
  expect([
    await call("generateCandidates", { ...oda, entryType: "constructor" }),
    await call("listEntryBatches", { ...oda, entryId: "../oda" }),
    await call("promoteCandidate", { ...first, batchN: "0" }),
    await call("promoteCandidate", { ...first, batchN: 4 }),
    await call("promoteCandidate", first),
  ]).toMatchObject(
    ["invalid-options", "invalid-entry-id", "invalid-entry-id", "source-missing", "frontmatter-write"].map(
      (reason) => ({ reason }),
    ),
  );
  expect(await home.read("characters/oda.md")).toBe(text);
});

test("the portrait of an entry that had the name before is not replaced, and a world's history takes the new one", async () => {
  await using home = await worldOnDisk({
    "characters/oda-vane.md": `---\nname: Oda Vane\nimages:\n  - path: ${PORTRAIT}\n---\n`,
    "characters/oda.md": "---\nname: Oda\n---\n",
    [PORTRAIT]: "hers",
    [CANDIDATE]: "png",
  });
  await turnHistoryOnIn(home.world);
  const call = channelsOn(home.world);
  // The path that `oda` would get is already listed by the other entry, so the first promotion
  // writes `oda-2.png` and lists it. The second finds that listing and leaves the front matter
  // alone.
  for (const frontmatterUpdated of [true, false])
    expect(await call("promoteCandidate", first)).toMatchObject({ ok: true, frontmatterUpdated });
  expect(await home.read(PORTRAIT)).toBe("hers");
  expect(await home.read("characters/oda.md")).toContain("images/generated/character/oda-2.png");
});

test("the removal never follows a link out of the world", async () => {
  await using home = await worldOnDisk({});
  await mkdir(join(home.dataFolder, "generated/precious"), { recursive: true });
  // The link makes `_assets/generated` lead to the folder created above, so a removal that
  // followed it would delete `precious`. The link type matters on Windows only.
  await symlink(home.dataFolder, join(home.world, "_assets"), "junction");
  expect(await channelsOn(home.world)("confirmPack")).toMatchObject({ reason: "cleanup-failed" });
  expect(await readdir(join(home.dataFolder, "generated"))).toEqual(["precious"]);
});
