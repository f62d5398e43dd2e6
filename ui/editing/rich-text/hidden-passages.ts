/**
 * Passages that players must not read yet: a quote whose first words are `[spoiler:hidden]`. The same form is cut out of
 * every text that players get.
 */
import { Extension } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { Fragment, NodeRange, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, TextSelection, type EditorState, type Transaction } from "@tiptap/pm/state";
import { Mapping } from "@tiptap/pm/transform";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { HIDDEN_BLOCK_MARKER, SPOILER_LEVELS, type SpoilerLevel } from "../../store/rules/spoilers.ts";

const MARKER = /^\[spoiler:\w+\]\s*/;
/** A quote can also be for one audience only. */
const MARKER_OR_AUDIENCE = /^\[(?:spoiler:\w+|audience:[^\]]+)\]\s*/i;

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    hiddenPassages: {
      /** Hides the selected words, or the whole blocks that the selection touches. */
      hidePassage: () => ReturnType;
      showPassage: () => ReturnType;
    };
  }
}

/** The marker at the start of a quote, with the white space after it; empty when the quote hides nothing. */
function markerOf(quote: Node | null | undefined, form = MARKER): string {
  // Asked of every block at every key.
  if (quote?.type.name !== "blockquote") return "";
  const words = quote.firstChild?.firstChild;
  if (quote.firstChild?.type.name !== "paragraph" || !words?.isText || words.marks.length > 0) return "";
  return form.exec(words.text ?? "")?.[0] ?? "";
}

const keptBackBy = (quote: Node | null) => markerOf(quote, MARKER_OR_AUDIENCE);

/** The hidden passage around the whole selection. */
export function hiddenPassageAround({ selection }: EditorState): { from: number; quote: Node } | null {
  const { $from, $to } = selection;
  for (let depth = $from.sharedDepth($to.pos); depth > 0; depth -= 1) {
    if (markerOf($from.node(depth)) !== "") return { from: $from.before(depth), quote: $from.node(depth) };
  }
  return null;
}

/** How secret the passage is that the selection ends in. */
export function levelAtCaret({ selection: { $to } }: EditorState): SpoilerLevel {
  const marker = $to.depth > 0 ? keptBackBy($to.node(1)).toLowerCase() : "";
  if (marker === "") return "public";
  return SPOILER_LEVELS.find((level) => marker.startsWith(`[spoiler:${level}]`)) ?? "hidden";
}

export function hidePassage(state: EditorState, tr: Transaction): boolean {
  const { blockquote, paragraph } = state.schema.nodes;
  if (!blockquote || !paragraph || hiddenPassageAround(state)) return false;
  const { selection } = state;
  const { $from, $to } = selection;
  if (!selection.empty && $from.depth === 1 && $from.sameParent($to) && $from.parent.type === paragraph) {
    if (!setApart(tr, selection.from, selection.to)) return false;
  }

  const start = tr.mapping.map(selection.from, 1);
  const end = Math.max(start, tr.mapping.map(selection.to, -1));
  const range = tr.doc.resolve(start).blockRange(tr.doc.resolve(end), (node) => node === tr.doc);
  if (!range) return false;
  tr.wrap(range, [{ type: blockquote }]);
  markQuote(tr, range.start, HIDDEN_BLOCK_MARKER);
  // The words stay selected, so that the same button shows them again.
  const quote = tr.doc.nodeAt(range.start)!;
  const words = range.start + 2 + markerOf(quote).length;
  const last = range.start + quote.nodeSize - 1;
  tr.setSelection(TextSelection.between(tr.doc.resolve(words), tr.doc.resolve(last)));
  tr.setStoredMarks([]).scrollIntoView();
  return true;
}

function markQuote(tr: Transaction, at: number, marker: string): void {
  const { schema } = tr.doc.type;
  const inside = at + 1;
  if (tr.doc.nodeAt(inside)?.type.name === "paragraph") tr.insert(inside + 1, schema.text(`${marker} `));
  else tr.insert(inside, schema.node("paragraph", null, schema.text(marker)));
}

/** Makes the selected words of a paragraph a paragraph of their own, without the spaces around them. */
function setApart(tr: Transaction, selectedFrom: number, selectedTo: number): boolean {
  const selected = textAt(tr.doc, selectedFrom, selectedTo);
  if (selected.trim() === "") return false;
  const from = selectedFrom + selected.length - selected.trimStart().length;
  const to = selectedTo - (selected.length - selected.trimEnd().length);
  const $from = tr.doc.resolve(from);
  const before = textAt(tr.doc, $from.start(), from);
  const after = textAt(tr.doc, to, $from.end());
  // From the end, so that the earlier places stay true.
  if (after.trim() !== "") tr.delete(to, to + after.length - after.trimStart().length).split(to);
  else if (after !== "") tr.delete(to, $from.end());
  const spaces = before.length - before.trimEnd().length;
  if (before.trim() !== "") tr.delete(from - spaces, from).split(from - spaces);
  else if (before !== "") tr.delete($from.start(), from);
  return true;
}

