/** What can be done with a world of the list besides opening it. None of these throws: they end in words to the person. */
import { messageOf } from "../../../common/unknown-values.ts";
import type { RecentFolder } from "../../../common/world.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useRecentFoldersStore } from "../../store/recent-folders-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { runDeleteWorld } from "./delete-world.ts";
import { worldDeletionDeps } from "./delete-world-questions.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { mayLeaveWorld } from "../../services/long-runs.ts";
import { worldNameOf } from "../frame/frame-world.ts";

const takeOver = (folders: readonly RecentFolder[]) => useRecentFoldersStore.setState({ folders });

export async function showWorldFolder(path: string): Promise<void> {
  const title = "The folder was not shown";
  try {
    const shown = await bridge().worldsReveal(path);
    if (shown.status !== "revealed") await alertDialog(shown.message, { title });
  } catch (error) {
    await alertDialog(messageOf(error), { title });
  }
}

/** Forgets the world and leaves its files where they are. */
export async function removeWorldFromList(path: string): Promise<void> {
  const isOpen = useWorldStore.getState().path === path;
  const isSure = await confirmDialog(
    `Tavro will no longer list “${worldNameOf(path)}”. Its files stay where they are:\n${path}\n\nOpen that folder again to bring it back.${isOpen ? "\n\nThis world is open. Tavro will close it first." : ""}`,
    { title: "Remove this world from the list?", okLabel: "Remove from List", cancelLabel: "Keep" },
  );
  if (!isSure || (isOpen && !(await mayLeaveWorld()))) return;
  const title = "The list was not changed";
  try {
    if (isOpen) await useWorldStore.getState().closeWorld();
    const removal = await bridge().worldsRemoveFromList(path);
    if (removal.status === "removed") takeOver(removal.folders);
    else await alertDialog(removal.message, { title });
  } catch (error) {
    await alertDialog(messageOf(error), { title });
  }
}

export async function deleteWorld(path: string): Promise<void> {
  const title = "World not deleted";
  try {
    const outcome = await runDeleteWorld(path, worldDeletionDeps(path));
    if (outcome.ok) {
      takeOver(outcome.folders);
      if (outcome.warning) await alertDialog(outcome.warning, { title: "World deleted" });
    } else if (!outcome.cancelled) await alertDialog(outcome.message, { title });
  } catch (error) {
    await alertDialog(messageOf(error), { title });
  }
}
