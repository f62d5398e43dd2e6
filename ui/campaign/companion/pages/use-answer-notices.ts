/*
 * Gathers notices by comparing the character before and after each change of the table model, and
 * keeps them until they are dismissed or the character page is open.
 */
import { useEffect, useState } from "react";

import { useTable } from "../table/table-context.ts";
import { type AnswerNotice, noticesAfter } from "./character-view.ts";
import type { PlayerPage } from "./tab-news.ts";

/** Tells a player that their DM has answered. The notices go when the character page is opened. */
export function useAnswerNotices(page: PlayerPage) {
  const { model } = useTable();
  const [notices, setNotices] = useState<readonly AnswerNotice[]>([]);
  // The length check ends the extra render that this causes; without it the page would set state
  // forever.
  if (page === "character" && notices.length > 0) setNotices([]);

  useEffect(
    () =>
      model.subscribe((now, before) => {
        const [character, previous] = [
          now.publication?.payload.character,
          before.publication?.payload.character,
        ];
        // Both sides need a character, so the first one to arrive raises no notices.
        if (character && previous && character !== previous)
          setNotices((shown) => noticesAfter(shown, previous, character));
      }),
    [model],
  );

  return {
    notices,
    dismiss: (key: string) => setNotices((shown) => shown.filter((other) => other.key !== key)),
  };
}
