/** What a person wrote, and now lets something else replace, is still found in the Bin. */
import { counted, inWords, withReason } from "../../common/display-words.ts";
import { isMapping, isText, listOrNone, ownValue } from "../../common/unknown-values.ts";
import { rowKey, type LoadedEntry } from "./loaded-entry.ts";
import { saveInWorld } from "./world-commits.ts";

const MOST_NAMED = 4;

/** Puts copies into the Bin, to be awaited before the save. `event` reads after "from before", as in "an import". */
export async function keepReplaced(rows: readonly LoadedEntry[], event: string): Promise<void> {
  if (rows.length === 0) return;
  const names = rows.slice(0, MOST_NAMED).map(({ entry }) => entry.name || entry.id);
  const others = rows.length - names.length;
  const what = inWords([...names, ...(others > 0 ? [counted(others, "other entry", "other entries")] : [])]);
  const paths = rows.map(({ relativePath }) => relativePath);
  await saveInWorld([], "", (core) => core.trashCopies(paths, `Copy of ${what}, from before ${event}`)).catch(
    (error: unknown) => {
      throw new Error(withReason("Nothing was replaced, for no copy of it could be kept:", error));
    },
  );
}

/** Of the rows in the world, those that hold words which these would not. */
export function replacedBy(
  next: readonly LoadedEntry[],
  { byKey }: { byKey: ReadonlyMap<string, LoadedEntry> },
): LoadedEntry[] {
  return next.flatMap((row) => {
    const before = byKey.get(rowKey(row));
    if (!before) return [];
    const { updated: _time, ...fields } = before.entry;
    return holds(row.entry, fields) && holds(row.body, before.body) ? [] : before;
  });
}

function holds(value: unknown, words: unknown): boolean {
  if (isText(words)) return (isText(value) ? value : "").includes(words.trim());
  if (Array.isArray(words)) return words.every((item) => listOrNone(value).some((one) => holds(one, item)));
  if (!isMapping(words)) return true;
  return Object.entries(words).every(([key, part]) =>
    holds(isMapping(value) ? ownValue(value, key) : undefined, part),
  );
}