/** Every piece that is not text, such as a link, counts as one letter. */
function textAt(document: Node, from: number, to: number): string {
  return document.textBetween(from, to, "\ufffc", "\ufffc");
}

export function showPassage(state: EditorState, tr: Transaction): boolean {
  const passage = hiddenPassageAround(state);
  if (!passage) return false;
  const { from, quote } = passage;
  const first = quote.firstChild!;
  const uncovered = first.cut(markerOf(quote).length);
  const blocks = [...(uncovered.childCount > 0 ? [uncovered] : []), ...quote.children.slice(1)];
  tr.replaceWith(from, from + quote.nodeSize, blocks.length > 0 ? blocks : uncovered);
  tr.setMeta("shown", true);
  return true;
}

/**
 * What was hidden stays so until somebody shows it: through Enter twice in its middle, which makes two quotes of it, words
 * typed in front of the marker, the marker made bold, a heading or a list, and sentences written anew with the marker among
 * them.
 */
function keepHidden(
  changes: readonly Transaction[],
  before: EditorState,
  { doc, tr }: EditorState,
): Transaction | null {
  const isTaken = (change: Transaction) =>
    change.getMeta("loaded") || change.getMeta("shown") || isHistoryTransaction(change);
  if (!changes.some((change) => change.docChanged) || changes.some(isTaken)) return null;
  const firstChange = before.doc.content.findDiffStart(doc.content);
  if (firstChange === null) return null;
  const lastChange = before.doc.content.findDiffEnd(doc.content)!.a;
  const now = new Mapping(changes.flatMap((change) => change.mapping.maps));
  /** The markers that blocks need, by their places. */
  const uncovered = new Map<number, string>();
  /** The quotes that lost their markers where they stand. */
  const unmarked = new Set<number>();
  before.doc.forEach((passage, at) => {
    // A long text has many passages, and a key press changes one at most.
    const end = at + passage.nodeSize;
    if (end < Math.min(firstChange, lastChange) || at > Math.max(firstChange, lastChange)) return;
    const written = keptBackBy(passage);
    if (written === "") return;
    const marker = written.trimEnd();
    /** What is left of it. */
    const letters = Array.from(written, (_letter, index) => now.mapResult(at + 2 + index)).filter(
      (letter) => !letter.deletedAfter,
    );
    const start = letters[0]?.pos ?? 0;
    const isWhole = textAt(doc, start, Math.min(start + marker.length, doc.content.size)) === marker;
    const quote = now.mapResult(at);
    if (!isWhole && !quote.deletedAfter) unmarked.add(quote.pos);
    const words = quote.deletedAfter ? now.map(at + 2 + marker.length) : quote.pos + 1;
    const from = isWhole ? start : words;
    const to = Math.max(from, now.map(end - 1, -1));
    doc.nodesBetween(from, to, (block, place) => {
      if (block.content.size === 0 || keptBackBy(block) !== "") return false;
      const last = Math.min(to, place + block.nodeSize - 1);
      // What only touches the passage holds none of it.
      if (!unmarked.has(place) && textAt(doc, Math.max(from, place + 1), last) === "") return false;
      // Passages that became one block are as secret as can be, unless they agree.
      uncovered.set(place, (uncovered.get(place) ?? marker) === marker ? marker : HIDDEN_BLOCK_MARKER);
      for (const { pos } of letters) {
        if (pos > place && pos < last) tr.delete(tr.mapping.map(pos), tr.mapping.map(pos + 1));
      }
      return false;
    });
  });
  // From the end, so that the earlier places stay true.
  for (const [place, marker] of [...uncovered].toSorted(([a], [b]) => b - a)) {
    const at = tr.mapping.map(place);
    if (unmarked.has(place)) markQuote(tr, at, marker);
    else hideBlock(tr, at, marker);
  }
  return tr.docChanged ? tr : null;
}

function hideBlock(tr: Transaction, at: number, marker: string): void {
  const { blockquote } = tr.doc.type.schema.nodes;
  const block = tr.doc.nodeAt(at)!;
  let quoteAt = at;
  if (block.type !== blockquote) {
    const range = new NodeRange(tr.doc.resolve(at + 1), tr.doc.resolve(at + block.nodeSize - 1), 0);
    tr.wrap(range, [{ type: blockquote! }]);
  } else if (block.childCount > 1 && block.firstChild!.isTextblock && block.firstChild!.content.size === 0) {
    // An empty line at the start is where somebody goes on outside of the passage.
    tr.lift(tr.doc.resolve(at + 2).blockRange()!, 0);
    quoteAt += block.firstChild!.nodeSize;
  }
  markQuote(tr, quoteAt, marker);
}

