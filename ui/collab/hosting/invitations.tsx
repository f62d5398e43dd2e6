/*
 * Lets someone create an invitation, shows the new one with its code, and lists those still
 * pending. The form checks the text first and sends it through `membership.run`. The card for a
 * new invitation is drawn from what an action's success carries, while the list comes from the
 * overview. Replacing or withdrawing starts from a row of that list and goes through the same
 * `run`, so one action at a time holds the buttons of both.
 */
import { useState } from "react";

import { isWorldRole, type WorldRole } from "../../../common/collab/roles.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { CopyTextButton } from "../../languages/translator/copy-text-button.tsx";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ROLE_LABELS, ROLE_POWERS } from "../role-text.ts";
import { VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import type { RoomProps } from "./hosting-controls.tsx";
import {
  checkInvitee,
  invitationBinding,
  invitationKindMismatch,
  INVITE_MODE_TITLES,
  inviteeName,
  type InviteMode,
  PREVIOUS_CODE_SENTENCES,
} from "./invitation-rules.ts";
import { type ActionSuccess, invite, replaceInvitation, withdrawInvitation } from "./member-actions.ts";
import { subReadNotice } from "./membership-notices.ts";
import { VodezizEvizNotice } from "./vodeziz-eviz-notice.tsx";

/**
 * Object.entries gives its keys as plain strings, so their type has to be stated again.
 */
const MODES = Object.entries(INVITE_MODE_TITLES).map(([value, label]) => ({
  value: value as InviteMode,
  label,
}));

export function InviteForm({ membership: { run, running }, overview }: RoomProps) {
  const [mode, setMode] = useState<InviteMode>("email");
  const [typed, setTyped] = useState("");
  const [role, setRole] = useState<WorldRole>("editor");
  const [problem, setProblem] = useState<string>();

  async function sendInvitation(): Promise<void> {
    // Enter in the text field calls this directly and does not pass the disabled button, so a
    // second sending has to be stopped here too.
    if (running) return;
    const check = checkInvitee(mode, typed);
    // Set on each attempt, so that a text which now passes also clears the problem of the one
    // before.
    setProblem("problem" in check ? check.problem : undefined);
    // The field is emptied only when `run` answers with something truthy. Otherwise the typed text
    // stays there for another try.
    if ("invitee" in check && (await run(invite(mode, check.invitee, role)))) setTyped("");
  }

  const send = (
    <Button look="primary" disabled={running !== null} onClick={() => void sendInvitation()}>
      Create invitation
    </Button>
  );
  // The text field, and with it the place for a problem, is missing for an open link, whose check
  // cannot fail. The roles on offer are those the overview lists as grantable, and a chosen value
  // is stored only after `isWorldRole` has confirmed it.
  return (
    <VodezizEvizCard title="Invite someone" foot={send} data-testid="vodeziz-eviz-invite">
      <Segments
        label="Kind of invitation"
        value={mode}
        onChange={(chosen) => {
          setMode(chosen);
          // The problem was found under the rules of the earlier mode. The typed text itself is
          // kept.
          setProblem(undefined);
        }}
        options={MODES}
      />
      <div className="hvk-fields">
        {mode !== "link" && (
          <TextField
            label={mode === "email" ? "Email address" : "Tavro username"}
            hint="Only that account can use the invitation."
            error={problem}
            voice={false}
            autoComplete="off"
            value={typed}
            onChange={setTyped}
            onKeyDown={({ key }) => void (key === "Enter" && sendInvitation())}
          />
        )}
        <SelectField
          label="Role"
          hint={ROLE_POWERS[role]}
          allowEmpty={false}
          value={role}
          onChange={(chosen) => isWorldRole(chosen) && setRole(chosen)}
          options={overview.grantableRoles.map((value) => ({ value, label: ROLE_LABELS[value] }))}
        />
      </div>
    </VodezizEvizCard>
  );
}

export function NewInvitationCard({ invitation }: { invitation: NonNullable<ActionSuccess["invitation"]> }) {
  const { code, link, role, inviteeKind, askedMode, previousOutcome, isSpent } = invitation;
  // Both texts go by the kind that was made. If an email invitation was asked for and an open link
  // came back, the card shows the mismatch and also the warning that the code is tied to nobody.
  const { phrase, warning } = invitationBinding(inviteeKind);
  const mismatch = invitationKindMismatch(askedMode, inviteeKind);
  // An undefined `isSpent` counts as still usable, so the expiry and the warning stay until the
  // invitation is known to be spent. Then both give way to the notice that the code no longer
  // works.
  return (
    <VodezizEvizCard
      title={`Invitation for ${inviteeName(invitation)}`}
      meta="Shown only this once"
      data-testid="vodeziz-eviz-new-invitation"
    >
      {mismatch && <SeverityNotice severity="warn">{mismatch}</SeverityNotice>}
      <p className="hvk-text">
        {[ROLE_LABELS[role], phrase, ...(isSpent ? [] : expiry(invitation))].join(" · ")}
      </p>
      {isSpent ? (
        <SeverityNotice severity="info" live>
          This code no longer works. It was used, it was withdrawn, or it has expired.
        </SeverityNotice>
      ) : (
        warning && <SeverityNotice severity="warn">{warning}</SeverityNotice>
      )}
      <div className="wr-code">
        <code className="hvk-code" data-testid="vodeziz-eviz-invitation-link">
          {link}
        </code>
        <CopyTextButton text={link} label="Copy link" />
        <code className="hvk-code">{code}</code>
        <CopyTextButton text={code} label="Copy code" />
      </div>
      {previousOutcome && (
        <SeverityNotice severity={previousOutcome === "withdrawn" ? "ok" : "warn"}>
          {PREVIOUS_CODE_SENTENCES[previousOutcome]}
        </SeverityNotice>
      )}
    </VodezizEvizCard>
  );
}

export function PendingInvitations({ membership: { run, running }, overview: { invitations } }: RoomProps) {
  // The invitations are a read of their own and can fail inside an overview that is otherwise
  // fine. The notice keeps such a failure from looking like an empty list.
  if (invitations.outcome !== "ok") {
    const notice = subReadNotice("invitations", invitations);
    return <VodezizEvizNotice notice={notice} data-testid="vodeziz-eviz-invitations-notice" />;
  }
  if (invitations.rows.length === 0) return null;
  // Shared by the two buttons of each row. While any action runs, the buttons of all rows are
  // disabled, not just those of the row concerned.
  const dress = { size: "small", disabled: running !== null } as const;
  // Rows are keyed by the time of issue, because the reference of an invitation changes with each
  // read of the roster and would make React build the rows anew.
  return (
    <VodezizEvizCard title="Pending invitations">
      <ul>
        {invitations.rows.map((invitation) => (
          <li key={invitation.issuedAt} className="wr-row" data-testid="vodeziz-eviz-invitation-row">
            <Icon name={invitation.inviteeKind === "link" ? "link" : "mail"} />
            <div>
              <b>For {inviteeName(invitation)}</b>
              <p className="hvk-note">{[ROLE_LABELS[invitation.role], ...expiry(invitation)].join(" · ")}</p>
            </div>
            <Button {...dress} look="quiet" onClick={() => void run(replaceInvitation(invitation))}>
              Replace
            </Button>
            <Button {...dress} look="danger" onClick={() => void run(withdrawInvitation(invitation))}>
              Withdraw
            </Button>
          </li>
        ))}
      </ul>
    </VodezizEvizCard>
  );
}

/**
 * A list, so that it can be spread into the parts joined by " · ". A date that `longDate` gives no
 * text for adds no part, and so leaves no stray separator behind.
 */
function expiry({ expiresAt }: { expiresAt: string }): string[] {
  const date = longDate(expiresAt);
  return date ? [`good until ${date}`] : [];
}
