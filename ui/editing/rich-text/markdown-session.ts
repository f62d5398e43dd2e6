/**
 * A text while it is being edited: the link between the markdown that a form holds and the editor's document. It lives as
 * long as the editor; the component only draws.
 */
import type { Editor, EditorOptions, JSONContent } from "@tiptap/core";
import { Fragment, type Node, type Slice } from "@tiptap/pm/model";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { counted } from "../../../common/display-words.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { carriesFiles, droppedPaths, tell } from "../assets/file-drop.ts";
import { changedBlocks, showDocument } from "./changed-part.ts";
import {
  dispatchIfAny,
  dropAs,
  endingAsBefore,
  markdownFromSlice,
  pasteAbove,
  sliceFromMarkdown,
  sliceFromPlainText,
  withLineBelow,
  withPicturesApart,
} from "./clipboard.ts";
import { standInFor } from "./coming-files.ts";
import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { hiddenPassages } from "./hidden-passages.ts";
import { openInSteps, openText, withEditedDocument, type KeptText } from "./kept-source.ts";
import { linesAroundCode } from "./lines-around-code.ts";
import { mergeText } from "./merge-text.ts";
import { namingIssueDecorations } from "./naming-issue-decorations.ts";
import { withOwnFootnotes } from "./pasted-footnotes.ts";
import { pastedHtml } from "./pasted-html.ts";
import { picturesIn, withAddresses } from "./pasted-pictures.ts";
import { withStandIns } from "./stand-in-links.ts";
import { textPieces } from "./text-pieces.ts";
import { typedForms, TYPING_RULES } from "./typed-forms.ts";
import { TypingPace } from "./typing-pace.ts";
import {
  wikiLinkSuggestion,
  type WikiLinkSuggestionOptions,
  writtenDocument,
} from "./wiki-link-suggestion.ts";
import { writingKeys } from "./writing-keys.ts";
import { writingCheckDecorations, type WritingCheck } from "./writing-check-decorations.ts";

/** What the component around the editor answers for, as it was last drawn. */
export interface SessionOwner extends WikiLinkSuggestionOptions {
  onChange: (markdown: string) => void;
  /** Files of the computer were dropped, or pictures pasted by themselves; the caret stands where. */
  onFiles: (files: readonly (string | File)[]) => void;
  entryId: string | undefined;
  entryType?: string | undefined;
  checks: readonly WritingCheck[];
  /** Of the element that holds the text. */
  attributes: Record<string, string>;
}

/** More changes than this are never on their way to the form and back. */
const MOST_UNANSWERED = 50;

/** In letters. Reading a longer text and building its blocks at once would hold the window up. */
const LONG_TEXT = 100_000;
export const opensInSteps = (text: string): boolean => text.length > LONG_TEXT;

/** In blocks, what is built in a few milliseconds. */
const STEP = 100;

/** Until the component has been drawn for the first time. */
const NOBODY: Omit<SessionOwner, "attributes"> = {
  onChange: () => {},
  onFiles: () => {},
  onTyping: () => {},
  onKey: () => false,
  entryId: undefined,
  checks: [],
};

export class MarkdownSession {
  #owner: SessionOwner;
  readonly #firstText: string;
  readonly #fillsLater: boolean;
  #kept: KeptText | null = null;
  /** Texts that were reported and have not come back from the form yet. */
  #unanswered: string[] = [];
  /** The text as the form last heard it, while it has not heard of the latest letters. */
  #lastHeard: string | null = null;
  /** Of what is being pasted or dropped. */
  #source: DataTransfer | null = null;
  readonly #pace = new TypingPace(() => this.#tell());

  /** With `fillsLater`, somebody runs `fill` before the editor is shown. Otherwise it has its text at once. */
  constructor(
    text: string,
    attributes: SessionOwner["attributes"],
    { fillsLater = false }: { fillsLater?: boolean } = {},
  ) {
    this.#firstText = text;
    this.#fillsLater = fillsLater;
    this.#owner = { ...NOBODY, attributes };
  }

  connect(owner: SessionOwner): void {
    this.#owner = owner;
  }

