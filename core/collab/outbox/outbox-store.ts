/**
 * The proposals that this computer still owes the service, and those that it gave up on. One file for all worlds and
 * accounts, outside any world, so that it can be seen while the world is closed.
 *
 * A file that cannot be read just now is left alone. A damaged one is set aside whole, and its readable rows go on.
 */
import { link } from "node:fs/promises";
import { dirname, join } from "node:path";

import { SETTLED_STATES } from "../../../common/collab/submission.ts";
import {
  isFilledText,
  isFiniteNumber,
  isMapping,
  isOneOf,
  isText,
  messageOf,
} from "../../../common/unknown-values.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { withStateFile } from "../../base/state-files.ts";
import { type AccountFilter, isOfWorld, type Removal } from "../../world/removal/collaboration-records.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { readRecordsFile, writeRecordsFile } from "./records-file.ts";
import { keepSentProposal, sentProposalsIn } from "./sent-proposals.ts";
import { isStoredEnvelope, type StoredEnvelope } from "./stored-envelope.ts";

export const OUTBOX_FILE_NAME = "halvek-collab-submission-outbox.json";
export const QUARANTINE_SUFFIX = ".damaged-";
export const DELIVERED_RETENTION_MS = 7 * 24 * 60 * 60_000;

const STATES = ["pending", ...SETTLED_STATES] as const;
export type OutboxItemState = (typeof STATES)[number];

export interface OutboxItem extends SessionScope {
  changesetUid: string;
  queuedAtMs: number;
  changeSet: StoredEnvelope;
  state: OutboxItemState;
  attempts: number;
  nextAttemptAtMs: number;
  settledAtMs?: number;
  lastFailure?: string;
  queuedOffline?: true;
  deliveredAtOnce?: true;
}

export type OutboxLoad =
  | { state: "absent" | "valid"; items: OutboxItem[] }
  | { state: "unreadable"; detail: string }
  | { state: "damaged"; detail: string; salvaged: OutboxItem[]; lost: number };

export interface OutboxDamage {
  /** Where the damaged file lies now. */
  quarantined?: string;
  damage?: string;
  salvaged?: number;
  lost?: number;
}

export type OpenedOutbox =
  | { couldNotOpen: string }
  | { items: OutboxItem[]; found: OutboxDamage; write: (items: readonly OutboxItem[]) => Promise<void> };

export const outboxPathIn = (dataFolder: string) => join(dataFolder, OUTBOX_FILE_NAME);

/** Takes no lock and changes nothing. */
export async function readOutboxFile(path: string): Promise<OutboxLoad> {
  const load = await readRecordsFile(path, "items");
  if (load.state === "absent") return { state: "absent", items: [] };
  if (load.state === "unreadable") return load;
  let detail = load.state === "damaged" ? load.detail : undefined;
  const readable = new Map<string, OutboxItem>();
  for (const row of load.rows) {
    const item = readItem(row);
    if (!item) detail ??= "an item could not be read";
    else if (readable.has(item.changesetUid)) detail ??= "the queue names one change set twice";
    else readable.set(item.changesetUid, item);
  }
  const items = [...readable.values()];
  return detail === undefined
    ? { state: "valid", items }
    : { state: "damaged", detail, salvaged: items, lost: load.rows.length - items.length };
}

/** Runs the work alone among all changes of this file. */
export function withOpenOutbox<Result>(
  path: string,
  nowMs: number,
  work: (outbox: OpenedOutbox) => Promise<Result>,
): Promise<Result> {
  return withStateFile(path, async (file) => {
    const load = await readOutboxFile(path);
    if (load.state === "unreadable") return work({ couldNotOpen: load.detail });
    const write = async (items: readonly OutboxItem[]) => {
      const rows = await Promise.all(items.map((item) => withTextPutAside(item, dirname(path))));
      await writeRecordsFile(file, path, "items", rows);
    };
    if (load.state !== "damaged") return work({ items: load.items, found: {}, write });

    const { salvaged: items, lost, detail } = load;
    const quarantined = `${path}${QUARANTINE_SUFFIX}${nowMs}`;
    const found: OutboxDamage = {
      ...((await setAside(path, quarantined))
        ? { quarantined, damage: detail }
        : { damage: `${detail} (and the damaged file could not be set aside)` }),
      ...(items.length > 0 && { salvaged: items.length }),
      ...(lost > 0 && { lost }),
    };
    // At once, because the work may wait for the network. If this fails, the work's own write is the second chance.
    if (found.quarantined) await write(items).catch(() => undefined);
    return work({ items, found, write });
  });
}

