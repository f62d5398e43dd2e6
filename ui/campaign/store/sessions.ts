/** The evenings of play with their journals, and what players sent to the table. */
import type { LootOpen } from "./encounter-record.ts";
import { patched, replaceIn, withOptional } from "./lists.ts";
import {
  filled,
  flag,
  list,
  nullable,
  object,
  optional,
  ifAbsent,
  text,
  whole,
  word,
} from "../../../common/strict-readers.ts";

export interface JournalLine {
  lineUid: string;
  atIso: string;
  text: string;
}

export interface Recap {
  text: string;
  shared: boolean;
  sharedAtIso?: string;
}

export interface CampaignSession {
  sessionUid: string;
  number: number;
  startedAtIso: string;
  /** Absent while the session is open. */
  endedAtIso?: string;
  sceneUidsPlayed: readonly string[];
  activity: readonly JournalLine[];
  recap?: Recap;
}

export interface RelayedMaterial {
  materialUid: string;
  fromPlayerUid: string;
  clientOperationId: string;
  text: string;
  receivedAtIso: string;
  /** A `note` is for the game master, a `ledger` line for the whole party. */
  kind: "note" | "ledger";
  sessionUid: string | null;
}

export const readSessions = list(
  object<CampaignSession>({
    sessionUid: filled,
    number: whole,
    startedAtIso: text,
    endedAtIso: optional(text),
    sceneUidsPlayed: list(text),
    activity: list(object<JournalLine>({ lineUid: text, atIso: text, text })),
    recap: optional(object<Recap>({ text, shared: flag, sharedAtIso: optional(text) })),
  }),
  (session) => session.sessionUid,
);

export const readRelayedMaterial = list(
  object<RelayedMaterial>({
    materialUid: text,
    fromPlayerUid: text,
    clientOperationId: text,
    text,
    receivedAtIso: text,
    kind: word(["note", "ledger"]),
    sessionUid: ifAbsent(nullable(text), () => null),
  }),
);

interface WithSessions {
  sessions: readonly CampaignSession[];
}

export function sessionOf(
  campaign: WithSessions,
  sessionUid: string | null | undefined,
): CampaignSession | null {
  return campaign.sessions.find((session) => session.sessionUid === sessionUid) ?? null;
}

/** The latest session that has not ended. */
export function openSession(campaign: WithSessions): CampaignSession | null {
  return campaign.sessions.findLast((session) => session.endedAtIso === undefined) ?? null;
}

function changeSession<Holder extends WithSessions>(
  campaign: Holder,
  sessionUid: string | null | undefined,
  change: (session: CampaignSession) => CampaignSession,
): Holder {
  const sessions = replaceIn(campaign.sessions, (session) => session.sessionUid === sessionUid, change);
  return sessions === campaign.sessions ? campaign : { ...campaign, sessions };
}

/**
 * A session that the campaign holds already is left as it is. A fight outside of any session leaves its loot and awards
 * to the next one, and to no other.
 */
export function startSession<Holder extends WithSessions & { lootOpen?: LootOpen }>(
  campaign: Holder,
  sessionUid: string,
  atIso: string,
): Holder {
  if (sessionOf(campaign, sessionUid)) return campaign;
  const number = Math.max(0, ...campaign.sessions.map((session) => session.number)) + 1;
  const session = { sessionUid, number, startedAtIso: atIso, sceneUidsPlayed: [], activity: [] };
  const lootOpen = campaign.lootOpen && { sessionUid, ...campaign.lootOpen };
  return { ...campaign, sessions: [...campaign.sessions, session], ...(lootOpen && { lootOpen }) };
}

const LONGEST_EVENING_MS = 24 * 3600 * 1000;

/** An evening that nobody ended was over with its last line. It did not last until the next one, a week later. */
function endOf({ startedAtIso, activity }: CampaignSession, atIso: string): string {
  const isForgotten = Date.parse(atIso) - Date.parse(startedAtIso) > LONGEST_EVENING_MS;
  return isForgotten ? (activity.at(-1)?.atIso ?? startedAtIso) : atIso;
}

export function endSession<Holder extends WithSessions>(
  campaign: Holder,
  sessionUid: string,
  atIso: string,
): Holder {
  return changeSession(campaign, sessionUid, (session) =>
    patched(session, { endedAtIso: session.endedAtIso ?? endOf(session, atIso) }),
  );
}

/** Nothing is written outside a session, and no line twice. */
export function addJournalLine<Holder extends WithSessions>(
  campaign: Holder,
  sessionUid: string | null | undefined,
  line: JournalLine,
): Holder {
  return changeSession(campaign, sessionUid, (session) =>
    session.activity.some(({ lineUid }) => lineUid === line.lineUid)
      ? session
      : { ...session, activity: [...session.activity, line] },
  );
}

export function markScenePlayed<Holder extends WithSessions>(
  campaign: Holder,
  sessionUid: string | null,
  sceneUid: string,
): Holder {
  return changeSession(campaign, sessionUid, (session) =>
    session.sceneUidsPlayed.includes(sceneUid)
      ? session
      : { ...session, sceneUidsPlayed: [...session.sceneUidsPlayed, sceneUid] },
  );
}

export function setRecap<Holder extends WithSessions>(
  campaign: Holder,
  sessionUid: string,
  recap: Recap | undefined,
): Holder {
  return changeSession(campaign, sessionUid, (session) => withOptional(session, "recap", recap));
}
