import { useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";

/** Leaving the screen saves what was typed, as the Save key does. Only when that fails is the person asked. */
export function useSaveOnLeave(
  isDirty: boolean,
  save: () => Promise<boolean>,
  discard: () => unknown = () => {},
): void {
  useWindowCloseGuard(isDirty, {
    canSave: true,
    save,
    discard,
    async confirmLeave(letGo = (now) => now()) {
      if (await save()) return true;
      const isSure = await confirmDialog("Your changes could not be saved.", {
        title: "Leave without them?",
        okLabel: "Discard changes",
        cancelLabel: "Keep editing",
        danger: true,
      });
      if (isSure) await letGo(discard);
      return isSure;
    },
  });
}
