/**
 * The exact bytes of every file that was attached to a proposal, kept until no proposal can need them any more:
 * `<id>.bin`, and beside it the record `<id>.json`. The bytes are written first, so a record always has them.
 */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";

import {
  isProposalBinaryKind,
  isProposalBinarySize,
  proposalBinaryFilenameProblem,
} from "../../../common/collab/proposal-files.ts";
import { isLowerCaseUuid, isSha256Hex, type ProposalBinary } from "../../../common/collab/proposals.ts";
import { isMapping, isText, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { type HeldStateFile, withStateFile, writeFileAtomically } from "../../base/state-files.ts";
import { byteSha256Hex } from "../../formats/canonical-hash.ts";
import { type AccountFilter, isOfWorld, type Removal } from "../../world/removal/collaboration-records.ts";
import type { SessionScope } from "../session/session-authority.ts";

export const PROPOSAL_BLOB_STAGING_DIR = "halvek-collab-proposal-blobs";
/** As long as a proposal may wait in the outbox. */
export const STAGED_BINARY_RETENTION_MS = 14 * 24 * 60 * 60_000;

export interface StagedProposalBinary extends ProposalBinary, SessionScope {
  stagedAtMs: number;
  /** Every proposal that declared it. */
  changesets: string[];
}

export const stagingDirIn = (dataFolder: string) => join(dataFolder, PROPOSAL_BLOB_STAGING_DIR);
const bytesPath = (dir: string, binaryId: string) => join(dir, `${binaryId}.bin`);
const recordPath = (dir: string, binaryId: string) => join(dir, `${binaryId}.json`);
const beside = (path: string) => ({ temporary: `${path}.${randomUUID()}.tmp` });

/** Throws when it cannot, and then leaves no bytes behind. */
export async function keepStagedBinary(
  dir: string,
  record: StagedProposalBinary,
  bytes: Uint8Array,
): Promise<void> {
  const path = bytesPath(dir, record.binaryId);
  try {
    await mkdir(dir, { recursive: true });
    await writeFileAtomically(path, bytes, beside(path));
    await withStateFile(recordPath(dir, record.binaryId), (file) => writeRecord(file, dir, record));
  } catch (error) {
    await rm(path, { force: true }).catch(() => undefined);
    throw error;
  }
}

function writeRecord(file: HeldStateFile, dir: string, record: StagedProposalBinary): Promise<void> {
  return file.write(JSON.stringify(record, null, 2), beside(recordPath(dir, record.binaryId)));
}

/** A record that cannot be read is none: the proposal that needs it is then refused, by name. */
export async function readStagedBinary(dir: string, binaryId: string): Promise<StagedProposalBinary | null> {
  if (!isLowerCaseUuid(binaryId)) return null;
  let record: unknown;
  try {
    record = JSON.parse(await readFile(recordPath(dir, binaryId), "utf8"));
  } catch {
    return null;
  }
  if (!isMapping(record) || record["binaryId"] !== binaryId) return null;
  const { kind, filename, byteSize, sha256, worldUid, accountId, stagedAtMs } = record;
  if (!isProposalBinaryKind(kind) || !isText(filename) || proposalBinaryFilenameProblem(filename, kind))
    return null;
  if (!isProposalBinarySize(byteSize) || !isSha256Hex(sha256)) return null;
  if (!isText(worldUid) || !isText(accountId) || typeof stagedAtMs !== "number") return null;
  const changesets = Array.isArray(record["changesets"]) ? record["changesets"].filter(isText) : [];
  return { binaryId, kind, filename, byteSize, sha256, worldUid, accountId, stagedAtMs, changesets };
}

/** Throws when the folder is there and cannot be listed. */
export async function listStagedBinaries(dir: string): Promise<StagedProposalBinary[]> {
  const records = await Promise.all(
    [...(await namesById(dir)).keys()].map((id) => readStagedBinary(dir, id)),
  );
  return records.filter((record) => record !== null);
}

export function isInScope(record: SessionScope, scope: SessionScope): boolean {
  return record.worldUid === scope.worldUid && record.accountId === scope.accountId;
}

/** A file that was attached in another world, or by another account, is not this proposal's to send. */
export async function stagedBinaryFor(
  dir: string,
  scope: SessionScope,
  binaryId: string,
): Promise<ProposalBinary | null> {
  const record = await readStagedBinary(dir, binaryId);
  if (!record || !isInScope(record, scope)) return null;
  const { kind, filename, byteSize, sha256 } = record;
  return { binaryId, kind, filename, byteSize, sha256 };
}

/** Whether every file now names this proposal. */
export async function bindStagedBinaries(
  dir: string,
  scope: SessionScope,
  changesetUid: string,
  binaryIds: readonly string[],
): Promise<boolean> {
  for (const binaryId of binaryIds) {
    const isBound = await changeRecord(dir, scope, binaryId, (record) =>
      record.changesets.includes(changesetUid)
        ? record
        : { ...record, changesets: [...record.changesets, changesetUid] },
    );
    if (!isBound) return false;
  }
  return true;
}

/** As if they had been attached just now: somebody writes on with them. */
export async function renewStagedBinaries(
  dir: string,
  scope: SessionScope,
  binaryIds: readonly string[],
  nowMs: number,
): Promise<void> {
  for (const binaryId of binaryIds)
    await changeRecord(dir, scope, binaryId, (record) => ({ ...record, stagedAtMs: nowMs }));
}

/** Whether the record is as wanted now. */
function changeRecord(
  dir: string,
  scope: SessionScope,
  binaryId: string,
  change: (record: StagedProposalBinary) => StagedProposalBinary,
): Promise<boolean> {
  return withStateFile(recordPath(dir, binaryId), async (file) => {
    const record = await readStagedBinary(dir, binaryId);
    if (!record || !isInScope(record, scope)) return false;
    const changed = change(record);
    if (changed !== record) await writeRecord(file, dir, changed);
    return true;
  }).catch(() => false);
}

/** Only bytes that are still what the envelope declares ever leave. */
export async function readStagedBinaryBytes(
  dir: string,
  { binaryId, filename, byteSize, sha256 }: ProposalBinary,
): Promise<{ ok: true; bytes: Uint8Array<ArrayBuffer> } | { ok: false; reason: string }> {
  if (!isLowerCaseUuid(binaryId)) {
    return { ok: false, reason: "the proposal names a file in a form Tavro cannot read" };
  }
  const changed = {
    ok: false,
    reason: `Tavro’s copy of ${filename} has changed since it was attached`,
  } as const;
  try {
    const status = await lstat(bytesPath(dir, binaryId));
    if (!status.isFile()) return { ok: false, reason: `Tavro’s copy of ${filename} is not an ordinary file` };
    if (status.size !== byteSize) return changed;
    const bytes = await readFile(bytesPath(dir, binaryId));
    return bytes.length === byteSize && byteSha256Hex(bytes) === sha256 ? { ok: true, bytes } : changed;
  } catch {
    return { ok: false, reason: `Tavro no longer has its copy of ${filename}` };
  }
}

/** Answers the ids that it removed. Never fails: what stays is tried again next time. */
export async function pruneStagedBinaries(
  dir: string,
  keep: ReadonlySet<string>,
  nowMs: number,
): Promise<string[]> {
  const removed: string[] = [];
  for (const [id, names] of await namesById(dir).catch(() => [])) {
    if (keep.has(id)) continue;
    const stagedAtMs =
      (await readStagedBinary(dir, id))?.stagedAtMs ??
      (await stat(join(dir, names[0] ?? "")).catch(() => null))?.mtimeMs;
    if (stagedAtMs === undefined || nowMs - stagedAtMs <= STAGED_BINARY_RETENTION_MS) continue;
    await Promise.allSettled(names.map((name) => rm(join(dir, name))));
    removed.push(id);
  }
  return removed;
}

export async function removeStagedBinariesForWorld(
  dir: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  const failures: string[] = [];
  const records = await listStagedBinaries(dir).catch(
    (error: unknown) => void failures.push(messageOf(error)),
  );
  for (const record of records ?? []) {
    if (!isOfWorld(record, worldUid, accounts)) continue;
    try {
      // The record goes last: without it nobody would know whose the bytes are.
      await rm(bytesPath(dir, record.binaryId), { force: true });
      await rm(recordPath(dir, record.binaryId), { force: true });
    } catch (error) {
      failures.push(`${record.binaryId}: ${messageOf(error)}`);
    }
  }
  return failures.length === 0 ? { ok: true } : { ok: false, detail: failures.join("; ") };
}

/** Temporary files that a crash left belong to their id too. */
async function namesById(dir: string): Promise<Map<string, string[]>> {
  const names = await readdir(dir).catch((error: unknown) => {
    if (isNotFound(error)) return [];
    throw error;
  });
  const byId = new Map<string, string[]>();
  for (const name of names) {
    const [id] = name.split(".");
    if (isLowerCaseUuid(id)) byId.set(id, [...(byId.get(id) ?? []), name]);
  }
  return byId;
}
