/*
 * Keeps a rich-text editor and the body of the edited document in step, and shows what helps while
 * writing. Typing goes through the session to the controller, and a changed body comes back
 * through the session into the editor. The session reports links being typed and passes on keys by
 * way of an owner object, which is connected in a layout effect, before the plain effect that
 * first hands over text. Page breaks and cue buttons are worked out apart from this and sent to
 * the editor as metadata on a transaction, so they do not become part of the script.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { memo, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type Ref } from "react";
import { createPortal } from "react-dom";

import { useEditController, useEditState, useIsReadOnly } from "../../../editing/form/use-edit-controller.ts";
import { EditorSurface } from "../../../editing/rich-text/editor-surface.tsx";
import { LinkPreview } from "../../../editing/rich-text/link-preview.tsx";
import {
  placeAt,
  SuggestionPopup,
  type SuggestionPopupHandle,
  useSpokenChoice,
} from "../../../editing/rich-text/suggestion-popup.tsx";
import { useTextEditor } from "../../../editing/rich-text/use-text-editor.ts";
import type { TypedLink } from "../../../editing/rich-text/wiki-link-suggestion.ts";
import { findEntryById } from "../../../store/entry-index.ts";
import { useShownEntries } from "../../../store/use-visible-entries.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { KeyHint } from "../../../widgets/key-hint.tsx";
import { afterPause } from "../../after-pause.ts";
import { pageSizeOf } from "../../page-sizes.ts";
import { characterIdsByKey } from "../cast.ts";
import { CUE_BUTTONS, cueButtons, PAGE_BREAKS, pageBreakMarkers } from "./script-decorations.ts";
import { ScriptSession, type ScriptOwner } from "./script-session.ts";
import type { ScriptSuggestion } from "./script-suggestions.ts";
import { useScriptOffer, type ScriptOffer } from "./use-script-offer.ts";

interface ScriptEditorProps {
  /**
   * Called at each drawing, with at least 1. The drawing effect depends on this function, so
   * passing a new one at each render lays out the whole script each time.
   */
  onPageCount: (pages: number) => void;
  ref: Ref<Editor>;
}

/** The screenplay on the desk, an element a block. */
export const ScriptEditor = memo(function ScriptEditor({ onPageCount, ref }: ScriptEditorProps) {
  const controller = useEditController();
  const isReadOnly = useIsReadOnly(controller);
  // One session for the life of the component. Later bodies reach it through `receive`, not
  // through a new session.
  const [session] = useState(() => new ScriptSession(controller.body));
  const editor = useTextEditor(session.editorOptions);
  const isEmpty = useEditorState({ editor, selector: ({ editor: current }) => current.isEmpty });
  const links = useRef<SuggestionPopupHandle>(null);
  const [typed, setTyped] = useState<TypedLink | null>(null);
  const { offer, take, onKey } = useScriptOffer(editor);

  const owner: ScriptOwner = {
    onChange: (text) => controller.setBody(text),
    onTyping: setTyped,
    // With no popup open the ref is null, and the comparison turns the undefined answer into
    // false.
    onKey: (key) => links.current?.onKey(key) === true,
    // While a link is being typed its popup has the keys. Otherwise one press could serve both
    // lists.
    onOfferKey: (event) => typed === null && onKey(event),
  };
  // Has no dependency list on purpose of its closures: after each render the session gets an owner
  // that sees the current `typed` and `onKey`.
  useLayoutEffect(() => session.connect(owner));
  // Just the cleanup counts. A layout cleanup runs before those of plain effects, so the flush
  // comes while the subscription below still stands.
  useLayoutEffect(() => () => session.flush(), [session]);
  useEffect(() => {
    // The body may have changed between the first render and this effect, before anything was
    // listening.
    session.receive(editor, controller.body);
    return controller.state.subscribe(({ body, draft, isFromFile }) => {
      // A document that turns into prose must not be read as a script on the way.
      if (draft["format"] === "screenplay") session.receive(editor, body, isFromFile);
    });
  }, [session, editor, controller]);
  // The false keeps the editor from reporting an update, which would ask for a new layout though
  // no text changed.
  useEffect(() => editor.setEditable(!isReadOnly, false), [editor, isReadOnly]);
  useImperativeHandle(ref, () => editor, [editor]);
  useScriptMarks(editor, onPageCount);

  return (
    <>
      {isEmpty && <p className="script-page script-begin">Begin here. Type INT. or EXT. for a scene.</p>}
      <EditorSurface editor={editor} />
      <LinkPreview editor={editor} />
      {offer && (
        <OfferList
          offer={offer}
          text={editor.view.dom}
          caret={editor.view.coordsAtPos(editor.state.selection.$from.start())}
          onTake={take}
        />
      )}
      {typed && (
        <SuggestionPopup
          key={typed.query}
          ref={links}
          query={typed.query}
          text={editor.view.dom}
          ownId={controller.id}
          caret={editor.view.coordsAtPos(typed.from)}
          onChoose={(attrs) =>
            editor.chain().focus().insertContentAt(typed, { type: "wikiLink", attrs }).run()
          }
          onCancel={() => editor.chain().focus().deleteRange(typed).run()}
        />
      )}
    </>
  );
});

