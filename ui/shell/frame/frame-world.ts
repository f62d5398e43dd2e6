import { messageOf } from "../../../common/unknown-values.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { confirmLeaveWorld } from "../../services/close-guard.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { mayEndLongRuns } from "../../services/long-runs.ts";

/** A world is called by its folder's name. */
export function worldNameOf(path: string): string {
  return path.split(/[/\\]/).findLast((part) => part !== "") ?? path;
}

/** Whether neither unsaved work nor work under way keeps the person in the open world. */
export const mayLeaveWorld = async (): Promise<boolean> => (await confirmLeaveWorld()) && mayEndLongRuns();

/** Asks which folder to open, or to make a world in. */
export async function chooseWorld(purpose?: "new-world"): Promise<void> {
  if (!(await mayLeaveWorld())) return;
  try {
    await useWorldStore.getState().pickFolder(purpose);
  } catch (error) {
    await alertDialog(`Tavro could not ask you for a folder: ${messageOf(error)}`, {
      title: "No folder was chosen",
    });
  }
}
