import { confirmLeave, hasLeaveGuard } from "../services/close-guard.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";

/** Turns an entry's page to its form. A page for reading can hold unsaved work too, such as a review of suggestions. */
export function startEditing(): void {
  startEditingAfter(() => {});
}

/** `prepare` runs only when the page does turn, and just before. */
export function startEditingAfter(prepare: () => void): void {
  const { last, setMode } = useEntryModeStore.getState();
  const turn = () => {
    prepare();
    setMode("edit");
  };
  if (last?.shown === "edit") prepare();
  else if (!hasLeaveGuard()) turn();
  else void confirmLeave().then((mayLeave) => mayLeave && turn());
}
