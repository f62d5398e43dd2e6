import { confirmLeave, hasLeaveGuard } from "../services/close-guard.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";

/** Turns an entry's page to its form. A page for reading can hold unsaved work too, such as a review of suggestions. */
export function startEditing(): void {
  const { mode, setMode } = useEntryModeStore.getState();
  if (mode === "edit" || !hasLeaveGuard()) setMode("edit");
  else void confirmLeave().then((mayLeave) => mayLeave && setMode("edit"));
}
