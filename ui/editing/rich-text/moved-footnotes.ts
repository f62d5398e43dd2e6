/**
 * A footnote stands in two places: its mark `[^1]` in the text and its note, a paragraph that begins with `[^1]:`, mostly at
 * the end. Whoever moves a scene selects only the marks, and means the notes as well.
 */
import { Extension } from "@tiptap/core";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, type EditorState, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

import { blocksToMarkdown } from "./markdown-out.ts";

const MARKS = /\[\^([^\s[\]]+)\]/g;
const NOTE = /^\[\^([^\s[\]]+)\]:/;
/** Also those that share a paragraph. */
const NOTES = /\[\^([^\s[\]]+)\]:/g;

/**
 * The notes by their labels. Several in one paragraph stay where they are, and so does one with further paragraphs, which the
 * editor takes for code.
 */
function notesIn({ content }: Fragment): Map<string, Node> {
  const notes = new Map<string, Node>();
  content.forEach((block, index) => {
    const text = block.type.name === "paragraph" ? block.textContent : "";
    const label = NOTE.exec(text)?.[1];
    if (label === undefined || notes.has(label)) return;
    const isWhole = content[index + 1]?.attrs["fence"] !== "" && !/.\[\^[^\s[\]]+\]:/s.test(text);
    if (isWhole) notes.set(label, block);
  });
  return notes;
}

function marksIn({ content }: Fragment): Set<string> {
  const words = content.map(({ textContent }) => textContent.replace(NOTE, ""));
  return new Set(words.flatMap((text) => [...text.matchAll(MARKS)].map(([, label = ""]) => label)));
}

/** Its notes are words that were selected, and the last one can be half of one. */
const endsInNote = ({ content, openEnd }: Slice): boolean =>
  openEnd > 0 && NOTE.test(content.lastChild?.textContent ?? "");

/** What the marks in a selection lead to, unless that is selected too. */
function notesFor(slice: Slice, doc: Node): Node[] {
  const marks = marksIn(slice.content);
  if (marks.size === 0 || endsInNote(slice)) return [];
  const own = notesIn(slice.content);
  const notes = [...notesIn(doc.content)].filter(([label]) => marks.has(label) && !own.has(label));
  return notes.map(([, note]) => note);
}

function withNotes(slice: Slice, { state }: EditorView): Slice {
  const notes = notesFor(slice, state.doc);
  return notes.length === 0
    ? slice
    : new Slice(slice.content.append(Fragment.from(notes)), slice.openStart, 0);
}

/** The notes of what is being pasted at this moment. */
let owed: readonly Node[] = [];

/** The notes below what is pasted go to the end of the text, with numbers that mean no other note there. */
export function withoutNotes(slice: Slice, { state }: Pick<EditorView, "state">, isText: boolean): Slice {
  // Mere text does not tell where its selection ended.
  if (!isText && endsInNote(slice)) return slice;
  const blocks = slice.content.content;
  const notes = notesIn(slice.content);
  const size = blocks.findLastIndex((block) => !notes.has(NOTE.exec(block.textContent)?.[1] ?? "")) + 1;
  // Notes below words without a mark were selected themselves, and stand where they are pasted.
  const words = Fragment.from(blocks.slice(0, size));
  if (marksIn(words).size === 0 || size === blocks.length) return slice;

  const { doc } = state.tr.deleteSelection();
  const there = notesIn(doc.content);
  const taken = new Set([...doc.textContent.matchAll(NOTES)].map(([, label]) => label));
  const used = [...marksIn(doc.content), ...taken, ...marksIn(slice.content), ...notes.keys()];
  let number = Math.max(0, ...used.map(Number).filter(Number.isInteger));
  const labels = new Map<string, string>();
  const moved = blocks.slice(size).filter((note) => {
    const label = NOTE.exec(note.textContent)![1]!;
    const other = there.get(label);
    if (other && blocksToMarkdown([other]) === blocksToMarkdown([note])) return false;
    if (taken.has(label)) labels.set(label, String((number += 1)));
    return true;
  });
  owed = relabelled(Fragment.from(moved), labels).content;
  // A paste that comes to nothing owes none.
  queueMicrotask(() => (owed = []));
  const content = relabelled(words, labels);
  return new Slice(content, slice.openStart, Slice.maxOpen(content).openEnd);
}

function relabelled(blocks: Fragment, labels: ReadonlyMap<string, string>): Fragment {
  if (labels.size === 0) return blocks;
  const rename = (mark: string, label: string) => (labels.has(label) ? `[^${labels.get(label)}]` : mark);
  return Fragment.from(
    blocks.content.map((node) =>
      node.isText
        ? node.type.schema.text(node.text!.replace(MARKS, rename), node.marks)
        : node.copy(relabelled(node.content, labels)),
    ),
  );
}

/** Notes whose last mark was cut go with it, and those of what was pasted come. Both are one step to undo. */
function moveNotes(
  changes: readonly Transaction[],
  before: EditorState,
  { doc, selection, tr }: EditorState,
): Transaction | null {
  if (changes.some((change) => change.getMeta("uiEvent") === "cut")) {
    // Only what the clipboard holds, as it stands there.
    const notes = notesFor(before.selection.content(), before.doc);
    const marks = marksIn(doc.content);
    doc.forEach((block, at) => {
      const label = NOTE.exec(block.textContent)?.[1];
      if (label === undefined || marks.has(label) || !notes.some((note) => note.eq(block))) return;
      // The caret keeps a line of its own, where what was cut can come back.
      const line = selection.$head.node(1) === block ? 1 : 0;
      tr.delete(tr.mapping.map(at + line), tr.mapping.map(at + block.nodeSize - line));
    });
  }
  if (owed.length > 0 && changes.some(({ docChanged }) => docChanged)) {
    tr.insert(tr.doc.content.size, owed);
    owed = [];
  }
  return tr.docChanged ? tr : null;
}

export const movedFootnotes = Extension.create({
  name: "movedFootnotes",
  addProseMirrorPlugins: () => [
    new Plugin({ appendTransaction: moveNotes, props: { transformCopied: withNotes } }),
  ],
});
