/** Notices that a link is being typed: `[[` and what follows it, up to the caret. */
import { Extension, type Editor } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { type Node, Slice } from "@tiptap/pm/model";
import { Plugin, PluginKey, type EditorState, type Transaction } from "@tiptap/pm/state";

import { wordsOfLink } from "./wiki-link-chip.ts";
import type { WikiLinkAttributes } from "./wiki-link-node.ts";

export interface TypedLink {
  /** From the brackets to the caret. */
  from: number;
  to: number;
  query: string;
  /** What stood there before a tool put brackets in front of it. */
  selected?: Slice | undefined;
}

export interface WikiLinkSuggestionOptions {
  onTyping: (typed: TypedLink | null) => void;
  /** Gets the keys first while a link is being typed; answers whether it used one. */
  onKey: (key: string) => boolean;
}

const key = new PluginKey<TypedLink | null>("wikiLinkSuggestion");

const hasBrackets = (doc: Node, at: number): boolean =>
  doc.textBetween(at, Math.min(at + 2, doc.content.size)) === "[[";

/** The link that the caret stands in, as long as it is not finished. */
export function typedLink({ selection }: EditorState): TypedLink | null {
  const { $from, empty } = selection;
  if (!empty || !$from.parent.inlineContent || $from.parent.type.spec.code) return null;
  const line = $from.parent.textBetween(0, $from.parentOffset, "\n", "\n");
  const at = line.lastIndexOf("[[");
  const query = line.slice(at + 2);
  if (at < 0 || /[[\]\n]/.test(query)) return null;
  return { from: $from.start() + at, to: $from.pos, query };
}

/** The same for words that were selected: they may hold links and brackets of their own, and end where they ended. */
function selectedLink({ doc, selection }: EditorState, { from, to, selected }: TypedLink): TypedLink | null {
  const isInside = selection.empty && selection.from >= from + 2 && selection.to <= to;
  if (!isInside || selection.$from.start() > from || !hasBrackets(doc, from)) return null;
  const words = doc.textBetween(from + 2, to, " ", ({ type, attrs }) =>
    type.name === "wikiLink" ? wordsOfLink(attrs as WikiLinkAttributes) : " ",
  );
  return { from, to, query: words.replace(/[[\]]/g, ""), selected };
}

/** What is selected becomes the name to look for, unless it goes over several blocks, which no name does. */
export function linkSelection(editor: Editor): void {
  // A double click asks once.
  if (key.getState(editor.state)) return void editor.commands.focus();
  const { selection, doc } = editor.state;
  const { $from, $to, to } = selection;
  const from = $from.parent.inlineContent && $from.sameParent($to) ? selection.from : to;
  editor
    .chain()
    .focus()
    // The words stay until a link takes their place.
    .insertContentAt(from, { type: "text", text: "[[" })
    .setTextSelection(to + 2)
    .setMeta(key, { from, to: to + 2, query: "", selected: doc.slice(from, to) } satisfies TypedLink)
    // What is offered stands beside the caret.
    .scrollIntoView()
    .run();
}

/** Takes the brackets and what was typed behind them out again. */
export function cancelLink(editor: Editor, { from, to, selected = Slice.empty }: TypedLink): void {
  editor
    .chain()
    .focus()
    .command(({ tr }) => Boolean(tr.replace(from, to, selected)))
    .run();
}

const withoutBrackets = ({ tr }: EditorState, at: number): Transaction => tr.delete(at, at + 2);

/** What the person has written. Brackets that a tool put in front of their words are not saved while they choose. */
export function writtenDocument(state: EditorState): Node {
  const typed = key.getState(state);
  return typed?.selected ? withoutBrackets(state, typed.from).doc : state.doc;
}

export const wikiLinkSuggestion = Extension.create<WikiLinkSuggestionOptions>({
  name: "wikiLinkSuggestion",
  addOptions: () => ({ onTyping: () => {}, onKey: () => false }),
  addProseMirrorPlugins() {
    const { onTyping, onKey } = this.options;
    return [
      new Plugin<TypedLink | null>({
        key,
        state: {
          init: () => null,
          // Brackets that stood there before open nothing until one types behind them.
          apply: (tr, typed, _before, state) => {
            const isTyping = tr.docChanged && (typed !== null || !tr.getMeta("loaded"));
            if (!isTyping && !(typed && tr.selectionSet)) return typed;
            const { mapping } = tr;
            const earlier = typed && {
              ...typed,
              from: mapping.map(typed.from, -1),
              to: mapping.map(typed.to),
            };
            const begun = (tr.getMeta(key) as TypedLink | undefined) ?? earlier;
            return (begun?.selected && selectedLink(state, begun)) || typedLink(state);
          },
        },
        // Whoever goes on elsewhere has not made a link of the words.
        appendTransaction: (changes, before, state) => {
          const typed = key.getState(before);
          if (!typed?.selected || key.getState(state)?.selected) return null;
          // Undo has taken the brackets back itself, and does not count what is appended to it.
          if (changes.some(isHistoryTransaction)) return null;
          const from = changes.reduce((at, { mapping }) => mapping.map(at, -1), typed.from);
          return hasBrackets(state.doc, from) ? withoutBrackets(state, from) : null;
        },
        props: {
          handleDOMEvents: {
            blur(view, { relatedTarget }) {
              const typed = key.getState(view.state);
              const isChoosing =
                relatedTarget instanceof Element && relatedTarget.closest(".hvk-suggestions");
              if (typed?.selected && !isChoosing && document.hasFocus())
                view.dispatch(withoutBrackets(view.state, typed.from));
            },
          },
          handleKeyDown: (view, event) =>
            !event.isComposing && key.getState(view.state) != null && onKey(event.key),
        },
        view: () => ({
          update: (view, before) => {
            const typed = key.getState(view.state) ?? null;
            if (typed !== (key.getState(before) ?? null)) onTyping(typed);
          },
          destroy: () => onTyping(null),
        }),
      }),
    ];
  },
});
