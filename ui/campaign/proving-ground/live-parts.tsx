/** What the play view shows only at a live table. */
import { useState } from "react";

import { LONGEST_ACTION } from "../../../common/campaign/proving-ground/live-calls.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { firstPress } from "../first-press.ts";
import { ActionBox } from "./action-box.tsx";
import { leaveTable } from "./leave-table.ts";
import { useLiveTableStore } from "./live-table-store.ts";
import { clearDraft, leaveDraft, playWaitingAction, setDraft, useDraft } from "./turn-store.ts";

/**
 * Closed is tested before the role, because a player's table that has closed keeps the mode
 * "player" until they leave, and would otherwise still be called live.
 */
export function LiveStatusPill() {
  const { mode, players, hostOnline, closed } = useLiveTableStore();
  if (mode === "off") return null;
  if (closed) return <Chip>Live table closed</Chip>;
  if (mode === "player")
    return (
      <Chip tone={hostOnline ? "ok" : "warn"}>
        {hostOnline ? "Live · the host is here" : "Live · the host is away"}
      </Chip>
    );
  // Players who have gone offline stay in the list, so they are left out here: of three players
  // with one online, the pill says "Live · 1 at the table".
  const online = players.filter((player) => player.online).length;
  return (
    <Chip tone={online > 0 ? "ok" : "info"}>
      {online > 0 ? `Live · ${online} at the table` : "Live · waiting for players"}
    </Chip>
  );
}

/**
 * Offers the oldest waiting action, with a count of the rest: three waiting actions show one body
 * and "2 more waiting". Only the host's polling fills the queue, so a player's window draws
 * nothing here. Both buttons are off during a turn, so the action being played cannot be dismissed
 * from this card.
 */
export function LiveWaitingCard({ isRunning }: { isRunning: boolean }) {
  const {
    waiting: [first, ...more],
    ackFirst,
  } = useLiveTableStore();
  if (!first) return null;
  return (
    <section className="proving-card" aria-label="Waiting actions">
      <p role="status">
        <b>{first.seat}</b> wants to act{more.length > 0 && ` · ${more.length} more waiting`}
      </p>
      <p className="proving-words">{first.body}</p>
      <div className="proving-foot">
        <Button look="quiet" disabled={isRunning} onClick={firstPress(ackFirst)}>
          Dismiss
        </Button>
        <Button disabled={isRunning} onClick={() => void playWaitingAction()}>
          Play {first.seat}’s turn
        </Button>
      </div>
    </section>
  );
}

/**
 * A player's move goes to the host as text and is not played in this window. The draft is kept
 * under the session's id, outside this component, while the "Sent" note belongs to the component
 * alone.
 */
export function LiveComposer({ sessionId, seat }: { sessionId: string; seat: string }) {
  const { busy, closed, error, sendAction } = useLiveTableStore();
  const { draft } = useDraft(sessionId);
  const [wasSent, setSent] = useState(false);
  // The store takes one action at a time and answers false while busy, so the button and the box's
  // own send are held back by the same test.
  const canSend = !busy && !closed && draft.trim() !== "";
  async function send() {
    // If sending fails, the draft stays. Pressing again with the same trimmed text sends it under
    // the same operation id, so an action that did arrive the first time waits only once.
    const isSent = await sendAction(draft.trim());
    // Hands over the text as it stood at the press, because the box stays open for typing while
    // the call is under way.
    if (isSent) clearDraft(sessionId, draft);
    setSent(isSent);
  }
  function write(text: string) {
    setDraft(sessionId, text);
    // The note speaks of the last text sent, so it goes as soon as a new one is begun.
    setSent(false);
  }
  const leave = () => leaveDraft(sessionId);
  return (
    <div className="proving-stack proving-stack--close" onKeyUp={leave} onBlur={leave}>
      <ActionBox
        prompt={`❛ Your move, ${seat}: what do you do?`}
        text={draft}
        onChange={write}
        disabled={closed !== null}
        maxLength={LONGEST_ACTION}
        onSend={canSend ? () => void send() : undefined}
      />
      <div className="proving-foot">
        <span className="hvk-note" role="status">
          {wasSent && !error && "Sent. The host will play it on your seat, and it will appear in the saga."}
        </span>
        <Button look="primary" disabled={!canSend} onClick={() => void send()}>
          {busy ? "Sending..." : "Send to the host"}
        </Button>
      </div>
      <LiveError />
    </div>
  );
}

/**
 * Reads the error alone, so the polling, which sets players and outage every few seconds, does not
 * draw it again.
 */
export function LiveError() {
  const error = useLiveTableStore((live) => live.error);
  return (
    error && (
      <div role="alert">
        <SeverityNotice severity="danger">{error}</SeverityNotice>
      </div>
    )
  );
}

/**
 * The reason is a whole sentence that the fixed one follows: "The host has closed this table. What
 * you see is the table as it last stood." Polling has stopped by then, so the view no longer
 * changes.
 */
export function LiveClosedBanner({ onLeave }: { onLeave: () => void }) {
  const closed = useLiveTableStore((live) => live.closed);
  return (
    closed && (
      <SeverityNotice
        severity="info"
        live
        actions={
          <Button size="small" onClick={onLeave}>
            Back to your tables
          </Button>
        }
      >
        {closed} What you see is the table as it last stood.
      </SeverityNotice>
    )
  );
}

/** Seated, but the host has published nothing that can be read. */
export function AwaitingTable() {
  // A closed table comes before an outage, since waiting helps only with the second.
  const { closed, outage } = useLiveTableStore();
  return (
    <EmptyState
      icon="hourglass"
      title={closed ? "Live table closed" : "Waiting for the host’s table"}
      body={closed ?? outage ?? "You have a seat. The table appears as soon as the host has shared it."}
      action={{ label: "Back to your tables", onClick: () => void leaveTable() }}
    />
  );
}
