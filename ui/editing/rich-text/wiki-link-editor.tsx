import type { Editor } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import type { Transaction } from "@tiptap/pm/state";
import { useEditorState } from "@tiptap/react";
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type Ref,
} from "react";
import { findEntryById } from "../../store/entry-index.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import type { SpoilerLevel } from "../../store/rules/spoilers.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { hasEndlessWord } from "../../widgets/endless-words.ts";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { isImageKind } from "../assets/asset-kinds.ts";
import { useEditedType, useFormAround } from "../form/use-edit-controller.ts";
import { addPicturesToImages, takePicturesFromImages, type PictureList } from "./add-pictures.ts";
import { arrivedIn, standInFor } from "./coming-files.ts";
import { EditorSurface } from "./editor-surface.tsx";
import { FormatBubble } from "./format-bubble.tsx";
import { levelAt } from "./kept-passages.ts";
import { LinkPreview } from "./link-preview.tsx";
import { indexInIdleTime } from "./link-suggestions.ts";
import { MarkdownSession, opensInSteps, type SessionOwner } from "./markdown-session.ts";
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
  /** The entry's own pictures, as they are now. What is put into the text is listed there too, until that is undone. */
  pictures?: (() => PictureList) | undefined;
  checks?: readonly WritingCheck[] | undefined;
  id?: string | undefined;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
  "data-testid"?: string | undefined;
  readOnly?: boolean | undefined;
  /** Opens a long text while the window stays free. Until that is done there is neither an editor nor a handle. */
  inSteps?: boolean | undefined;
  ref?: Ref<WikiLinkEditorHandle>;
}

const NO_CHECKS: readonly WritingCheck[] = [];

/** A text with links, written as it will read. */
export function WikiLinkEditor(props: WikiLinkEditorProps) {
  const [isLong] = useState(() => props.inSteps === true && opensInSteps(props.value));
  const [session] = useState(
    () => new MarkdownSession(props.value, attributesOf(props), { fillsLater: isLong }),
  );
  const editor = useTextEditor(session.editorOptions);
  const [fill] = useState(() => (isLong ? () => session.fill(editor) : null));
  const isOpen = useInSteps(fill) ?? !isLong;
  return isOpen ? <OpenEditor {...props} session={session} editor={editor} /> : <Skeleton />;
}

function OpenEditor(props: WikiLinkEditorProps & { session: MarkdownSession; editor: Editor }) {
  const {
    session,
    editor,
    value,
    onChange,
    placeholder,
    minHeight,
    entryId,
    checks = NO_CHECKS,
    readOnly = false,
    ref,
  } = props;
  const { onCreateStub } = props;
  const list = useListedPictures(editor, props.pictures);
  const popup = useRef<SuggestionPopupHandle>(null);
  const [typed, setTyped] = useState<TypedLink | null>(null);
  const attributes = attributesOf(props);
  const [isEndless] = useState(() => hasEndlessWord(value));
  const isEmpty = useEditorState({ editor, selector: ({ editor: current }) => isBlank(current) });

  const owner: SessionOwner = {
    onChange,
    // Where the caret stands now, whatever one does until they are in the world.
    onFiles: (files) => insertPictures(editor, files.map(standInFor)),
    entryId,
    entryType: useEditedType(entryId),
    checks,
    attributes,
    onTyping: setTyped,
    onKey: (key) => popup.current?.onKey(key) === true,
  };
  useLayoutEffect(() => session.connect(owner));
  useLayoutEffect(() => () => session.flush(), [session]);
  const form = useFormAround();
  const receive = useCallback(
    (text: string) => session.receive(editor, text, form?.state.getState().isFromFile),
    [session, editor, form],
  );
  useEffect(() => receive(value), [receive, value]);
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
      insertPictures: (assetIds) => {
        const level = levelAtCaret(editor.state);
        insertPictures(editor, assetIds);
        list(assetIds, level);
      },
      focus: () => editor.commands.focus(),
      receive,
    }),
    [editor, receive, list],
  );

  const link = (target: WikiLinkAttributes) => {
    if (!typed) return;
    editor.chain().focus().insertContentAt(typed, { type: "wikiLink", attrs: target }).run();
    const { entries } = useWorldStore.getState();
    if (findEntryById(entries, target.slug)?.type === "asset") {
      list([target.slug], levelAtCaret(editor.state));
    }
  };
  const createStub = (stub: WikiLinkAttributes) => {
    link(stub);
    onCreateStub?.(stub.slug, stub.display);
  };
  return (
    <div className="hvk-editor" data-empty={isEmpty || undefined} data-endless-word={isEndless || undefined}>
      <EditorSurface editor={editor} className="hvk-editor__surface" style={{ minHeight }} />
      {isEmpty && placeholder && <p className="hvk-editor__placeholder">{placeholder}</p>}
      {!readOnly && <FormatBubble editor={editor} />}
      <LinkPreview editor={editor} />
      {typed && (
        <SuggestionPopup
          key={typed.query}
          ref={popup}
          query={typed.query}
          text={editor.view.dom}
          ownId={entryId}
          caret={editor.view.coordsAtPos(typed.from)}
          onChoose={link}
          onCancel={() => cancelLink(editor, typed)}
          onCreateStub={onCreateStub && createStub}
        />
      )}
    </div>
  );
}

