import { forOneLine } from "../../../common/display-words.ts";
import { isLinkField } from "../../../common/schemas.ts";
import { holdsList, itemWords } from "../../entries/field-values.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { type Reader, withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import { isBlank, isYes, textsOf } from "../../store/rules/stored-shapes.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import type { TableField } from "./table-fields.ts";

/** What a cell shows of its value. */
export type CellContent =
  | { kind: "empty" }
  | { kind: "text"; text: string }
  | { kind: "yes-no"; yes: boolean }
  /** `place`: of the text among the field's options, -1 for one that is no option any more. */
  | { kind: "choices"; choices: { text: string; place: number }[]; more: number }
  | { kind: "chips"; texts: string[]; more: number };

const MOST_SHOWN = 2;
const EMPTY: CellContent = { kind: "empty" };

export function cellContent(field: TableField, value: unknown, reader: Reader): CellContent {
  if (isBlank(value) || (Array.isArray(value) && value.length === 0)) return EMPTY;
  const unnamed = (text: string) => withHiddenUnnamed(text, reader);
  if (field.type === "boolean") return { kind: "yes-no", yes: isYes(value) };
  if (field.type === "choice") {
    const { first, more } = firstOf(shownTexts(value), unnamed);
    const choices = first.map((text) => ({ text, place: field.options.indexOf(text) }));
    return { kind: "choices", choices, more };
  }
  if (isLinkField(field) || holdsList(field)) {
    // With words around it, a link is a text.
    const chip = (text: string) => (isLinkField(field) && wikiLinkTarget(text)) || unnamed(text);
    const { first, more } = firstOf(shownTexts(value), chip);
    return { kind: "chips", texts: first, more };
  }
  if (field.type === "long_text") {
    return { kind: "text", text: maskedExcerpt(asText(value), reader) };
  }
  // A column of numbers is narrow; their unit stands on the page of the entry.
  const words = field.type === "number" ? asText(value) : itemWords(field, value);
  return { kind: "text", text: forOneLine(unnamed(words)) };
}

/** A value of another form is shown as it is written, for the file keeps it too. */
const shownTexts = (value: unknown): string[] => textsOf(value) ?? [asText(value)];

const firstOf = (texts: readonly string[], wordsOf: (text: string) => string) => ({
  first: texts.slice(0, MOST_SHOWN).map((text) => forOneLine(wordsOf(text))),
  more: Math.max(0, texts.length - MOST_SHOWN),
});
