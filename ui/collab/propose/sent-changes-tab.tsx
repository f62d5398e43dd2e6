/*
 * Lists the proposals sent from the open world and shows, card by card, what the owner decided.
 * The tab gets the list from a hook and mounts a limited number of cards; each mounted card then
 * asks for its own verdict. The answer flows down from the card to the ruling, the merged decision
 * and the entry rows. An answer that also carries untaken text adds a button that turns this text
 * into a new draft and leads to the propose tab.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import type { DraftToWriteOn } from "../../../common/collab/submission.ts";
import {
  mergeVerdictRecords,
  type RecordedVerdictSummary,
  type VerdictLookupResult,
} from "../../../common/collab/verdicts.ts";
import { counted } from "../../../common/display-words.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { asSentence } from "../as-sentence.ts";
import { VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import { tabRoute } from "../vodeziz-eviz-route.ts";
import { ANOTHER_IS_BEGUN, takeUpProposal } from "./draft-store.ts";
import { SentChangeEntryRow } from "./sent-change-entry-row.tsx";
import type { SentChange } from "./sent-changes.ts";
import { SentTextReader } from "./sent-text-reader.tsx";
import { refusalSentence } from "./submit-answers.ts";
import { useSentChanges, useVerdictOn } from "./use-sent-changes.ts";
import "./propose.css";

/** Each one that is shown costs a request. */
const SHOWN_AT_ONCE = 10;

/** What the owner decided about the proposals that left this computer. */
export function SentChangesTab() {
  const world = useWorldStore((state) => state.path) ?? "";
  const { changes, reload, isOutboxUnread } = useSentChanges(world);
  // Cards beyond this count are not mounted, so they ask for nothing. With 25 changes the list
  // shows 10, then 20, then 25, and the button goes away once nothing is left to show.
  const [shown, setShown] = useState(SHOWN_AT_ONCE);
  const isSignedOut = useAccountStore(({ session }) => session.status === "signed-out");
  return (
    <div className="propose-page" data-testid="sent-changes">
      <RouteHero
        title="Sent changes"
        subtitle="What you proposed from this computer, and what the owner decided."
        actions={<RetryButton onRetry={reload} label="Check again" busyLabel="Checking…" />}
      />
      {isOutboxUnread && (
        <SeverityNotice severity="warn">
          Tavro could not read its outbox, so this list may be incomplete, or name changes that have not left
          yet.
        </SeverityNotice>
      )}
      {!changes && <Spinner>Looking for what you sent…</Spinner>}
      {changes?.length === 0 && !isOutboxUnread && (
        <EmptyState
          icon="send"
          title={isSignedOut ? "Nobody is signed in" : "Nothing sent from this copy yet"}
          body={
            isSignedOut
              ? "Sign in to see what you sent from this copy, and what the owner decided."
              : "A proposal is listed here once it has been delivered. What you sent from another copy of this world is listed when you open that one."
          }
        />
      )}
      {changes?.slice(0, shown).map((change) => (
        <SentChangeCard key={change.changesetUid} change={change} />
      ))}
      {changes && changes.length > shown && (
        <div className="hvk-actions">
          <Button onClick={() => setShown(shown + SHOWN_AT_ONCE)}>Show earlier changes</Button>
        </div>
      )}
    </div>
  );
}

function SentChangeCard({ change }: { change: SentChange }) {
  // Empty until the answer arrives, which keeps the spinner up. The sent text below does not wait
  // for it and can be read meanwhile.
  const result = useVerdictOn(change);
  // An empty sentAt yields a falsy fact, which is filtered out before joining, so no stray
  // separator is left.
  const facts = [
    counted(change.entryCount, "entry", "entries"),
    change.sentAt && relativeTimeText(change.sentAt),
  ];
  return (
    <VodezizEvizCard title={change.intent} meta={facts.filter(Boolean).join(" · ")} data-testid="sent-change">
      {result ? (
        <Ruling change={change} result={result} />
      ) : (
        <Spinner>Asking what the owner decided…</Spinner>
      )}
      <SentTextReader changesetUid={change.changesetUid} />
      {result?.notTaken && <NotTaken draft={result.notTaken} world={change.world} />}
    </VodezizEvizCard>
  );
}

function NotTaken({ draft, world }: { draft: DraftToWriteOn; world: string }) {
  const [isRefused, setRefused] = useState(false);
  const navigate = useNavigate();
  async function writeAgain(): Promise<void> {
    // Null means that another draft is already begun: the person stays here and sees the warning.
    // Any other result leads to the propose tab.
    if ((await takeUpProposal(world, draft)) === null) setRefused(true);
    else await navigate(tabRoute("propose"));
  }
  return (
    <>
      <p>What the owner has not taken is still on this computer.</p>
      {isRefused && (
        <SeverityNotice severity="warn" live>
          {ANOTHER_IS_BEGUN}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button icon="pencil" onClick={() => void writeAgain()}>
          Write it again
        </Button>
      </div>
    </>
  );
}

/**
 * The two clear outcomes return early. What remains are answers that carry a reason for not
 * knowing, and these are shown as a warning beneath whatever verdicts were remembered.
 */
function Ruling({ change, result }: { change: SentChange; result: VerdictLookupResult }) {
  if (result.outcome === "undecided") return <p>Delivered. The owner has not decided yet.</p>;
  if (result.outcome === "decided") return <Decision change={change} verdicts={result.verdicts} />;
  // A refusal has a code that may map to a fixed sentence; the other outcomes have just their
  // reason.
  const why =
    result.outcome === "refused" ? refusalSentence(result.code, result.reason) : asSentence(result.reason);
  const { verdicts } = change;
  // The hint about another account appears only if no verdicts are remembered. Where some are,
  // this change was evidently answered before, so the general warning is used and says "more
  // since".
  const isUnknown = result.outcome === "unknown-change-set";
  return (
    <>
      {verdicts && <Decision change={change} verdicts={verdicts} />}
      <SeverityNotice severity="warn" variant="plain">
        {isUnknown && !verdicts
          ? "This account sent no such change. If you sent it from another one, sign in with that one to follow it."
          : `Tavro could not find out whether the owner has decided${verdicts ? " more since" : ""}. ${why}`}
      </SeverityNotice>
    </>
  );
}

function Decision({ change, verdicts }: { change: SentChange; verdicts: readonly RecordedVerdictSummary[] }) {
  // Verdicts can come in several records, since an owner may decide in steps. They are merged
  // first, so that the rows, the date and the note come from one result. The rows use objectUid as
  // their key, which relies on one merged object for each uid.
  const { objects, decidedAt, note } = mergeVerdictRecords(verdicts);
  // Counts entries without any verdict: 5 entries sent and 3 in the merged verdict leave "2 more
  // entries". Fields left open inside a decided entry are not counted here; the entry's own row
  // names them. Zero or less adds no sentence.
  const open = change.entryCount - objects.length;
  return (
    <>
      <ol className="propose-rows">
        {objects.map((verdict, index) => (
          <SentChangeEntryRow key={verdict.objectUid} verdict={verdict} number={index + 1} change={change} />
        ))}
      </ol>
      {note && <p>The owner wrote: “{note}”</p>}
      <p className="hvk-note">
        Decided {relativeTimeText(decidedAt)}.
        {open > 0 && ` The owner has not decided on ${counted(open, "more entry", "more entries")} yet.`}
      </p>
    </>
  );
}
