/**
 * Unsaved changes that outlive the window. While a person types, the editor hands every change over; at most a second
 * later it is on the disk, where it stays through a crash, a power cut or the end of all processes, until the entry
 * is saved or the person lets go of the changes.
 *
 * They are kept in the page's database. Its simpler neighbour, the page's local storage, is written to the disk many
 * seconds later, which is just when it is needed.
 */
import { create } from "zustand";

import type { FrontMatter } from "../../common/entries.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { openDraftDatabase, type DraftDatabase } from "./draft-database.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";

/** What an editor held when it was last heard of. */
export interface RecoveryDraft {
  /** The moment it was kept, in milliseconds. */
  savedAt: number;
  /** Of the file that the editing began with. */
  loadedAs: ByteToken;
  /** What stood in that file. Whatever else is written to it meanwhile, the changes can be put on top. */
  base?: { entry: FrontMatter; body: string };
  entry: FrontMatter;
  body: string;
  /** The folder that already has a copy of it, because the world seemed to have moved there. */
  copiedTo?: string;
}

/** How long a person's typing may be in memory only. */
const LONGEST_WAIT_MS = 1000;
/** Copying a whole novel takes longer than a frame, so the last part of that time goes by in looking for a pause. */
const LOOK_FOR_PAUSE_MS = 250;

export function recoveryDraftKey(worldPath: string, type: string, id: string): string {
  return JSON.stringify([worldPath, type, id]);
}

let database: DraftDatabase = openDraftDatabase();

/** For tests, and for a page that has no database. */
export function setDraftDatabase(next: DraftDatabase): void {
  database = next;
}

interface PendingDraft {
  draft: RecoveryDraft;
  timer: ReturnType<typeof setTimeout>;
}

const pending = new Map<string, PendingDraft>();
/** When each draft was last on its way to the disk, by a clock that nobody sets back. */
const keptAt = new Map<string, number>();
/** Writes to one draft wait for each other, so that an old one never lands on a newer one. */
const writes = createKeyedQueue();
/** What the disk does not take at the moment. */
const refused = new Set<string>();

/** To be called at every change. The first goes to the disk in the next pause; then only the latest state each second. */
export function keepDraft(
  key: string,
  draft: Omit<RecoveryDraft, "savedAt">,
  now: number = Date.now(),
): void {
  putOnTheWay(key, { ...draft, savedAt: now });
}

function putOnTheWay(key: string, draft: RecoveryDraft): void {
  const sinceLast = performance.now() - (keptAt.get(key) ?? -Infinity);
  // A timer takes a very negative number for a large one.
  const rest = Math.max(0, LONGEST_WAIT_MS - LOOK_FOR_PAUSE_MS - sinceLast);
  const timer = pending.get(key)?.timer ?? setTimeout(() => inNextPause(() => void writePending(key)), rest);
  pending.set(key, { draft, timer });
}

/** Puts everything that waits on the disk now, as when the page is about to go. */
export async function flushKeptDrafts(): Promise<void> {
  await Promise.all([...pending.keys()].map(writePending));
}

/** The changes are saved, or the person does not want them any more. */
export async function discardKeptDraft(key: string): Promise<void> {
  clearTimeout(pending.get(key)?.timer);
  pending.delete(key);
  keptAt.delete(key);
  await inTurn(key, () => database.remove(key));
}

/** The draft that was kept under the key, or null. */
export async function loadKeptDraft(key: string): Promise<RecoveryDraft | null> {
  await writes.settled(key);
  try {
    return pending.get(key)?.draft ?? (await database.read(key));
  } catch (error) {
    tellUnreadable(error);
    return null;
  }
}

/** A person who looks for what they had typed must not take this for "there is none". */
export function tellUnreadable(error: unknown): void {
  console.warn("[devadidov] kept changes could not be read:", error);
  useNotificationStore.getState().push({
    kind: "problem",
    message:
      "Tavro could not read its copies of changes that you had not saved. If you miss something that you wrote, start Tavro again before you write it anew.",
    dedupeKey: "unreadable kept changes",
  });
}

export interface DraftPlace {
  /** The folder of its world. */
  world: string;
  key: string;
  type: string;
  id: string;
}

/** The entries that have kept changes, in every world. */
export async function allKeptDrafts(): Promise<DraftPlace[]> {
  await flushKeptDrafts();
  return (await database.keys()).map((key) => {
    const [world, type, id] = JSON.parse(key) as [string, string, string];
    return { world, key, type, id };
  });
}

