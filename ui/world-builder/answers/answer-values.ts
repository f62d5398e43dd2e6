/** An answer on its way: from the form, into words, and into a field. */
import { isLinkField, type SchemaFieldDef } from "../../../common/schemas.ts";
import { isFiniteNumber } from "../../../common/unknown-values.ts";
import { isValueField, valueFromText, valueKindOf } from "../../entries/field-values.ts";
import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { optionLabel } from "../../widgets/labels.ts";
import type { WorldBuilderQuestion } from "../../../common/world-builder/question.ts";
import { numberIn } from "../../widgets/typed-number.ts";
import type { AnswerValue, EntryAddress } from "../session/session.ts";

/**
 * Holds the inputs for all kinds of question side by side. `answerFromDraft` takes from it what
 * the question's kind allows.
 */
export interface AnswerDraft {
  text: string;
  /**
   * Undefined until one of the two is picked, as “No” is an answer too.
   */
  yes: boolean | undefined;
  /** As typed. */
  number: string;
  choices: string[];
  newNames: string[];
  picked: EntryAddress[];
}

export function draftOf({
  text = "",
  yes,
  number,
  choices = [],
  newEntries = [],
  entries = [],
}: AnswerValue = {}): AnswerDraft {
  // A number of 0 becomes “0” and not an empty field.
  return { text, yes, number: String(number ?? ""), choices, newNames: newEntries, picked: entries };
}

/**
 * Turns the form into an answer, or into undefined if nothing usable was filled in. Parts that do
 * not belong to the question's kind are left behind, but text is kept for all kinds other than
 * yes-no and number.
 */
export function answerFromDraft(
  { answer: { type } }: Pick<WorldBuilderQuestion, "answer">,
  draft: AnswerDraft,
): AnswerValue | undefined {
  if (type === "yes-no") return draft.yes === undefined ? undefined : { yes: draft.yes };
  if (type === "number") {
    const number = numberIn(draft.number);
    return number === undefined ? undefined : { number };
  }
  const text = draft.text.trim();
  const names = draft.newNames.map((name) => name.trim()).filter(Boolean);
  const takesEntries = type === "entry" || type === "entries";
  const answer = {
    ...(text && { text }),
    ...(type.endsWith("-choice") && draft.choices.length > 0 && { choices: draft.choices }),
    ...(takesEntries && names.length > 0 && { newEntries: names }),
    ...(takesEntries && draft.picked.length > 0 && { entries: draft.picked }),
  };
  return Object.keys(answer).length > 0 ? answer : undefined;
}

/**
 * Puts the answer on one line, with “; ” between its parts. The number is made a text before the
 * empty parts are filtered out, or a 0 would vanish with them.
 */
export function answerSummary(answer: AnswerValue, nameOf: (entry: EntryAddress) => string): string {
  const { text, choices, number, yes, entries, newEntries } = answer;
  return [
    text?.trim(),
    choices?.map(optionLabel).join(", "),
    number?.toString(),
    yes === undefined ? "" : yes ? "Yes" : "No",
    entries?.map(nameOf).join(", "),
    newEntries?.join(", "),
  ]
    .filter(Boolean)
    .join("; ");
}

/**
 * Gives the value to store in the field, or undefined where the answer does not fit it. `named`
 * are the entries that the answer's links are to point to.
 */
export function answerToFieldValue(
  field: SchemaFieldDef,
  answer: AnswerValue,
  named: readonly EntryAddress[],
): unknown {
  const { text = "", choices = [] } = answer;
  const question = isValueField(field) && valueKindOf(field).question;
  if (!question) return undefined;
  if (isLinkField(field)) {
    const links = named.map(({ id }) => wikiLink(id));
    // A field for one link takes exactly one entry. With two there is no telling which is meant,
    // so neither is taken.
    if (field.type === "link") return links.length === 1 ? links[0] : undefined;
    return links.length > 0 ? links : undefined;
  }
  if (field.type === "choice") {
    // Without a usable choice the text must itself be one of the options: “b” for a field that
    // offers just “a” gives undefined.
    const chosen = choices.length === 1 || (field.multiple && choices.length > 0) ? choices : [text];
    const options = chosen.map((one) => one.trim());
    if (!options.every((one) => field.options.includes(one))) return undefined;
    return field.multiple ? options : options[0];
  }
  if (field.type === "boolean") return answer.yes;
  if (field.type === "tags" && choices.length > 0) return choices;
  const words = text || choices.join(", ");
  return valueFromText(field, question === "number" ? String(answer.number ?? words) : words);
}

/**
 * The dots count towards the length: 130 characters cut to 120 keep their first 117.
 */
export const cutTo = (text: string, longest: number): string =>
  text.length > longest ? `${text.slice(0, longest - 3)}...` : text;

export function displayFieldValue(value: unknown, nameOf: (id: string) => string): string {
  function words(item: unknown): string {
    if (typeof item === "boolean") return item ? "yes" : "no";
    if (isFiniteNumber(item)) return String(item);
    if (item instanceof Date) return item.toISOString().slice(0, 10);
    if (typeof item !== "string") return "";
    const target = wikiLinkTarget(item);
    return target === null ? item.trim() : nameOf(target);
  }
  // A single value and a list go the same way. Items without words, such as null or a mapping, are
  // empty and leave no stray comma.
  return cutTo([value].flat().map(words).filter(Boolean).join(", "), 120);
}
