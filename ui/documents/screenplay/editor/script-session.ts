/**
 * A screenplay while it is being edited: the link between the text that the desk holds and the editor's document. It
 * lives as long as the editor; the component only draws.
 */
import { Extension, InputRule, type Editor, type EditorOptions } from "@tiptap/core";
import { keymap } from "@tiptap/pm/keymap";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

import { counted } from "../../../../common/display-words.ts";
import { tell } from "../../../editing/assets/file-drop.ts";
import { showDocument } from "../../../editing/rich-text/changed-part.ts";
import { mergeText } from "../../../editing/rich-text/merge-text.ts";
import { picturesIn } from "../../../editing/rich-text/pasted-pictures.ts";
import { textPieces } from "../../../editing/rich-text/text-pieces.ts";
import { TypingPace } from "../../../editing/rich-text/typing-pace.ts";
import { wikiLinkMarkdown, type WikiLinkAttributes } from "../../../editing/rich-text/wiki-link-node.ts";
import {
  wikiLinkSuggestion,
  type WikiLinkSuggestionOptions,
  writtenDocument,
} from "../../../editing/rich-text/wiki-link-suggestion.ts";
import {
  DUAL_NODE,
  ELEMENT_NODES,
  editorDocumentToScript,
  elementBlocks,
  scriptToEditorDocument,
  type ScriptNode,
} from "../editor-document.ts";
import { keepingUntouched } from "../kept-script.ts";
import { parseScript } from "../read-script.ts";
import { hiddenLines } from "./hidden-lines.ts";
import { closedElements, namedElements, pasteElements } from "./pasted-elements.ts";
import { screenplayKeymap, typeAtCursor } from "./script-commands.ts";
import { CUE_BUTTONS, PAGE_BREAKS, scriptMarks } from "./script-decorations.ts";
import { plainBlock, scriptNodes } from "./script-nodes.ts";

export interface ScriptOwner extends WikiLinkSuggestionOptions {
  onChange: (text: string) => void;
  /** Gets every key first, for the names that are on offer; answers whether it used one. */
  onOfferKey: (event: KeyboardEvent) => boolean;
}

/** Tab belongs to the script. Right after an Escape that closed nothing, it leads out of it. */
function keyboardWayOut(): Plugin {
  let isOpen = false;
  return new Plugin({
    props: {
      handleDOMEvents: {
        mousedown: () => void (isOpen = false),
        keydown(_view, { key }) {
          const leadsOut = isOpen && key === "Tab";
          isOpen &&= key === "Shift";
          return leadsOut;
        },
      },
      handleKeyDown(_view, { key }) {
        isOpen ||= key === "Escape";
        return false;
      },
    },
  });
}

const scriptTyping = Extension.create({
  name: "scriptTyping",
  addProseMirrorPlugins: () => [
    keymap(screenplayKeymap),
    keyboardWayOut(),
    scriptMarks(PAGE_BREAKS),
    scriptMarks(CUE_BUTTONS),
  ],
  addInputRules: () => [
    new InputRule({
      find: /^(?:int\.\/ext|int|ext)\. $/i,
      handler: ({ state, range, match }) => {
        const type = typeAtCursor(state);
        // After a speech the next block is a cue, and a new scene often begins in it.
        if (state.selection.$from.depth > 1 || (type !== "action" && type !== "character")) return null;
        state.tr
          .insertText(match[0].toUpperCase(), range.from, range.to)
          .setBlockType(range.from, range.from, state.schema.nodes[ELEMENT_NODES.scene_heading]!);
        return undefined;
      },
    }),
    new InputRule({
      find: /^(?:[\p{L} -]+ to:|fade out\.)$/iu,
      handler: ({ state, range, match }) => {
        const words = match[0].toUpperCase();
        const type = typeAtCursor(state);
        // Nobody is called that, but "He nods to:" may begin a line of action.
        const isMeant = type === "character" || (type === "action" && match[0] === words);
        if (state.selection.$from.depth > 1 || !isMeant) return null;
        state.tr
          .insertText(words, range.from, range.to)
          .setBlockType(range.from, range.from, state.schema.nodes[ELEMENT_NODES.transition]!);
        return undefined;
      },
    }),
    new InputRule({
      find: /^\($/,
      handler: ({ state, range }) => {
        const isAlone = state.selection.$from.parent.content.size === range.to - range.from;
        if (typeAtCursor(state) !== "dialogue" || !isAlone) return null;
        const { tr } = state;
        tr.insertText("()", range.from, range.to).setBlockType(
          range.from,
          range.from,
          state.schema.nodes[ELEMENT_NODES.parenthetical]!,
        );
        tr.setSelection(TextSelection.create(tr.doc, range.from + 1));
        return undefined;
      },
    }),
  ],
});

/** The closing bracket that came with an opening one is typed over, not doubled. */
function typeOverBracket(view: EditorView, from: number, _to: number, text: string): boolean {
  const { state } = view;
  const isAtBracket =
    text === ")" &&
    typeAtCursor(state) === "parenthetical" &&
    state.selection.empty &&
    state.selection.$from.nodeAfter?.text === ")";
  if (isAtBracket) view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, from + 1)));
  return isAtBracket;
}

