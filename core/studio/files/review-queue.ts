/** The drafts of a pack that need their author, one row for each entry. */
import type { ReviewQueueEntry, UsageRecord } from "../../../common/studio/drafting.ts";
import { finiteNumber, filledText, orElse, record, rowsOrNone } from "../../../common/readers.ts";
import {
  isFilledText,
  isMapping,
  isOneOf,
  isTextList,
  mappingOrEmpty,
} from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  listAt,
  readAuthorFile,
  requireVersionOne,
  salvageRows,
  sortedBy,
} from "./author-files.ts";

/**
 * A missing or unusable token count reads as 0, so it does not cost the whole record.
 */
const count = orElse(finiteNumber, 0);
const readUsageLog: (value: unknown) => UsageRecord[] = rowsOrNone(
  record({
    stage: filledText,
    model: filledText,
    usage: record({
      input_tokens: count,
      output_tokens: count,
      cache_read_tokens: count,
      cache_creation_tokens: count,
    }),
  }),
);

/**
 * Names the first required key that is unsound, with `brief` last because it must be a mapping and
 * not a text. Reading and upserting share it, so both ask for the same things.
 */
function missingKey(row: Record<string, unknown>): string | undefined {
  const missing = ["entry_id", "entry_type", "stage", "stage_updated_at"].find(
    (key) => !isFilledText(row[key]),
  );
  return missing ?? (isMapping(row["brief"]) ? undefined : "brief");
}

/**
 * A row lacking a required key is given up whole, while an unsound optional key is just left out.
 * Spreading `false` adds no key, so `aliases: 5` gives a row without aliases.
 */
function readRow(row: Record<string, unknown>): ReviewQueueEntry | undefined {
  if (missingKey(row)) return undefined;
  const { entry_id, entry_type, brief, stage, stage_updated_at } = row as unknown as ReviewQueueEntry;
  const { draft, verification, verification_status, aliases, last_error } = row;
  const usage_log = readUsageLog(row["usage_log"]);
  return {
    entry_id,
    entry_type,
    brief,
    stage,
    stage_updated_at,
    ...(isMapping(draft) && { draft }),
    ...(isMapping(verification) && { verification }),
    ...(isOneOf(["completed", "skipped"], verification_status) && { verification_status }),
    ...filledTexts(row, "final_confidence"),
    ...(isTextList(aliases) && { aliases }),
    ...(isMapping(last_error) && { last_error }),
    ...filledTexts(row, "written_entry_path"),
    ...(usage_log.length > 0 && { usage_log }),
  };
}

const byEntry = (rows: readonly ReviewQueueEntry[]) => sortedBy(rows, ({ entry_id }) => entry_id);

const FILE: AuthorFile<ReviewQueueEntry[]> = {
  path: "_author/review-queue.yaml",
  name: "author-review-queue",
  lineWidth: 100,
  empty: () => [],
  salvage(document, lose) {
    requireVersionOne(document);
    return byEntry(salvageRows(listAt(document, "entries"), readRow, lose));
  },
  document: (entries) => ({ version: 1, entries }),
};

export const listReviewQueue = (base: AuthorFolder): Promise<ReviewQueueEntry[]> =>
  readAuthorFile(base, FILE);

/** Replaces the entry's row whole. */
export async function upsertReviewQueueEntry(
  base: AuthorFolder,
  given: unknown,
): Promise<ReviewQueueEntry[]> {
  // Anything that is no mapping becomes an empty one and fails on `entry_id`.
  const missing = missingKey(mappingOrEmpty(given));
  if (missing) throw new Error(`upsertReviewQueueEntry: ${missing} required`);
  // Only the required keys are checked by now; the others are stored as given and sifted by
  // readRow at the next reading.
  const row = given as ReviewQueueEntry;
  return changeAuthorFile(base, FILE, (rows) => {
    const place = rows.findIndex(({ entry_id }) => entry_id === row.entry_id);
    // `findIndex` gives -1 for a new entry, which must be caught first: in a list with rows,
    // `rows.with(-1, row)` would replace the last one. Both ways make a new array.
    return byEntry(place < 0 ? [...rows, row] : rows.with(place, row));
  });
}

export function removeReviewQueueEntry(base: AuthorFolder, entryId: unknown): Promise<ReviewQueueEntry[]> {
  return changeAuthorFile(base, FILE, (rows) => {
    const left = rows.filter(({ entry_id }) => entry_id !== entryId);
    // The array that came in is handed back when no row matched.
    return left.length < rows.length ? left : rows;
  });
}
