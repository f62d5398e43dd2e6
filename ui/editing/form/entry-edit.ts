/**
 * An entry as a person is changing it: the version it was loaded as, and beside it only what they changed. So a save
 * carries nothing that they did not touch, and changes can be put on top of a newer version of the entry.
 */
import { dequal } from "dequal";

import type { FrontMatter } from "../../../common/entries.ts";
import { listOrNone, ownValue } from "../../../common/unknown-values.ts";
import type { RecoveryDraft } from "../../store/kept-drafts.ts";
import { isRowOf, type EntryRecord, type LoadedEntry } from "../../store/loaded-entry.ts";
import { joinGraphs } from "../../store/rules/graphs/joined-graphs.ts";

export interface EntryEdit {
  /** As loaded or last saved. Its `byteHash` is what the next save presents. */
  readonly loaded: LoadedEntry;
  /** The changed fields by key; an undefined value removes the field. */
  readonly fields: ReadonlyMap<string, unknown>;
  /** Null while the text is as loaded. */
  readonly body: string | null;
}

/** Stands for the body where changed parts are listed by their keys. No front matter key is empty. */
export const BODY = "";

/** What every save writes anew; it is nobody's edit. */
const STAMPED_KEYS: ReadonlySet<string> = new Set(["updated", "entry_type", "object_uid"]);

export function beginEdit(loaded: LoadedEntry): EntryEdit {
  return { loaded, fields: new Map(), body: null };
}

export function isEdited({ fields, body }: EntryEdit): boolean {
  return fields.size > 0 || body !== null;
}

export function withField(edit: EntryEdit, key: string, value: unknown): EntryEdit {
  const fields = new Map(edit.fields);
  if (dequal(ownValue(edit.loaded.entry, key), value)) fields.delete(key);
  else fields.set(key, value);
  return { ...edit, fields };
}

export function withBody(edit: EntryEdit, body: string): EntryEdit {
  return { ...edit, body: body === edit.loaded.body ? null : body };
}

export function bodyOf({ loaded, body }: EntryEdit): string {
  return body ?? loaded.body;
}

/** The front matter with the changes in it. A changed field keeps its place in the file, also when it was emptied between. */
export function draftOf({ loaded, fields }: EntryEdit): EntryRecord {
  if (fields.size === 0) return loaded.entry;
  const keys = new Set([...Object.keys(loaded.entry), ...fields.keys()]);
  const pairs = [...keys].map((key) => [key, fields.has(key) ? fields.get(key) : loaded.entry[key]] as const);
  return Object.fromEntries(pairs.filter(([, value]) => value !== undefined)) as EntryRecord;
}

/** Where an event names who and what was part of it. */
const INVOLVED = ["participants", "places_involved", "factions_involved", "artifacts_present"];

/** What to save: an entry that was begun without its content is no stub any more once it has some. */
export function withoutStubMark(entry: EntryRecord, body: string): EntryRecord {
  const { stub, ...rest } = entry;
  const hasContent = body.trim() !== "" || INVOLVED.some((key) => listOrNone(entry[key]).length > 0);
  return stub === true && hasContent ? (rest as EntryRecord) : entry;
}

/** The edit that leads from the loaded entry to this state of it. */
export function editLeadingTo(loaded: LoadedEntry, entry: FrontMatter, body: string): EntryEdit {
  const keys = new Set([...Object.keys(loaded.entry), ...Object.keys(entry)]);
  let edit = withBody(beginEdit(loaded), body);
  for (const key of keys) {
    if (!STAMPED_KEYS.has(key)) edit = withField(edit, key, ownValue(entry, key));
  }
  return edit;
}

/** The same changes on top of another version of the entry. */
export function onTopOf(edit: EntryEdit, newer: LoadedEntry): EntryEdit {
  let next = beginEdit(newer);
  for (const [key, value] of edit.fields) next = withField(next, key, joinedField(edit, newer, key) ?? value);
  if (edit.body === null) return next;
  const lineBreak = lineBreakOf(newer.body);
  const isSame = lineBreak === lineBreakOf(edit.loaded.body);
  return withBody(next, isSame ? edit.body : edit.body.replaceAll(/\r?\n/g, lineBreak));
}

const lineBreakOf = (text: string) => (text.includes("\r\n") ? "\r\n" : "\n");

/** A graph is the work of weeks, so two changes to it are put together where they do not touch each other. */
function joinedField({ loaded, fields }: EntryEdit, newer: LoadedEntry, key: string): unknown {
  if (key !== "graph") return null;
  return joinGraphs(ownValue(loaded.entry, key), fields.get(key), ownValue(newer.entry, key));
}

/** What was kept unsaved, as changes to the version it was typed into. Null when this one has it all, or cannot take it. */
export function keptChanges(draft: RecoveryDraft, row: LoadedEntry): EntryEdit | null {
  const { loadedAs, base, entry, body } = draft;
  const isSameVersion = loadedAs === row.byteHash;
  // Another entry may have taken the place of one that is gone.
  const isAnother = !isRowOf(base?.entry, row);
  if (!isSameVersion && (!base || isAnother)) return null;
  // The same file can have another name by now, and with it another id.
  const typedInto = base ? { ...row, ...base, byteHash: loadedAs } : row;
  const changes = editLeadingTo(typedInto as LoadedEntry, entry, body);
  return isEdited(onTopOf(changes, row)) ? changes : null;
}

/** The parts that were changed here and, in another way, in the newer version: keys, and `BODY` for the text. */
export function partsChangedInBoth(edit: EntryEdit, newer: LoadedEntry): string[] {
  const parts = [...edit.fields]
    .filter(([key, value]) => {
      const theirs = ownValue(newer.entry, key);
      if (dequal(theirs, ownValue(edit.loaded.entry, key)) || dequal(theirs, value)) return false;
      return joinedField(edit, newer, key) === null;
    })
    .map(([key]) => key);
  const isBodyChanged =
    edit.body !== null && [edit.loaded.body, edit.body].every((text) => !hasSameLines(text, newer.body));
  return isBodyChanged ? [...parts, BODY] : parts;
}

/** Another program may end the lines of a text in its own way, which is nobody's change to the words. */
function hasSameLines(one: string, other: string): boolean {
  const linesOf = (text: string) => text.replaceAll("\r\n", "\n").trimEnd();
  return one === other || linesOf(one) === linesOf(other);
}

/** Gives up the changes to these parts. */
export function withoutChangesTo(edit: EntryEdit, parts: readonly string[]): EntryEdit {
  return {
    ...edit,
    fields: new Map([...edit.fields].filter(([key]) => !parts.includes(key))),
    body: parts.includes(BODY) ? null : edit.body,
  };
}

/** What is left of an edit once an earlier state of it was saved: everything typed since. */
export function changesSince(sent: EntryEdit, now: EntryEdit, saved: LoadedEntry): EntryEdit {
  let next = beginEdit(saved);
  for (const key of new Set([...sent.fields.keys(), ...now.fields.keys()])) {
    const value = valueIn(now, key);
    if (!dequal(value, valueIn(sent, key))) next = withField(next, key, value);
  }
  return bodyOf(now) === bodyOf(sent) ? next : withBody(next, bodyOf(now));
}

function valueIn({ fields, loaded }: EntryEdit, key: string): unknown {
  return fields.has(key) ? fields.get(key) : ownValue(loaded.entry, key);
}
