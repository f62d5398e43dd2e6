import { useEffect, useRef } from "react";

/** The open dialogs and small forms, the topmost last. Escape and presses are heard by all of them and meant for one. */
let open: readonly symbol[] = [];

/** Answers whether nothing lies over this one. */
export function usePlaceOnTop({ isOpen }: { isOpen: boolean }): () => boolean {
  const self = useRef(Symbol("place"));
  useEffect(() => {
    if (!isOpen) return;
    const own = self.current;
    open = [...open, own];
    return () => {
      open = open.filter((other) => other !== own);
    };
  }, [isOpen]);
  return () => open.at(-1) === self.current;
}
