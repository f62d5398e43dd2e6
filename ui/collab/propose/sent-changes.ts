/** The proposals that left from this window. The service is asked about each by its uid, so the uids are kept here. */
import type { RecordedVerdictSummary } from "../../../common/collab/verdicts.ts";
import { isMapping, isText, isTextList } from "../../../common/unknown-values.ts";
import { readStored, store } from "../../services/window-storage.ts";
import { currentWriter } from "./current-writer.ts";

const STORAGE_KEY = "halvek.collab.sent-changes";

export interface SentChange {
  changesetUid: string;
  intent: string;
  /** The folder of the world that it was written in. */
  world: string;
  /** The account that it was sent under. */
  writer?: string;
  sentAt: string;
  entryCount: number;
  /** Of the entries that were there before, by their identities. A verdict names only what is decided. */
  changedFields?: Record<string, string[]>;
  /** The world on this computer cannot name these. */
  newEntries: { entryType: string; entryId: string; name: string }[];
  /** As last read, for when the service cannot be asked or no longer answers this account. */
  verdicts?: RecordedVerdictSummary[];
}

/** The writer's own, of every world, oldest first. Those that still wait in the outbox are among them. */
export function rememberedChanges(): SentChange[] {
  const [changes, writer] = [changesOfAll(), currentWriter()];
  if (writer !== "" && changes.some((change) => !change.writer)) {
    // Sent before anybody had signed in, or by an earlier version: they are now this writer's alone.
    for (const change of changes) change.writer ||= writer;
    store(STORAGE_KEY, changes);
  }
  return changes.filter((change) => (change.writer ?? "") === writer);
}

function changesOfAll(): SentChange[] {
  const stored = readStored(STORAGE_KEY);
  return Array.isArray(stored) ? stored.filter(isSentChange) : [];
}

export function rememberSentChange(change: SentChange): void {
  store(STORAGE_KEY, [...others(change.changesetUid), { writer: currentWriter(), ...change }]);
}

export function forgetSentChange(changesetUid: string): void {
  store(STORAGE_KEY, others(changesetUid));
}

/** The world lies in another folder now. */
export function moveSentChanges(fromWorld: string, toWorld: string): void {
  const changes = changesOfAll();
  if (!changes.some(({ world }) => world === fromWorld)) return;
  store(
    STORAGE_KEY,
    changes.map((change) => (change.world === fromWorld ? { ...change, world: toWorld } : change)),
  );
}

function others(changesetUid: string): SentChange[] {
  return changesOfAll().filter((change) => change.changesetUid !== changesetUid);
}

function isSentChange(value: unknown): value is SentChange {
  if (!isMapping(value)) return false;
  const {
    changesetUid,
    intent,
    world,
    sentAt,
    writer = "",
    entryCount,
    newEntries,
    changedFields = {},
    verdicts = [],
  } = value;
  return (
    [changesetUid, intent, world, sentAt, writer].every(isText) &&
    typeof entryCount === "number" &&
    Array.isArray(newEntries) &&
    newEntries.every((entry) => isMapping(entry) && isText(entry["name"])) &&
    isMapping(changedFields) &&
    Object.values(changedFields).every(isTextList) &&
    Array.isArray(verdicts)
  );
}
