/** What a screenplay is made of, and how its speeches stand together. */

/** In the order in which the editor offers them. */
export const SCRIPT_ELEMENT_TYPES = [
  "scene_heading",
  "action",
  "character",
  "dialogue",
  "parenthetical",
  "transition",
] as const;
export type ScriptElementType = (typeof SCRIPT_ELEMENT_TYPES)[number];

export interface ScriptElement {
  readonly type: ScriptElementType;
  readonly text: string;
}

export interface ParsedScript {
  titlePage: string | null;
  elements: readonly ScriptElement[];
}

/** An element with its place in the list that it came from. */
export interface PlacedElement {
  element: ScriptElement;
  index: number;
}

export type DualGroupItem =
  | { kind: "element"; item: PlacedElement }
  | { kind: "dual"; left: PlacedElement[]; right: PlacedElement[] };

/** Whether elements of the type stand under a cue. */
export function isSpoken(type: ScriptElementType | undefined): boolean {
  return type === "dialogue" || type === "parenthetical";
}

/** The index after the last element of the speech whose cue is at `cue`. */
export function speechEnd(elements: readonly Pick<ScriptElement, "type">[], cue: number): number {
  let end = cue + 1;
  while (isSpoken(elements[end]?.type)) end += 1;
  return end;
}

/** A caret ends the cue of the right one of two speeches that stand side by side. */
export function hasCaret(cue: string): boolean {
  return cue.trimEnd().endsWith("^");
}

export function withoutCaret(cue: string): string {
  let bare = cue;
  while (hasCaret(bare)) bare = bare.trimEnd().slice(0, -1).trimEnd();
  return bare;
}

/** The words of an action such as `> THE END <`; null for one that is not centred. */
export function centredText(line: string): string | null {
  const text = line.trim();
  return text.startsWith(">") && text.endsWith("<") ? text.slice(1, -1).trim() : null;
}

export function groupDualDialogue(elements: readonly ScriptElement[]): DualGroupItem[] {
  const speechAt = (cue: number): PlacedElement[] =>
    elements.slice(cue, speechEnd(elements, cue)).map((element, place) => ({
      element: place === 0 ? { type: element.type, text: withoutCaret(element.text) } : element,
      index: cue + place,
    }));

  const items: DualGroupItem[] = [];
  for (let index = 0; index < elements.length;) {
    const element = elements[index]!;
    if (element.type !== "character") {
      items.push({ kind: "element", item: { element, index } });
      index += 1;
      continue;
    }
    const left = speechAt(index);
    index += left.length;
    const next = elements[index];
    if (!hasCaret(element.text) && next?.type === "character" && hasCaret(next.text)) {
      const right = speechAt(index);
      index += right.length;
      items.push({ kind: "dual", left, right });
    } else for (const item of left) items.push({ kind: "element", item });
  }
  return items;
}
