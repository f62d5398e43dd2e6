/**
 * A program that writes a file anew empties it first, and may write a long text piece by piece. What stands in the file
 * meanwhile is no version of its entry: taken for one, it would replace the whole text on the screen, and with the next save
 * on the disk too. Whoever reads entries again asks here what is to be shown.
 */
import { breaksOffEarly } from "../../common/markdown-text.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { entryAddress } from "./entry-address.ts";
import { isRowOf, type LoadedEntry, rowKey, toLoadedEntry } from "./loaded-entry.ts";
import { deriveWorldState } from "./world-report.ts";
import type { StoreAccess } from "./world-saves.ts";

/** Who writes on does so sooner, and who has shortened a text is not to wait long for it. */
const QUIET_MS = 2000;
const LOOK_AGAIN_MS = 500;
const MOST_LOOKS = 12;

/** The files that may not be whole, by their paths, and since when each holds what it holds. */
const unfinished = new Map<string, { holds: ByteToken; sinceMs: number }>();

/**
 * The rows to show, now that these were `read`: those that are `shown` stay while their files are still being written. Where
 * Tavro has just written files itself, as a sync does, a shorter text is whole.
 */
export async function withWholeTexts(
  read: readonly LoadedEntry[],
  shown: readonly LoadedEntry[],
  { isShorterWhole = false }: { isShorterWhole?: boolean } = {},
): Promise<LoadedEntry[]> {
  const known = new Map(shown.map((row) => [row.relativePath, row]));
  const mayBreakOff = (row: LoadedEntry): boolean => {
    const before = known.get(row.relativePath);
    if (!before || before === row) return false;
    if (isEmptied(row, before)) return true;
    if (isShorterWhole || row.byteHash === before.byteHash) return false;
    // What was found growing may have grown beyond the known text, and go on.
    return row.body.length < before.body.length || unfinished.has(row.relativePath);
  };
  if (!read.some(mayBreakOff)) return [...read];
  const { tokens: writtenLately } = await bridge().worldWrittenSince(Date.now() - QUIET_MS);
  return read.map((row) => {
    if (!mayBreakOff(row)) return row;
    const { relativePath: path, byteHash: holds } = row;
    const before = known.get(path)!;
    const last = unfinished.get(path);
    const sinceMs = last?.holds === holds ? last.sinceMs : performance.now();
    // The clock of a disk elsewhere may be ahead of ours.
    if (Object.hasOwn(writtenLately, path) && performance.now() - sinceMs < QUIET_MS) {
      unfinished.set(path, { holds, sinceMs });
      return before;
    }
    unfinished.delete(path);
    return isEmptied(row, before) ? writtenBackNext(before, holds) : row;
  });
}

const IDENTITY_KEYS: ReadonlySet<string> = new Set(["id", "name", "entry_type", "object_uid"]);

/** An id and a name every entry has: those of its file, if there are no others. */
const holdsNothing = ({ entry, body }: LoadedEntry): boolean =>
  breaksOffEarly(body) &&
  entry.name === entry.id &&
  Object.keys(entry).every((key) => IDENTITY_KEYS.has(key));

const isEmptied = (row: LoadedEntry, before: LoadedEntry): boolean =>
  holdsNothing(row) && !holdsNothing(before);

/** Nobody writes such a version. The known one is the only copy that is left, and goes on top of it with the next save. */
function writtenBackNext({ identity: _identity, ...row }: LoadedEntry, holds: ByteToken): LoadedEntry {
  useNotificationStore.getState().push({
    kind: "problem",
    message:
      "Another program has emptied the file of an entry. Tavro still shows what stood in it. Open the entry, change something and save it: that writes everything back.",
    to: entryAddress(row.entry.id, row.type),
    dedupeKey: `emptied ${row.relativePath} ${holds}`,
  });
  return { ...row, byteHash: holds };
}

/** Reads the file of one entry again, and shows what is in it by now. */
export async function readAgain({ get, set }: StoreAccess, row: LoadedEntry): Promise<void> {
  const { loadGeneration } = get();
  // What Tavro saves meanwhile is shown by now.
  const isShown = () => get().loadGeneration === loadGeneration && get().entries.includes(row);
  const parsed = await bridge().loadEntry(row.relativePath, row.byteHash);
  const [next] = parsed ? await withWholeTexts([toLoadedEntry(parsed)], [row]) : [];
  if (!next) unfinished.delete(row.relativePath);
  if (!next || next === row || !isShown()) return;
  const isSame = next.parseErrors.length === 0 && rowKey(next) === rowKey(row) && isRowOf(row.entry, next);
  if (!isSame) return get().takeInChanges();
  set(deriveWorldState(get().entries.map((one) => (one === row ? next : one))));
}

/** Waits for programs that are still writing, though not for ever: a save over what they write is refused. */
export async function untilWhole(store: StoreAccess): Promise<void> {
  for (let looks = 0; unfinished.size > 0 && looks < MOST_LOOKS; looks++) {
    await new Promise((later) => setTimeout(later, LOOK_AGAIN_MS));
    const { entries } = store.get();
    const rows = entries.filter(({ relativePath }) => unfinished.has(relativePath));
    if (rows.length === 0) unfinished.clear();
    for (const row of rows) await readAgain(store, row);
  }
}
