// What was done in a world since its history was switched on. Only reads, and takes no lock of the world.

import type { WorldActivityRead } from "../../../common/history/history.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import { hasText, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { inPortions } from "../../base/in-portions.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { readCommittedWorldHistory } from "../../saving/persistence-dispatcher.ts";
import type { JournalOperationRecord } from "../change-set-contract.ts";
import type { JournalSet } from "../journal/journal-records.ts";
import { journalReaderIn } from "../set-authors.ts";
import { currentPath, rowOf } from "./activity-words.ts";

export const ACTIVITY_ROW_LIMIT = 500;

/** Never throws. Entries beyond the threshold are not named. */
export async function readWorldActivity(
  root: string,
  threshold: SpoilerThreshold = "all",
): Promise<WorldActivityRead> {
  let sets: JournalSet[];
  try {
    const history = await readCommittedWorldHistory(root);
    if (history.kind === "ordinary") return { outcome: "no-history" };
    if (history.kind === "refused") return { outcome: "unreadable", detail: history.message };
    sets = history.sets as JournalSet[];
  } catch (error) {
    return { outcome: "unreadable", detail: messageOf(error) };
  }

  const newest = sets.slice(-ACTIVITY_ROW_LIMIT).reverse();
  const objects = newest
    .flatMap(({ operations }) => operations)
    .filter(({ target }) => target.target_class === "object");
  const paths = [...new Set(objects.map(currentPath))];
  const records = new Map(
    await inPortions(paths, async (path) => [path, await recordInFile(root, path)] as const),
  );
  const hidden = hiddenEntries(newest, records, threshold);
  const reader = await journalReaderIn(root);
  const rows = newest.map((set) => rowOf(set, namesToday(set, records), hidden, reader));
  return { outcome: "ok", rows, total: sets.length };
}

type Fields = Readonly<Record<string, unknown>>;
type RecordsByPath = ReadonlyMap<string, Fields | null>;

/** Null also when another object has come to lie where this one lay: what it says is not said of this one. */
function recordOf(operation: JournalOperationRecord, records: RecordsByPath): Fields | null {
  const { target } = operation;
  const record = records.get(currentPath(operation));
  const isItself = target.target_class === "object" && record?.[OBJECT_UID_FIELD] === target.object_uid;
  return isItself ? record : null;
}

/** By path. */
function namesToday({ operations }: JournalSet, records: RecordsByPath): Map<string, string | null> {
  return new Map(
    operations.map((operation) => {
      const record = recordOf(operation, records);
      return [currentPath(operation), record && nameIn(record)];
    }),
  );
}

/**
 * By uid, judged where each entry lies now, in the Bin too, so that its earlier names go with it. Of one that is gone
 * for good nobody can tell any more, so it counts as hidden.
 */
function hiddenEntries(
  newestFirst: readonly JournalSet[],
  records: RecordsByPath,
  threshold: SpoilerThreshold,
): Set<string> {
  const hidden = new Set<string>();
  if (threshold === "all") return hidden;
  const judged = new Set<string>();
  for (const operation of newestFirst.flatMap(({ operations }) => operations.toReversed())) {
    const { target } = operation;
    if (target.target_class !== "object" || target.object_kind !== "entry") continue;
    if (judged.has(target.object_uid)) continue;
    judged.add(target.object_uid);
    const record = recordOf(operation, records);
    if (!record || !spoilerVisible(record["spoiler_level"], threshold)) hidden.add(target.object_uid);
  }
  return hidden;
}

function nameIn(record: Fields): string | null {
  return [record["name"], record["title"], record["label"], record["word"]].find(hasText)?.trim() ?? null;
}

/** Null for a file that is gone or cannot be read. One slip in its fields, and an entry no longer says that it is hidden. */
async function recordInFile(root: string, relativePath: string): Promise<Fields | null> {
  try {
    const text = await readEntryFile(root, relativePath);
    if (text === null) return null;
    if (relativePath.endsWith(".md")) {
      const { data, parseErrors } = parseMarkdownUncached(text);
      return parseErrors.length > 0 ? null : data;
    }
    const record = yamlCompat.load(text);
    return isMapping(record) ? record : null;
  } catch {
    return null;
  }
}
