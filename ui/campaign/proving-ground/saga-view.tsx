/*
 * Renders the play as a running log: first the saved transcript, turned into items that suit the
 * reader's spoiler threshold, then the turn still under way. That turn is shown only while the
 * session still holds the very transcript it started from; once the finished one takes its place,
 * the items cover it. Turn numbers for both parts come from the same helpers, so a line keeps its
 * number when it moves from one to the other.
 */
import { useMemo } from "react";

import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Spinner } from "../../widgets/spinner.tsx";
import { DiceLine } from "./dice-line.tsx";
import { buildSagaItems, rollLeftBy, type SagaItem, turnsBefore, turnsBegun } from "./saga.ts";
import { shownPlay } from "./shown-play.ts";
import type { TableTurn } from "./turn-store.ts";

/** Every line is plain text: a model or a stranger wrote it. */
export function SagaView({
  session,
  running,
}: {
  session: ProvingGroundSession;
  running: TableTurn["running"];
}) {
  const {
    transcript,
    durableState: { turnNumber },
  } = session;
  const threshold = useSpoilerThreshold();
  const items = useMemo(() => {
    // Lines and recap come from the filtered play, but the count of turns begun is taken from the
    // session's own transcript.
    const shown = shownPlay(session, threshold);
    return buildSagaItems(shown.transcript, turnsBegun(transcript, turnNumber), shown.summary);
  }, [session, transcript, turnNumber, threshold]);
  // A finished turn is in the transcript a moment before its save has landed.
  const underWay =
    running?.startedFrom === transcript && showsNoMore(running.spoilerThreshold, threshold) ? running : null;
  // With 4 turns played this gives 5, or 6 if another action's roll was left without narration.
  // The 0 is never shown, as the number is used only while a turn is under way.
  const turn = underWay ? turnsBefore(transcript, turnNumber, underWay.action) + 1 : 0;
  // The opening hint needs an empty transcript as well as no items, so play that has no line to
  // show is not taken for a fresh table.
  return (
    <div className="proving-saga" role="log" aria-label="The saga">
      {items.length + transcript.length === 0 && !underWay && (
        <p className="hvk-subtitle">The table is set. The saga begins with the first turn.</p>
      )}
      {items.map((item) => (
        <SagaLine key={item.kind === "summary" ? "summary" : item.index} item={item} />
      ))}
      {underWay && (
        <>
          {/* One that was cut off after its roll stands above already. */}
          {!rollLeftBy(transcript, underWay.action) && (
            <SagaLine item={{ kind: "player", index: transcript.length, turn, text: underWay.action }} />
          )}
          {underWay.roll ? (
            <DiceLine roll={underWay.roll} turn={turn} pending />
          ) : (
            <Spinner>The Warden weighs it…</Spinner>
          )}
        </>
      )}
    </div>
  );
}

/**
 * Rolls and notes have their own looks; the three kinds left share one layout and differ in the
 * heading.
 */
function SagaLine({ item }: { item: SagaItem }) {
  if (item.kind === "roll") return <DiceLine roll={item.roll} turn={item.turn} />;
  if (item.kind === "note") return <p className="hvk-note">{item.text}</p>;
  return (
    <div data-saga={item.kind}>
      <span className="hvk-eyebrow">
        {item.kind === "player"
          ? `Turn ${item.turn}`
          : item.kind === "summary"
            ? "The story so far"
            : "The Warden"}
      </span>
      <p>{item.text}</p>
    </div>
  );
}
