/** A new address is confirmed twice, from the old inbox and from the new one, by code or by link, in any order. */
import { useState } from "react";
import { useNavigate } from "react-router";
import { create } from "zustand";

import type { AccountIdentity } from "../../../common/account/account.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { Button } from "../../widgets/button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { refusalText } from "../failure-texts.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { type AcceptedOutcome, EmailCodeForm } from "../parts/email-code-form.tsx";
import { AccountForm, emailError, EmailField } from "../parts/fields.tsx";
import { FailureNotice } from "../parts/notices.tsx";
import { AddressPair, type AddressRow } from "../parts/status-pieces.tsx";
import { showOutcome } from "../use-account-boot.ts";
import { useAccountRequest } from "../use-account-request.ts";

/**
 * A change that has been asked for. The userId and the from address say for whom and from which
 * address it was started, and useOpenChange compares both with the current identity to see whether
 * the record still applies.
 */
interface EmailChange {
  userId: string;
  from: string;
  to: string;
  /** The address whose code was typed. A link does not say which one it confirmed. */
  confirmed: string | null;
}

/** Outlives the page: the mails take a while, and people go on working. */
const useEmailChangeStore = create<{ change: EmailChange | null }>(() => ({ change: null }));
/**
 * Passing null only forgets the change in this window. The bridge is not told, so mails that were
 * already sent are not recalled by it.
 */
const setChange = (change: EmailChange | null) => useEmailChangeStore.setState({ change });

/**
 * Gives the change only while the same person is signed in under the address it started from. Once
 * the identity carries the new address, from no longer matches and the change counts as over, even
 * if a link finished it and nobody cleared the store.
 */
function useOpenChange(): EmailChange | null {
  const identity = useAccountStore((account) => account.identity);
  const change = useEmailChangeStore((state) => state.change);
  return change && change.userId === identity?.userId && change.from === identity.email ? change : null;
}

/**
 * Serves both the first request and the resend buttons. Success stores the change with nothing
 * confirmed, so after a resend both addresses wait for a code again. On failure the store is left
 * alone, and a change that was already open keeps its progress.
 */
async function askForChange(change: EmailChange) {
  const answer = await bridge().accountUpdateEmail(change.to);
  if (answer.ok) setChange({ ...change, confirmed: null });
  return answer;
}

export function EmailCard({ identity }: { identity: AccountIdentity }) {
  // The store decides between the two forms, not local state. Somebody who leaves the page and
  // comes back finds the code fields again, as long as the change still applies.
  const isOpen = useOpenChange() !== null;
  const meta = isOpen
    ? "We wrote to both addresses. Type each code, or open each link on this computer. Until then nothing changes."
    : `We will send a code to ${identity.email ?? "your current address"} and one to the new address.`;
  return (
    <AccountCard
      eyebrow="Email"
      title="Change your address"
      meta={meta}
      foot={
        isOpen && (
          <Button look="link" onClick={() => setChange(null)}>
            Use a different address
          </Button>
        )
      }
    >
      {isOpen ? <EmailChangeCodes /> : <NewAddressForm identity={identity} />}
    </AccountCard>
  );
}

function NewAddressForm({ identity: { userId, email } }: { identity: AccountIdentity }) {
  const [typed, setTyped] = useState("");
  const [attempted, setAttempted] = useState(false);
  const { isBusy, failure, send } = useAccountRequest();
  // The trimmed text is what gets compared and sent. Surrounding spaces or different capitals
  // therefore do not make the current address count as a new one.
  const to = typed.trim();
  const error =
    to.toLowerCase() === email?.toLowerCase() ? "That is your address already." : emailError(typed);

  async function submit(): Promise<void> {
    // The error is worked out at each drawing but shown only after the first attempt, so nobody is
    // corrected while still typing. From then on it follows the text.
    setAttempted(true);
    if (error) return;
    const answer = await send(() => askForChange({ userId, from: email ?? "", to, confirmed: null }));
    // An accepted request needs nothing more here: askForChange has already put the change into
    // the store, and EmailCard replaces this form with the code fields.
    if (!answer || answer.ok) return;
    const message = `Your address was not changed. ${refusalText(answer)}`;
    sayIfElsewhere({ kind: "problem", message, to: ACCOUNT_ROUTES.security });
  }

  return (
    <AccountForm label="Address change" onSubmit={submit}>
      <FailureNotice failure={failure} title="Your address was not changed" />
      <EmailField
        label="New email address"
        value={typed}
        onChange={setTyped}
        error={attempted ? error : undefined}
        readOnly={isBusy}
      />
      <div className="hvk-actions">
        <Button type="submit" busy={isBusy} busyLabel="Sending…">
          Send the codes
        </Button>
      </div>
    </AccountForm>
  );
}

/** Nothing when this window knows of no change under way. */
export function EmailChangeCodes() {
  const change = useOpenChange();
  const navigate = useNavigate();
  if (!change) return null;

  // Only one address can be marked as confirmed, since the record holds a single string. While it
  // is null, both rows are waiting.
  const row = (label: string, address: string): AddressRow => ({
    label,
    address,
    state: address === change.confirmed ? "confirmed" : "waiting",
  });
  const rows = [row("Current address", change.from), row("New address", change.to)];
  // Called for an accepted code. With "confirmation-pending" the other address is still missing,
  // so this one is recorded and its form disappears, as only waiting rows get one. With
  // "signed-in" the change is complete: the record is cleared and the outcome is passed on.
  const accept = (address: string, outcome: AcceptedOutcome) => {
    if (outcome.status === "confirmation-pending") return setChange({ ...change, confirmed: address });
    setChange(null);
    showOutcome(outcome, navigate);
  };

  // Keying each form by its address lets the remaining one keep its typed code when the other
  // leaves the list.
  return (
    <>
      <AddressPair rows={rows} />
      <div className="account-pair">
        {rows
          .filter(({ state }) => state === "waiting")
          .map(({ address }) => (
            <EmailCodeForm
              key={address}
              email={address}
              purpose="email-change"
              submitLabel="Confirm"
              look="plain"
              onResend={() => askForChange(change)}
              onOutcome={(outcome) => accept(address, outcome)}
            />
          ))}
      </div>
    </>
  );
}
