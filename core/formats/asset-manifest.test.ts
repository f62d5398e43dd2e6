/*
 * Checks how the asset manifest is written, parsed, loaded, changed and merged, and how asset uids
 * are taken off and put on image references. Most tests work on text in memory: `fileOf` lets the
 * code under test write a valid manifest, which a test then damages or extends by replacing text,
 * so these edits depend on the written layout. Only the loading test touches the disk, in a
 * temporary folder of its own.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";

import type { AssetRecord } from "../../common/assets.ts";
import {
  assetManifestPath,
  attachImageRefAssetUids,
  loadAssetManifest,
  mergeAssetManifests,
  parseAssetManifestText,
  prepareAssetManifestBytes,
  stripImageRefAssetUids,
} from "./asset-manifest.ts";

/**
 * Only the first eight characters differ, so `uid("1")` starts with `11111111-`, which a test
 * below damages, and the first character alone tells rows apart in the merge test.
 */
const uid = (digit: string) => `${digit.repeat(8)}-1111-4111-8111-111111111111`;
const record = (digit: string, place: string, source?: string): AssetRecord => ({
  asset_uid: uid(digit),
  sha256: "ab".repeat(32),
  path: place,
  kind: "image",
  imported_at: "2026-01-02T03:04:05.678Z",
  ...(source !== undefined && { source }),
});

function fileOf(...records: AssetRecord[]): string {
  const prepared = prepareAssetManifestBytes(
    null,
    records.map((one) => ({ op: "add", record: one })),
  );
  // A fixture that cannot be built stops with its own reason, not with a puzzling comparison
  // later.
  if (!prepared.ok) throw new Error(prepared.reason);
  return prepared.bytes;
}

test("reads back what it wrote", () => {
  const records = [record("1", "images/a.png", "pack:x:a.png"), record("2", "images/b.png")];
  expect(parseAssetManifestText(fileOf(...records))).toEqual({ state: "valid", assets: records });
});

// Each `replace` changes just the first match and so a single field: `ABab` puts two of the 64
// digits in upper case. The last case moves the second record onto the first one's path, and the
// fault is reported at index 1, counted from zero.
test.each([
  ["", "not a YAML mapping"],
  ["other: 1\n", "`assets` is not a list"],
  ["assets:\n  - plain\n", "assets[0] is not a mapping"],
  [fileOf(record("1", "a")).replace("11111111-", "1111111A-"), "assets[0].asset_uid is malformed"],
  [fileOf(record("1", "a")).replace("abab", "ABab"), "assets[0].sha256 is malformed"],
  [fileOf(record("1", "a")).replace("path: a", 'path: ""'), "assets[0].path is missing"],
  [fileOf(record("1", "a")).replace("image", "film"), "assets[0].kind is not image|attachment"],
  [fileOf(record("1", "a"), record("2", "b")).replace("path: b", "path: a"), "duplicate path a (assets[1])"],
])("names the first problem of a damaged file", (text, reason) => {
  expect(parseAssetManifestText(text)).toEqual({ state: "invalid", reason });
  expect(prepareAssetManifestBytes(text, [])).toEqual({
    ok: false,
    reason: `the asset manifest is not valid (${reason}), and an invalid manifest is never rewritten`,
  });
});

test("a missing file is absent, an unreadable one is not", async () => {
  const root = await mkdtemp(path.join(tmpdir(), "asset-manifest-"));
  try {
    expect(await loadAssetManifest(root)).toEqual({ state: "absent" });
    // A directory in the manifest's place makes the read fail for a reason other than absence. Its
    // parents are created too and outlive the `rm`, so the file can be written there afterwards.
    await mkdir(assetManifestPath(root), { recursive: true });
    expect(await loadAssetManifest(root)).toMatchObject({
      state: "invalid",
      reason: expect.stringMatching(/^could not read: /),
    });
    await rm(assetManifestPath(root), { recursive: true });
    await writeFile(assetManifestPath(root), "assets: []\n");
    expect(await loadAssetManifest(root)).toEqual({ state: "valid", assets: [] });
  } finally {
    await rm(root, { recursive: true, force: true });
  }
});

