/** Notices that a link is being typed: `[[` and what follows it, up to the caret. */
import { Extension, type Editor } from "@tiptap/core";
import { Slice } from "@tiptap/pm/model";
import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";

export interface TypedLink {
  /** From the brackets to the caret. */
  from: number;
  to: number;
  query: string;
  /** What stood there before a tool put the brackets in its place. */
  selected?: Slice | undefined;
}

export interface WikiLinkSuggestionOptions {
  onTyping: (typed: TypedLink | null) => void;
  /** Gets the keys first while a link is being typed; answers whether it used one. */
  onKey: (key: string) => boolean;
}

const key = new PluginKey<TypedLink | null>("wikiLinkSuggestion");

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

/** What is selected becomes the name to look for, unless it goes over several blocks, which no name does. */
export function linkSelection(editor: Editor): void {
  // A double click asks once.
  if (key.getState(editor.state)) return void editor.commands.focus();
  const { selection, doc } = editor.state;
  const { $from, $to, to } = selection;
  const from = $from.parent.inlineContent && $from.sameParent($to) ? selection.from : to;
  const words = doc.textBetween(from, to).replace(/[[\]]/g, "");
  editor
    .chain()
    .focus()
    .insertContentAt({ from, to }, { type: "text", text: `[[${words}` })
    .setMeta(key, doc.slice(from, to))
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
            const isTyping = (tr.docChanged && !tr.getMeta("loaded")) || (typed && tr.selectionSet);
            if (!isTyping) return typed;
            const now = typedLink(state);
            const isSame = typed && now && tr.mapping.map(typed.from, -1) === now.from;
            const selected = (tr.getMeta(key) as Slice | undefined) ?? (isSame ? typed.selected : undefined);
            return now && selected ? { ...now, selected } : now;
          },
        },
        props: {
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
