/*
 * Shows that an account is due for deletion and offers to cancel this, with an export beside it.
 * Cancelling goes over the bridge; an accepted cancellation is handed to noteStanding, which
 * changes the account store before asking for the account again, and a refused one leaves a notice
 * on the panel. The status question and noteStanding are exported because the delete screen goes
 * through the same steps in the other direction.
 */
import { useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { Button } from "../../widgets/button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { ExportButton, ExportOutcome, useAccountExport } from "./account-export.tsx";
import { longDate } from "../../widgets/written-dates.ts";
import { useAnswer } from "./use-answer.ts";

export const askDeletionStatus = () => bridge().accountDeletionStatus();

/** The store service has just said so; the account's own row is asked next, and may not be reachable. */
export async function noteStanding(
  userId: string,
  accountStatus: "active" | "pending_deletion",
): Promise<void> {
  // Read from the store at the moment of the call and not through a hook, because callers arrive
  // here after waiting for the bridge and the identity they were drawn with may be gone.
  const { identity, snapshot, refreshAccount } = useAccountStore.getState();
  // When somebody else, or nobody, is signed in by now, the new standing does not belong to the
  // snapshot in the store. It is dropped, and no refresh is asked for.
  if (identity?.userId !== userId) return;
  // Keeps the other fields of the snapshot and replaces only these two. Screens that read
  // accountStanding change at once, without waiting for the refresh.
  useAccountStore.setState({ snapshot: { ...snapshot, userId, accountStatus } });
  await refreshAccount();
}

export function DeletionScheduledPanel({ userId }: { userId: string }) {
  const [status] = useAnswer(askDeletionStatus);
  const accountExport = useAccountExport();
  const [cancelling, setCancelling] = useState(false);
  const [actionNotice, setActionNotice] = useState<string | null>(null);
  // Null both before the answer and after a failed one. The text below tells the two apart by
  // status, so the advice to connect does not flash up while the question is still open.
  const date = status?.kind === "ok" ? longDate(status.deletionScheduledFor) : null;

  async function cancel(): Promise<void> {
    setCancelling(true);
    setActionNotice(null);
    // A thrown call takes the same path as any refusal without a text of its own.
    const { kind } = await bridge()
      .accountCancelDeletion()
      .catch(() => ({ kind: "unreachable" }));
    // Released before the kind is examined, so the button can be used again after a refusal as
    // well as after a success.
    setCancelling(false);
    if (kind === "ok") return noteStanding(userId, "active");
    // Only "too-late" is final. Each other kind gets the text that invites another try.
    const why =
      kind === "too-late"
        ? "The deletion is already completing and can no longer be cancelled."
        : "The cancellation could not be made just now. Nothing was changed. Try again in a moment.";
    setActionNotice(why);
    // Whoever took it for cancelled would lose the account.
    const message = `Your account is still going to be deleted. ${why}`;
    sayIfElsewhere({ kind: "problem", message, to: ACCOUNT_ROUTES.home });
  }

  return (
    <AccountCard eyebrow="Deletion" title="Scheduled for deletion" tone="danger">
      <p className="hvk-text">
        {date
          ? `This account is scheduled to be deleted on ${date}. Until then you can cancel, and everything continues as it is today.`
          : status === undefined
            ? "This account is scheduled to be deleted."
            : "This account is scheduled to be deleted. Connect to see the exact date. Until it arrives, you can still cancel."}
      </p>
      <p className="hvk-note">
        Your worlds are files on this machine and are not part of the account. They stay open, editable and
        exportable whatever happens to the account.
      </p>
      <div className="hvk-actions">
        <Button look="primary" busy={cancelling} busyLabel="Cancelling…" onClick={() => void cancel()}>
          Cancel account deletion
        </Button>
        <ExportButton {...accountExport} />
      </div>
      <ExportOutcome {...accountExport} />
      {actionNotice && (
        <p className="hvk-note" role="status">
          {actionNotice}
        </p>
      )}
    </AccountCard>
  );
}
