/*
 * Takes the user away from the open table, asking first only if its last save failed. The live
 * seat is given up before the session is closed and the set-up reset.
 */
import { confirmDialog } from "../../services/dialogs.tsx";
import { useLiveTableStore } from "./live-table-store.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { useProvingGroundSetupStore } from "./setup-store.ts";

export async function leaveTable(): Promise<void> {
  const { saveProblem, close } = useProvingGroundSessionStore.getState();
  const question = { title: "Leave this table?", okLabel: "Leave", cancelLabel: "Stay", danger: true };
  if (saveProblem && !(await confirmDialog("Its last changes were not saved, and would be lost.", question)))
    return;
  const { mode, stopHosting, leaveAsPlayer } = useLiveTableStore.getState();
  // With no live table this takes the player's way out, which then only puts the live store back
  // to its initial state.
  (mode === "host" ? stopHosting : leaveAsPlayer)();
  close();
  useProvingGroundSetupStore.getState().reset();
}
