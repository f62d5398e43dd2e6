/** How the keyboard moves from element to element, as a script is typed. */
import { splitBlock } from "@tiptap/pm/commands";
import type { Node, NodeType, ResolvedPos } from "@tiptap/pm/model";
import { TextSelection, type Command, type EditorState } from "@tiptap/pm/state";

import { COLUMN_NODE, DUAL_NODE, ELEMENT_NODES, elementTypeOf } from "../editor-document.ts";
import { isSpoken, SCRIPT_ELEMENT_TYPES, speechEnd, type ScriptElementType } from "../elements.ts";

/**
 * What kind of block Enter opens after the end of each element. A block cut in the middle of its
 * text keeps its own kind and doesn't look here. Dialogue leads to an empty cue, and a second
 * Enter turns that into action.
 */
const FOLLOWING: Readonly<Record<ScriptElementType, ScriptElementType>> = {
  scene_heading: "action",
  action: "action",
  character: "dialogue",
  parenthetical: "dialogue",
  dialogue: "character",
  transition: "action",
};
/** Elements of one line: Enter never divides them. */
const ONE_LINE: ReadonlySet<ScriptElementType> = new Set([
  "scene_heading",
  "character",
  "parenthetical",
  "transition",
]);

const nodeType = ({ schema }: EditorState, type: ScriptElementType): NodeType =>
  schema.nodes[ELEMENT_NODES[type]]!;
/**
 * With a whole top-level block selected the depth is 0 and there is no `node(-1)` to ask, so the
 * depth is tested first.
 */
const isInColumn = (place: ResolvedPos) => place.depth > 1 && place.node(-1).type.name === COLUMN_NODE;

/** Null while no text is at the cursor, as when a whole block is selected. */
export function typeAtCursor({ selection: { $from } }: EditorState): ScriptElementType | null {
  return $from.parent.isTextblock ? elementTypeOf($from.parent.type.name) : null;
}

/** A column holds a cue and what is spoken under it; anything else is refused there. */
export function setElementType(type: ScriptElementType): Command {
  return (state, dispatch) => {
    const { from, to } = state.selection;
    const tr = state.tr.setBlockType(from, to, nodeType(state, type));
    if (tr.docChanged) dispatch?.(tr.scrollIntoView());
    // True even where the schema refused the change: the key counts as handled, so Tab does not
    // fall through to the browser and move the focus.
    return true;
  };
}

function cycleElementType(step: 1 | -1): Command {
  return (state, dispatch) => {
    const current = typeAtCursor(state);
    if (current === null) return false;
    const types = SCRIPT_ELEMENT_TYPES.filter((type) => !isInColumn(state.selection.$from) || isSpoken(type));
    // Shift-Tab on the first type gives -1, which `at` reads from the end. A cue in a column is
    // not among the filtered types, so its index is -1 and both directions land on the first
    // spoken type, which the schema refuses because a column must begin with its cue.
    return setElementType(types.at((types.indexOf(current) + step) % types.length)!)(state, dispatch);
  };
}

export const leaveDualColumn: Command = (state, dispatch) => {
  const { $from } = state.selection;
  const { tr } = state;
  // An empty line is dropped on the way out, except at index 0: that is the cue, which the column
  // cannot do without.
  if ($from.parent.content.size === 0 && $from.index(-1) > 0) tr.delete($from.before(), $from.after());
  // Mapped through the deletion above, or the position would lie past the end of the shortened
  // dual block.
  const dualEnd = tr.mapping.map($from.after(1));
  // From the left column the cursor goes to the end of the last text in the right one. From the
  // right column it goes into a new action below the block.
  if ($from.index(1) === 0) tr.setSelection(TextSelection.near(tr.doc.resolve(dualEnd - 1), -1));
  else
    tr.insert(dualEnd, nodeType(state, "action").create()).setSelection(
      TextSelection.create(tr.doc, dualEnd + 1),
    );
  dispatch?.(tr.scrollIntoView());
  return true;
};