/** Under a second name where the disk knows such, so that at no moment is there no outbox. */
function setAside(path: string, aside: string): Promise<boolean> {
  return link(path, aside)
    .catch(() => renamePatiently(path, aside))
    .then(
      () => true,
      () => false,
    );
}

/** `change` answers null to leave the file alone. */
export function changeOutbox(
  path: string,
  nowMs: number,
  change: (items: readonly OutboxItem[]) => OutboxItem[] | null,
): Promise<Removal> {
  return withOpenOutbox(path, nowMs, async (outbox): Promise<Removal> => {
    if ("couldNotOpen" in outbox) return { ok: false, detail: outbox.couldNotOpen };
    const changed = change(outbox.items);
    if (changed) await outbox.write(changed);
    return { ok: true };
  }).catch((error: unknown) => ({ ok: false, detail: messageOf(error) }));
}

/** Appends the item, or replaces the one with its uid where it stands. */
export function putOutboxItem(path: string, item: OutboxItem, nowMs: number): Promise<Removal> {
  return changeOutbox(path, nowMs, (items) => {
    const place = items.findIndex(({ changesetUid }) => changesetUid === item.changesetUid);
    return place < 0 ? [...items, item] : items.with(place, item);
  });
}

export async function removeOutboxItems(
  path: string,
  nowMs: number,
  isToGo: (item: OutboxItem) => boolean,
): Promise<{ ok: true; removed: number } | { ok: false; detail: string }> {
  let removed = 0;
  const change = await changeOutbox(path, nowMs, (items) => {
    const kept = items.filter((item) => !isToGo(item));
    removed = items.length - kept.length;
    return removed > 0 ? kept : null;
  });
  return change.ok ? { ok: true, removed } : change;
}

export function discardOutboxItemsForWorld(
  path: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  return removeOutboxItems(path, Date.now(), (item) => isOfWorld(item, worldUid, accounts));
}

/** A mark that it arrived is enough here: a week of long chapters would make every send wait. */
async function withTextPutAside(item: OutboxItem, dataFolder: string): Promise<OutboxItem> {
  const { state, changeSet } = item;
  if (state !== "delivered" || !holdsText(item)) return item;
  try {
    await keepSentProposal(sentProposalsIn(dataFolder), { ...item, rulings: [] });
  } catch (error) {
    // It stays in its row, and the next write tries again.
    console.warn(`[devadidov] the text of ${item.changesetUid} could not be put aside:`, error);
    return item;
  }
  return { ...item, changeSet: { ...changeSet, objects: changeSet.objects.map(() => ({})) } };
}

function holdsText({ changeSet }: OutboxItem): boolean {
  return changeSet.objects.some((object) => !isMapping(object) || Object.keys(object).length > 0);
}

/** Only what arrived ever leaves by itself. Every other end stays until the collaborator has seen it. */
export function withoutOldDeliveries(items: readonly OutboxItem[], nowMs: number): OutboxItem[] {
  return items.filter((item) => {
    const { state, settledAtMs, queuedAtMs } = item;
    return (
      state !== "delivered" || holdsText(item) || nowMs - (settledAtMs ?? queuedAtMs) < DELIVERED_RETENTION_MS
    );
  });
}

function readItem(row: unknown): OutboxItem | null {
  if (!isMapping(row)) return null;
  const { changesetUid, worldUid, accountId, queuedAtMs, changeSet, state, attempts, nextAttemptAtMs } = row;
  const { settledAtMs, lastFailure, queuedOffline, deliveredAtOnce } = row;
  if (!isFilledText(changesetUid) || !isFilledText(worldUid) || !isFilledText(accountId)) return null;
  if (!isStoredEnvelope(changeSet) || changeSet.changesetUid !== changesetUid) return null;
  if (!isOneOf(STATES, state) || !isFiniteNumber(queuedAtMs) || !isFiniteNumber(nextAttemptAtMs)) return null;
  if (!isFiniteNumber(attempts) || !Number.isInteger(attempts) || attempts < 0) return null;
  if (settledAtMs !== undefined && !isFiniteNumber(settledAtMs)) return null;
  if (lastFailure !== undefined && !isText(lastFailure)) return null;
  if (queuedOffline !== undefined && queuedOffline !== true) return null;
  return {
    changesetUid,
    worldUid,
    accountId,
    queuedAtMs,
    changeSet,
    state,
    attempts,
    nextAttemptAtMs,
    ...(settledAtMs !== undefined && { settledAtMs }),
    ...(lastFailure !== undefined && { lastFailure }),
    ...(queuedOffline && { queuedOffline }),
    ...(deliveredAtOnce === true && { deliveredAtOnce }),
  };
}
