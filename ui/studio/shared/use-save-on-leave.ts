import { useEffect, useRef } from "react";

import { pushLeaveGuard, useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";

/** Leaving the screen saves what was typed. Only when that fails is the person asked. */
export function useSaveOnLeave(isDirty: boolean, save: () => Promise<boolean>): void {
  const latest = useRef(save);
  useEffect(() => {
    latest.current = save;
  });
  useWindowCloseGuard(isDirty, { canSave: true, save });
  useEffect(() => {
    if (!isDirty) return undefined;
    const askToLeave = () =>
      confirmDialog("Your changes could not be saved.", {
        title: "Leave without them?",
        okLabel: "Discard changes",
        cancelLabel: "Keep editing",
        danger: true,
      });
    return pushLeaveGuard({
      confirmLeave: async () => (await latest.current()) || askToLeave(),
      save: () => latest.current(),
      discard: () => {},
    });
  }, [isDirty]);
}
