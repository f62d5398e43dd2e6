import type { Editor, TiptapEditorHTMLElement } from "@tiptap/core";
import { useEffect, useRef, type RefObject } from "react";
import { useLocation, useSearchParams } from "react-router";

const CONTROLS = "input, select, textarea, button, [contenteditable=true]";
/** The tools of a field, and what folds a section. */
const NO_CONTROLS = ".hvk-field__head, h2";

/** Brings the field that the address names into view, and the keyboard to it; see `fieldRoute`. */
export function useAskedField(form: RefObject<HTMLElement | null>, isReadOnly: boolean): void {
  const { key: visit } = useLocation();
  const [search] = useSearchParams();
  const [field, link] = [search.get("field"), search.get("link")];
  const shown = useRef<string>(null);
  useEffect(() => {
    if (field === null || shown.current === visit) return undefined;
    const place = form.current?.closest(".hvk-page")?.querySelector(`[data-field~="${CSS.escape(field)}"]`);
    if (!place) return undefined;
    unfold(place);
    // What was folded is drawn first.
    const timer = setTimeout(() => {
      // A form that takes no keys yet is asked again when it does.
      if (!isReadOnly) shown.current = visit;
      const text = place.querySelector<TiptapEditorHTMLElement>(".tiptap")?.editor;
      if (text && writeBehindLink(text, link)) return;
      place.scrollIntoView({ block: "nearest" });
      const controls = [...place.querySelectorAll<HTMLElement>(CONTROLS)];
      controls.find((control) => !control.closest(NO_CONTROLS))?.focus({ preventScroll: true });
    });
    return () => clearTimeout(timer);
  }, [form, isReadOnly, visit, field, link]);
}

function unfold(place: Element): void {
  const folded = place.closest(".hvk-section > [hidden]");
  folded?.parentElement?.querySelector<HTMLElement>("h2 > button")?.click();
}

/** The same for a text that has a screen of its own, once its editor is there and takes keys. */
export function useAskedLink(editor: Editor | null): void {
  const [search] = useSearchParams();
  const link = search.get("link");
  useEffect(() => {
    if (editor) writeBehindLink(editor, link);
  }, [editor, link]);
}

/** In a long text, what lies above a line finds its height only once it is near, and would push the line out of view. */
function showForFrames(line: Element, frames: number): void {
  line.scrollIntoView({ block: "center" });
  if (frames > 1) requestAnimationFrame(() => showForFrames(line, frames - 1));
}

/** False when the text has no such link. */
function writeBehindLink(editor: Editor, link: string | null): boolean {
  const { dom } = editor.view;
  const drawn = link === null ? null : dom.querySelector(`[data-slug="${CSS.escape(link)}"]`);
  const line = drawn?.parentNode;
  if (!drawn || !line) return false;
  const behind = [...line.childNodes].indexOf(drawn as ChildNode) + 1;
  editor.commands.setTextSelection(editor.view.posAtDOM(line, behind));
  editor.view.focus();
  showForFrames(drawn, 10);
  return true;
}
