/** Between a field's value and the text in its box. */
import { decodeJson } from "../../../common/ai/proposals/model-json.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping, isText, shown } from "../../../common/unknown-values.ts";
import type { IdOfEntryNamed } from "../../entries/field-kinds.ts";
import {
  holdsList,
  isForEntriesOf,
  isValueField,
  itemFromText,
  partsBetweenCommas,
  valueFromText,
  valueKindOf,
} from "../../entries/field-values.ts";
import { normaliseName } from "../../store/rules/naming/naming-issues.ts";
import { withDateAsText, withUnsayable } from "../../store/rules/stored-values.ts";
import { numberIn } from "../../widgets/typed-number.ts";
import type { EntryFieldRow } from "./field-groups.ts";
import { worldEntries } from "./pack-saves.ts";
import { isStorable } from "./studio-entries.ts";

export type TypedValue = { value: unknown } | { problem: string };

/**
 * A missing value gives an empty box, a text is shown as it is, and anything else becomes JSON.
 */
export function valueAsText(stored: unknown): string {
  const value = withDateAsText(stored);
  if (value === undefined || value === null) return "";
  return isText(value) ? value : JSON.stringify(value, null, 1);
}

/** A box that showed a list or a mapping as JSON must give one back, or a slip would flatten it into text. */
export function readFieldText({ key, name, kind }: EntryFieldRow, text: string, stored: unknown): TypedValue {
  // Emptying a box clears the field, even one that held a list; only the name refuses.
  if (text.trim() === "")
    return key === "name" ? { problem: "An entry needs a name." } : { value: undefined };
  // What is stored decides here, not the field's kind: a long text field that holds ["a"] also has
  // to get JSON back.
  if (Array.isArray(stored) || isMapping(stored)) {
    const read = decodeJson(text);
    return read.ok && isStorable(read.value)
      ? { value: withUnsayable(read.value, stored) }
      : { problem: `${name} must stay readable JSON.` };
  }
  if (kind === "number") {
    const value = numberIn(text);
    return value === undefined ? { problem: `${name} must be a number.` } : { value };
  }
  // Blanks at the ends are kept in long texts only.
  return { value: kind === "long" ? text : text.trim() };
}

export function cellTextOf(value: unknown): string {
  if (typeof value === "boolean") return value ? "Yes" : "No";
  return Array.isArray(value) ? value.map(shown).join(", ") : valueAsText(value);
}

/**
 * Names are compared in their normalised form. If several entries share one, the first in the
 * world's order is taken.
 */
const idOfEntryNamed: IdOfEntryNamed = (name, field) =>
  worldEntries().find(
    ({ type, entry }) => isForEntriesOf(type, field) && normaliseName(entry.name) === normaliseName(name),
  )?.entry.id;

/** One statistic, typed into a table. An empty one is removed, and of a list nothing is dropped unsaid. */
export function readCellText(field: SchemaFieldDef, text: string): TypedValue {
  const word = text.trim();
  if (word === "") return { value: undefined };
  if (field.type === "long_text") return { value: text };
  // Either the words for what the field expects, which end up in the message, or a value that
  // turns the check below off.
  const wanted = isValueField(field) && valueKindOf(field).typed;
  const parts = holdsList(field) ? partsBetweenCommas(word) : [word];
  // One unreadable part is enough to refuse the whole cell. Saving the rest would lose that part
  // without a word.
  const unread = parts.find((part) => itemFromText(field, part, idOfEntryNamed) === undefined);
  if (unread === undefined || !wanted) return { value: valueFromText(field, word, idOfEntryNamed) };
  // In a list the faulty part is quoted, as in “Мира” in Near; a single value needs only the
  // field's name.
  const which = parts.length > 1 ? `“${unread}” in ${field.name}` : field.name;
  return { problem: `${which} must be ${wanted}.` };
}
