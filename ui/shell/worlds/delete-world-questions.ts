import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { unsavedWork } from "../../services/close-guard.ts";
import { acknowledgementsText, moveToBinMessage, type WorldDeletionDeps } from "./delete-world.ts";
import { choiceDialog, confirmDialog } from "../../services/dialogs.tsx";
import { worldNameOf } from "../frame/frame-world.ts";

/** What deleting a world needs of the window around it: its dialogs, its unsaved work, and the core. */
export function worldDeletionDeps(path: string): WorldDeletionDeps {
  const name = worldNameOf(path);
  const confirm = (title: string, message: string, okLabel: string) =>
    confirmDialog(message, { title, okLabel, cancelLabel: "Cancel", danger: true });
  return {
    currentPath: () => useWorldStore.getState().path,
    hasUnsavedChanges: () => unsavedWork().dirty,
    canSaveUnsaved: () => unsavedWork().canSave,
    saveUnsaved: () => unsavedWork().save(),
    discardUnsaved: () => unsavedWork().discard(),
    closeWorld: () => useWorldStore.getState().closeWorld(),
    deletionPolicy: (folder) => bridge().worldsDeletionPolicy(folder),
    deleteWorld: (folder, options) => bridge().worldsDelete(folder, options),
    confirmDelete: (isOpen) =>
      confirm(
        `Move "${name}" to your computer's Recycle Bin?`,
        moveToBinMessage(name, path, isOpen),
        "Move to Recycle Bin",
      ),
    confirmAcknowledgements: (losses) =>
      confirm(`Discard Vodeziz' Eviz work in "${name}"?`, acknowledgementsText(losses), "Discard and delete"),
    async chooseUnsaved(canSave) {
      const title = "Unsaved changes";
      if (!canSave) {
        const message = `"${name}" has changes that are not saved and cannot be saved from here. They will not be in the folder that goes to the Recycle Bin.`;
        return (await confirm(title, message, "Discard and delete")) ? "discard" : "cancel";
      }
      const choice = await choiceDialog(
        `"${name}" has changes that are not saved yet. Save them, and they are in the folder if you ever get it back.`,
        {
          title,
          choices: [
            { id: "cancel", label: "Cancel" },
            { id: "discard", label: "Discard", danger: true },
            { id: "save", label: "Save", primary: true },
          ],
          cancelId: "cancel",
        },
      );
      return choice as "cancel" | "discard" | "save";
    },
    confirmPermanent: () =>
      confirm(
        `Delete "${name}" permanently?`,
        `Your computer's Recycle Bin did not take this folder. Tavro can erase it instead, with every file inside it:\n${path}\n\nYou cannot get it back afterwards.`,
        "Delete permanently",
      ),
  };
}
