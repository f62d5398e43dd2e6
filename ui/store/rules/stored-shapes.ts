/** Reads a field's stored value as its control needs it, and says when it cannot: files are also written by hand. */
import { isMapping } from "../../../common/unknown-values.ts";
import { asText } from "./stored-values.ts";
import { wikiLinkTarget } from "./wiki-links.ts";

export function isBlank(value: unknown): boolean {
  return value === undefined || value === null || (typeof value === "string" && value.trim() === "");
}

/** A text, a number or a yes/no as a text; null for anything else. */
export function textOf(value: unknown): string | null {
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? null : asText(value);
}

/** A list of texts; a single text counts as a list of one. Null when something else is in it. */
export function textsOf(value: unknown): string[] | null {
  if (isBlank(value)) return [];
  const items = Array.isArray(value) ? (value as unknown[]) : [value];
  const texts = items.map(textOf);
  return texts.includes(null) ? null : (texts as string[]).filter((text) => text !== "");
}

/** People who write files by hand put quotes around a yes too. */
export function isYes(value: unknown): boolean {
  return value === true || (typeof value === "string" && value.toLowerCase() === "true");
}

/** The entry that a link field names, also when the brackets were left out by hand. */
export function linkedId(value: string): string {
  return (
    wikiLinkTarget(value) ??
    value
      .replace(/^\s*\[\[|\]\]\s*$/g, "")
      .split("|", 1)[0]!
      .trim()
  );
}

export type TableRow = Readonly<Record<string, unknown>>;

/** The rows of a data table; null when it holds something that is no row. */
export function tableRowsOf(value: unknown): TableRow[] | null {
  if (isBlank(value)) return [];
  return Array.isArray(value) && value.every(isMapping) ? value : null;
}

export interface RelationshipSnapshot {
  /** The edge's id. */
  id: string;
  /** The other entry's id. */
  target: string;
  type: string;
  score: number;
}

export function readRelationshipSnapshots(fieldId: string, value: unknown): RelationshipSnapshot[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) {
    console.warn(
      `[devadidov] relationship_list field "${fieldId}": value is not an array; treating as empty.`,
    );
    return [];
  }
  return value.filter(isMapping).flatMap((item) => {
    const { id, target, type, score } = item;
    const isWhole =
      typeof id === "string" &&
      typeof target === "string" &&
      typeof type === "string" &&
      typeof score === "number";
    if (isWhole) return { id, target, type, score };
    console.warn(`[devadidov] relationship_list field "${fieldId}": dropping malformed snapshot entry`, item);
    return [];
  });
}
