/** Notices that a link is being typed: `[[` and what follows it, up to the caret. */
import { Extension } from "@tiptap/core";
import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";

export interface TypedLink {
  /** From the brackets to the caret. */
  from: number;
  to: number;
  query: string;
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
          apply: (tr, typed, _before, state) =>
            (tr.docChanged && !tr.getMeta("loaded")) || (typed && tr.selectionSet) ? typedLink(state) : typed,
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
