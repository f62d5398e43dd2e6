// The entries of a world that the assistant always reads, whatever it is asked.

import type { PinnedContextEntry, PinnedContextFile } from "../../common/review-findings.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import { isDateTimeText, readRecord } from "./record-rules.ts";
import { CURRENT_VERSION, editVersionedList, readVersionedList } from "./versioned-list-file.ts";
import type { VersionedListFormat } from "./versioned-list-file.ts";

const FILE = "_world/halvek-pinned-context.yaml";
const FORMAT: VersionedListFormat<PinnedContextEntry> = {
  name: "halvek-pinned-context",
  language: "YAML",
  listKey: "entries",
  readItem: (element) =>
    readRecord<PinnedContextEntry>(element, { entry_id: isFilledText, pinned_at: isDateTimeText }),
  dropped: { one: "entry", many: "entries" },
  identity: { field: "entry_id", none: "<unidentified>" },
};

/** Never fails. */
export async function listPinned(root: string): Promise<PinnedContextFile> {
  return fileWith((await readVersionedList(root, FILE, FORMAT)).items);
}

export async function pinEntry(root: string, entryId: string): Promise<PinnedContextFile> {
  // An empty id is turned away before the file is touched, since `readItem` would not accept the
  // entry on a later read.
  if (!isFilledText(entryId))
    throw new Error("halvek-pinned-context: pinEntry requires a non-empty entry_id");
  const pin: PinnedContextEntry = { entry_id: entryId, pinned_at: new Date().toISOString() };
  // The first function decides on the readable entries, the second edits the list. An entry with
  // this id but a bad `pinned_at` does not count as pinned, so `withoutPin` clears it before the
  // new pin goes to the end. An entry that is pinned already keeps its place and its `pinned_at`.
  const pins = await editVersionedList(root, FILE, FORMAT, (items) =>
    items.some(isPinOf(entryId)) ? null : (list) => [...withoutPin(list, entryId), pin],
  );
  return fileWith(pins);
}

export async function unpinEntry(root: string, entryId: string): Promise<PinnedContextFile> {
  // Unpinning what is not pinned answers null and changes nothing.
  const pins = await editVersionedList(root, FILE, FORMAT, (items) =>
    items.some(isPinOf(entryId)) ? (list) => withoutPin(list, entryId) : null,
  );
  return fileWith(pins);
}

/**
 * Looks at the id alone, so that it also matches elements which are not complete entries.
 */
const isPinOf =
  (entryId: string) =>
  (element: unknown): boolean =>
    isMapping(element) && element["entry_id"] === entryId;

/**
 * Takes out every element with the id and leaves the others as they are, in order.
 */
function withoutPin(list: readonly unknown[], entryId: string): unknown[] {
  const isPin = isPinOf(entryId);
  return list.filter((element) => !isPin(element));
}

function fileWith(entries: PinnedContextEntry[]): PinnedContextFile {
  return { version: CURRENT_VERSION, entries };
}