  readonly editorOptions: Partial<EditorOptions> = {
    extensions: [
      ...documentNodes,
      hiddenPassages,
      linesAroundCode,
      typedForms,
      writingKeys,
      textPieces,
      wikiLinkSuggestion.configure({
        onTyping: (typed) => this.#owner.onTyping(typed),
        onKey: (key) => this.#owner.onKey(key),
      }),
      namingIssueDecorations.configure({
        getIssues: () => useNamingIssuesStore.getState().issues,
        getOwner: () => {
          const { entryId = "", entryType } = this.#owner;
          return findEntryById(useWorldStore.getState().entries, entryId, entryType);
        },
      }),
      writingCheckDecorations.configure({ getChecks: () => this.#owner.checks }),
    ],
    enableInputRules: TYPING_RULES,
    // What is pasted has been read as markdown by then.
    enablePasteRules: false,
    injectCSS: false,
    editorProps: {
      attributes: () => this.#owner.attributes,
      clipboardTextParser: (text: string, _place: unknown, isPlain: boolean, { state }: EditorView) =>
        isPlain ? sliceFromPlainText(state.schema, text) : sliceFromMarkdown(state.schema, text),
      clipboardTextSerializer: markdownFromSlice,
      transformPastedHTML: (html: string, { state }: EditorView) =>
        withStandIns(pastedHtml(withAddresses(html, this.#source, standInFor), state.doc.textContent)),
      transformPasted: (slice: Slice, view: EditorView) =>
        endingAsBefore(withLineBelow(withPicturesApart(withOwnFootnotes(slice, view)), view), view),
      handlePaste: (view: EditorView, event: ClipboardEvent, slice: Slice) =>
        this.#takePictures(view, event) ||
        dispatchIfAny(view, pasteAbove(view.state, slice, event.clipboardData)),
      handleDrop: (view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean) =>
        this.#takeFiles(view, event) || dropAs(pasteAbove)(view, event, slice, isMoved),
      handleDOMEvents: {
        ...this.#pace.domEvents,
        paste: (_view: unknown, event: ClipboardEvent) => void (this.#source = event.clipboardData),
        drop: (_view: unknown, event: DragEvent) => void (this.#source = event.dataTransfer),
      },
    },
    onBeforeCreate: ({ editor }) => {
      if (this.#fillsLater) return;
      const { document, kept } = readInto(editor, this.#kept?.text() ?? this.#firstText);
      this.#kept = kept;
      // Given as a document it is taken as it is, whatever the type says.
      editor.options.content = document as unknown as JSONContent;
    },
    onUpdate: ({ editor, transaction }) => this.#report(editor, transaction),
  };

  /**
   * Gives the editor its text while the window stays free. Until then nobody may edit it: what was typed would go into
   * half a text.
   */
  *fill(editor: Editor): Generator<void, true> {
    const { document, kept } = yield* openInSteps(this.#firstText, (html) =>
      parseEditorHtml(editor.schema, html),
    );
    const { plugins } = editor.state;
    for (let end = STEP; end < document.childCount + STEP; end += STEP) {
      // The blocks that stand already are left as they are.
      const doc = document.copy(Fragment.from(document.children.slice(0, end)));
      editor.view.updateState(EditorState.create({ doc, plugins }));
      yield;
    }
    this.#kept = kept;
    return true;
  }

  /** Answers whether files were dropped; anything else is text. */
  #takeFiles(view: EditorView, event: DragEvent): boolean {
    if (!carriesFiles(event)) return false;
    const paths = view.editable ? droppedPaths(event) : [];
    const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
    if (paths.length === 0 || !place) return true;
    const { doc, tr } = view.state;
    view.dispatch(tr.setSelection(TextSelection.near(doc.resolve(place.pos))));
    this.#owner.onFiles(paths);
    return true;
  }

  /** Answers whether there was nothing else to paste. */
  #takePictures(view: EditorView, { clipboardData }: ClipboardEvent): boolean {
    if (!view.editable || !clipboardData) return false;
    // Code takes the words alone.
    const comeWithWords = !view.state.selection.$from.parent.type.spec.code;
    const { alone, missing } = picturesIn(clipboardData, { comeWithWords });
    if (alone.length > 0) this.#owner.onFiles(alone);
    if (missing > 0) {
      tell(
        `${counted(missing, "picture")} did not come with what you pasted. Copy a picture by itself to paste it.`,
      );
    }
    return alone.length > 0;
  }

  /** Hands a text back only after a real edit; opening one changes nothing. */
  #report(editor: Editor, transaction: Transaction): void {
    if (!this.#kept || transaction.getMeta("loaded")) return;
    const before = this.#kept;
    this.#kept = withEditedDocument(before, writtenDocument(editor.state));
    if (this.#kept === before) return;
    this.#lastHeard ??= before.text();
    this.#pace.edited(this.#lastHeard.length);
  }

  /** Tells the form what was held back. */
  flush(): void {
    this.#pace.flush();
  }

  #tell(): void {
    if (this.#lastHeard === null || !this.#kept) return;
    const text = this.#kept.text();
    const isNews = text !== this.#lastHeard;
    this.#lastHeard = null;
    // An empty line, for instance, is no words of the text.
    if (!isNews) return;
    this.#unanswered = [...this.#unanswered, text].slice(-MOST_UNANSWERED);
    this.#owner.onChange(text);
  }

  /** The form holds this text now. It can also come from elsewhere: from dictation, or a draft that was kept. */
  receive(editor: Editor, text: string, isFromFile = false): void {
    // An earlier text may arrive while the next letters are typed already; it must not undo them.
    const answered = this.#unanswered.lastIndexOf(text);
    this.#unanswered = this.#unanswered.slice(answered + 1);
    if (answered >= 0 || !this.#kept || text === this.#kept.text()) return;
    // Whoever changed the text did not know of the letters that were held back.
    const both =
      this.#lastHeard === null ? text : (mergeText(this.#lastHeard, this.#kept.text(), text) ?? text);
    const { document, kept } = readInto(editor, both);
    showDocument(editor, document, readInto(editor, this.#kept.text()).document, !isFromFile);
    this.#kept = keptAsShown(kept, document, editor.state.doc);
    this.#lastHeard = both === text ? null : text;
    this.#tell();
  }
}

function readInto(editor: Editor, text: string) {
  return openText(text, (html) => parseEditorHtml(editor.schema, html));
}

/** What no text keeps, such as an empty line, stands between the blocks that were read. */
function keptAsShown(kept: KeptText, document: Node, shown: Node): KeptText {
  const nodes = [...shown.children];
  const changes = changedBlocks(document, shown).toReversed();
  for (const { place, items, start, end } of changes)
    nodes.splice(place, items.length, ...document.children.slice(start, end));
  const blocks = kept.blocks.map((block, index) => ({ ...block, node: nodes[index]! }));
  let edited: KeptText = { ...kept, blocks };
  for (const { place, items, start, end } of changes) {
    nodes.splice(start, end - start, ...shown.children.slice(place, place + items.length));
    edited = withEditedDocument(edited, shown.copy(Fragment.from(nodes)));
  }
  return { ...edited, text: kept.text };
}
