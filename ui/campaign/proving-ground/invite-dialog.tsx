/*
 * Offers two ways to share a table: hosting it live under a short-lived choice of the live table
 * store, or copying the whole table as one code. The live part only reflects and starts or stops
 * what that store holds, and its problems are shown by `LiveError`. The copied code is built from
 * the session at the moment of the click, and its problems show beside its own button.
 */
import { useState } from "react";

import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { CampaignSection } from "../section-card.tsx";
import { LiveError } from "./live-parts.tsx";
import { useLiveTableStore } from "./live-table-store.ts";
import { tableForGuests } from "./shared-table.ts";
import { inviteCodeOf, LONGEST_CODE } from "./table-invite.ts";

export function InviteDialog({
  session,
  onDismiss,
}: {
  session: ProvingGroundSession;
  onDismiss: () => void;
}) {
  const { mode, inviteCode, busy, startHosting, stopHosting } = useLiveTableStore();
  // Reads the world's entries at the click rather than subscribing to them, so the dialog does not
  // redraw at each change in the world and the code still reflects the latest state.
  // `tableForGuests` comes before the encoding, so the code is made from the guests' table and not
  // from the session itself.
  function wholeTable(): string {
    const code = inviteCodeOf(tableForGuests(session, useWorldStore.getState().entries));
    // Thrown before anything is handed back, so an oversized code never reaches the clipboard. The
    // error is raised inside the attempt of `CopyButton`.
    if (code.length > LONGEST_CODE) throw new Error("This table is too big for an invite code.");
    return code;
  }
  // While the store is busy, both ways out are shut: the dialog gets no close handler and Done is
  // disabled. The copy button for the live code waits until there is a code to copy.
  return (
    <AppDialog
      title="Invite to this table"
      onClose={busy ? undefined : onDismiss}
      actions={
        <Button disabled={busy} onClick={onDismiss}>
          Done
        </Button>
      }
    >
      <div className="proving-column">
        <DialogText>
          Guests get the standing notes, seats, tokens and cards, the names of your public rules, and the saga
          so far, with any secret that the Warden has told in it. They get neither a rule’s text nor the
          board’s picture.
        </DialogText>
        <CampaignSection title="Play together">
          <p className="hvk-note">
            Up to eight people send their moves from their own Tavro, and you play them. While the table is
            live, the Warden reads only what is public in your rules.
          </p>
          {mode === "host" ? (
            <div className="hvk-actions">
              <output className="proving-code" aria-label="Live table code">
                {inviteCode}
              </output>
              {inviteCode && <CopyButton label="Copy" text={() => inviteCode} />}
              <Button look="danger" onClick={stopHosting}>
                Stop hosting
              </Button>
            </div>
          ) : (
            <div className="hvk-actions">
              <Button look="primary" busy={busy} busyLabel="Going live…" onClick={() => void startHosting()}>
                Go live
              </Button>
            </div>
          )}
          <LiveError />
        </CampaignSection>
        <CampaignSection title="Send a copy">
          <p className="hvk-note">
            Whoever pastes this code gets the table as it stands, and plays on in their own world.
          </p>
          <div className="hvk-actions">
            <CopyButton label="Copy invite code" text={wholeTable} />
          </div>
        </CampaignSection>
      </div>
    </AppDialog>
  );
}

/**
 * Takes a function instead of a finished text, so that a costly code is built only when asked for,
 * and anew at each click. Each button has its own attempt, which keeps one button's problem from
 * showing under the other.
 */
function CopyButton({ label, text }: { label: string; text: () => string }) {
  const { problem, attempt } = useAttempt();
  const [isCopied, setCopied] = useState(false);
  // `text()` is called inside the attempt, so a failure to build the text is handled together with
  // a refusal by the clipboard. The outcome of the attempt then decides whether the button says
  // "Copied".
  const copy = () =>
    attempt(() => navigator.clipboard.writeText(text()), "The code was not copied.").then(setCopied);
  return (
    <>
      <Button icon={isCopied ? "check" : "copy"} onClick={() => void copy()}>
        {isCopied ? "Copied" : label}
      </Button>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
    </>
  );
}