test("keeps keys it does not know through every change", () => {
  // One unknown key goes into the row, at the indentation of its neighbours, and one to the top
  // level. The update names `b.png`, the path the relocation has just set, so the changes must
  // apply in turn.
  const current = fileOf(record("1", "a.png")).replace("path:", "note: mine\n    path:") + "later: 7\n";
  const prepared = prepareAssetManifestBytes(current, [
    { op: "relocate", assetUid: uid("1"), fromPath: "a.png", toPath: "b.png" },
    { op: "update", assetUid: uid("1"), sha256: "cd".repeat(32), path: "b.png", kind: "attachment" },
  ]);
  expect(prepared).toMatchObject({
    assets: [{ ...record("1", "b.png"), sha256: "cd".repeat(32), kind: "attachment" }],
    bytes: expect.stringMatching(/note: mine[^]*later: 7/),
  });
});

test("refuses a change of a row that is no longer where the writer saw it", () => {
  const current = fileOf(record("1", "a.png"));
  const moved = `asset ${uid("1")} is not recorded at old.png any more`;
  expect(
    prepareAssetManifestBytes(current, [
      { op: "relocate", assetUid: uid("1"), fromPath: "old.png", toPath: "b.png" },
    ]),
  ).toEqual({ ok: false, reason: moved });
  expect(prepareAssetManifestBytes(current, [{ op: "remove", assetUid: uid("1"), path: "old.png" }])).toEqual(
    { ok: false, reason: moved },
  );
});

test("a path is taken over only after its old row is removed", () => {
  const current = fileOf(record("1", "a.png"));
  const add = { op: "add", record: record("2", "a.png") } as const;
  expect(prepareAssetManifestBytes(current, [add])).toEqual({
    ok: false,
    reason: "the change would leave the asset manifest invalid (duplicate path a.png (assets[1]))",
  });
  expect(
    prepareAssetManifestBytes(current, [{ op: "remove", assetUid: uid("1"), path: "a.png" }, add]),
  ).toMatchObject({ ok: true, assets: [record("2", "a.png")] });
});

test("two copies become one: the row that is true of its file, then the pack's, and else theirs", () => {
  // Here a pack pushed the person's coast aside, which they retouched since, and there an older row still has its place.
  const ours = [
    record("1", "coast-kept.png"),
    record("2", "coast.png", "pack:x:coast.png"),
    record("3", "a"),
  ];
  const theirs = [record("1", "coast.png"), record("4", "b"), record("5", "a"), record("6", "quay.png")];
  // For `coast.png` our row 2 is true through its source and theirs is not, so 2 stays, and uid 1
  // keeps its place at `coast-kept.png`. For `a` both rows are true and neither has a source, so
  // their 5 wins over 3; for `quay.png` neither is true, and their 6 wins over 7.
  const untrue = ["coast.png", "coast-kept.png", "quay.png"];
  const isTrue = ({ path: place, source }: AssetRecord) => source !== undefined || !untrue.includes(place);
  const merged = mergeAssetManifests(fileOf(...ours, record("7", "quay.png")), fileOf(...theirs), isTrue);
  // A merge that gave `null` becomes an empty text, which does not parse as a manifest, so the
  // rows stay empty and the comparison fails.
  const state = parseAssetManifestText(merged ?? "");
  const rows = state.state === "valid" ? state.assets : [];
  expect(rows.map(({ asset_uid, path: place }) => `${asset_uid[0]} ${place}`)).toEqual([
    "4 b",
    "5 a",
    "6 quay.png",
    "2 coast.png",
    "1 coast-kept.png",
  ]);
  expect(mergeAssetManifests("damaged", fileOf(...theirs), isTrue)).toBeNull();
});

test("no foreign identity survives on the pictures of an arriving entry", () => {
  const arriving = { images: ["old.png", { path: "a.png", asset_uid: "foreign", caption: "A" }, null] };
  // The map knows only `b.png`, which no picture uses, so the foreign uid must be gone and nothing
  // put in its place. The bare string and the `null` must come through both steps untouched.
  const own = attachImageRefAssetUids(stripImageRefAssetUids(arriving), new Map([["b.png", uid("1")]]));
  expect(own).toEqual({ images: ["old.png", { path: "a.png", caption: "A" }, null] });
  expect(attachImageRefAssetUids(own, new Map([["a.png", uid("1")]]))["images"]).toContainEqual({
    path: "a.png",
    caption: "A",
    asset_uid: uid("1"),
  });
});
