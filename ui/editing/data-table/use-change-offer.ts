/*
 * Holds the last change of the table so that it can be undone, and says in words what was changed
 * or left alone. `offer` stores the changes and starts the timer; when it runs out, or on
 * `dismiss`, the offer is withdrawn but the changes stay, so `undo` still works. `undo` uses them
 * up and puts them back if it fails.
 */
import { useEffect, useState } from "react";

import { counted, withReason } from "../../../common/display-words.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { takeBack, type CellChange } from "./cell-saves.ts";

const OFFERED_MS = 6000;

/** The way back from the last change of the table. The offer goes after a while; the keys for it work on. */
export function useChangeOffer() {
  const [last, setLast] = useState<readonly CellChange[]>([]);
  const [isOffered, setOffered] = useState(false);
  /** How many entries are being taken back; of many one has to wait for the last. */
  const [takingBack, setTakingBack] = useState(0);
  // Depends on `last` as well, so a second change made while an offer is showing gets its full six
  // seconds and does not inherit the rest of the first.
  useEffect(() => {
    if (!isOffered) return;
    const timer = setTimeout(() => setOffered(false), OFFERED_MS);
    return () => clearTimeout(timer);
  }, [isOffered, last]);

  return {
    offered: isOffered ? last : null,
    offer(changes: readonly CellChange[]) {
      // A save that changed nothing must not push out the change that can still be undone.
      if (changes.length === 0) return;
      setLast(changes);
      setOffered(true);
    },
    takingBack,
    dismiss: () => setOffered(false),
    async undo() {
      if (last.length === 0) return;
      // Emptied before the wait, so that once this is drawn, another undo finds nothing to take
      // back a second time.
      setLast([]);
      setOffered(false);
      setTakingBack(last.length);
      try {
        // The count goes back to 0 as soon as the work ends, failed or not, and before any dialog
        // waits for an answer.
        const { left } = await takeBack(last).finally(() => setTakingBack(0));
        if (left > 0) await alertDialog(leftSentence(left, last), { title: "Changed again since" });
      } catch (error) {
        // Makes another try possible; the offer itself does not come back.
        setLast(last);
        await alertDialog(withReason("Nothing was taken back:", error), { title: "Undo" });
      }
    },
  };
}

function leftSentence(left: number, changes: readonly CellChange[]): string {
  if (changes.length === 1) {
    return `“${changes[0]!.entryName}” was changed again since, so it was left as it is.`;
  }
  const stayed =
    left === 1
      ? "was changed again since, so it was left as it is"
      : "were changed again since, so they were left as they are";
  return `${left.toLocaleString("en-GB")} of ${counted(changes.length, "entry", "entries")} ${stayed}.`;
}

export function changeSentence(changes: readonly CellChange[]): string {
  // Needs at least one change. With several, the label of the first speaks for all of them.
  const { fieldLabel, entryName, written } = changes[0]!;
  if (changes.length > 1) return `${fieldLabel} set on ${counted(changes.length, "entry", "entries")}.`;
  return `${fieldLabel} of “${entryName}” ${written === undefined ? "cleared" : "saved"}.`;
}
