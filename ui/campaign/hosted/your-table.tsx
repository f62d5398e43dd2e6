/** The hosted table on the Players tab: its links, its chairs and its postbox. */
import type { ReactNode } from "react";

import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { ChairsPanel } from "./chairs/chairs-panel.tsx";
import { InviteLinks } from "./invite-links.tsx";
import { lettersOf, postboxFailureMessage, postboxRow, type PostboxRow as Row } from "./postbox-rows.ts";
import { pullPostbox, usePostbox } from "./postbox.ts";
import { TableNotice } from "./table-notice.tsx";
import { useLiveSession } from "./use-closing.ts";

/**
 * Handed to useDrawnRows as its step, so that a long postbox need not be drawn in one go.
 */
const LETTERS_AT_A_TIME = 20;

/** `children` are the class choices that wait for an answer. */
export function YourTable({ children }: { children?: ReactNode }) {
  // Null while this campaign has no table. The chairs then go, but Postbox stays mounted and
  // decides for itself whether there is anything left to show.
  const sessionUid = useLiveSession();
  return (
    <>
      <CampaignSection title="Your table">
        <InviteLinks />
      </CampaignSection>
      {sessionUid !== null && <ChairsPanel />}
      {children}
      <Postbox sessionUid={sessionUid} />
    </>
  );
}

/** After the table has closed, what the campaign kept of it. */
function Postbox({ sessionUid }: { sessionUid: string | null }) {
  const campaign = useCampaign();
  const pulled = usePostbox();
  // What was pulled may belong to another session, so its letters and its failure count only when
  // its sessionUid is that of the live table. Without the null check, two nulls would pass for a
  // match.
  const isPulled = sessionUid !== null && pulled.sessionUid === sessionUid;
  // With no matching pull the first list is empty, and what is shown comes from the campaign's
  // relayedMaterial alone.
  const { letters, isTooMuch } = lettersOf(isPulled ? pulled.contributions : [], campaign.relayedMaterial);
  // The uid "co-dm" gets its words here, before playerName is asked to look a player up.
  const authorOf = (uid: string) => (uid === "co-dm" ? "Your Co-DM" : playerName(campaign, uid));
  // `edge` sits on an empty list item after the drawn letters while some are left: with 20 of 45
  // drawn it is there, with all 45 it is gone. The hook has to stay above the early return,
  // because React needs the same hooks in the same order at every render.
  const [drawn, edge] = useDrawnRows(letters.length, LETTERS_AT_A_TIME);
  // A live table keeps the section even without letters, for the sentence that says what will
  // appear in it.
  if (sessionUid === null && letters.length === 0) return null;
  return (
    <CampaignSection title="Postbox">
      {isPulled && pulled.failure && (
        <TableNotice note={postboxFailureMessage(pulled.failure)} onRetry={pullPostbox} />
      )}
      {isTooMuch && (
        <SeverityNotice severity="warn">
          Somebody has sent more than Tavro keeps of one session. What your campaign does not keep is shown
          here until the table closes.
        </SeverityNotice>
      )}
      {letters.length === 0 ? (
        <p className="hvk-note">What your players send you from their companion appears here.</p>
      ) : (
        <ul className="hvk-stack">
          {letters.slice(0, drawn).map((letter) => (
            <PostboxRow key={letter.contributionUid} row={postboxRow(letter, authorOf)} />
          ))}
          {drawn < letters.length && <li ref={edge} />}
        </ul>
      )}
    </CampaignSection>
  );
}

/**
 * Draws what postboxRow has already put into words; the time, the kind, the text and the notes
 * each drop out when they are missing. `dir="auto"` lets the name and the text each run in the
 * direction of their own script.
 */
function PostboxRow({ row: { author, whenIso, whenNote, kind, text, textNote } }: { row: Row }) {
  return (
    <li className="table-letter">
      <p>
        <b dir="auto">{author}</b>{" "}
        <span className="hvk-note">
          {whenIso && <time dateTime={whenIso}>{dateAndTime(whenIso)}</time>}
          {whenNote}
          {kind && ` · ${kind}`}
        </span>
      </p>
      {text && <blockquote dir="auto">{text}</blockquote>}
      {textNote && <p className="hvk-note">{textNote}</p>}
    </li>
  );
}
