import type { Editor } from "@tiptap/core";
import { EditorContent, useEditorState } from "@tiptap/react";
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type Ref } from "react";
import { findEntryById } from "../../store/entry-index.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import type { SpoilerLevel } from "../../store/rules/spoilers.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { isImageKind } from "../assets/asset-kinds.ts";
import { bringInFiles } from "../assets/file-drop.ts";
import { FormatBubble } from "./format-bubble.tsx";
import { levelAtCaret } from "./hidden-passages.ts";
import { LinkPreview } from "./link-preview.tsx";
import { indexInIdleTime } from "./link-suggestions.ts";
import { MarkdownSession, type SessionOwner } from "./markdown-session.ts";
import { SuggestionPopup, type SuggestionPopupHandle } from "./suggestion-popup.tsx";
import { useTextEditor } from "./use-text-editor.ts";
import type { WikiLinkAttributes } from "./wiki-link-node.ts";
import { cancelLink, type TypedLink } from "./wiki-link-suggestion.ts";
import type { WritingCheck } from "./writing-check-decorations.ts";

export interface WikiLinkEditorHandle {
  /** Puts pictures into the text, each on its own line below the caret's block; into a hidden passage, where it is in one. */
  insertPictures: (assetIds: readonly string[]) => void;
  focus: () => void;
  /** As a new `value`, for an owner that is not drawn at every key: React reads the whole text whenever it draws. */
  receive: (markdown: string) => void;
  /** For tools that stand outside the surface. */
  editor: Editor;
}

export interface WikiLinkEditorProps {
  /** Markdown. */
  value: string;
  /** Called after a real edit only; whatever was not edited is in the text as it was. */
  onChange: (markdown: string) => void;
  placeholder?: string | undefined;
  ariaLabel?: string | undefined;
  /** A CSS length. */
  minHeight?: string | undefined;
  /** The entry that the text belongs to. */
  entryId?: string | undefined;
  /** Offers to make an entry for a name that has none; called after its link stands in the text. */
  onCreateStub?: ((slug: string, display: string | null) => void) | undefined;
  /** Called for a picture that was linked while typing, or dropped or pasted into the text, with how secret its passage is. */
  onPicturesInserted?: ((assetIds: readonly string[], level: SpoilerLevel) => void) | undefined;
  checks?: readonly WritingCheck[] | undefined;
  id?: string | undefined;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
  "data-testid"?: string | undefined;
  readOnly?: boolean | undefined;
  ref?: Ref<WikiLinkEditorHandle>;
}

const NO_CHECKS: readonly WritingCheck[] = [];

/** A text with links, written as it will read. */
export function WikiLinkEditor(props: WikiLinkEditorProps) {
  const {
    value,
    onChange,
    placeholder,
    minHeight,
    entryId,
    checks = NO_CHECKS,
    readOnly = false,
    ref,
  } = props;
  const { onCreateStub, onPicturesInserted } = props;
  const popup = useRef<SuggestionPopupHandle>(null);
  const [typed, setTyped] = useState<TypedLink | null>(null);
  const attributes = attributesOf(props);
  const [session] = useState(() => new MarkdownSession(value, attributes));
  const editor = useTextEditor(session.editorOptions);
  const isEmpty = useEditorState({ editor, selector: ({ editor: current }) => current.isEmpty });

  const owner: SessionOwner = {
    onChange,
    onFiles: useDroppedFiles(editor, onPicturesInserted),
    entryId,
    checks,
    attributes,
    onTyping: setTyped,
    onKey: (key) => popup.current?.onKey(key) === true,
  };
  useLayoutEffect(() => session.connect(owner));
  useLayoutEffect(() => () => session.flush(), [session]);
  useEffect(() => session.receive(editor, value), [session, editor, value]);
  useEffect(() => editor.setEditable(!readOnly, false), [editor, readOnly]);
  // The element takes its attributes over when the view is told anything.
  const spoken = JSON.stringify(attributes);
  useEffect(() => editor.view.setProps({}), [editor, spoken]);
  useRedrawnMarks(editor, entryId, checks);
  useNamesAtHand(editor);
  useImperativeHandle(
    ref,
    () => ({
      editor,
      insertPictures: (assetIds) => insertPictures(editor, assetIds),
      focus: () => editor.commands.focus(),
      receive: (markdown) => session.receive(editor, markdown),
    }),
    [editor, session],
  );

  const link = (target: WikiLinkAttributes) => {
    if (!typed) return;
    editor.chain().focus().insertContentAt(typed, { type: "wikiLink", attrs: target }).run();
    const { entries } = useWorldStore.getState();
    if (findEntryById(entries, target.slug)?.type === "asset") {
      onPicturesInserted?.([target.slug], levelAtCaret(editor.state));
    }
  };
  const createStub = (stub: WikiLinkAttributes) => {
    link(stub);
    onCreateStub?.(stub.slug, stub.display);
  };
  return (
    <div className="hvk-editor" data-empty={isEmpty || undefined}>
      <EditorContent editor={editor} className="hvk-editor__surface" style={{ minHeight }} />
      {isEmpty && placeholder && <p className="hvk-editor__placeholder">{placeholder}</p>}
      {!readOnly && <FormatBubble editor={editor} />}
      <LinkPreview editor={editor} />
      {typed && (
        <SuggestionPopup
          key={typed.query}
          ref={popup}
          query={typed.query}
          caret={editor.view.coordsAtPos(typed.from)}
          onChoose={link}
          onCancel={() => cancelLink(editor, typed)}
          onCreateStub={onCreateStub && createStub}
        />
      )}
    </div>
  );
}

