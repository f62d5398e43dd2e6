/** A reading takes minutes and is kept nowhere, so it is not given up without a question. */
import { useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";

export function askToDiscard(whatIsLost: string, title = "Discard the suggestions?"): Promise<boolean> {
  return confirmDialog(whatIsLost, {
    title,
    okLabel: "Discard",
    cancelLabel: "Keep",
    danger: true,
  });
}

/** Such work is only ever saved by its own button, never on the way out. */
export function useLeaveQuestion(isAtStake: boolean, whatIsLost: string, title?: string): void {
  useWindowCloseGuard(isAtStake, { confirmLeave: () => askToDiscard(whatIsLost, title) });
}