function useScriptMarks(editor: Editor, onPageCount: (pages: number) => void): void {
  const size = useEditState(useEditController(), ({ draft }) => pageSizeOf(draft["page_size"]));
  const entries = useWorldStore((world) => world.entries);
  const characters = useShownEntries("character");
  useEffect(() => {
    const idsByKey = characterIdsByKey(characters);
    const draw = () => {
      // Document and transaction come from the same state, so the positions of the marks fit the
      // document they are applied to.
      const { doc, tr } = editor.state;
      const markers = pageBreakMarkers(doc, size, (id) => findEntryById(entries, id)?.entry.name);
      // Each break begins a page, and the first page has none: no breaks make 1 page, two breaks
      // make 3.
      onPageCount(markers.length + 1);
      // Changes no text, so it raises no "update" and does not ask for the next drawing.
      editor.view.dispatch(tr.setMeta(PAGE_BREAKS, markers).setMeta(CUE_BUTTONS, cueButtons(doc, idsByKey)));
    };
    const later = afterPause(draw);
    // Drawn at once for new sizes, entries or characters. Edits wait for a pause.
    draw();
    editor.on("update", later.ask);
    return () => {
      // A drawing still waiting would use the old page size and names, or an editor that is gone.
      later.cancel();
      editor.off("update", later.ask);
    };
  }, [editor, size, entries, characters, onPageCount]);
}

interface OfferListProps {
  offer: ScriptOffer;
  text: HTMLElement;
  caret: Parameters<typeof placeAt>[0];
  onTake: (suggestion: ScriptSuggestion) => void;
}

/**
 * `chosen` may be null, and then no row is highlighted while the first still shows the Tab hint.
 * Labels serve as React keys, so they must differ within one offer.
 */
function OfferList({ offer: { suggestions, chosen }, text, caret, onTake }: OfferListProps) {
  const list = useSpokenChoice(text);
  return createPortal(
    // A press must not take the cursor out of the text.
    <div
      ref={list}
      className="hvk-menu hvk-suggestions"
      style={placeAt(caret)}
      role="listbox"
      aria-label="Suggestions"
      onMouseDown={(event) => event.preventDefault()}
    >
      {suggestions.map((suggestion, index) => (
        <div
          key={suggestion.label}
          role="option"
          aria-selected={index === chosen}
          data-highlighted={index === chosen ? "" : undefined}
          className="hvk-menu__item"
          onClick={() => onTake(suggestion)}
        >
          <span className="hvk-clip">{suggestion.label}</span>
          {index === (chosen ?? 0) && <KeyHint keys="Tab" />}
        </div>
      ))}
    </div>,
    document.body,
  );
}
