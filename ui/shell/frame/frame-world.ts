import { messageOf } from "../../../common/unknown-values.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { alertDialog } from "../../services/dialogs.tsx";

/** A world is called by its folder's name. */
export function worldNameOf(path: string): string {
  return path.split(/[/\\]/).findLast((part) => part !== "") ?? path;
}

/** Asks which folder to open, or to make a world in. */
export async function chooseWorld(purpose?: "new-world"): Promise<void> {
  try {
    await useWorldStore.getState().pickFolder(purpose);
  } catch (error) {
    await alertDialog(`Tavro could not ask you for a folder: ${messageOf(error)}`, {
      title: "No folder was chosen",
    });
  }
}
