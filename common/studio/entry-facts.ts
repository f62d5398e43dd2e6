/** What the studio notes about a pack's entries: how far each is written, and in which of the pack's categories it is. */
import { isOneOf, isText } from "../unknown-values.ts";

/** A `draft` is one by the AI that nobody has reviewed; it holds up publishing. */
export const WRITING_STATUSES = ["empty", "draft", "written", "reviewed"] as const;
export type WritingStatus = (typeof WRITING_STATUSES)[number];

/**
 * Compared with the length after trimming and collapsing spaces. The message for a refused name in
 * `applyEntryFactsChange` spells out 60 itself, so change both together.
 */
export const MAX_CATEGORY = 60;

export interface EntryFact {
  writing: WritingStatus;
  category: string | null;
}

export interface EntryFacts {
  version: 1;
  categories: string[];
  /** By `entryFactsKey`. Only entries of which there is something to say. */
  entries: Record<string, EntryFact>;
}

export type EntryFactsChange =
  | { kind: "add-category"; name: string }
  | { kind: "forget"; keys: readonly string[] }
  | {
      kind: "set";
      keys: readonly string[];
      writing?: WritingStatus;
      category?: string | null;
      /** Leaves alone the entries whose status is none of these. */
      onlyIf?: readonly WritingStatus[];
    };

export class EntryFactsShapeError extends Error {
  override readonly name = "EntryFactsShapeError";
  readonly field: string;

  constructor(field: string, sentence: string) {
    super(sentence);
    this.field = field;
  }
}

/**
 * The type is lower-case letters and digits, with single hyphens or underscores between runs; the
 * id is 1 to 200 characters without a slash, backslash or line break. `magic-item/Old Tom` passes,
 * while `Magic/x` and `a/b/c` fail.
 */
export function isEntryKey(value: unknown): value is string {
  return isText(value) && /^[a-z0-9]+(?:[-_][a-z0-9]+)*\/[^/\\\r\n]{1,200}$/.test(value);
}

/**
 * Turns "  Old   gods " into "Old gods". A name that is still too long gives null rather than
 * being cut.
 */
export function cleanCategory(value: unknown): string | null {
  const name = isText(value) ? value.trim().replaceAll(/\s+/g, " ") : "";
  return name.length > 0 && name.length <= MAX_CATEGORY ? name : null;
}

/**
 * Hands out the stored object itself, so callers must not alter it. The own-property test keeps
 * names inherited from `Object.prototype` from passing as facts.
 */
export function factFor(facts: EntryFacts, key: string): EntryFact {
  return (Object.hasOwn(facts.entries, key) && facts.entries[key]) || { writing: "empty", category: null };
}

export const saysNothing = (fact: EntryFact): boolean => fact.writing === "empty" && fact.category === null;

/** Takes a change of any shape, and throws for one that the file must never hold. */
export function applyEntryFactsChange(
  facts: EntryFacts,
  change: EntryFactsChange | Readonly<Record<string, unknown>>,
): EntryFacts {
  const { kind, name, keys, writing, category, onlyIf } = change as Readonly<Record<string, unknown>>;
  // Copies the list and the map, so `facts` stays as it was even when a later check throws. The
  // single facts are shared with it, which is why they are replaced below and never altered in
  // place.
  const after: EntryFacts = { version: 1, categories: [...facts.categories], entries: { ...facts.entries } };

  if (kind === "add-category") {
    const added = cleanCategory(name);
    if (added === null)
      throw new EntryFactsShapeError("name", "A category needs a name of 1 to 60 characters.");
    // Case is ignored: adding "gods" beside "Gods" is no error and keeps the first spelling.
    const isKnown = after.categories.some((known) => known.toLowerCase() === added.toLowerCase());
    if (!isKnown) after.categories.push(added);
    return after;
  }
  // One bad key refuses the whole change; an empty list passes and changes nothing.
  if (!Array.isArray(keys) || !keys.every(isEntryKey)) {
    throw new EntryFactsShapeError("keys", "These are not entries of this pack.");
  }
  if (kind === "forget") {
    for (const key of keys) delete after.entries[key];
    return after;
  }

  if (writing !== undefined && !isWritingStatus(writing)) throw notAStatus("writing");
  if (onlyIf !== undefined && !(Array.isArray(onlyIf) && onlyIf.every(isWritingStatus)))
    throw notAStatus("onlyIf");
  // Undefined keeps each entry's category, null clears it, and a name must already be in the list.
  const chosen = category === undefined || category === null ? category : knownCategory(facts, category);
  for (const key of keys) {
    // Reads from `after`, so a key listed twice sees its own first result. With `onlyIf` of
    // `["empty"]` and `writing` of "draft", the second turn is skipped.
    const before = factFor(after, key);
    if (onlyIf && !onlyIf.includes(before.writing)) continue;
    const fact = {
      writing: writing ?? before.writing,
      category: chosen === undefined ? before.category : chosen,
    };
    // Keeps the map free of facts that equal the default of `factFor`. Setting "empty" removes an
    // entry without a category, but one in "Gods" stays.
    if (saysNothing(fact)) delete after.entries[key];
    else after.entries[key] = fact;
  }
  return after;
}

export const isWritingStatus = (value: unknown): value is WritingStatus => isOneOf(WRITING_STATUSES, value);

const notAStatus = (field: string) => new EntryFactsShapeError(field, "That is not a writing status.");

/**
 * Matches case exactly, unlike adding: "gods" is refused where the list holds "Gods".
 */
function knownCategory(facts: EntryFacts, value: unknown): string {
  const name = cleanCategory(value);
  if (name === null) throw new EntryFactsShapeError("category", "That is not a category name.");
  if (facts.categories.includes(name)) return name;
  throw new EntryFactsShapeError("category", `"${name}" is not one of this pack's categories.`);
}
