/** The kinds of block in the screenplay editor. */
import { Node, type Extensions } from "@tiptap/core";
import type { Node as DocumentNode } from "@tiptap/pm/model";
import { StarterKit } from "@tiptap/starter-kit";

import { LONG_WAY_BACK, undoByParagraph } from "../../../editing/rich-text/document-nodes.ts";
import { WikiLinkNode } from "../../../editing/rich-text/wiki-link-node.ts";
import {
  COLUMN_NODE,
  DUAL_NODE,
  ELEMENT_NODES,
  elementsOfBlock,
  type ScriptNode,
} from "../editor-document.ts";
import { SCRIPT_ELEMENT_TYPES, type ScriptElement, type ScriptElementType } from "../elements.ts";

function elementNode(type: ScriptElementType) {
  // `defining` lets a block keep its kind when its content is replaced, as by a paste. Action goes
  // without, so what is put in its place can bring its own kind.
  const isAction = type === "action";
  return Node.create({
    name: ELEMENT_NODES[type],
    // The first kind of block is the one that text of no kind gets.
    priority: isAction ? 1000 : 100,
    group: "block",
    content: "inline*",
    defining: !isAction,
    // Rules with a higher priority are tried first, and 50 is the default. Without the 60, the
    // bare `p` rule of action could claim a cue or a heading.
    parseHTML: () => [{ tag: `p[data-script="${type}"]`, priority: 60 }, ...(isAction ? [{ tag: "p" }] : [])],
    // `data-script` is what the parse rule reads, so a copied block comes back as the same kind.
    // The class for scene_heading ends in scene-heading.
    renderHTML: () => ["p", { "data-script": type, class: `script-el script-${type.replace("_", "-")}` }, 0],
  });
}

/**
 * Exactly one cue, and it comes first. The commands rely on the schema to refuse anything else.
 * Without a group a column fits nowhere but in a dual block, and `isolating` keeps edits such as
 * Backspace from joining across its edge.
 */
const Column = Node.create({
  name: COLUMN_NODE,
  content: `${ELEMENT_NODES.character} (${ELEMENT_NODES.dialogue} | ${ELEMENT_NODES.parenthetical})*`,
  isolating: true,
  parseHTML: () => [{ tag: "div.script-dual-col" }],
  renderHTML: () => ["div", { class: "script-dual-col" }, 0],
});

const Dual = Node.create({
  name: DUAL_NODE,
  group: "block",
  content: `${COLUMN_NODE}{2}`,
  isolating: true,
  parseHTML: () => [{ tag: "div.script-dual" }],
  renderHTML: () => ["div", { class: "script-dual" }, 0],
});

export const scriptNodes: Extensions = [
  // Emphasis stays in the text as Fountain writes it. What is left of the kit is text, line breaks, cursors and undo.
  StarterKit.configure({
    blockquote: false,
    bold: false,
    bulletList: false,
    code: false,
    codeBlock: false,
    heading: false,
    horizontalRule: false,
    italic: false,
    link: false,
    listItem: false,
    listKeymap: false,
    orderedList: false,
    paragraph: false,
    strike: false,
    trailingNode: false,
    underline: false,
    undoRedo: LONG_WAY_BACK,
  }),
  undoByParagraph,
  ...SCRIPT_ELEMENT_TYPES.map(elementNode),
  Dual,
  Column,
  WikiLinkNode,
];

/**
 * Document nodes are immutable, and an edit replaces the changed block while the others stay the
 * same objects. So an entry cannot go stale, and it goes when its node does. The plain data is
 * shared between callers and must not be changed.
 */
const plainBlocks = new WeakMap<DocumentNode, ScriptNode>();

/** A block as plain data, made once for as long as it is not edited. */
export function plainBlock(block: DocumentNode): ScriptNode {
  let plain = plainBlocks.get(block);
  if (!plain) plainBlocks.set(block, (plain = block.toJSON() as ScriptNode));
  return plain;
}

export interface PositionedElement extends ScriptElement {
  /** Just before its node. */
  pos: number;
  /**
   * Counts both edges of the block, so SAM has 5 and its text ends at `pos + size - 1`.
   */
  size: number;
  /**
   * The range is that of the whole dual block, for placing things outside both columns.
   */
  dual: { column: number; blockFrom: number; blockTo: number } | null;
}

export function positionedScriptElements(doc: DocumentNode): PositionedElement[] {
  const positioned: PositionedElement[] = [];
  doc.forEach((block, blockFrom) => {
    const elements = elementsOfBlock(plainBlock(block));
    if (block.type.name !== DUAL_NODE) {
      positioned.push({ ...elements[0]!, pos: blockFrom, size: block.nodeSize, dual: null });
      return;
    }
    // The elements of a dual block come as one flat list, so the count runs on from the left
    // column into the right.
    let count = 0;
    block.forEach((speech, columnAt, column) => {
      const dual = { column, blockFrom, blockTo: blockFrom + block.nodeSize };
      // The offsets count from inside each parent, so 2 is added for the opening edges of the dual
      // block and the column. In a dual block at 8 the first cue is at 8 + 0 + 0 + 2 = 10.
      speech.forEach((node, at) => {
        positioned.push({
          ...elements[count++]!,
          pos: blockFrom + columnAt + at + 2,
          size: node.nodeSize,
          dual,
        });
      });
    });
  });
  return positioned;
}
