// `_world/world.yaml`, the identity a world carries through new names and places.
// Each writer has one narrow precondition and leaves any other file exactly as found; every writer runs
// inside the world's transaction, which its caller holds.

import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import path from "node:path";

import type { ManifestCreation, WorldManifest, WorldManifestLoad } from "../../common/world.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { keepUnreadableAside } from "../base/state-files.ts";
import {
  isPositiveInteger,
  readWorldFile,
  WORLD_DIRNAME,
  writeWorldFileAtomically,
} from "../formats/world-identity-file.ts";

export const FILE_NAME = "world.yaml";
export const CURRENT_MANIFEST_VERSION = 1;

/** The level of every new manifest: a world just given an identity has had no migration. */
export const CURRENT_IDENTITY_MIGRATION = 0;
export const IDENTITY_MIGRATION_ENTRIES = 1;
/** From here on a world's changes can be recorded against stable identities. */
export const IDENTITY_MIGRATION_OBJECTS = 2;

const WORLD_UID_SHAPE = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export type ManifestReidentification =
  | { ok: true; manifest: WorldManifest; previousWorldUid: string }
  | { ok: false; reason: "not-identified"; load: WorldManifestLoad }
  | { ok: false; reason: "write-failed"; message: string };

/** What a migration saw in the manifest before it ran. */
export type ManifestExpectation = Pick<WorldManifest, "world_uid" | "identity_migration">;

export type IdentityMigrationRecording =
  | { ok: true; manifest: WorldManifest }
  | { ok: false; reason: "not-identified"; load: WorldManifestLoad }
  | {
      ok: false;
      reason: "changed-since-preflight";
      expected: ManifestExpectation;
      found: ManifestExpectation;
    }
  | { ok: false; reason: "would-lower"; current: number; requested: number }
  | { ok: false; reason: "write-failed"; message: string };

export function manifestPath(root: string): string {
  return path.join(root, WORLD_DIRNAME, FILE_NAME);
}

export function generateWorldUid(): string {
  return randomUUID();
}

export function isValidWorldUid(value: unknown): value is string {
  return typeof value === "string" && WORLD_UID_SHAPE.test(value);
}

/** The version is judged first, so that a newer format is named as such and not as damage. */
export function validateManifest(value: unknown): WorldManifestLoad {
  const invalid = (reason: string): WorldManifestLoad => ({ state: "invalid", reason });
  if (value === undefined || value === null) return invalid("manifest is empty");
  if (!isMapping(value)) return invalid("top-level value is not an object");

  const version = value["manifest_version"];
  if (!isPositiveInteger(version)) return invalid("manifest_version missing or not a positive integer");
  if (version > CURRENT_MANIFEST_VERSION) {
    return { state: "unsupported-version", found: version, supported: CURRENT_MANIFEST_VERSION };
  }
  if (version < CURRENT_MANIFEST_VERSION) {
    return invalid(`manifest_version ${String(version)} is not a known format`);
  }

  const uid = value["world_uid"];
  if (!isValidWorldUid(uid)) return invalid("world_uid missing or not a valid identifier");

  const level = value["identity_migration"] === undefined ? 0 : value["identity_migration"];
  if (typeof level !== "number" || !Number.isInteger(level) || level < 0) {
    return invalid("identity_migration is not a non-negative integer");
  }
  return {
    state: "valid",
    manifest: { world_uid: uid, manifest_version: version, identity_migration: level },
  };
}

export async function loadManifest(root: string): Promise<WorldManifestLoad> {
  const reading = await readWorldFile(manifestPath(root), {
    label: "world manifest",
    shortLabel: "manifest",
  });
  return reading.state === "parsed" ? validateManifest(reading.value) : reading;
}

/** Gives a world its identity, on the user's request alone and only where there is no manifest at all. */
export async function createManifest(root: string): Promise<ManifestCreation> {
  const load = await loadManifest(root);
  if (load.state !== "absent") return { ok: false, reason: "already-exists", load };
  return writeManifest(root, {
    world_uid: generateWorldUid(),
    manifest_version: CURRENT_MANIFEST_VERSION,
    identity_migration: CURRENT_IDENTITY_MIGRATION,
  });
}

/**
 * Gives a world back the identity that its history lies under, when its manifest is gone, damaged or another world's. Such a
 * one is kept beside it. No history begins before every object has its identity, so that much is known of the level.
 */
export async function restoreManifest(
  root: string,
  worldUid: string,
): Promise<{ ok: true; kept: string | null } | { ok: false; reason: string }> {
  const load = await loadManifest(root);
  if (load.state === "valid" && load.manifest.world_uid === worldUid) return { ok: true, kept: null };
  if (load.state === "unsupported-version") {
    const reason = "A newer version of Tavro wrote this world's identity file. Update Tavro to continue.";
    return { ok: false, reason };
  }
  const kept = await keepUnreadableAside(manifestPath(root));
  // A link that leads out of the world would refuse the new one.
  await rm(manifestPath(root), { force: true });
  const written = await writeManifest(root, {
    world_uid: worldUid,
    manifest_version: CURRENT_MANIFEST_VERSION,
    identity_migration: IDENTITY_MIGRATION_OBJECTS,
  });
  return written.ok ? { ok: true, kept } : { ok: false, reason: written.message };
}

/** Makes a copy a world of its own. An object's address begins with the world's uid, so no entry changes. */
export async function reidentifyManifest(
  root: string,
  uid = generateWorldUid(),
): Promise<ManifestReidentification> {
  const load = await loadManifest(root);
  if (load.state !== "valid") return { ok: false, reason: "not-identified", load };
  const previousWorldUid = load.manifest.world_uid;
  while (uid === previousWorldUid) uid = generateWorldUid();
  const written = await writeManifest(root, { ...load.manifest, world_uid: uid });
  return written.ok ? { ...written, previousWorldUid } : written;
}

/** Comes last in a migration: the recorded level is the lasting proof that it completed. */
export async function recordIdentityMigration(
  root: string,
  requested: number,
  expect?: ManifestExpectation,
): Promise<IdentityMigrationRecording> {
  const next = await manifestWithMigration(root, requested, expect);
  return next.ok ? writeManifest(root, next.manifest) : next;
}

/** The manifest as it will say that the migration came this far, for a landing that writes it with other files. */
export async function manifestWithMigration(
  root: string,
  requested: number,
  expect?: ManifestExpectation,
): Promise<IdentityMigrationRecording> {
  const load = await loadManifest(root);
  if (load.state !== "valid") return { ok: false, reason: "not-identified", load };
  const { world_uid, identity_migration } = load.manifest;
  if (expect && (expect.world_uid !== world_uid || expect.identity_migration !== identity_migration)) {
    const found = { world_uid, identity_migration };
    return { ok: false, reason: "changed-since-preflight", expected: expect, found };
  }
  if (requested <= identity_migration) {
    return { ok: false, reason: "would-lower", current: identity_migration, requested };
  }
  return { ok: true, manifest: { ...load.manifest, identity_migration: requested } };
}

async function writeManifest(
  root: string,
  manifest: WorldManifest,
): Promise<{ ok: true; manifest: WorldManifest } | { ok: false; reason: "write-failed"; message: string }> {
  const written = await writeWorldFileAtomically(root, manifestPath(root), manifest);
  return written.ok
    ? { ok: true, manifest }
    : { ok: false, reason: "write-failed", message: written.message };
}
