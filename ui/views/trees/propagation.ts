/** What changed in a parent, and how a child compares with it, field by field. */
import type { FrontMatter } from "../../../common/entries.ts";
import { hideSelected } from "../../../common/kept-passages.ts";
import { rankOf } from "../../../common/spoiler-levels.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { FIELD_SPOILERS_KEY, fieldSpoilerLevel } from "../../store/rules/spoilers.ts";
import { asText, isEmptyValue } from "../../store/rules/stored-values.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

/** Stands for an entry's prose beside its fields, one of which may be called "body". */
export const BODY_KEY = "\0body";

export interface PropagatedChange {
  key: string;
  /** Absent where the field was missing. */
  prevValue: unknown;
  nextValue: unknown;
}

export interface FieldState {
  key: string;
  parentValue: unknown;
  childValue: unknown;
  childIsEmpty: boolean;
}

/** What an entry is by itself, and where it stands in its tree: never its parent's to give. */
export const NON_PROPAGATING_KEYS: ReadonlySet<string> = new Set([
  "id",
  "name",
  "entry_type",
  "object_uid",
  "created",
  "updated",
  "stub",
  "pack_origin",
  "aliases",
  "images",
  "hero_image",
  "coordinates",
  "parent_culture",
  "parent_species",
  "parent_place",
  // What an entry hides is its own: the parent's list in place of it would show what the child hides.
  "spoiler_level",
  "spoiler_reveal",
  FIELD_SPOILERS_KEY,
]);

/** How secret a field is: as its entry, or more so. */
function secrecyOf(entry: FrontMatter, key: string): unknown {
  const levels = [entry["spoiler_level"] ?? "public", fieldSpoilerLevel(entry, key) ?? "public"];
  return levels.toSorted((one, other) => rankOf(other) - rankOf(one))[0];
}

const isMoreSecret = (parent: FrontMatter, child: FrontMatter, key: string): boolean =>
  rankOf(secrecyOf(parent, key)) > rankOf(secrecyOf(child, key));

/** The parent's fields as a child takes them over: what is hidden of the parent stays hidden. */
export function inheritedFields(fields: FrontMatter, parent: FrontMatter, child: FrontMatter): FrontMatter {
  const hidden = Object.keys(fields).filter((key) => isMoreSecret(parent, child, key));
  if (hidden.length === 0) return fields;
  const own = child[FIELD_SPOILERS_KEY];
  const taken = hidden.map((key) => [key, secrecyOf(parent, key)]);
  return {
    ...fields,
    [FIELD_SPOILERS_KEY]: { ...(isMapping(own) && own), ...Object.fromEntries(taken) },
  };
}

export function inheritedBody(body: string, parent: FrontMatter, child: FrontMatter): string {
  const hidden = isMoreSecret(parent, child, BODY_KEY) && hideSelected(body, { start: 0, end: body.length });
  return hidden ? hidden.text : body;
}

export function diffPropagatedFields(change: {
  prev: FrontMatter;
  next: FrontMatter;
  prevBody: string;
  nextBody: string;
  nonPropagatingKeys: ReadonlySet<string>;
}): PropagatedChange[] {
  const { prev, next, prevBody, nextBody, nonPropagatingKeys } = change;
  const keys = new Set([...Object.keys(prev), ...Object.keys(next)]);
  const changes = [...keys]
    .filter((key) => !nonPropagatingKeys.has(key) && !isSameValue(prev[key], next[key]))
    .map((key) => ({ key, prevValue: prev[key], nextValue: next[key] }));
  if (prevBody !== nextBody) changes.push({ key: BODY_KEY, prevValue: prevBody, nextValue: nextBody });
  return changes.toSorted(byKeyBodyLast);
}

export function compareWithParentFields(pair: {
  parent: FrontMatter;
  child: FrontMatter;
  parentBody: string;
  childBody: string;
  nonPropagatingKeys: ReadonlySet<string>;
}): FieldState[] {
  const { parent, child, parentBody, childBody, nonPropagatingKeys } = pair;
  const stateOf = (key: string, parentValue: unknown, childValue: unknown): FieldState => ({
    key,
    parentValue,
    childValue,
    childIsEmpty: isEmptyValue(childValue),
  });
  return [
    ...Object.keys(parent)
      .filter((key) => !nonPropagatingKeys.has(key))
      .map((key) => stateOf(key, parent[key], child[key])),
    stateOf(BODY_KEY, parentBody, childBody),
  ].toSorted(byKeyBodyLast);
}

function byKeyBodyLast(one: { key: string }, other: { key: string }): number {
  if (one.key === BODY_KEY || other.key === BODY_KEY) return one.key === BODY_KEY ? 1 : -1;
  return one.key.localeCompare(other.key);
}

/** Values as a file's YAML gives them. */
function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== "object" || typeof other !== "object" || one === null || other === null) return false;
  if (one instanceof Date && other instanceof Date) return one.getTime() === other.getTime();
  if (Array.isArray(one) !== Array.isArray(other)) return false;
  const [keys, otherKeys] = [Object.keys(one), Object.keys(other)];
  return (
    keys.length === otherKeys.length &&
    keys.every(
      (key) =>
        Object.hasOwn(other, key) && isSameValue((one as FrontMatter)[key], (other as FrontMatter)[key]),
    )
  );
}

// ---- What the person is shown ----------------------------------------------------------------------------------

/** Links read as the names of their entries, lists and records without their brackets. */
export function valueInWords(value: unknown, nameOf: (id: string) => string): string {
  if (isEmptyValue(value)) return "(empty)";
  if (Array.isArray(value)) return value.map((item) => valueInWords(item, nameOf)).join(", ");
  if (isMapping(value)) {
    const parts = Object.entries(value).map(
      ([key, part]) => `${humanizeLabel(key)}: ${valueInWords(part, nameOf)}`,
    );
    return parts.join("; ");
  }
  if (typeof value === "boolean") return value ? "yes" : "no";
  const text = asText(value);
  // From the last to the first, so that the places of those before stay true.
  return extractWikiLinks(text).reduceRight(
    (shown, { id, start, end }) => shown.slice(0, start) + nameOf(id) + shown.slice(end),
    text,
  );
}

const LONGEST_PREVIEW = 48;

export function shortened(text: string): string {
  const line = text.replaceAll(/\s+/g, " ");
  return line.length > LONGEST_PREVIEW ? `${line.slice(0, LONGEST_PREVIEW - 1)}…` : line;
}

/** Two long texts that begin alike are shown from where they differ. */
export function shortenedChange(before: string, after: string): string {
  let same = 0;
  while (same < before.length && before[same] === after[same]) same += 1;
  const from = same < LONGEST_PREVIEW / 2 ? 0 : before.lastIndexOf(" ", same - 1) + 1;
  const part = (text: string) => shortened(from > 0 ? `…${text.slice(from)}` : text);
  return `${part(before)} → ${part(after)}`;
}