/** Pasted text is read as Fountain. One line joins the element at the cursor. */
function sliceFromText(
  text: string,
  _place: unknown,
  _isPlain: boolean,
  { state: { schema } }: EditorView,
): Slice {
  // The blank line in front keeps "Note: …" from being taken for a title page.
  const elements = /[\r\n]/.test(text)
    ? parseScript(`\n${text}`).elements
    : [{ type: "action" as const, text }];
  const blocks = Fragment.fromJSON(schema, elementBlocks(elements));
  return elements.length === 1 && elements[0]!.type === "action"
    ? Slice.maxOpen(blocks)
    : new Slice(blocks, 0, 0);
}

function tellOfPictures({ clipboardData }: ClipboardEvent): void {
  if (!clipboardData) return;
  const { alone, missing } = picturesIn(clipboardData, { comeWithWords: false });
  const count = alone.length + missing;
  if (count > 0)
    tell(`${counted(count, "picture")} did not come with what you pasted: a screenplay has none.`);
}

function textFromSlice({ content }: Slice): string {
  const blocks = content.content.map(plainBlock);
  const areSideBySide = blocks[0]?.type === DUAL_NODE && blocks[0].content?.length === 2;
  if (blocks.length > 1 || areSideBySide)
    return editorDocumentToScript({ type: "doc", content: blocks }, null);
  return content.textBetween(0, content.size, "\n", (leaf) =>
    leaf.type.name === "hardBreak" ? "\n" : wikiLinkMarkdown(leaf.attrs as WikiLinkAttributes),
  );
}

export class ScriptSession {
  #owner: ScriptOwner | null = null;
  #text: string;
  #titlePage: string | null;
  #stored: (written: string) => string;
  /** As it was last edited, while the desk has not heard of that. */
  #edited: Node | null = null;
  readonly #pace = new TypingPace(() => this.#report());
  readonly editorOptions: Partial<EditorOptions>;

  constructor(text: string) {
    const { doc, titlePage } = scriptToEditorDocument(text);
    this.#text = text;
    this.#titlePage = titlePage;
    this.#stored = keepingUntouched(text);
    this.editorOptions = {
      content: doc,
      // Of two that want a key, the later one is asked first.
      extensions: [
        ...scriptNodes,
        scriptTyping,
        hiddenLines,
        textPieces,
        wikiLinkSuggestion.configure({
          onTyping: (typed) => this.#owner?.onTyping(typed),
          onKey: (key) => this.#owner?.onKey(key) === true,
        }),
      ],
      injectCSS: false,
      editorProps: {
        attributes: {
          class: "script-page script-editor",
          role: "textbox",
          "aria-multiline": "true",
          "aria-label": "Screenplay",
          "data-testid": "desk-script",
        },
        handleDOMEvents: this.#pace.domEvents,
        handleKeyDown: (_view, event) => !event.isComposing && this.#owner?.onOfferKey(event) === true,
        handleTextInput: typeOverBracket,
        transformCopied: closedElements,
        transformPastedHTML: namedElements,
        handlePaste: (view, event, slice) => {
          tellOfPictures(event);
          return pasteElements(view, event, slice);
        },
        clipboardTextParser: sliceFromText,
        clipboardTextSerializer: textFromSlice,
      },
      onUpdate: ({ editor, transaction }) => {
        if (transaction.getMeta("loaded")) return;
        this.#edited = writtenDocument(editor.state);
        this.#pace.edited(this.#text.length);
      },
    };
  }

  connect(owner: ScriptOwner): void {
    this.#owner = owner;
  }

  /** Tells the desk what was held back. */
  flush(): void {
    this.#pace.flush();
  }

  #report(): void {
    const text = this.#textNow();
    if (text === this.#text) return;
    this.#text = text;
    this.#owner?.onChange(text);
  }

  #textNow(): string {
    if (!this.#edited) return this.#text;
    const content = this.#edited.children.map(plainBlock);
    this.#edited = null;
    return this.#stored(editorDocumentToScript({ type: "doc", content }, this.#titlePage));
  }

  /** The desk holds this text now: after Cancel, a new title page, or a change made elsewhere. */
  receive(editor: Editor, newer: string, isFromFile = false): void {
    if (newer === this.#text) return;
    // Whoever changed the text did not know of the letters that were held back.
    const typed = this.#textNow();
    const text = typed === this.#text ? newer : (mergeText(this.#text, typed, newer) ?? newer);
    this.#show(editor, text, typed, !isFromFile);
    if (text !== newer) this.#owner?.onChange(text);
  }

  #show(editor: Editor, text: string, typed: string, isOwn: boolean): void {
    const documentOf = (script: ScriptNode) => editor.schema.nodeFromJSON(script);
    const { doc, titlePage } = scriptToEditorDocument(text);
    const shown = { type: "doc", content: editor.state.doc.children.map(plainBlock) };
    this.#text = text;
    this.#titlePage = titlePage;
    this.#stored = keepingUntouched(text);
    // The same elements: the empty block that the person is about to write in stays.
    if (editorDocumentToScript(doc, null) === editorDocumentToScript(shown, null)) return;
    showDocument(editor, documentOf(doc), documentOf(scriptToEditorDocument(typed).doc), isOwn);
  }
}
