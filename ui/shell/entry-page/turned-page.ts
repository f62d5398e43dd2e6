/** What goes on when an entry's page is turned from reading to writing or back: the same lines, and hands on the text. */
import type { Editor, TiptapEditorHTMLElement } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";
import { useEffect, useLayoutEffect, useRef } from "react";

import { letGoOfLetters, typeHeldLetters } from "../../editing/rich-text/typed-ahead.ts";
import { useEditingLockStore, useEntryModeStore, type EntryMode } from "../../store/editing-stores.ts";
import { recoveryDraftKey, useEditorRecoveryStore } from "../../store/kept-drafts.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";

const READ_TEXT = ".read-page .hvk-entry-body";
const BODY_EDITOR = ".editing-body .hvk-editor__text";

const LINE_HEIGHT = 40;

/** The first paragraph in sight. Both sides of the page have it, at different heights. */
interface Place {
  text: string;
  /** How many paragraphs before it read the same. */
  alike: number;
  /** How far below the edge of the view it begins. */
  top: number;
}

interface CaretPlace {
  /** The paragraph that stood first in the view; null when the page stood at its top. */
  paragraph: Element | null;
  /** Whoever has the last line in sight goes on writing there. */
  atEnd: boolean;
}

export function useTurnedPage(entry: LoadedEntry | undefined, shown: EntryMode): void {
  const key = entry && rowKey(entry);
  const isBlank = entry?.body.trim() === "";
  const before = useRef({ key, shown });
  const place = useRef<Place | null>(null);
  const sawEnd = useRef(false);
  const caret = useRef<CaretPlace | null>(null);
  const takesLetters = useRef<Editor | null>(null);
  const world = useWorldStore((state) => state.path);
  const draftKey = entry ? recoveryDraftKey(world ?? "", entry.type, entry.entry.id) : "";
  const isHeld = useEditorRecoveryStore(({ waiting }) => waiting.has(draftKey));
  // The store tells it while the old side of the page is still there.
  useEffect(
    () =>
      useEntryModeStore.subscribe(({ last }) => {
        if (last) return;
        place.current = placeInSight();
        sawEnd.current = isEndInSight();
      }),
    [],
  );

  useLayoutEffect(() => {
    const isTurned = before.current.key === key && before.current.shown !== shown;
    before.current = { key, shown };
    const paragraph = isTurned && place.current ? scrollTo(place.current) : null;
    place.current = null;
    // An entry that one only comes upon keeps its hands off the keyboard: there, keys mean moving about.
    caret.current = shown === "edit" && (isTurned || isBlank) ? { paragraph, atEnd: sawEnd.current } : null;
  }, [key, shown, isBlank]);

  // While kept changes are looked for or offered, the form takes neither letters nor the caret. The store is asked
  // itself, for the banner may have begun to look since this was drawn.
  useLayoutEffect(() => {
    if (!caret.current || useEditorRecoveryStore.getState().waiting.has(draftKey)) return;
    takesLetters.current = takeCaretTo(caret.current);
    if (!takesLetters.current) letGoOfLetters();
    caret.current = null;
  }, [key, shown, isBlank, draftKey, isHeld]);

  // Only once the text has heard from its form for the first time.
  useEffect(() => {
    if (takesLetters.current) typeHeldLetters(takesLetters.current);
    takesLetters.current = null;
  }, [key, shown, isBlank, draftKey, isHeld]);
}

function paragraphsOf(text: Element): Element[] {
  return [...text.querySelectorAll("h1, h2, h3, h4, h5, h6, p")];
}

function placeInSight(): Place | null {
  const text = document.querySelector(`${READ_TEXT}, ${BODY_EDITOR}`);
  const view = text?.closest(".hvk-scroll");
  if (!text || !view || view.scrollTop === 0) return null;
  const edge = view.getBoundingClientRect().top;
  const paragraphs = paragraphsOf(text);
  const at = paragraphs.findIndex((one) => one.getBoundingClientRect().top >= edge);
  const first = paragraphs[at];
  if (!first) return null;
  return {
    text: first.textContent,
    alike: paragraphs.slice(0, at).filter(({ textContent }) => textContent === first.textContent).length,
    top: first.getBoundingClientRect().top - edge,
  };
}

function isEndInSight(): boolean {
  const text = document.querySelector(READ_TEXT);
  const view = text?.closest(".hvk-scroll");
  return Boolean(text && view && text.getBoundingClientRect().bottom <= view.getBoundingClientRect().bottom);
}

function scrollTo(place: Place): Element | null {
  const text = document.querySelector(`${READ_TEXT}, ${BODY_EDITOR}`);
  const view = text?.closest(".hvk-scroll");
  const paragraph = text && paragraphsOf(text).filter((one) => one.textContent === place.text)[place.alike];
  if (!view || !paragraph) return null;
  view.scrollTop += paragraph.getBoundingClientRect().top - view.getBoundingClientRect().top - place.top;
  return paragraph;
}

/** Answers the text that has the caret now. */
function takeCaretTo({ paragraph, atEnd }: CaretPlace): Editor | null {
  // Someone who writes already is left in peace.
  if (document.activeElement?.closest(".editing-form") || useEditingLockStore.getState().locked) return null;
  const editor = document.querySelector<TiptapEditorHTMLElement>(BODY_EDITOR)?.editor;
  // A map or a graph has no text to write in; the keys go on at its side of the window.
  if (!editor) {
    takeKeysToPage();
    return null;
  }
  // While kept changes were looked for, it took no caret. It hears only after this that they are not waiting any more.
  editor.setEditable(true, false);
  editor.commands.setTextSelection(positionToWriteAt(editor, { paragraph, atEnd }));
  // Does not scroll: the page stays as it was left, unless the caret would stand where nobody sees it.
  editor.view.focus();
  const line = paragraph ?? editor.view.dom.firstElementChild;
  const view = line?.closest(".hvk-scroll")?.getBoundingClientRect();
  if (line && view && line.getBoundingClientRect().top > view.bottom - LINE_HEIGHT) {
    line.closest(".hvk-scroll")?.scrollBy(0, line.getBoundingClientRect().top - view.top - view.height * 0.6);
  }
  return editor;
}

function takeKeysToPage(): void {
  if (document.activeElement?.closest("#main :is(.hvk-room, input, textarea)")) return;
  document.getElementById("main")?.focus({ preventScroll: true });
}

/** Behind the words of a paragraph, never before them: what is typed at once goes on from what stands there. */
function positionToWriteAt({ state: { doc }, view }: Editor, { paragraph, atEnd }: CaretPlace): number {
  if (paragraph && !atEnd) return doc.resolve(view.posAtDOM(paragraph, 0)).end();
  const text = atEnd
    ? Selection.findFrom(doc.resolve(doc.content.size), -1, true)
    : Selection.findFrom(doc.resolve(0), 1, true);
  return text?.$from.end() ?? 0;
}
