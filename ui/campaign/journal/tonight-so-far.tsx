/*
 * Draws the journal of the session in view, or of the last one played, and takes notes for it.
 * tonightSoFar picks the heading and the lines; a new note goes into the campaign and comes back
 * from there as a line like any other. JournalLines is shared with the session cards.
 */
import { Fragment } from "react";

import { changeCampaign, momentNow, useCampaign, useSessionInView } from "../held-campaign.ts";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection } from "../section-card.tsx";
import { addJournalLine, type JournalLine } from "../store/sessions.ts";
import { mintUid } from "../store/uids.ts";
import { clockLabel } from "../words.ts";
import { tonightSoFar } from "./journal-views.ts";

/**
 * Draws the lines in the order given; putting them in order is left to the caller.
 */
export function JournalLines({ lines }: { lines: readonly JournalLine[] }) {
  return (
    <div className="hvk-journal">
      {lines.map(({ lineUid, atIso, text }) => (
        <Fragment key={lineUid}>
          <time className="hvk-count" dateTime={atIso}>
            {clockLabel(atIso)}
          </time>
          <p>{text}</p>
        </Fragment>
      ))}
    </div>
  );
}

/**
 * Time and session are read together when the note is made, so it belongs to the session of that
 * moment and not to one held since the last drawing.
 */
function write(text: string): void {
  const { atIso, sessionUid } = momentNow();
  if (text !== "")
    changeCampaign((campaign) => addJournalLine(campaign, sessionUid, { lineUid: mintUid(), atIso, text }));
}

export function TonightSoFar() {
  // Null between sessions: the field for notes then goes, while the last session's journal can
  // still be read.
  const sessionUid = useSessionInView();
  const { heading, lines, empty } = tonightSoFar(useCampaign().sessions, sessionUid);
  return (
    <CampaignSection title={heading}>
      {sessionUid !== null && <QuickAdd label="Note what happened" action="Note" onAdd={write} />}
      {empty ? <p className="hvk-note">{empty}</p> : <JournalLines lines={lines} />}
    </CampaignSection>
  );
}