function attributesOf(props: WikiLinkEditorProps): Record<string, string> {
  const attributes = {
    class: "hvk-input hvk-input--prose hvk-editor__text",
    role: "textbox",
    "aria-multiline": "true",
    spellcheck: "true",
    id: props.id,
    "aria-label": props.ariaLabel,
    "aria-describedby": props["aria-describedby"],
    "aria-invalid": props["aria-invalid"] ? "true" : undefined,
    "aria-readonly": props.readOnly ? "true" : undefined,
    "data-testid": props["data-testid"],
  };
  const set = Object.entries(attributes).filter((pair): pair is [string, string] => pair[1] !== undefined);
  return Object.fromEntries(set);
}

/** Findings come and go without an edit. */
function useRedrawnMarks(editor: Editor, entryId: string | undefined, checks: readonly WritingCheck[]) {
  const issues = useNamingIssuesStore((state) => state.issues);
  const hadMarks = useRef(false);
  useEffect(() => {
    const hasMarks = issues.length > 0 || checks.length > 0;
    if (hasMarks || hadMarks.current) editor.view.dispatch(editor.state.tr);
    hadMarks.current = hasMarks;
  }, [editor, entryId, issues, checks]);
}

function insertPictures(editor: Editor, assetIds: readonly string[]): void {
  if (assetIds.length === 0) return;
  const lines = assetIds.map((slug) => ({
    type: "paragraph",
    content: [{ type: "wikiLink", attrs: { slug } }],
  }));
  const { $to } = editor.state.selection;
  const depth = levelAtCaret(editor.state) === "public" ? 1 : 2;
  const isBlank = $to.depth === depth && $to.parent.childCount === 0;
  const place =
    $to.depth === 0 ? $to.pos : isBlank ? { from: $to.before(), to: $to.after() } : $to.after(depth);
  editor.chain().focus().insertContentAt(place, lines).run();
}

/** Brings dropped files and pasted pictures into the world and links them where the caret then stands. */
function useDroppedFiles(editor: Editor, onPicturesInserted: WikiLinkEditorProps["onPicturesInserted"]) {
  const latest = useRef(onPicturesInserted);
  useEffect(() => void (latest.current = onPicturesInserted));
  return async (files: readonly (string | File)[]) => {
    const assets = await bringInFiles(files);
    if (assets.length === 0 || editor.isDestroyed) return;
    const level = levelAtCaret(editor.state);
    insertPictures(
      editor,
      assets.map(({ assetId }) => assetId),
    );
    const pictures = assets.filter(({ kind }) => isImageKind(kind));
    if (pictures.length > 0) {
      latest.current?.(
        pictures.map(({ assetId }) => assetId),
        level,
      );
    }
  };
}

/** Whoever writes will soon link: the names are made ready for the search when the text gets the focus. */
function useNamesAtHand(editor: Editor): void {
  useEffect(() => {
    let stop = () => {};
    const prepare = () => {
      stop();
      stop = indexInIdleTime(useWorldStore.getState().entries);
    };
    editor.on("focus", prepare);
    return () => {
      stop();
      editor.off("focus", prepare);
    };
  }, [editor]);
}
