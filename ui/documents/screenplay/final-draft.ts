/** A screenplay as a Final Draft file. */
import { escapeMarkup } from "../../../common/markup-text.ts";
import { PAGE_SIZES, type PageSize } from "../page-sizes.ts";
import { centredText, groupDualDialogue, type ScriptElement } from "./elements.ts";
import { isParenthetical } from "./read-script.ts";
import {
  CREDIT_KEYS,
  exportScriptElements,
  exportTitleFields,
  FOOT_KEYS,
  type ScriptExportOptions,
} from "./script-export.ts";
import { titleValue, type TitlePageField, type TitlePageKey } from "./title-page.ts";
import { inParentheses } from "./write-script.ts";

/**
 * Builds the file as a list of lines; the empty string at the end gives it a final line break. The
 * title page is written only if it is asked for and has a field to show.
 */
export function scriptFinalDraftXml(
  source: string,
  { title, nameOf, titlePage, pageSize }: ScriptExportOptions,
): string {
  const fields = exportTitleFields(source, title, nameOf);
  // Grouping comes before the paragraphs are made, because it pairs the speeches and takes the
  // caret off each cue. A pair becomes one General paragraph with the left speech first, then the
  // right.
  const content = groupDualDialogue(exportScriptElements(source, nameOf)).flatMap((group) =>
    group.kind === "element"
      ? paragraphsOf(group.item.element)
      : [
          '    <Paragraph Type="General">',
          "     <DualDialogue>",
          ...[...group.left, ...group.right]
            .flatMap(({ element }) => paragraphsOf(element))
            .map((line) => `  ${line}`),
          "     </DualDialogue>",
          "    </Paragraph>",
        ],
  );
  return [
    '<?xml version="1.0" encoding="UTF-8" standalone="no" ?>',
    '<FinalDraft DocumentType="Script" Template="No" Version="5">',
    "  <Content>",
    ...content,
    "  </Content>",
    ...pageLayout(pageSize),
    ...(titlePage && fields.length > 0
      ? ["  <TitlePage>", "   <Content>", ...titleParagraphs(fields), "   </Content>", "  </TitlePage>"]
      : []),
    "</FinalDraft>",
    "",
  ].join("\n");
}

/**
 * Only `text` is escaped. `type` and `alignment` go into the markup as they are, so they must stay
 * fixed words such as those used below.
 */
function paragraph(type: string, text: string, alignment?: "Center" | "Left"): string {
  const aligned = alignment ? ` Alignment="${alignment}"` : "";
  return `    <Paragraph Type="${type}"${aligned}><Text>${escapeMarkup(text)}</Text></Paragraph>`;
}

const ONE_LINE_TYPES = {
  scene_heading: "Scene Heading",
  character: "Character",
  transition: "Transition",
} as const;

/**
 * Blank lines are dropped, so an action or dialogue of nothing else gives no paragraph, while an
 * empty cue still gives one.
 */
function paragraphsOf({ type, text }: ScriptElement): string[] {
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  if (type === "parenthetical") return [paragraph("Parenthetical", inParentheses(lines.join(" ")))];
  // A direction inside a speech gets a paragraph of its own: "Go.", "(low)", "Now." become
  // Dialogue, Parenthetical, Dialogue.
  if (type === "dialogue") {
    return lines
      .map((line) => line.trim())
      .map((line) => paragraph(isParenthetical(line) ? "Parenthetical" : "Dialogue", line));
  }
  // The three types left here are the keys of `ONE_LINE_TYPES`; a new element type would not
  // compile until it is handled.
  if (type !== "action") return [paragraph(ONE_LINE_TYPES[type], lines.join(" ").trim().toUpperCase())];
  // Spaces in front of an action line are kept. `> THE END <` loses its signs and is centred as
  // "THE END".
  return lines.map((line) => {
    const centred = centredText(line);
    return centred === null ? paragraph("Action", line.trimEnd()) : paragraph("Action", centred, "Center");
  });
}

function pageLayout(size: PageSize): string[] {
  const { width, height } = PAGE_SIZES[size];
  return [
    '  <PageLayout TopMargin="72" BottomMargin="72" HeaderMargin="36" FooterMargin="36">',
    `    <PageSize Height="${height.toFixed(2)}" Width="${width.toFixed(2)}"/>`,
    "  </PageLayout>",
  ];
}

/**
 * Position on the page comes from counted empty paragraphs. A title, one credit and one foot field
 * of a line each make 18 + 1 + 2 + 12 + 2 = 35. Unfilled keys are filtered out first, or each
 * would leave its spacing line behind.
 */
function titleParagraphs(fields: readonly TitlePageField[]): string[] {
  const empty = (count: number) => Array.from({ length: count }, () => paragraph("Action", ""));
  const linesOf = (key: TitlePageKey, alignment: "Center" | "Left") => {
    const value = titleValue(fields, key);
    return value === "" ? [] : value.split("\n").map((line) => paragraph("Action", line, alignment));
  };
  const isFilled = (key: TitlePageKey) => titleValue(fields, key) !== "";
  return [
    ...empty(18),
    ...linesOf("Title", "Center"),
    ...CREDIT_KEYS.filter(isFilled).flatMap((key) => [...empty(1), ...linesOf(key, "Center")]),
    ...empty(12),
    ...FOOT_KEYS.filter(isFilled).flatMap((key) => [...linesOf(key, "Left"), ...empty(1)]),
  ];
}