const enter: Command = (state, dispatch) => {
  const { $from, empty } = state.selection;
  const type = typeAtCursor(state);
  if (type === null) return false;
  // The editor's own Enter throws for some selections that end in a column.
  if (!empty) return splitBlock(state, dispatch);
  const isEmptySpeech = $from.parent.content.size === 0 && (type === "character" || isSpoken(type));
  const isAtEnd = $from.pos === $from.end();
  // Dialogue that ends in a column would be followed by a cue, which may not stand there, so Enter
  // leaves instead. A filled parenthetical passes on and gets a dialogue under it.
  if (isInColumn($from) && (isEmptySpeech || (type === "dialogue" && isAtEnd)))
    return leaveDualColumn(state, dispatch);
  if (isEmptySpeech) return setElementType("action")(state, dispatch);

  const beginsNew = isAtEnd || ONE_LINE.has(type);
  // In INT. HA¦LL the cut is made after the last L, so the heading stays whole and an empty action
  // follows.
  const at = beginsNew ? $from.end() : $from.pos;
  const tr = state.tr.split(at, 1, [{ type: nodeType(state, beginsNew ? FOLLOWING[type] : type) }]);
  // Two past the cut: over the end of the first block and the start of the second.
  dispatch?.(tr.setSelection(TextSelection.create(tr.doc, at + 2)).scrollIntoView());
  return true;
};

/** The top-level blocks of the speech that holds this one, from its cue up to `end`. */
function speechAround(doc: Node, index: number): { cue: number; end: number } | null {
  // A dual block counts as action here: it ends a speech and begins none.
  const blocks = doc.children.map((block) => ({ type: elementTypeOf(block.type.name) }));
  let cue = index;
  // Running off the top is harmless: index -1 has no block, the walk stops and the answer is null.
  // The same holds for an index past the last block.
  while (isSpoken(blocks[cue]?.type)) cue -= 1;
  return blocks[cue]?.type === "character" ? { cue, end: speechEnd(blocks, cue) } : null;
}

export const toggleDualDialogue: Command = (state, dispatch) => {
  const { doc, schema, selection, tr } = state;
  const index = selection.$from.index(0);
  const positionOf = (block: number) => selection.$from.posAtIndex(block, 0);
  const current = doc.maybeChild(index);
  let cursor: number;

  if (current?.type.name === DUAL_NODE) {
    const [left, right] = [current.child(0), current.child(1)];
    tr.replaceWith(positionOf(index), positionOf(index + 1), left.content.append(right.content));
    cursor = positionOf(index) + left.content.size + right.child(0).nodeSize - 1;
  } else {
    const own = speechAround(doc, index);
    const before = own && speechAround(doc, own.cue - 1);
    // The speech just above is preferred as partner, and then the cursor's own goes right. Without
    // one, the own speech goes left and the next one right. Anything standing between two speeches
    // rules them out.
    const [left, right] = before ? [before, own] : [own, own && speechAround(doc, own.end)];
    if (!left || !right) return false;
    const [leftColumn, rightColumn] = [left, right].map(({ cue, end }) =>
      schema.nodes[COLUMN_NODE]!.create(null, doc.children.slice(cue, end)),
    ) as [Node, Node];
    const from = positionOf(left.cue);
    tr.replaceWith(
      from,
      positionOf(right.end),
      schema.nodes[DUAL_NODE]!.create(null, [leftColumn, rightColumn]),
    );
    // The end of the cue in the speech the cursor was in. With A/Hi and B/Ho from 0, the left
    // column is 9 long and B's block 3, so the right cue ends at 0 + 1 + 9 + 3 = 13.
    cursor =
      from +
      1 +
      (before ? leftColumn.nodeSize + rightColumn.child(0).nodeSize : leftColumn.child(0).nodeSize);
  }
  dispatch?.(tr.setSelection(TextSelection.create(tr.doc, cursor)).scrollIntoView());
  return true;
};

export const screenplayKeymap: Readonly<Record<string, Command>> = {
  Enter: enter,
  "Shift-Enter": (state, dispatch) => {
    dispatch?.(state.tr.replaceSelectionWith(state.schema.nodes["hardBreak"]!.create()).scrollIntoView());
    return true;
  },
  Tab: cycleElementType(1),
  "Shift-Tab": cycleElementType(-1),
  ...Object.fromEntries(
    SCRIPT_ELEMENT_TYPES.map((type, index) => [`Alt-${index + 1}`, setElementType(type)]),
  ),
};
