/*
 * Checks when turning to the form asks about unsaved work: not while a form is shown, but from a
 * page for reading.
 */
import { expect, test } from "vitest";

import { pushLeaveGuard } from "../services/close-guard.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";
import { startEditing } from "./start-editing.ts";

test("unsaved work on a page for reading is asked about, also after another entry was left as a form", () => {
  let questions = 0;
  const confirmLeave = async () => {
    questions += 1;
    return false;
  };
  // This guard refuses to let go, so the page must stay as it is.
  pushLeaveGuard({ confirmLeave, save: async () => true, discard: () => undefined });
  const { setMode, noteShown } = useEntryModeStore.getState();
  setMode("edit");
  noteShown("a form", "edit");
  startEditing();
  // The guard is there already, but the form is shown, so nothing would be left.
  expect(questions).toBe(0);
  noteShown("an entry that hides something", "read");
  startEditing();
  expect(questions).toBe(1);
  expect(useEntryModeStore.getState().last?.shown).toBe("read");
});
