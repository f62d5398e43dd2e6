/*
 * Draws what `useOutbox` holds and hands each action back to it, keeping no state of its own. The
 * listing is split in two: `outboxListState` words whatever stands in place of rows, and the rows
 * are drawn only from a listing that was read. A notice about the last action is independent of
 * both, and may stand above either. Each row takes its words from its standing, and adds the last
 * failure where that says more.
 */
import { type OutboxItemView, SETTLED_STATES } from "../../../common/collab/submission.ts";
import { counted } from "../../../common/display-words.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { failureSentence, outboxListState, type OutboxNotice, STANDING_WORDS } from "./outbox-listing.ts";
import { SentTextReader } from "./sent-text-reader.tsx";
import { useOutbox } from "./use-outbox.ts";
import "./propose.css";

/** What this computer still owes the service, and what it gave up on. */
export function OutboxTab() {
  const { listing, reload, notice, discard, writeAgain } = useOutbox();
  const state = outboxListState(listing);
  // Empty also for a list that is missing, unreadable or damaged, so the length alone says nothing
  // about why. `state` tells those cases apart, and only its "ok" severity is drawn as an empty
  // outbox.
  const items = listing?.outcome === "ok" ? listing.items : [];
  // One such row is enough for the notice, which is shown once above the list and not repeated in
  // each row.
  const isUnconnected = items.some(({ standing }) => standing === "standing-unknown");
  return (
    <div className="propose-page" data-testid="submission-outbox">
      <RouteHero
        title="Outbox"
        subtitle="Tavro sends what waits here when it starts, when you open the world or sign in, and when your connection comes back."
        actions={<RetryButton onRetry={reload} label="Check again" busyLabel="Checking…" />}
      />
      {notice && <Notice {...notice} />}
      {isUnconnected && (
        <SeverityNotice severity="info">
          Tavro is not connected to this world’s Vodeziz’ Eviz just now, so it cannot say when these will be
          sent.
        </SeverityNotice>
      )}
      {state?.severity === "ok" ? (
        <EmptyState icon="send" title={state.headline} body={state.detail} />
      ) : (
        state && <Notice {...state} />
      )}
      {items.length > 0 && (
        <ul className="propose-rows">
          {items.map((item) => (
            <OutboxRow
              key={item.changesetUid}
              item={item}
              onDiscard={() => void discard(item)}
              onWriteAgain={() => void writeAgain(item)}
            />
          ))}
        </ul>
      )}
    </div>
  );
}

function Notice({ severity, headline, detail, technical }: OutboxNotice) {
  return (
    <SeverityNotice severity={severity} live>
      {headline && <strong>{headline} </strong>}
      {detail}
      {technical && <p className="hvk-note">{technical}</p>}
    </SeverityNotice>
  );
}

interface OutboxRowProps {
  item: OutboxItemView;
  onDiscard: () => void;
  onWriteAgain: () => void;
}

function OutboxRow({ item, onDiscard, onWriteAgain }: OutboxRowProps) {
  const { intent, standing, entryCount, queuedAt, attempts } = item;
  const { label, tone, sentence } = STANDING_WORDS[standing];
  // Facts that do not apply come out as false or as empty text, and are filtered away before
  // joining. With no attempts yet, the third is false, and no stray separator is left behind. A
  // delivered row does not count its tries.
  const facts = [
    counted(entryCount, "entry", "entries"),
    queuedAt && `written ${relativeTimeText(queuedAt)}`,
    attempts > 0 && standing !== "delivered" && counted(attempts, "try", "tries"),
  ];
  // Writing again is offered for settled rows other than delivered ones: while a row may still be
  // sent, a second proposal could go out beside it. Discarding is offered for each row, worded by
  // whether it was delivered.
  return (
    <li className="propose-head" data-testid="outbox-row" data-standing={standing}>
      <div>
        <h3 className="propose-title">
          {intent} <Chip tone={tone}>{label}</Chip>
        </h3>
        <p>
          {sentence} {failureSentence(item)}
        </p>
        <p className="hvk-note">{facts.filter(Boolean).join(" · ")}</p>
        {!item.isFromElsewhere && <SentTextReader changesetUid={item.changesetUid} />}
      </div>
      <div className="hvk-actions">
        {standing !== "delivered" && isOneOf(SETTLED_STATES, standing) && (
          <Button icon="pencil" onClick={onWriteAgain}>
            Write it again
          </Button>
        )}
        <Button look="quiet" icon="trash-2" onClick={onDiscard}>
          {standing === "delivered" ? "Remove…" : "Throw away…"}
        </Button>
      </div>
    </li>
  );
}
