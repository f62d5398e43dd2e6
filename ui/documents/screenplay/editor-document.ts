/** A screenplay as the editor holds it, in plain data: a node for each element, and two columns for dual dialogue. */
import { isStandIn } from "../../editing/rich-text/stand-in-links.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import {
  groupDualDialogue,
  SCRIPT_ELEMENT_TYPES,
  withoutCaret,
  type PlacedElement,
  type ScriptElement,
  type ScriptElementType,
} from "./elements.ts";
import { parseScript } from "./read-script.ts";
import { scriptLinks } from "./script-links.ts";
import { writeScript } from "./write-script.ts";

/**
 * Text nodes carry `text`, links carry `attrs`, and blocks and columns carry `content`. A block
 * without words has no `content` at all.
 */
export interface ScriptNode {
  type: string;
  text?: string;
  attrs?: { slug?: string; display?: string | null };
  content?: ScriptNode[];
}

/**
 * Read in both directions: `elementBlocks` looks up the name and `elementTypeOf` searches it back,
 * so no two types may share a name.
 */
export const ELEMENT_NODES: Readonly<Record<ScriptElementType, string>> = {
  scene_heading: "scriptSceneHeading",
  action: "scriptAction",
  character: "scriptCharacter",
  dialogue: "scriptDialogue",
  parenthetical: "scriptParenthetical",
  transition: "scriptTransition",
};
export const DUAL_NODE = "scriptDual";
export const COLUMN_NODE = "scriptColumn";

/**
 * Any name that is not in the table counts as action, the names of the dual node and its columns
 * among them.
 */
export function elementTypeOf(nodeKind: string): ScriptElementType {
  return SCRIPT_ELEMENT_TYPES.find((type) => ELEMENT_NODES[type] === nodeKind) ?? "action";
}

export function scriptInlineNodes(text: string): ScriptNode[] {
  const nodes: ScriptNode[] = [];
  const addLines = (stretch: string) => {
    // A break goes in front of each line but the first, and an empty line gets no text node, which
    // ProseMirror refuses. "A\n\nB" becomes A, break, break, B.
    for (const [index, line] of stretch.split("\n").entries()) {
      if (index > 0) nodes.push({ type: "hardBreak" });
      if (line !== "") nodes.push({ type: "text", text: line });
    }
  };
  // The end of the last link taken. The links must come in order and must not overlap, or words
  // would be doubled or lost.
  let done = 0;
  for (const { id, display = null, start, end } of scriptLinks(text)) {
    addLines(text.slice(done, start));
    nodes.push({ type: "wikiLink", attrs: { slug: id, display } });
    done = end;
  }
  addLines(text.slice(done));
  return nodes;
}

export function elementBlocks(elements: readonly ScriptElement[]): ScriptNode[] {
  const nodeOf = ({ element }: PlacedElement): ScriptNode => {
    const content = scriptInlineNodes(element.text);
    return { type: ELEMENT_NODES[element.type], ...(content.length > 0 && { content }) };
  };
  const columnOf = (speech: PlacedElement[]) => ({ type: COLUMN_NODE, content: speech.map(nodeOf) });
  return groupDualDialogue(elements).map((group) =>
    group.kind === "element"
      ? nodeOf(group.item)
      : { type: DUAL_NODE, content: [columnOf(group.left), columnOf(group.right)] },
  );
}

export function scriptToEditorDocument(source: string): { doc: ScriptNode; titlePage: string | null } {
  const { titlePage, elements } = parseScript(source);
  // An empty script still gets one empty action, so that there is a block to write in. The title
  // page is no part of `doc`, and the caller has to hand it back to `editorDocumentToScript`.
  const content = elements.length > 0 ? elementBlocks(elements) : [{ type: ELEMENT_NODES.action }];
  return { doc: { type: "doc", content }, titlePage };
}

function inlineText({ type, text = "", attrs }: ScriptNode): string {
  if (type === "hardBreak") return "\n";
  if (isStandIn(attrs?.slug)) return "";
  return type === "wikiLink"
    ? wikiLink(attrs?.slug ?? "", attrs?.display?.trim() ? attrs.display : undefined)
    : text;
}

/**
 * Keyed by the node object itself, so a node must not be changed once it has been read: its old
 * elements would come back. Callers gain from it only when they pass the same object again for a
 * block that did not change.
 */
const read = new WeakMap<ScriptNode, readonly ScriptElement[]>();

/** The elements of one block: itself, or its left column and then its right one. */
export function elementsOfBlock(block: ScriptNode): readonly ScriptElement[] {
  const known = read.get(block);
  if (known) return known;
  const elementOf = ({ type, content = [] }: ScriptNode): ScriptElement => ({
    type: elementTypeOf(type),
    text: content.map(inlineText).join(""),
  });
  const elements =
    block.type === DUAL_NODE
      ? (block.content ?? []).flatMap(({ content = [] }, column) =>
          content.map(elementOf).map((element, place) => {
            // Only the caret tells the writer's reader that this speech stands beside the one
            // before it. `withoutCaret` comes first, so "PELL" and "PELL ^" both end as "PELL ^".
            // An empty cue gets none, for the caret would stand there alone.
            const isRightCue =
              column === 1 && place === 0 && element.type === "character" && element.text.trim() !== "";
            return isRightCue ? { type: element.type, text: `${withoutCaret(element.text)} ^` } : element;
          }),
        )
      : [elementOf(block)];
  read.set(block, elements);
  return elements;
}

export function editorDocumentToScript(doc: ScriptNode, titlePage: string | null): string {
  return writeScript({ titlePage, elements: (doc.content ?? []).flatMap(elementsOfBlock) });
}
