/**
 * How a text has changed, for a reader: paragraph stands by paragraph, and inside a changed one the words that went and
 * the words that came.
 */
import { areAlike, changesBetween, WORDS } from "../../common/list-changes.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { asText } from "../store/rules/stored-values.ts";
import { humanizeLabel } from "../widgets/labels.ts";

export interface TextPart {
  kind: "same" | "removed" | "added";
  text: string;
}

/** One that was replaced by quite another has two parts, the old text and the new one. */
export type ComparedParagraph = readonly TextPart[];

/** More differences than this are another text, and would take too long to find. */
const MOST_DIFFERENCES = 1000;
/** How far on the new version of a paragraph is looked for. */
const LOOK_AHEAD = 12;

export function compareTexts(earlier: string, now: string): ComparedParagraph[] {
  const [before, after] = [paragraphsOf(earlier), paragraphsOf(now)];
  const runs = runsBetween(before, after) ?? [
    { kind: "removed" as const, items: before },
    { kind: "added" as const, items: after },
  ];
  const compared: ComparedParagraph[] = [];
  let removed: string[] = [];
  let added: string[] = [];
  const settle = (): void => {
    for (const paragraph of compareChanged(removed, added)) compared.push(paragraph);
    removed = [];
    added = [];
  };
  for (const { kind, items } of runs) {
    if (kind === "same") settle();
    // One by one: a call takes only so many arguments, and a book can have more paragraphs.
    for (const paragraph of items) {
      if (kind === "removed") removed.push(paragraph);
      else if (kind === "added") added.push(paragraph);
      else compared.push(whole("same")(paragraph));
    }
  }
  settle();
  return compared;
}

export function isSameText(paragraphs: readonly ComparedParagraph[]): boolean {
  return paragraphs.every((parts) => parts.every(({ kind }) => kind === "same"));
}

function paragraphsOf(text: string): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .filter((line) => line !== "");
}

const whole =
  (kind: TextPart["kind"]) =>
  (text: string): ComparedParagraph => [{ kind, text }];

/** Gives each old paragraph the new one that it became, in order. The others stand by what came in their place. */
function compareChanged(removed: readonly string[], added: readonly string[]): ComparedParagraph[] {
  const compared: ComparedParagraph[] = [];
  let gone: string[] = [];
  let next = 0;
  const replaceGoneBy = (came: readonly string[]): void => {
    for (let row = 0; row < Math.max(gone.length, came.length); row += 1) {
      const [old, current] = [gone.slice(row, row + 1), came.slice(row, row + 1)];
      compared.push([...old.flatMap(whole("removed")), ...current.flatMap(whole("added"))]);
    }
    gone = [];
  };
  for (const old of removed) {
    const nearby = added.slice(next, next + LOOK_AHEAD);
    const found = nearby.findIndex((candidate) => areAlike(old, candidate));
    if (found < 0) {
      gone.push(old);
      continue;
    }
    replaceGoneBy(nearby.slice(0, found));
    compared.push(compareWords(old, nearby[found]!));
    next += found + 1;
  }
  replaceGoneBy(added.slice(next));
  return compared;
}

function compareWords(earlier: string, now: string): ComparedParagraph {
  const runs = runsBetween(earlier.match(WORDS) ?? [], now.match(WORDS) ?? []);
  if (!runs) return [...whole("removed")(earlier), ...whole("added")(now)];
  const parts: TextPart[] = [];
  let removed = "";
  let added = "";
  const settle = (): void => {
    const blank = removed.endsWith(" ") && added.endsWith(" ") ? " " : "";
    const withoutBlank = (text: string): string => text.slice(0, text.length - blank.length);
    if (removed) parts.push({ kind: "removed", text: withoutBlank(removed) });
    if (added) parts.push({ kind: "added", text: withoutBlank(added) });
    if (blank) parts.push({ kind: "same", text: blank });
    removed = "";
    added = "";
  };
  for (const [index, { kind, items }] of runs.entries()) {
    const text = items.join("");
    const isBetweenChanges = index > 0 && index < runs.length - 1;
    if (kind === "removed") removed += text;
    else if (kind === "added") added += text;
    else if (isBetweenChanges && isTooLittle(text)) {
      removed += text;
      added += text;
    } else {
      settle();
      parts.push({ kind, text });
    }
  }
  settle();
  return parts;
}

/** A sentence written anew still shares a blank or an "of" with the old one here and there. */
function isTooLittle(text: string): boolean {
  return text.replace(/[^\p{L}\p{N}]/gu, "").length <= 3;
}

// ---- Fields ------------------------------------------------------------------------------------------------

/** A field's value in words, one line for each row of a list of records; null for what has no words. */
export function wordsOf(value: unknown): string | null {
  if (value === undefined || value === null) return "";
  if (typeof value === "boolean") return value ? "Yes" : "No";
  if (value instanceof Date) return value.toISOString().replace("T00:00:00.000Z", "");
  if (isMapping(value)) return wordsOfRecord(value);
  if (!Array.isArray(value)) return asText(value);
  if (value.every((item) => typeof item !== "object")) return value.map(asText).join(", ");
  const rows = value.map((row) => (isMapping(row) ? wordsOfRecord(row) : null));
  return rows.includes(null) ? null : rows.join("\n");
}

function wordsOfRecord(record: Readonly<Record<string, unknown>>): string | null {
  const filled = Object.entries(record).filter(([, value]) => value !== null && value !== "");
  if (filled.some(([, value]) => typeof value === "object")) return null;
  return filled.map(([key, value]) => `${humanizeLabel(key)}: ${asText(value)}`).join(", ");
}

// ---- Two lists ---------------------------------------------------------------------------------------------

interface Run {
  kind: TextPart["kind"];
  items: string[];
}

/** Null when the lists have too little in common. */
function runsBetween(before: readonly string[], after: readonly string[]): Run[] | null {
  const changes = changesBetween(before, after, MOST_DIFFERENCES);
  if (!changes) return null;
  const runs: Run[] = [];
  let at = 0;
  for (const { start, end, items } of changes) {
    runs.push(
      { kind: "same", items: before.slice(at, start) },
      { kind: "removed", items: before.slice(start, end) },
      { kind: "added", items },
    );
    at = end;
  }
  runs.push({ kind: "same", items: before.slice(at) });
  return runs.filter(({ items }) => items.length > 0);
}
