/** What has changed in an entry since an earlier version, as a reader is told it. */
import type { FrontMatter } from "../../common/entries.ts";
import { areAlike } from "../../common/list-changes.ts";
import type { Schema } from "../../common/schemas.ts";
import { isText, ownValue } from "../../common/unknown-values.ts";
import { readingText } from "../editing/read-view/reading-text.ts";
import { compareTexts, isSameText, wordsOf, type ComparedParagraph } from "../entries/text-comparison.ts";
import type { EntryRecord, LoadedEntry } from "../store/loaded-entry.ts";
import {
  FIELD_SPOILERS_KEY,
  fieldVisible,
  splitSpoilerBlocks,
  spoilerVisible,
  stripAudienceMarkup,
  stripSpoilerBlocks,
  type SpoilerThreshold,
} from "../store/rules/spoilers.ts";
import { hidesItem, type Reader, withHiddenUnnamed } from "../store/rules/visible-entries.ts";
import { asText } from "../store/rules/stored-values.ts";
import { humanizeLabel } from "../widgets/labels.ts";

/** An entry as it was in an earlier version, for looking at. */
export interface HistoricalEntry {
  frontmatter: FrontMatter;
  body: string;
  /** One sentence for each reason why that version could not be read; its whole text is then the body. */
  parseErrors: string[];
}

export interface FieldComparison {
  key: string;
  label: string;
  /** Null when the value is nothing to read, such as the places of pins on a map, or not for this reader. */
  paragraphs: readonly ComparedParagraph[] | null;
}

export interface EntryComparison {
  /** Only those that changed. */
  fields: readonly FieldComparison[];
  text: readonly ComparedParagraph[];
  isSameText: boolean;
}

/** Kept by the application itself, or told by the file's place. */
const NOT_COMPARED: ReadonlySet<string> = new Set(["id", "entry_type", "object_uid", "updated"]);

/** Fields of every type of entry whose key says little. */
const LABELS: ReadonlyMap<string, string> = new Map([[FIELD_SPOILERS_KEY, "Hidden from players"]]);

export interface ComparisonView extends Reader {
  schema: Pick<Schema, "fields"> | undefined;
}

/** Null when the spoiler filter hides the earlier version, which may have held what the entry no longer tells. */
export function compareEntries(
  earlier: HistoricalEntry,
  now: LoadedEntry,
  { schema, ...reader }: ComparisonView,
): EntryComparison | null {
  const { threshold } = reader;
  const before = earlier.frontmatter;
  // Of a version that cannot be read, nobody knows what it hides.
  const isUnread = earlier.parseErrors.length > 0 && threshold !== "all";
  if (isUnread || !spoilerVisible(before["spoiler_level"], threshold)) return null;
  // Before they are compared: a link that was reworded would be cut in two.
  const compared = (...texts: [earlier: string, now: string]) => {
    const [one, other] = texts.map((text) => withHiddenUnnamed(text, reader));
    return compareTexts(one!, other!);
  };
  const text = compared(
    ...withoutTextHiddenInOther(
      readingText({ ...now, entry: before as EntryRecord, body: earlier.body }),
      readingText(now),
      threshold,
    ),
  );

  const names = new Map(schema?.fields.map(({ id, name }) => [id, name]));
  const keys = new Set([...Object.keys(now.entry), ...Object.keys(before)]);
  const fields = [...keys].flatMap((key): FieldComparison[] => {
    // What is hidden in one of the two versions is not given away by the other.
    const isShown = fieldVisible(now.entry, key, threshold) && fieldVisible(before, key, threshold);
    if (NOT_COMPARED.has(key) || !isShown) return [];
    const [stored, storedNow] = [ownValue<unknown>(before, key), ownValue<unknown>(now.entry, key)];
    const values =
      isText(stored) && isText(storedNow)
        ? withoutTextHiddenInOther(stored, storedNow, threshold)
        : [stored, storedNow].map((value) =>
            stripAudienceMarkup(value, (passage) => stripSpoilerBlocks(passage, threshold)),
          );
    if (asText(values[0]) === asText(values[1])) return [];
    const label = names.get(key) || LABELS.get(key) || humanizeLabel(key);
    const [old, current] = values.map(wordsOf);
    const hidesSome = [stored, storedNow].some((value) => hidesItem(key, value, reader));
    if (hidesSome || old === null || current === null) return [{ key, label, paragraphs: null }];
    const paragraphs = compared(old ?? "", current ?? "");
    return isSameText(paragraphs) ? [] : [{ key, label, paragraphs }];
  });
  return { fields, text, isSameText: isSameText(text) };
}

/** Both texts as far as they are shown. What was plain in one version and is hidden in the other is told by neither. */
function withoutTextHiddenInOther(
  earlier: string,
  now: string,
  threshold: SpoilerThreshold,
): [earlier: string, now: string] {
  const linesOf = (text: string): string[] => stripSpoilerBlocks(text, threshold).split("\n");
  const hiddenIn = (text: string): string[] =>
    splitSpoilerBlocks(text).flatMap((part) =>
      part.kind === "spoiler" && !spoilerVisible(part.level, threshold) ? part.markdown.split("\n") : [],
    );
  const shown = (text: string, other: string): string => {
    const hidden = hiddenIn(other);
    if (hidden.length === 0) return linesOf(text).join("\n");
    const shownInOther = new Set(linesOf(other));
    return linesOf(text)
      .filter((line) => shownInOther.has(line) || !hidden.some((secret) => areAlike(secret, line)))
      .join("\n");
  };
  return [shown(earlier, now), shown(now, earlier)];
}