/** A hidden passage is pasted as one, not as words in the middle of others. So are lines, as of code or a table. */
function withClosedPassages({ content, openStart, openEnd }: Slice): Slice {
  const isWhole = (block: Node | null) =>
    keptBackBy(block) !== "" || (block?.type.spec.code === true && block.textContent.includes("\n"));
  return new Slice(
    content,
    isWhole(content.firstChild) ? 0 : openStart,
    isWhole(content.lastChild) ? 0 : openEnd,
  );
}

/** Whoever takes all words of a hidden passage elsewhere does not think of its marker. */
function withMarkerOfAll(slice: Slice, { state }: EditorView): Slice {
  const { $from, $to } = state.selection;
  if ($from.sharedDepth($to.pos) < 1) return slice;
  const marker = keptBackBy($from.node(1));
  const areAllWords = $from.pos <= $from.start(1) + 1 + marker.length && $to.pos >= $from.end(1) - 1;
  return marker !== "" && areAllWords ? new Slice(Fragment.from($from.node(1)), 0, 0) : slice;
}

/**
 * Only a quote on its own is kept from players, so inside a list or a quote it goes below that. A passage whose words were
 * cut gives way to it.
 */
function pasteBelow({ selection, tr }: EditorState, { content }: Slice): Transaction | null {
  if (selection.$from.depth < 2 || !content.content.some((block) => keptBackBy(block) !== "")) return null;
  const { $from } = tr.deleteSelection().selection;
  const marker = keptBackBy($from.node(1));
  const isSpent = marker !== "" && $from.node(1).content.size === marker.length + 2;
  const place = isSpent ? $from.before(1) : $from.after(1);
  tr.replaceWith(place, $from.after(1), content);
  return tr.setSelection(TextSelection.near(tr.doc.resolve(place + content.size), -1)).scrollIntoView();
}

/**
 * At either end of a marker, neither Backspace nor Delete breaks it; inside, one can change it. Between two passages that are
 * alike, Backspace joins them.
 */
function eraseAtMarker({ selection, doc, tr }: EditorState, isForwards: boolean): Transaction | null {
  const { $from, empty } = selection;
  if (!empty || $from.depth !== 2) return null;
  const marker = keptBackBy($from.node(1));
  const at = $from.before(1);
  const start = at + 2;
  const words = start + marker.length;
  const isAtEnd = !isForwards && $from.pos >= start + marker.trimEnd().length && $from.pos <= words;
  if (marker === "" || ($from.pos !== start && !isAtEnd)) return null;
  if ($from.node(1).content.size === marker.length + 2) {
    tr.delete(start, words);
    return tr.lift(tr.selection.$from.blockRange()!, 0);
  }
  if (isForwards) return tr.setSelection(TextSelection.create(doc, words));
  const above = doc.resolve(at).nodeBefore;
  const isAlike = keptBackBy(above).trimEnd() === marker.trimEnd();
  return isAlike && above!.lastChild!.type.name === "paragraph" ? tr.delete(at - 2, words) : tr;
}

function dispatchIfAny(view: EditorView, tr: Transaction | null): boolean {
  if (tr) view.dispatch(tr);
  return tr !== null;
}

export const hiddenPassages = Extension.create({
  name: "hiddenPassages",
  // Its keys come before those that join and lift blocks.
  priority: 1000,
  addCommands: () => ({
    hidePassage:
      () =>
      ({ state, tr }) =>
        hidePassage(state, tr),
    showPassage:
      () =>
      ({ state, tr }) =>
        showPassage(state, tr),
  }),
  addKeyboardShortcuts() {
    const erase = (isForwards: boolean) => () => {
      const { state, view } = this.editor;
      return dispatchIfAny(view, eraseAtMarker(state, isForwards));
    };
    return {
      Backspace: erase(false),
      "Mod-Backspace": erase(false),
      Delete: erase(true),
      "Mod-Delete": erase(true),
    };
  },
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction: keepHidden,
      props: {
        transformCopied: withMarkerOfAll,
        transformPasted: withClosedPassages,
        handlePaste: (view, _event, slice) => dispatchIfAny(view, pasteBelow(view.state, slice)),
        decorations: ({ doc }) => {
          const marks: Decoration[] = [];
          doc.forEach((block, at) => {
            const marker = markerOf(block);
            if (marker === "") return;
            marks.push(
              Decoration.node(at, at + block.nodeSize, { class: "hvk-editor__hidden" }),
              Decoration.inline(at + 2, at + 2 + marker.trimEnd().length, { class: "hvk-editor__marker" }),
            );
          });
          return DecorationSet.create(doc, marks);
        },
      },
    }),
  ],
});
