import { useEffect, useRef } from "react";

interface Dismissal {
  reason: string;
  event: Event;
  cancel: () => void;
}

/** Escape, or a press beside a form, is meant for the drop-down that is open in it, and only closes that. */
export function useListsFirst(): (dismissal: Dismissal) => boolean {
  const pressClosesList = useRef(false);
  useEffect(() => {
    const note = () => void (pressClosesList.current = hasOpenList());
    document.addEventListener("pointerdown", note, { capture: true });
    return () => document.removeEventListener("pointerdown", note, { capture: true });
  }, []);
  return ({ reason, cancel }) => {
    const isForList =
      (reason === "escape-key" && hasOpenList()) || (reason === "outside-press" && pressClosesList.current);
    // Otherwise the key counts as used, and the list stays.
    if (isForList) cancel();
    return isForList;
  };
}

const hasOpenList = () => document.querySelector("select:open") !== null;
