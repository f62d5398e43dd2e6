/*
 * Runs the manifest and hosting record functions against real files, in a fresh temporary folder
 * for each test. Damaged or foreign files are stored as raw text, then loaded, and the manifest
 * writers must refuse them without touching a byte. The later tests follow a world through
 * creation, migration and copying, and then tie the hosting record to the uid that the manifest on
 * disk carries.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import {
  forgetWorldHosted,
  hostingRecordPath,
  loadHostingRecord,
  recordWorldHosted,
} from "./hosting-record.ts";
import {
  createManifest,
  loadManifest,
  manifestPath,
  recordIdentityMigration,
  reidentifyManifest,
} from "./world-manifest.ts";

/**
 * Both fit the lower-case version 4 shape that the validator demands, and they differ in the first
 * digit alone.
 */
const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const otherUid = "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "manifest-"));
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(root, { recursive: true, force: true });
});

/**
 * Goes around the module's own writers, so a test can store text they would not produce. The
 * parent folder is made first because a fresh root is empty.
 */
async function store(file: string, text: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, text);
}

// The reason is left out for a newer version, whose result carries the found and supported numbers
// instead. A key with no value, as in the last row, reads as null and is refused; only an absent
// identity_migration counts as 0.
test.each<[text: string, state: string, reason?: string]>([
  ["  \n", "invalid", "manifest file is empty"],
  ["# only a comment\n", "invalid", "manifest is empty"],
  ["- a\n", "invalid", "top-level value is not an object"],
  ["manifest_version: 2\n", "unsupported-version"],
  ['manifest_version: "1"\n', "invalid", "manifest_version missing or not a positive integer"],
  ["manifest_version: 0\n", "invalid", "manifest_version missing or not a positive integer"],
  [
    `manifest_version: 1\nworld_uid: ${uid.toUpperCase()}\n`,
    "invalid",
    "world_uid missing or not a valid identifier",
  ],
  [
    `manifest_version: 1\nworld_uid: ${uid}\nidentity_migration:\n`,
    "invalid",
    "identity_migration is not a non-negative integer",
  ],
])("a manifest that reads %j is %s and stays as found", async (text, state, reason) => {
  await store(manifestPath(root), text);
  expect(await loadManifest(root)).toMatchObject({ state, ...(reason && { reason }) });
  // Creation asks for an absent file, not merely an invalid one, so damage blocks it as well.
  expect(await createManifest(root)).toMatchObject({ ok: false, reason: "already-exists" });
  expect(await reidentifyManifest(root)).toMatchObject({ ok: false, reason: "not-identified" });
  expect(await readFile(manifestPath(root), "utf8")).toBe(text);
});

test("a manifest that cannot be read is not an absent one", async () => {
  // A folder in the manifest's place makes the read fail with something other than "not found".
  // Were that taken for absence, createManifest would go on to write.
  await mkdir(manifestPath(root), { recursive: true });
  expect(await loadManifest(root)).toEqual({ state: "read-error", reason: "EISDIR" });
  expect(await createManifest(root)).toMatchObject({ reason: "already-exists" });

  await rm(path.join(root, "_world"), { recursive: true });
  // Now the parent is a plain file, so the path fails one step earlier, with ENOTDIR.
  await writeFile(path.join(root, "_world"), "");
  expect(await loadManifest(root)).toEqual({ state: "read-error", reason: "ENOTDIR" });
});

