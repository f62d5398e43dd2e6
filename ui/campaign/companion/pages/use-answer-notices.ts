import { useEffect, useState } from "react";

import { useTable } from "../table/table-context.ts";
import { type AnswerNotice, choiceKey, choicesToDecide, noticesDue } from "./character-view.ts";
import type { PlayerPage } from "./tab-news.ts";

/** Tells a player that their DM has answered. The notices go when the character page is opened. */
export function useAnswerNotices(page: PlayerPage) {
  const { model, typed } = useTable();
  const [notices, setNotices] = useState<readonly AnswerNotice[]>([]);
  if (page === "character" && notices.length > 0) setNotices([]);

  useEffect(
    () =>
      model.subscribe((now, before) => {
        const [character, previous] = [
          now.publication?.payload.character,
          before.publication?.payload.character,
        ];
        if (!character || character === previous) return;
        // Once the DM's side knows of a choice it has the say, and may hand the choice back.
        const unheardOf = choicesToDecide(character, []).map(choiceKey);
        typed.setState(({ sentChoices }) => ({
          sentChoices: sentChoices.filter((key) => unheardOf.includes(key)),
        }));
        const due = previous ? noticesDue(previous, character) : [];
        setNotices((shown) => [
          ...shown,
          ...due.filter(({ key }) => !shown.some((other) => other.key === key)),
        ]);
      }),
    [model, typed],
  );

  return {
    notices,
    dismiss: (key: string) => setNotices((shown) => shown.filter((other) => other.key !== key)),
  };
}
