/** Keeps a campaign's records of its evenings in step with the hosted table, and says what to offer without one. */
import type { Campaign } from "../store/campaign-record.ts";
import { replaceIn, withOptional } from "../store/lists.ts";
import { type CampaignSession, endSession, openSession, startSession } from "../store/sessions.ts";

/** `lastSeen` and `live` are the hosted sessions of this campaign, at the last look and now. */
export function followHostedSession(
  campaign: Campaign,
  lastSeen: string | null,
  live: string | null,
  atIso: string,
): Campaign {
  if (live === null) return lastSeen === null ? campaign : endSession(campaign, lastSeen, atIso);
  const alone = campaign.sessions
    .filter(({ sessionUid }) => sessionUid !== live)
    .reduce((closed, { sessionUid }) => endSession(closed, sessionUid, atIso), campaign);
  // A table that was out of sight for a while, after a sign-out, is still the same evening.
  const wasInterrupted = (session: CampaignSession) =>
    session.sessionUid === live && session.endedAtIso !== undefined;
  const sessions = replaceIn(alone.sessions, wasInterrupted, (session) =>
    withOptional(session, "endedAtIso", undefined),
  );
  return sessions === alone.sessions ? startSession(alone, live, atIso) : { ...alone, sessions };
}

export type LocalSessionControls =
  | { kind: "start"; label: string; sentence: string }
  | { kind: "end"; label: string; sentence: string; sessionUid: string };

export function localSessionControls(
  campaign: Campaign,
  hosted: { asked: boolean; sessionUid: string | null },
): LocalSessionControls | null {
  if (!hosted.asked || hosted.sessionUid !== null) return null;
  const running = openSession(campaign);
  return running
    ? {
        kind: "end",
        label: "End session",
        sentence: `Session ${running.number} is running here, without hosting.`,
        sessionUid: running.sessionUid,
      }
    : {
        kind: "start",
        label: "Start session",
        sentence:
          "Playing in person? Start a session here, without hosting, to keep Tonight so far and the date for this evening.",
      };
}