/** The first block answers for most texts; the library goes through all of them. */
function isBlank(editor: Editor): boolean {
  return editor.state.doc.firstChild?.textContent === "" && editor.isEmpty;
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

/** Of the passage that the selection ends in. */
const levelAtCaret = ({ doc, selection }: Editor["state"]): SpoilerLevel => levelAt(doc, selection.to);

function insertPictures(editor: Editor, assetIds: readonly string[]): void {
  if (assetIds.length === 0) return;
  const lines = assetIds.map((slug) => ({
    type: "paragraph",
    content: [{ type: "wikiLink", attrs: { slug } }],
  }));
  const { $to } = editor.state.selection;
  const depth = levelAtCaret(editor.state) === "public" ? 1 : $to.depth;
  const isBlank = $to.depth === depth && $to.parent.childCount === 0;
  const place =
    $to.depth === 0 ? $to.pos : isBlank ? { from: $to.before(), to: $to.after() } : $to.after(depth);
  // The last line is for what one writes next: beside a picture, its name would end up among the words of an export.
  editor
    .chain()
    .focus()
    .insertContentAt(place, [...lines, { type: "paragraph" }])
    .run();
}

type ListPictures = (assetIds: readonly string[], level: SpoilerLevel) => void;

/** Lists what was put into the text among the entry's pictures. Undo takes it out of both, and redo brings it back. */
function useListedPictures(editor: Editor, pictures: WikiLinkEditorProps["pictures"]): ListPictures {
  const latest = useRef(pictures);
  useEffect(() => void (latest.current = pictures));
  const [listed] = useState(() => new Map<string, { level: SpoilerLevel; isThere: boolean }>());
  const list = useCallback<ListPictures>(
    (assetIds, level) => {
      const added = latest.current ? addPicturesToImages(latest.current(), assetIds, level) : [];
      for (const id of added) listed.set(id, { level, isThere: true });
    },
    [listed],
  );
  useEffect(() => {
    const follow = ({ transaction }: { transaction: Transaction }) => {
      for (const { asset, level } of arrivedIn(transaction))
        if (isImageKind(asset.kind)) list([asset.assetId], level);
      if (listed.size === 0 || !isHistoryTransaction(transaction)) return;
      const linked = new Set<unknown>();
      transaction.doc.descendants(({ attrs }) => void linked.add(attrs["slug"]));
      for (const [id, picture] of listed) {
        if (picture.isThere === linked.has(id)) continue;
        picture.isThere = !picture.isThere;
        if (picture.isThere) list([id], picture.level);
        else if (latest.current) takePicturesFromImages(latest.current(), [id]);
      }
    };
    editor.on("update", follow);
    return () => void editor.off("update", follow);
  }, [editor, list, listed]);
  return list;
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
