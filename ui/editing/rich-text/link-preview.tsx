/*
 * Shows a preview card below a wiki link in the editor once the pointer has been on it for a short
 * delay. Listeners on the editor's element share one timer. When it fires, the link's slug and
 * place go into state, and the card is drawn from them into the document body.
 */
import type { Editor } from "@tiptap/core";
import { memo, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { EntryPreviewCard } from "./entry-preview-card.tsx";

const DELAY = 400;

interface Pointed {
  slug: string;
  left: number;
  bottom: number;
}

/** The card of the entry whose link is under the pointer. */
export const LinkPreview = memo(function LinkPreview({ editor }: { editor: Editor }) {
  const [pointed, setPointed] = useState<Pointed | null>(null);
  useEffect(() => {
    const surface = editor.view.dom;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const hide = () => {
      clearTimeout(timer);
      setPointed(null);
    };
    const point = ({ target }: Event) => {
      // Moving on to another element drops the waiting timer and the open card, so no more than
      // one timer is pending.
      hide();
      // A picture shows what it is.
      const chip = (target as Element).closest<HTMLElement>("[data-wiki-link]:not(.hvk-editor__picture)");
      if (!chip) return;
      timer = setTimeout(() => {
        const { left, bottom } = chip.getBoundingClientRect();
        setPointed({ slug: chip.dataset["slug"] ?? "", left, bottom });
      }, DELAY);
    };
    const events = { mouseover: point, mouseleave: hide, keydown: hide, mousedown: hide };
    for (const [name, listener] of Object.entries(events)) surface.addEventListener(name, listener);
    // Scroll events do not bubble, so only capturing hears an inner container scroll. The place
    // was measured once and would no longer fit.
    window.addEventListener("scroll", hide, true);
    return () => {
      hide();
      for (const [name, listener] of Object.entries(events)) surface.removeEventListener(name, listener);
      window.removeEventListener("scroll", hide, true);
    };
  }, [editor]);

  if (!pointed) return null;
  // Near the right edge the card moves left: in a window 1000 wide, a link at 900 gets its card at
  // 712.
  const left = Math.min(pointed.left, window.innerWidth - 288);
  return createPortal(
    <div className="hvk-preview__place" style={{ left, top: pointed.bottom + 6 }}>
      <EntryPreviewCard slug={pointed.slug} />
    </div>,
    document.body,
  );
});
