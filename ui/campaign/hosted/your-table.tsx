/** The hosted table on the Players tab: its links, its chairs and its postbox. */
import type { ReactNode } from "react";

import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { ChairsPanel } from "./chairs/chairs-panel.tsx";
import { InviteLinks } from "./invite-links.tsx";
import { postboxFailureMessage, postboxRow, type PostboxRow as Row } from "./postbox-rows.ts";
import { pullPostbox, usePostbox } from "./postbox.ts";
import { TableNotice } from "./table-notice.tsx";
import { useLiveSession } from "./use-closing.ts";

/** `children` are the class choices that wait for an answer. */
export function YourTable({ children }: { children?: ReactNode }) {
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
  const isPulled = sessionUid !== null && pulled.sessionUid === sessionUid;
  const contributions = isPulled ? pulled.contributions : [];
  // Fetching may have failed, and what the campaign has kept is there all the same.
  const fetchedUids = new Set(contributions.map(({ contributionUid }) => contributionUid));
  const kept = campaign.relayedMaterial
    .filter(({ materialUid }) => !fetchedUids.has(materialUid))
    .map(({ materialUid, fromPlayerUid, kind, text, receivedAtIso }) => ({
      contributionUid: materialUid,
      participantUid: fromPlayerUid,
      kind,
      body: text,
      writtenAtIso: receivedAtIso,
    }));
  const keptUids = new Set(campaign.relayedMaterial.map(({ materialUid }) => materialUid));
  const isTooMuch = contributions.some(
    ({ contributionUid, participantUid, kind }) =>
      participantUid !== "gm" && (kind === "note" || kind === "ledger") && !keptUids.has(contributionUid),
  );
  const authorOf = (uid: string) => (uid === "co-dm" ? "Your Co-DM" : playerName(campaign, uid));
  const rows = [...kept, ...contributions].map((each) => postboxRow(each, authorOf)).toReversed();
  if (sessionUid === null && rows.length === 0) return null;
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
      {rows.length === 0 ? (
        <p className="hvk-note">What your players send you from their companion appears here.</p>
      ) : (
        <ul className="hvk-stack">
          {rows.map((row) => (
            <PostboxRow key={row.contributionUid} row={row} />
          ))}
        </ul>
      )}
    </CampaignSection>
  );
}

function PostboxRow({ row: { author, whenIso, whenNote, kind, text, textNote } }: { row: Row }) {
  return (
    <li className="table-letter">
      <p>
        <b>{author}</b>{" "}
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
