/*
 * Lets an operator suspend or reactivate the account named in the path. Both pages are the same
 * StandingChange with a different wish, which picks the words, the reasons and whether a
 * confirmation is asked. A chosen reason and free text are joined into one, which goes to the
 * owner store with the path's id. The store then moves its mutation through several phases, and
 * Outcome puts each into words below the form.
 */
import { useState } from "react";

import {
  normaliseReason,
  type OwnerAccountStatus,
  type OwnerStatusTarget,
} from "../../../common/owner/vocabulary.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { useTypedWords } from "../../widgets/typed-words.ts";
import { fitsStanding, isUnderWay, type OwnerMutation, useOwnerStore } from "../model/account-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";
import { accountRoute } from "../owner-routes.ts";
import {
  type NamedAccount,
  nameOf,
  NOT_YOUR_OWN,
  StandingBadge,
  STANDINGS,
  WithNamedAccount,
} from "./account-page.tsx";

const INTERNAL_REASON_NOTE = "Internal reason, not shown to the account holder.";

/**
 * Each reason is at once the label, the value of the radio button and the beginning of the text
 * that is sent, so rewording one changes what is sent. The satisfies clause demands an entry for
 * every target standing and still keeps the exact shape for StandingChange.
 */
const CHANGES = {
  suspended: {
    verb: "Suspend",
    effect: "They can no longer use the online services. Their worlds on their own computer are untouched.",
    reasons: ["Marketplace terms", "Conduct in shared worlds", "Payment fraud", "Under review"],
  },
  active: {
    verb: "Reactivate",
    effect: "They can use the online services again at once.",
    reasons: [
      "Resolved with the account holder",
      "Appeal upheld",
      "Suspended in error",
      "Payment issue settled",
      "Review complete, no action needed",
    ],
  },
} satisfies Record<OwnerStatusTarget, object>;

export function OwnerSuspend() {
  return <WithNamedAccount>{(named) => <StandingChange {...named} wish="suspended" />}</WithNamedAccount>;
}

export function OwnerReactivate() {
  return <WithNamedAccount>{(named) => <StandingChange {...named} wish="active" />}</WithNamedAccount>;
}

function StandingChange({ userId, account, isOwn, wish }: NamedAccount & { wish: OwnerStatusTarget }) {
  const { verb, effect, reasons } = CHANGES[wish];
  const { mutation, changeStanding } = useOwnerStore();
  const [chosen, setChosen] = useState<string | null>(null);
  const [detail, setDetail] = useState("");
  // The filter drops an empty part, so no stray colon is left. "Payment fraud" with " two cards "
  // gives "Payment fraud: two cards"; either part alone stands by itself. With neither,
  // normaliseReason gets an empty string. A falsy result keeps the button disabled.
  const reason = normaliseReason([chosen, detail.trim()].filter(Boolean).join(": "));
  const isSuspension = wish === "suspended";
  // The wish must fit the standing as last read, and one's own account cannot be suspended, though
  // it may be reactivated. The form and its button hang on this, but the outcome does not: it
  // stays readable when the standing no longer fits the wish.
  const mayChange = fitsStanding(wish, account.accountStatus) && !(isOwn && isSuspension);
  const words = useTypedWords(mayChange);

  async function change(): Promise<void> {
    // Used for a suspension only; a reactivation is sent without a question.
    const question = {
      title: `Suspend ${nameOf(account)}?`,
      okLabel: "Suspend",
      cancelLabel: "Not now",
      danger: true,
    };
    // The tests run from left to right: without a reason no dialog opens, and a suspension is sent
    // only after the dialog was confirmed. The id is the one from the path, as for every request
    // about a named account.
    if (reason && (!isSuspension || (await confirmDialog(effect, question))))
      await changeStanding(userId, wish, reason);
  }

  return (
    <>
      <RouteHero
        eyebrow={account.email ?? "Account"}
        title={`${verb} ${nameOf(account)}`}
        subtitle={effect}
      />
      <div className="community-stack owner-form" {...words.handlers}>
        <AccountStandingPreview standing={account.accountStatus} />
        {isOwn && isSuspension && <SeverityNotice severity="info">{NOT_YOUR_OWN}</SeverityNotice>}
        {mayChange && (
          <>
            <h2 className="hvk-heading--small">Reason</h2>
            <RadioList
              label="Reason"
              value={chosen}
              onChange={setChosen}
              options={reasons.map((label) => ({ value: label, label }))}
            />
            <TextAreaField
              label="In your own words"
              optional
              rows={2}
              hint={INTERNAL_REASON_NOTE}
              value={detail}
              onChange={setDetail}
            />
          </>
        )}
        {mutation.phase !== "idle" && mutation.subjectUserId === userId && (
          <Outcome mutation={mutation} wish={wish} />
        )}
        <div className="hvk-actions">
          {mayChange && (
            <Button
              look={isSuspension ? "danger" : "primary"}
              disabled={!reason || isUnderWay(mutation)}
              onClick={() => void change()}
            >
              {isSuspension ? "Suspend the account…" : "Reactivate the account"}
            </Button>
          )}
          <LinkButton look={mayChange ? "quiet" : "plain"} href={`#${accountRoute(userId)}`}>
            Back to the account
          </LinkButton>
        </div>
      </div>
    </>
  );
}

