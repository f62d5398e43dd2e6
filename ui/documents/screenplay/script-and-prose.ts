/** A document changes its format. */
import { speechEnd } from "./elements.ts";
import { HIDDEN_PASSAGE, parseScript } from "./read-script.ts";
import { writeScript } from "./write-script.ts";

export function scriptToProse(source: string): string {
  const { elements } = parseScript(source);
  const paragraphs: string[] = [];
  for (let index = 0; index < elements.length; index += 1) {
    const { type, text } = elements[index]!;
    if (type === "character") {
      const end = speechEnd(elements, index);
      const speech = elements
        .slice(index + 1, end)
        .map((element) => element.text)
        .join("\n");
      // In the midst of a paragraph, its sign would hide nothing.
      const hidden = speech.search(HIDDEN_PASSAGE);
      const open = hidden < 0 ? speech : speech.slice(0, hidden);
      paragraphs.push(`${text}: ${open.replaceAll("\n", " ")}`.trim());
      if (hidden >= 0) paragraphs.push(speech.slice(hidden));
      index = end - 1;
    } else paragraphs.push(type === "scene_heading" ? `## ${text}` : text);
  }
  return paragraphs.length === 0 ? "" : `${paragraphs.join("\n\n")}\n`;
}

export function proseToScript(prose: string): string {
  // The writer makes an action of each paragraph.
  return writeScript({ titlePage: null, elements: [{ type: "action", text: prose }] });
}

/** With the signs of the quotes and list items that it stands in, and the "!" of a screenplay, which goes. */
const HIDDEN_ON_ONE_LINE =
  /^(?:[ \t]*!)?([ \t>]*(?:(?:[-*+]|\d+[.)])[ \t][ \t>]*)*>[ \t]*)(\\?\[spoiler:\w+\\?\])[ \t]*(?=\S)/gm;

export type DocumentFormat = "prose" | "screenplay";

/** The body in the other format, with nothing lost and nothing uncovered. */
export function bodyInFormat(body: string, format: DocumentFormat): string {
  // In a screenplay a hidden passage of one line is a transition, or an action behind a "!". Either way it would lose
  // the sign that hides it. One of two lines is an action as it stands.
  const text = body.replace(HIDDEN_ON_ONE_LINE, (_line, before: string, marker: string) => {
    return `${before}${marker}\n${before.replace(/[^>\s]/g, " ")}`;
  });
  if (format === "screenplay") return proseToScript(text);
  const { titlePage } = parseScript(text);
  return titlePage === null ? scriptToProse(text) : `${titlePage}\n\n${scriptToProse(text)}`;
}
