// `_world/hosting.yaml` records, on disk and without asking any service, that people work on this world
// together. It is a file of its own, as every manifest write drops the keys it does not know.
// It is written only after the hosted service confirmed the hosting, and removed only after it confirmed the
// end: a record left behind refuses a clone that could be allowed, a missing one would orphan a room.

import { resolve } from "node:path";
import { rm } from "node:fs/promises";
import path from "node:path";

import type { HostingRecord, HostingRecordLoad } from "../../common/world.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import {
  isPositiveInteger,
  readWorldFile,
  WORLD_DIRNAME,
  type WorldFileWrite,
  writeWorldFileAtomically,
} from "../formats/world-identity-file.ts";
import { isValidWorldUid, loadManifest } from "./world-manifest.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";

export const HOSTING_FILE_NAME = "hosting.yaml";
export const CURRENT_HOSTING_RECORD_VERSION = 1;

export function hostingRecordPath(root: string): string {
  return path.join(root, WORLD_DIRNAME, HOSTING_FILE_NAME);
}

/** A record is never believed without a look at which world it speaks of. */
export function validateHostingRecord(value: unknown, expectedWorldUid: string): HostingRecordLoad {
  const invalid = (reason: string): HostingRecordLoad => ({ state: "invalid", reason });
  if (value === undefined || value === null) return invalid("hosting record is empty");
  if (!isMapping(value)) return invalid("top-level value is not an object");

  const version = value["hosting_version"];
  if (!isPositiveInteger(version)) return invalid("hosting_version missing or not a positive integer");
  if (version !== CURRENT_HOSTING_RECORD_VERSION) {
    return { state: "unsupported-version", found: version, supported: CURRENT_HOSTING_RECORD_VERSION };
  }
  const uid = value["world_uid"];
  if (!isValidWorldUid(uid)) return invalid("world_uid missing or not a valid identifier");
  if (uid !== expectedWorldUid) return { state: "mismatched-world", found: uid, expected: expectedWorldUid };

  const hostedAt = value["hosted_at"];
  if (typeof hostedAt !== "string" || hostedAt.trim() === "") return invalid("hosted_at missing");
  return { state: "hosted", record: { hosting_version: version, world_uid: uid, hosted_at: hostedAt } };
}

export async function loadHostingRecord(root: string, expectedWorldUid: string): Promise<HostingRecordLoad> {
  const labels = { label: "world hosting record", shortLabel: "hosting record" };
  const reading = await readWorldFile(hostingRecordPath(root), labels);
  return reading.state === "parsed" ? validateHostingRecord(reading.value, expectedWorldUid) : reading;
}

export async function recordWorldHosted(
  root: string,
  hostedAt: string,
): Promise<{ ok: true; record: HostingRecord } | { ok: false; message: string }> {
  const load = await loadManifest(root);
  if (load.state !== "valid") {
    return { ok: false, message: "this world has no valid identity to record hosting against" };
  }
  const record: HostingRecord = {
    hosting_version: CURRENT_HOSTING_RECORD_VERSION,
    world_uid: load.manifest.world_uid,
    hosted_at: hostedAt,
  };
  const written = await writeWorldFileAtomically(root, hostingRecordPath(root), record);
  return written.ok ? { ok: true, record } : written;
}

export async function forgetWorldHosted(root: string): Promise<WorldFileWrite> {
  try {
    await rm(resolveInsideRoot(root, resolve(hostingRecordPath(root)), { lastName: "not-followed" }));
    return { ok: true };
  } catch (error) {
    if (isNotFound(error)) return { ok: true };
    return { ok: false, message: (error instanceof Error && error.message) || "unknown remove error" };
  }
}