/**
 * Draws the standing from the account in the store, not the one wished for, so it does not run
 * ahead of a change still under way.
 */
function AccountStandingPreview({ standing }: { standing: OwnerAccountStatus }) {
  return (
    <section className="community-card owner-standing" data-standing={standing}>
      <header className="community-ends">
        <h2 className="community-name">
          The account <span className="hvk-note">as last read</span>
        </h2>
        <StandingBadge standing={standing} />
      </header>
      <Facts facts={[["Standing", STANDINGS[standing].label]]} />
    </section>
  );
}

/**
 * StandingChange draws this only for a mutation whose subject is the account in the path. The
 * store is shared between pages, and the outcome for one account would otherwise appear under
 * another.
 */
function Outcome({
  mutation,
  wish,
}: {
  /**
   * The idle phase is shut out by the type, because there is nothing to tell then; the caller
   * tests for it first.
   */
  mutation: Exclude<OwnerMutation, { phase: "idle" }>;
  wish: OwnerStatusTarget;
}) {
  switch (mutation.phase) {
    // Three waiting phases have their own words, so the operator can tell a read before the change
    // from the change itself and from the check that follows.
    case "checking":
      return <Spinner>Reading the account once more…</Spinner>;
    case "sending":
      return <Spinner>Changing its standing…</Spinner>;
    case "verifying":
      return <Spinner>Checking what became of it…</Spinner>;
    // Here mutation.standing is what the account has become meanwhile, which need not be what the
    // card above showed when the button was pressed.
    case "stale":
      return (
        <SeverityNotice severity="warn" live>
          The account’s standing has become “{STANDINGS[mutation.standing].label}” meanwhile. Nothing was
          sent.
        </SeverityNotice>
      );
    case "success":
      return (
        <SeverityNotice severity="ok" live>
          The account is {wish}. Confirmed by a fresh read, {dateAndTime(mutation.verifiedAt)}.
        </SeverityNotice>
      );
    // Differs from the unconfirmed phase below: here the service is known to have accepted the
    // change and only the proof is lacking, while there even that is open. Neither counts as a
    // failure, since repeating the change blindly could be wrong in both.
    case "applied-unverified":
      return (
        <SeverityNotice severity="warn" live>
          The service accepted the change, but no fresh read has shown it yet. Open the account again before
          you repeat it.
        </SeverityNotice>
      );
    case "unconfirmed":
      return (
        <SeverityNotice severity="warn" live>
          Tavro could not find out whether the change was made. Open the account again before you repeat it.
        </SeverityNotice>
      );
    // No retry is handed to the notice here, unlike on the reading of the account; another try
    // goes through the button and, for a suspension, its question.
    case "failed":
      return <OwnerFailureNotice failure={mutation.failure} />;
  }
}