export async function keptDraftsOf(worldPath: string): Promise<DraftPlace[]> {
  return (await allKeptDrafts()).filter(({ world }) => world === worldPath);
}

/** Puts a kept draft in the place of another one, or under the new name of its entry; ends when the disk holds it. */
export async function replaceKeptDraft(key: string, draft: RecoveryDraft, nextKey = key): Promise<void> {
  const isKept = await inTurn(nextKey, () => database.write(nextKey, draft));
  if (isKept && nextKey !== key) await discardKeptDraft(key);
}

/**
 * The world lies in another folder now. Of two drafts of one entry the later one counts. Where the old folder may come back,
 * its drafts stay there as well. What stays is marked: once the person has dealt with it there, it does not come again.
 */
export async function moveKeptDrafts(
  fromWorld: string,
  toWorld: string,
  { mayComeBack }: { mayComeBack: boolean },
): Promise<void> {
  for (const { world, key, type, id } of await allKeptDrafts()) {
    const draft = await loadKeptDraft(key);
    if (!draft || draft.copiedTo === toWorld) continue;
    const marked = { ...draft, copiedTo: toWorld };
    if (world === fromWorld) {
      const nextKey = recoveryDraftKey(toWorld, type, id);
      const isLater = draft.savedAt > ((await loadKeptDraft(nextKey))?.savedAt ?? 0);
      if (isLater) await replaceKeptDraft(key, draft, nextKey);
      if (mayComeBack || !isLater) await replaceKeptDraft(key, marked);
    } else if (draft.copiedTo === fromWorld && !mayComeBack) await replaceKeptDraft(key, marked);
  }
}

function inNextPause(write: () => void): void {
  if (typeof requestIdleCallback === "function") requestIdleCallback(write, { timeout: LOOK_FOR_PAUSE_MS });
  else setTimeout(write, LOOK_FOR_PAUSE_MS);
}

async function writePending(key: string): Promise<void> {
  const waiting = pending.get(key);
  if (!waiting) return;
  clearTimeout(waiting.timer);
  pending.delete(key);
  const now = performance.now();
  keptAt.set(key, now);
  const isKept = await inTurn(key, () => database.write(key, waiting.draft));
  // Nobody may type another letter, so it is tried again until there is room, unless it was let go of meanwhile.
  if (!isKept && keptAt.get(key) === now && !pending.has(key)) putOnTheWay(key, waiting.draft);
}

/** Whether the disk took it. */
async function inTurn(key: string, write: () => Promise<void>): Promise<boolean> {
  try {
    await writes.run(key, write);
    refused.delete(key);
    return true;
  } catch (error) {
    if (refused.size === 0) tellUnkept(error);
    refused.add(key);
    return false;
  }
}

function tellUnkept(error: unknown): void {
  console.warn("[devadidov] unsaved changes could not be kept:", error);
  useNotificationStore.getState().push({
    kind: "problem",
    message:
      "Tavro cannot keep copies of what you have not saved yet, so a crash would lose it. Save often, and see whether the disk is full.",
  });
}

export interface RestoreRequest {
  key: string;
  /** The version of the entry that the changes were made to. The entry may have been saved since. */
  loadedAs: LoadedEntry;
}

interface EditorRecoveryState {
  /** The drafts that are offered to the person, who has not decided yet. */
  waiting: ReadonlySet<string>;
  /** The draft that the person wants back; the open editor of that entry takes it up. */
  restoreRequest: RestoreRequest | null;
  setWaiting(key: string, isWaiting: boolean): void;
  requestRestore(key: string, loadedAs: LoadedEntry): void;
  /** Answers the request for this draft, once. */
  takeRestoreRequest(key: string): RestoreRequest | null;
}

export const useEditorRecoveryStore = create<EditorRecoveryState>()((set, get) => ({
  waiting: new Set(),
  restoreRequest: null,
  setWaiting(key, isWaiting) {
    if (get().waiting.has(key) === isWaiting) return;
    const waiting = new Set(get().waiting);
    if (isWaiting) waiting.add(key);
    else waiting.delete(key);
    set({ waiting });
  },
  requestRestore: (key, loadedAs) => set({ restoreRequest: { key, loadedAs } }),
  takeRestoreRequest(key) {
    const { restoreRequest } = get();
    if (restoreRequest?.key !== key) return null;
    set({ restoreRequest: null });
    return restoreRequest;
  },
}));
