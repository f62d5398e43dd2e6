/**
 * Notes that the service once verified a role: for one account, in one world, opened from one folder. A receipt grants
 * nothing. It lets a proposal be kept while offline, and marks a folder as somebody's copy of a hosted world.
 */
import { join, resolve } from "node:path";

import { isWorldRole, ROLES_THAT_MAY_PROPOSE, type WorldRole } from "../../../common/collab/roles.ts";
import { isFilledText, isFiniteNumber, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { withStateFile } from "../../base/state-files.ts";
import type { Removal } from "../../world/removal/collaboration-records.ts";
import { isInScope } from "../proposals/staged-files.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { readRecordsFile, type RecordsLoad, writeRecordsFile } from "./records-file.ts";

export const SCOPE_RECEIPT_FILE_NAME = "halvek-collab-scope-receipts.json";
export const OFFLINE_FIRST_CONNECT_MESSAGE =
  "Connect once so Tavro can verify this Vodeziz’ Eviz before queuing proposals offline.";
export const NO_WORLD_TO_PROPOSE_IN = "no world is open to propose a change in";
export const NOBODY_SIGNED_IN = "no account is signed in";

export interface ScopeReceipt extends SessionScope {
  role: WorldRole;
  worldRoot: string;
  verifiedAtMs: number;
}

export interface OfflineScopeFacts {
  worldRoot: string | null;
  worldUid: string | null;
  accountId: string | null;
}

export type OfflineScopeDecision =
  | { ok: true; receipt: ScopeReceipt }
  | { ok: false; code: string; reason: string };

export const scopeReceiptPathIn = (dataFolder: string) => join(dataFolder, SCOPE_RECEIPT_FILE_NAME);

/** What cannot be read is no receipt, which only ever allows less. */
export async function readScopeReceipts(path: string): Promise<ScopeReceipt[]> {
  return receiptsOf(await readRecordsFile(path, "receipts"));
}

/** Replaces the one of that world and account, so a role that was taken away is what the next decision sees. */
export async function recordVerifiedScope(path: string, receipt: ScopeReceipt): Promise<boolean> {
  return (await changeReceipts(path, (other) => isInScope(other, receipt), receipt)).ok;
}

export function forgetScope(path: string, scope: SessionScope): Promise<Removal> {
  return changeReceipts(path, (receipt) => isInScope(receipt, scope));
}

export function forgetScopesAtRoot(path: string, worldUid: string, root: string): Promise<Removal> {
  return changeReceipts(
    path,
    (receipt) => receipt.worldUid === worldUid && resolve(receipt.worldRoot) === resolve(root),
  );
}

export function decideOfflineScope(
  { worldRoot, worldUid, accountId }: OfflineScopeFacts,
  receipts: readonly ScopeReceipt[],
): OfflineScopeDecision {
  if (worldRoot === null) return { ok: false, code: "no-world", reason: NO_WORLD_TO_PROPOSE_IN };
  if (accountId === null) return { ok: false, code: "signed-out", reason: NOBODY_SIGNED_IN };
  const receipt = receipts.find(
    (known) => known.worldUid === worldUid && known.accountId === accountId && known.worldRoot === worldRoot,
  );
  if (!receipt) return { ok: false, code: "offline-scope-unverified", reason: OFFLINE_FIRST_CONNECT_MESSAGE };
  if (ROLES_THAT_MAY_PROPOSE.includes(receipt.role)) return { ok: true, receipt };
  return {
    ok: false,
    code: "role-cannot-propose",
    reason:
      "when Tavro last checked, this account could not propose changes in this world, so nothing was kept",
  };
}

function changeReceipts(
  path: string,
  isToGo: (receipt: ScopeReceipt) => boolean,
  added?: ScopeReceipt,
): Promise<Removal> {
  return withStateFile(path, async (file): Promise<Removal> => {
    const load = await readRecordsFile(path, "receipts");
    // Writing now would drop the receipts that could not be read at this moment.
    if (added && load.state === "unreadable") return { ok: false, detail: load.detail };
    const receipts = receiptsOf(load);
    const kept = receipts.filter((receipt) => !isToGo(receipt));
    if (added || kept.length < receipts.length) {
      await writeRecordsFile(file, path, "receipts", added ? [...kept, added] : kept);
    }
    return { ok: true };
  }).catch((error: unknown) => ({ ok: false, detail: messageOf(error) }));
}

function receiptsOf(load: RecordsLoad): ScopeReceipt[] {
  return (load.state === "valid" ? load.rows : []).flatMap((row) => {
    if (!isMapping(row)) return [];
    const { worldUid, accountId, role, worldRoot, verifiedAtMs } = row;
    if (!isFilledText(worldUid) || !isFilledText(accountId) || !isFilledText(worldRoot)) return [];
    return isWorldRole(role) && isFiniteNumber(verifiedAtMs)
      ? { worldUid, accountId, role, worldRoot, verifiedAtMs }
      : [];
  });
}
