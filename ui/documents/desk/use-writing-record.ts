/*
 * Keeps the day's word count and target in step with the saves of one document. A subscription to
 * the controller measures the words when a save begins and books them once it has succeeded.
 * Between the two, `added` and `sent` hold what is under way, and `known` holds the text that the
 * next save is measured against.
 */
import { useEffect, useState } from "react";

import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import { promptDialog } from "../../services/dialogs.tsx";
import { useWorldStore } from "../../store/world-store.ts";
import { readNumber } from "../../widgets/typed-number.ts";
import { MovedText } from "./moved-text.ts";
import { storyOf } from "../word-count.ts";
import {
  changeWritingRecord,
  dayOf,
  isDailyTarget,
  LARGEST_TARGET,
  readWritingRecord,
  withWordsWritten,
} from "./writing-record.ts";

/**
 * Outside the hook, so that a paragraph cut from one document is recognised when it is pasted into
 * another.
 */
const movedText = new MovedText();

/** Words go into the record when they are saved, so that what is discarded, or restored after a crash, counts as it should. */
export function useWritingRecord(controller: EntryEditController) {
  const [record, setRecord] = useState(() => readWritingRecord(localStorage));
  // The day moves on at the first save after midnight.
  const [day, setDay] = useState(() => dayOf(new Date()));

  useEffect(() => {
    let added = 0;
    const rowOf = () => useWorldStore.getState().getEntryById(controller.id, controller.type);
    /** What the person began with. The file may hold what another program wrote meanwhile, or half of it. */
    let known = rowOf();
    let sent = known;
    return controller.state.subscribe(({ save, draft, body, dirty }, before) => {
      // Only the step into saving is measured. Later changes during the same save leave `sent` and
      // `added` alone.
      if (save.kind === "saving" && before.save.kind !== "saving") {
        const saved = rowOf();
        const others = useWorldStore
          .getState()
          .entries.filter((row) => row.type === "document" && row !== saved);
        // The store's row with the fields and text of this moment. Without a row there is nothing
        // to compare, and `added` becomes 0.
        sent = saved && { ...saved, entry: draft, body };
        added =
          known && sent
            ? movedText.wordsWritten(
                storyOf(known),
                storyOf(sent),
                others.map((row) => row.body),
              )
            : 0;
      } else if (before.save.kind === "saving" && (save.kind === "saved" || save.kind === "idle")) {
        // What was typed during the save is not in `sent`, so the next save counts it.
        known = sent;
        // The day is taken when the save ends: one begun at 23:59 and done at 00:01 counts for the
        // new day.
        const today = dayOf(new Date());
        setDay(today);
        // Works on the record as stored now, not on the state, which may be older. A negative
        // `added` changes nothing.
        setRecord(changeWritingRecord(localStorage, (kept) => withWordsWritten(kept, today, added)));
      } else if (!dirty && save.kind !== "saving") known = rowOf();
    });
  }, [controller]);

  async function changeTarget(): Promise<void> {
    const typed = await promptDialog({
      title: "Daily target",
      message: "How many words do you want to write each day? Leave it empty for no target.",
      label: "Words a day",
      placeholder: "1,000",
      initialText: record.dailyTarget?.toString() ?? "",
      okLabel: "Set the target",
      // Null accepts the answer. Empty text passes as well, since it stands for no target.
      validate: (text) =>
        text.trim() === "" || isDailyTarget(readNumber(text))
          ? null
          : `Give a whole number from 1 to ${LARGEST_TARGET.toLocaleString("en-GB")}.`,
    });
    if (typed !== null)
      setRecord(
        changeWritingRecord(localStorage, (kept) => ({ ...kept, dailyTarget: readNumber(typed) ?? null })),
      );
  }

  // A day without a line in the record reads as 0.
  return { target: record.dailyTarget, savedToday: record.days[day] ?? 0, changeTarget };
}
