/*
 * Draws the table in play: the saga with its notices and the box for the next turn below it, and
 * the rail beside them. The live store decides who writes where: a guest's words go to the host,
 * while anyone else plays turns in this window. The running turn and the draft come from the turn
 * store by session id, so the header, the waiting card and the composer agree on whether a turn is
 * under way. For a host, players' waiting actions are played through that same store.
 */
import { useEffect, useRef, useState } from "react";

import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import { type AiAvailability, AiStatusNotice } from "../../ai/ai-status.tsx";
import { SpoilerFilterNote } from "../../ai/spoiler-filter-note.tsx";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { InviteDialog } from "./invite-dialog.tsx";
import { leaveTable } from "./leave-table.ts";
import { LiveClosedBanner, LiveComposer, LiveError, LiveStatusPill, LiveWaitingCard } from "./live-parts.tsx";
import { useLiveTableStore } from "./live-table-store.ts";
import { SagaView } from "./saga-view.tsx";
import { SaveProblem } from "./save-problem.tsx";
import { isPlayHeldBack } from "./shown-play.ts";
import { TableRail } from "./table-rail.tsx";
import { TurnComposer } from "./turn-composer.tsx";
import {
  clearDraft,
  leaveDraft,
  playTurn,
  playWaitingAction,
  setDraft,
  useDraft,
  useTableTurn,
} from "./turn-store.ts";

/**
 * Shared by the whole view and by the turn box inside it, which needs the AI's state to know
 * whether a turn can be taken.
 */
interface Props {
  session: ProvingGroundSession;
  ai: AiAvailability;
}

export function PlayView({ session, ai }: Props) {
  const { id, title } = session.metadata;
  const { mode, outage } = useLiveTableStore();
  const { running, foldProblem } = useTableTurn(id);
  const [isInviting, setInviting] = useState(false);
  // While a turn runs, inviting, leaving and the waiting card's buttons are off, so the table is
  // not given up from the header under a turn that is still being written.
  const isRunning = running !== null;
  // A host and a table that is not live are treated alike here; only a guest loses the invite
  // button and the turn box. Live errors are left to the guest's own composer, or they would show
  // twice.
  const isGuest = mode === "player";
  // The header's button and the banner of a closed table go the same way out, including the
  // question about unsaved changes.
  const leave = () => void leaveTable();

  const end = useRef<HTMLDivElement>(null);
  const { turnNumber } = session.durableState;
  // Runs when a turn is counted and whenever the running turn changes, so the end stays in view as
  // the saga grows. With "nearest", the page does not move if the end can be seen already.
  useEffect(() => {
    end.current?.scrollIntoView({ block: "nearest" });
  }, [turnNumber, running]);

  return (
    <>
      <RouteHero
        eyebrow="Proving Ground"
        title={title}
        actions={
          <>
            <LiveStatusPill />
            {!isGuest && (
              <Button icon="share-2" disabled={isRunning} onClick={() => setInviting(true)}>
                Invite…
              </Button>
            )}
            <Button icon="log-out" disabled={isRunning} onClick={leave}>
              Leave table
            </Button>
          </>
        }
      />
      <div className="proving-play">
        <div className="proving-column">
          <SagaView session={session} running={running} />
          <div ref={end} className="proving-stack proving-end">
            <LiveClosedBanner onLeave={leave} />
            {outage && (
              <SeverityNotice severity="warn" live>
                {outage}
              </SeverityNotice>
            )}
            {!isGuest && !isInviting && <LiveError />}
            <SaveProblem />
            {foldProblem && (
              <SeverityNotice severity="warn">
                The turn counts, but the older turns were not folded into the recap. {foldProblem}
              </SeverityNotice>
            )}
            <LiveWaitingCard isRunning={isRunning} />
            {isGuest ? (
              <LiveComposer sessionId={id} seat={session.durableState.seats[0]?.name ?? ""} />
            ) : (
              <OwnTurn session={session} ai={ai} />
            )}
          </div>
        </div>
        <TableRail session={session} isRunning={isRunning} />
      </div>
      {isInviting && <InviteDialog session={session} onDismiss={() => setInviting(false)} />}
    </>
  );
}

/** Several people at one computer take their turns by choosing the seat. */
function OwnTurn({ session, ai }: Props) {
  const { id } = session.metadata;
  const { running, error, failedAction } = useTableTurn(id);
  const { draft, isDraftHeldBack } = useDraft(id);
  const threshold = useSpoilerThreshold();
  // Only the number is read, so a poll that leaves the same action in front does not draw this
  // again. It is compared with the failed action: if 7 failed and was then dismissed, 8 is in
  // front and no retry is offered, as that would play somebody else's action.
  const nextAction = useLiveTableStore(({ waiting }) => waiting[0]?.seq);
  // Seats led by the AI are left out. A player who joins live turns up here once the host's
  // polling has given them a human seat.
  const people = session.durableState.seats
    .filter(({ controller }) => controller === "human")
    .map(({ name }) => name);
  const [chosen, choose] = useState("");
  // The choice is checked on each render, because the seats can change after it was made. If the
  // chosen name is no longer a human seat, the first human one takes the turn, and "Player" stands
  // in when there is none.
  const seat = people.includes(chosen) ? chosen : (people[0] ?? "Player");
  async function take() {
    // The draft goes only after the turn has succeeded, so a failed turn can be tried again with
    // the same words. The text passed on is the one played, not what may have been typed since.
    if (await playTurn(seat, draft)) clearDraft(id, draft);
  }
  // Kept apart from canTake because playing a waiting action again needs a free AI but no draft of
  // one's own.
  const isFree = ai.canUse && !running;
  const canTake = isFree && draft.trim() !== "";
  const takeDraft = () => void take();
  const playAgain = () => void playWaitingAction();
  return (
    <>
      <AiStatusNotice ai={ai} stillWorks="The saga and the board are here as before." />
      <SpoilerFilterNote holdsBack={isDraftHeldBack || isPlayHeldBack(session, threshold)} />
      <TurnComposer
        seat={seat}
        text={draft}
        onChange={(text) => setDraft(id, text)}
        onLeave={() => leaveDraft(id)}
        isRunning={running !== null}
        canTake={canTake}
        error={error}
        onTake={takeDraft}
        onRetry={
          failedAction === null
            ? canTake && takeDraft
            : // A player's action may have been dismissed since.
              isFree && failedAction === nextAction && playAgain
        }
      >
        {people.length > 1 && (
          <Select
            aria-label="Seat taking the turn"
            value={seat}
            options={[...new Set(people)].map((name) => ({ value: name, label: name }))}
            onChange={choose}
          />
        )}
      </TurnComposer>
    </>
  );
}
