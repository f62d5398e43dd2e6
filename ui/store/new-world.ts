import type { CreateWorldOutcome } from "../../common/schemas.ts";
import { bridge } from "../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../services/dialogs.tsx";
import { mayLeaveWorld } from "../services/long-runs.ts";
import type { StoreAccess } from "./world-saves.ts";
import type { WorldActions } from "./world-state.ts";
import { useNewWorldOfferStore } from "./new-world-offer-store.ts";

type NewWorldActions = Pick<WorldActions, "pickFolder" | "createNewWorld" | "cancelNewWorld">;

/**
 * The one road to a world: a chosen folder either holds one already, or a new one is offered for it. Until another world
 * opens the person may think better of it, so only then are they asked about what is unsaved in this one.
 */
export function createNewWorldActions({ get, set }: StoreAccess): NewWorldActions {
  return {
    async pickFolder(purpose) {
      const folder = await bridge().chooseDoverodizFolder(purpose);
      if (folder === null) return;
      const found = await bridge().gameSystemInspectFolder(folder);
      switch (found.state) {
        case "doverodiz":
          if (purpose === "new-world" && !(await opensInstead(folder))) return;
          if (await mayLeaveWorld()) await get().loadInto(folder, { activate: true });
          return;
        case "part-of-world":
          if ((await opensWhole(folder, found.world)) && (await mayLeaveWorld()))
            await get().loadInto(found.world, { activate: true });
          return;
        case "new": {
          const { folderName, empty, ownFolderRequired = false } = found;
          return set({ newWorld: { folder, folderName, empty, ownFolderRequired } });
        }
        case "unreadable":
          return alertDialog(`Tavro could not look into that folder: ${found.detail}`, {
            title: "This folder cannot be opened",
          });
      }
    },

    async createNewWorld({ name, templateId, presetId }) {
      const offer = get().newWorld;
      if (!offer) return { ok: false, message: "Choose a folder for the world first." };
      let outcome = null as CreateWorldOutcome | null;
      // A world that cannot be made must not have cost the person what is unsaved in this one.
      await mayLeaveWorld(async () => {
        outcome = await bridge().gameSystemCreateWorld(offer.folder, name, templateId, presetId);
        return outcome.status === "created";
      });
      if (!outcome) return { ok: false, message: "No world was made. The one before is still open." };
      if (outcome.status === "refused") return { ok: false, message: newWorldRefusalText(outcome) };
      await get().loadInto(outcome.path, { activate: true });
      useNewWorldOfferStore.setState({ path: outcome.path });
      // Another folder may have been chosen meanwhile.
      if (get().newWorld === offer) set({ newWorld: null });
      const presetProblem = outcome.preset?.problem;
      return { ok: true, ...(presetProblem && { presetProblem }) };
    },

    cancelNewWorld: () => set({ newWorld: null }),
  };
}

/** Some notes in a folder are enough for a world, and Tavro would write its own files around them. */
const opensInstead = (folder: string): Promise<boolean> =>
  confirmDialog(
    `There is a world in this folder already, or notes that would become one:\n${folder}\n\nFor a new world, choose an empty folder, or make one.`,
    { title: "Open this folder instead?", okLabel: "Open it", defaultFocus: "cancel" },
  );

const opensWhole = (folder: string, world: string): Promise<boolean> =>
  confirmDialog(
    `This folder is a part of a world:\n${folder}\n\nThe world is in:\n${world}\n\nFor another world, choose a folder outside of it.`,
    { title: "Open the whole world?", okLabel: "Open it" },
  );

export function newWorldRefusalText({
  reason,
  detail,
}: Pick<Extract<CreateWorldOutcome, { status: "refused" }>, "reason" | "detail">): string {
  switch (reason) {
    case "invalid-name":
      return "Give the world a name made of letters or numbers.";
    case "target-exists":
      return `The world was not created: ${detail}. Choose another name. Nothing has been made.`;
    case "not-new":
      return "That folder already holds a world, so Tavro did not make a new one there. Nothing has been made.";
    case "preset-refused":
    case "template-refused":
    case "unreadable":
      return `The world was not created: ${detail}. Nothing has been made.`;
  }
}
