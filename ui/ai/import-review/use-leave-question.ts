/** A reading takes minutes and is kept nowhere, so it is not given up without a question. */
import { useEffect } from "react";

import { pushLeaveGuard, useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";

export function askToDiscard(whatIsLost: string, title = "Discard the suggestions?"): Promise<boolean> {
  return confirmDialog(whatIsLost, {
    title,
    okLabel: "Discard",
    cancelLabel: "Keep",
    danger: true,
  });
}

export function useLeaveQuestion(isAtStake: boolean, whatIsLost: string, title?: string): void {
  useWindowCloseGuard(isAtStake);
  useEffect(() => {
    if (!isAtStake) return undefined;
    // Such work is only ever saved by its own button, never on the way out.
    return pushLeaveGuard({
      confirmLeave: () => askToDiscard(whatIsLost, title),
      save: async () => false,
      discard: () => {},
    });
  }, [isAtStake, whatIsLost, title]);
}
