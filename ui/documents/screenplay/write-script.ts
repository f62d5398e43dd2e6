/** Writes Fountain text so that it reads back as the elements that were written. */
import {
  isSpoken,
  speechEnd,
  type ParsedScript,
  type PlacedElement,
  type ScriptElement,
  type ScriptElementType,
} from "./elements.ts";
import { blockKind, HIDDEN_PASSAGE, isParenthetical, parseScript, withLineFeeds } from "./read-script.ts";
import { beginsTitlePage, titlePageFields, withTitleValues, writeTitlePage } from "./title-page.ts";

const oneLine = (text: string) => text.replaceAll("\n", " ").trim();

/** What stands in square brackets keeps its letters: it is the file name of an entry, or a spoiler mark. */
export function inCapitals(text: string): string {
  return text.replace(/\[[^[\]]*\]|[^[]+/g, (part) => (part.startsWith("[") ? part : part.toUpperCase()));
}

export function inParentheses(text: string): string {
  return `(${oneLine(text).replace(/^\(/, "").replace(/\)$/, "").trim()})`;
}

/** A hidden passage would be hidden from nobody behind the words of a line that it was pasted into. */
const JOINED_PASSAGE = /\\?>[ \t]*\\?\[spoiler:(?<=\p{L}.*>[ \t]*\\?\[spoiler:)/gu;

/** An element as it can stand in the text: none when it is empty, several when it has empty lines or a hidden passage. */
function tidied({ type, text: typed }: ScriptElement): ScriptElement[] {
  const text = withLineFeeds(typed).replace(JOINED_PASSAGE, "\n$&").trimEnd();
  if (text === "") return [];
  const hidden = type === "action" || type === "dialogue" ? -1 : text.search(HIDDEN_PASSAGE);
  if (hidden >= 0)
    return [
      ...tidied({ type, text: text.slice(0, hidden) }),
      ...tidied({ type: type === "parenthetical" ? "dialogue" : "action", text: text.slice(hidden) }),
    ];
  switch (type) {
    case "scene_heading":
    case "character":
      return [{ type, text: inCapitals(oneLine(text)) }];
    case "transition": {
      const words = inCapitals(oneLine(text));
      // Fountain has no transition that ends like this; as centred text it keeps all its letters.
      return [words.endsWith("<") ? { type: "action", text: `> ${words}` } : { type, text: words }];
    }
    case "parenthetical":
      return [{ type, text: inParentheses(text) }];
    case "dialogue": {
      const lines = text.split("\n").map((line) => line.trim());
      return [{ type, text: lines.filter((line) => line !== "").join("\n") }];
    }
    case "action":
      return text
        .split(/(?:^|\n)\s*\n|^\n/)
        .filter((part) => part !== "")
        .map((part) => ({ type, text: part.trimEnd() }));
    default:
      return type satisfies never;
  }
}

/** The editor writes the whole script at every key press, and hands in the same objects for what did not change. */
function oncePerElement<Answer>(
  work: (element: ScriptElement) => Answer,
): (element: ScriptElement) => Answer {
  const known = new WeakMap<ScriptElement, Answer>();
  return (element) => {
    let answer = known.get(element);
    if (answer === undefined) known.set(element, (answer = work(element)));
    return answer;
  };
}

const tidiedOnce = oncePerElement(tidied);

/** The elements as they will read back, each with the index of the one that it came from. */
export function elementsAsWritten(elements: readonly ScriptElement[]): PlacedElement[] {
  const written: PlacedElement[] = [];
  for (const [index, given] of elements.entries()) {
    const last = written.at(-1);
    const isInSpeech = last?.element.type === "character" || isSpoken(last?.element.type);
    const hasNoSpeaker = isSpoken(given.type) && !isInSpeech;
    for (const element of hasNoSpeaker ? tidied({ type: "action", text: given.text }) : tidiedOnce(given)) {
      const above = written.at(-1);
      if (element.type === "dialogue" && above?.element.type === "dialogue") {
        above.element = { type: "dialogue", text: `${above.element.text}\n${element.text}` };
      } else written.push({ element, index });
    }
  }
  return written;
}

function forced(type: ScriptElementType, text: string): string {
  if (type === "character") return `@${text}`;
  if (type === "transition") return `> ${text}`;
  // Two full stops force nothing.
  if (type === "scene_heading") return text.startsWith(".") ? `. ${text}` : `.${text}`;
  return `!${text}`;
}

const writeScriptElement = oncePerElement(({ type, text }): string => {
  if (type === "parenthetical") return text;
  const lines = text.split("\n");
  if (type === "dialogue") return lines.map((line) => (isParenthetical(line) ? ` ${line}` : line)).join("\n");
  const alone = blockKind(lines[0]!, lines.length);
  // Other programs take a cue that looks like a heading or a transition for one, whatever stands under it.
  const read = type === "character" && alone.type === "action" ? blockKind(text, 2) : alone;
  return read.type === type && !read.isForced ? text : forced(type, text);
});

function writeScriptBlocks({ titlePage, elements: given }: ParsedScript): string[] {
  const elements = elementsAsWritten(given).map(({ element }) => element);
  const blocks: string[] = [];
  for (let index = 0; index < elements.length;) {
    const element = elements[index]!;
    const end = element.type === "character" ? speechEnd(elements, index) : index + 1;
    let block = writeScriptElement(element);
    const isSilentCue = element.type === "character" && end === index + 1;
    const wouldBeTitlePage = index === 0 && !titlePage?.trim() && beginsTitlePage(block.split("\n", 1)[0]!);
    if (isSilentCue || wouldBeTitlePage) block = forced(element.type, element.text);
    for (index += 1; index < end; index += 1) block += `\n${writeScriptElement(elements[index]!)}`;
    blocks.push(block);
  }
  return blocks;
}

export function writeScript(script: ParsedScript): string {
  const titlePage = script.titlePage?.trim();
  const parts = [...(titlePage ? [titlePage] : []), ...writeScriptBlocks(script)];
  return parts.length === 0 ? "" : `${parts.join("\n\n")}\n`;
}

export function setTitlePageFields(source: string, values: ReadonlyMap<string, string>): string {
  const { titlePage, elements } = parseScript(source);
  return writeScript({
    titlePage: writeTitlePage(withTitleValues(titlePageFields(titlePage), values)),
    elements,
  });
}
