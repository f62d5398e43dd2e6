/** A reading takes minutes and is kept nowhere, so it is not given up without a question. */
import { useEffect } from "react";

import { pushLeaveGuard, useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";

export function askToDiscard(whatIsLost: string): Promise<boolean> {
  return confirmDialog(whatIsLost, {
    title: "Discard the suggestions?",
    okLabel: "Discard",
    cancelLabel: "Keep",
    danger: true,
  });
}

export function useLeaveQuestion(isAtStake: boolean, whatIsLost: string): void {
  useWindowCloseGuard(isAtStake);
  useEffect(() => {
    if (!isAtStake) return undefined;
    // Suggestions are only ever saved by their own button, never on the way out.
    return pushLeaveGuard({
      confirmLeave: () => askToDiscard(whatIsLost),
      save: async () => false,
      discard: () => {},
    });
  }, [isAtStake, whatIsLost]);
}
