import { forOneLine } from "../../../common/display-words.ts";
import { withLinksHidden } from "../../../common/page-links.ts";
import { isLinkField } from "../../../common/schemas.ts";
import { holdsList, itemWords } from "../../entries/field-values.ts";
import { asText } from "../../store/rules/stored-values.ts";
import type { WikiLink } from "../../store/rules/wiki-links.ts";
import { plainExcerpt } from "../../entries/entry-body-excerpt.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import type { LinkTargets } from "../../widgets/link-targets.ts";
import { isBlank, isYes, linkedId, textsOf } from "../../store/rules/stored-shapes.ts";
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

export function cellContent(
  field: TableField,
  value: unknown,
  targets?: Pick<LinkTargets, "get">,
): CellContent {
  if (isBlank(value) || (Array.isArray(value) && value.length === 0)) return EMPTY;
  const linkText = ({ id, display }: WikiLink) => {
    const target = targets?.get(id);
    return target?.isHidden ? target.name : (display ?? target?.name ?? humanizeLabel(id));
  };
  if (field.type === "boolean") return { kind: "yes-no", yes: isYes(value) };
  if (field.type === "choice") {
    const { first, more } = firstOf(shownTexts(value));
    const choices = first.map((text) => ({ text, place: field.options.indexOf(text) }));
    return { kind: "choices", choices, more };
  }
  if (isLinkField(field) || holdsList(field)) {
    const texts = shownTexts(value);
    const { first, more } = firstOf(isLinkField(field) ? texts.map(linkedId) : texts);
    return { kind: "chips", texts: first, more };
  }
  if (field.type === "long_text") {
    return { kind: "text", text: plainExcerpt(asText(value), undefined, { linkText }) };
  }
  // A column of numbers is narrow; their unit stands on the page of the entry.
  const words = field.type === "number" ? asText(value) : itemWords(field, value);
  return {
    kind: "text",
    text: forOneLine(withLinksHidden(words, (id) => targets?.get(id)?.isHidden === true)),
  };
}

/** A value of another form is shown as it is written, for the file keeps it too. */
const shownTexts = (value: unknown): string[] => textsOf(value) ?? [asText(value)];

const firstOf = (texts: readonly string[]) => ({
  first: texts.slice(0, MOST_SHOWN).map(forOneLine),
  more: Math.max(0, texts.length - MOST_SHOWN),
});