test("a world gets an identity once, and a new one only as a copy", async () => {
  expect(await loadManifest(root)).toEqual({ state: "absent" });
  const created = await createManifest(root);
  // Narrows the result for the type checker and shows the reason if creation failed.
  if (!created.ok) throw new Error(created.reason);
  const first = created.manifest.world_uid;
  expect(await readFile(manifestPath(root), "utf8")).toBe(
    `world_uid: ${first}\nmanifest_version: 1\nidentity_migration: 0\n`,
  );
  expect(await createManifest(root)).toMatchObject({ ok: false });

  // Raises the level from 0 to 2, so that the copy below can show it keeps the level and changes
  // only the uid.
  expect(await recordIdentityMigration(root, 2)).toMatchObject({ ok: true });
  const copy = await reidentifyManifest(root);
  expect(copy).toMatchObject({ ok: true, previousWorldUid: first, manifest: { identity_migration: 2 } });
  expect(await loadManifest(root)).toEqual({ state: "valid", manifest: copy.ok && copy.manifest });
  // The folder must hold the manifest alone after three writes, with no temporary file left over.
  expect(await readdir(path.join(root, "_world"))).toEqual(["world.yaml"]);
});

test("a migration level climbs, and only in the world that was migrated", async () => {
  // The loader passes on only the three keys it knows, so a rewrite from its result would lose the
  // extra one. Finding it at the end shows that neither refusal wrote.
  await store(
    manifestPath(root),
    `world_uid: ${uid}\nmanifest_version: 1\nidentity_migration: 2\nextra: 1\n`,
  );
  // An equal level is refused like a lower one: 2 is not above 2.
  expect(await recordIdentityMigration(root, 2)).toEqual({
    ok: false,
    reason: "would-lower",
    current: 2,
    requested: 2,
  });
  // The request for level 2 would fail as would-lower too, but the expectation is compared first,
  // so the caller learns that the world is a different one.
  expect(
    await recordIdentityMigration(root, 2, { world_uid: otherUid, identity_migration: 2 }),
  ).toMatchObject({
    reason: "changed-since-preflight",
    found: { world_uid: uid, identity_migration: 2 },
  });
  expect(await readFile(manifestPath(root), "utf8")).toContain("extra");
});

test("hosting is recorded for the world in the folder and can be forgotten twice", async () => {
  expect(await recordWorldHosted(root, "2026-01-02T03:04:05.006Z")).toEqual({
    ok: false,
    message: "this world has no valid identity to record hosting against",
  });
  // Without identity_migration the manifest is still valid, at level 0, which is enough to record
  // hosting.
  await store(manifestPath(root), `world_uid: ${uid}\nmanifest_version: 1\n`);
  const recorded = await recordWorldHosted(root, "2026-01-02T03:04:05.006Z");
  expect(await loadHostingRecord(root, uid)).toEqual({
    state: "hosted",
    record: recorded.ok && recorded.record,
  });
  // The record carries the uid from the manifest, so asking on behalf of another world names both
  // instead of answering "hosted".
  expect(await loadHostingRecord(root, otherUid)).toEqual({
    state: "mismatched-world",
    found: uid,
    expected: otherUid,
  });
  expect(await forgetWorldHosted(root)).toEqual({ ok: true });
  // The record is already gone here, and that counts as success.
  expect(await forgetWorldHosted(root)).toEqual({ ok: true });
  expect(await loadHostingRecord(root, uid)).toEqual({ state: "absent" });
});

// A record that exists but cannot be used must not come back as "absent", which would say that the
// world is not hosted. In the third row the time stands unquoted, and hosted_at is reported
// missing although the key is there.
test.each([
  ["hosting_version: 2\n", { state: "unsupported-version", found: 2, supported: 1 }],
  ["hosting_version: 0\n", { state: "invalid", reason: "hosting_version missing or not a positive integer" }],
  [
    `hosting_version: 1\nworld_uid: ${uid}\nhosted_at: 2026-01-02T03:04:05Z\n`,
    { state: "invalid", reason: "hosted_at missing" },
  ],
  ["\n", { state: "invalid", reason: "hosting record file is empty" }],
])("the hosting record %j leaves in doubt whether the world is hosted", async (text, load) => {
  // No manifest is stored: the expected uid is passed in, so the record is judged by itself.
  await store(hostingRecordPath(root), text);
  expect(await loadHostingRecord(root, uid)).toEqual(load);
});
