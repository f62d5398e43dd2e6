import { useLayoutEffect, useRef, type ReactNode } from "react";

import type { EntryMode } from "../../store/editing-stores.ts";
import { useRouteTrailStore } from "../../store/route-trail.ts";
import { revealDirection, type ShownPage } from "./reveal-direction.ts";

export interface EntryPageRevealProps {
  entryId: string;
  mode: EntryMode;
  children: ReactNode;
}

/** As long as the animation of `data-reveal` in the style sheet. */
const REVEAL_MS = 240;

/** Lets the eye follow which way the pages of a world are turned. */
export function EntryPageReveal({ entryId, mode, children }: EntryPageRevealProps) {
  const element = useRef<HTMLDivElement>(null);
  const shown = useRef<ShownPage>({ entryId, mode });
  const left = useRef({ entryId: "", at: -Infinity });

  useLayoutEffect(() => {
    const before = shown.current;
    const page = element.current;
    if (!page || (before.entryId === entryId && before.mode === mode)) return;
    shown.current = { entryId, mode };
    const now = performance.now();
    // There and back in a moment is a slip of the hand, or a page that another screen only passed through.
    const isSlip = left.current.entryId === entryId && now - left.current.at < REVEAL_MS;
    if (before.entryId !== entryId) left.current = { entryId: before.entryId, at: now };
    if (isSlip) return;
    page.dataset["reveal"] = revealDirection(before, shown.current, useRouteTrailStore.getState().stack);
    const end = setTimeout(() => delete page.dataset["reveal"], REVEAL_MS);
    return () => {
      clearTimeout(end);
      delete page.dataset["reveal"];
    };
  }, [entryId, mode]);

  return (
    <div ref={element} className="read-reveal">
      {children}
    </div>
  );
}
