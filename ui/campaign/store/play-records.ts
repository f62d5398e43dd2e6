/** The smaller records that a campaign gathers in play: its date, quests, awards and entry bindings. */
import {
  byKind,
  distinctTexts,
  filled,
  flag,
  list,
  notBlank,
  object,
  optional,
  optionalList,
  text,
  where,
  whole,
  word,
} from "../../../common/strict-readers.ts";

/**
 * A date in the campaign's own calendar, which WorldClock names by id.
 */
export interface CampaignDay {
  year: number;
  /** From 0. */
  monthIndex: number;
  day: number;
}

export interface SessionMark {
  sessionUid: string;
  /**
   * Either end can be missing, for instance while a session is still going on.
   */
  began?: CampaignDay;
  ended?: CampaignDay;
}

export interface WorldClock {
  calendarId: string;
  now: CampaignDay;
  marks?: readonly SessionMark[];
}

/**
 * Checks for whole numbers only. Whether the calendar has such a month or day is not tested here.
 */
const readDay = object<CampaignDay>({ year: whole, monthIndex: whole, day: whole });

export const readWorldClock = object<WorldClock>({
  calendarId: filled,
  now: readDay,
  marks: optionalList(
    object<SessionMark>({ sessionUid: filled, began: optional(readDay), ended: optional(readDay) }),
    (mark) => mark.sessionUid,
  ),
});

/**
 * The type and the reader are both made from this list, so a status added here is accepted by
 * both.
 */
export const QUEST_STATUSES = ["active", "completed", "failed", "abandoned"] as const;
export type QuestStatus = (typeof QUEST_STATUSES)[number];
type ObjectiveState = "open" | "done";

/**
 * One step in a quest's history. Each kind has a time and perhaps a session; the other members
 * depend on `kind`, so test that before reading them.
 */
export type QuestChange = { atIso: string; sessionUid?: string } & (
  | { kind: "added" }
  | { kind: "status"; from: QuestStatus; to: QuestStatus }
  | { kind: "objective"; objectiveId: string; from: ObjectiveState; to: ObjectiveState }
);

export interface CampaignQuest {
  /** The object uid of the Quest entry, which holds its name and objectives. */
  questUid: string;
  /** The name last seen, for when the entry is gone. */
  name?: string;
  status: QuestStatus;
  /**
   * Ids of finished objectives, each at most once. One that is not listed is open.
   */
  objectivesDone: readonly string[];
  /**
   * A blank note is refused when read, so leave the member out instead of storing an empty text.
   */
  note?: string;
  changes: readonly QuestChange[];
}

/**
 * Spread into the reader of each kind of change, to match the part that all the kinds share.
 */
const WHEN = { atIso: text, sessionUid: optional(text) };
const readStatus = word(QUEST_STATUSES);
const readObjectiveState = word(["open", "done"]);

/**
 * A campaign without quests may leave the whole log out. Each change is read by its kind, so a
 * status change must carry two known statuses and an objective change two objective states.
 */
export const readQuestLog = optionalList(
  object<CampaignQuest>({
    questUid: filled,
    name: optional(text),
    status: readStatus,
    objectivesDone: distinctTexts,
    note: optional(notBlank),
    changes: list(
      byKind<QuestChange>({
        added: object({ ...WHEN, kind: word(["added"]) }),
        status: object({ ...WHEN, kind: word(["status"]), from: readStatus, to: readStatus }),
        objective: object({
          ...WHEN,
          kind: word(["objective"]),
          objectiveId: text,
          from: readObjectiveState,
          to: readObjectiveState,
        }),
      }),
    ),
  }),
  (quest) => quest.questUid,
);

export interface AwardRecipient {
  playerUid: string;
  /**
   * Left out when the award went to a player without naming a character.
   */
  characterUid?: string;
}

export interface Award {
  awardUid: string;
  kind: "xp" | "milestone";
  /** Of experience points; a milestone has none. */
  amount?: number;
  /**
   * Never empty once read. An award to the party also has to list its recipients.
   */
  to: readonly AwardRecipient[];
  toParty: boolean;
  note?: string;
  encounterUid?: string;
  sessionUid?: string;
  atIso: string;
}

/**
 * The awards themselves, from which no total is stored here, and whether players may see them.
 */
export interface Progress {
  awards: readonly Award[];
  shownToPlayers: boolean;
}

/**
 * Two rules go beyond the single members. Somebody must be named, and the amount must fit the
 * kind: "xp" with 300 passes, "xp" with 0 or with no amount fails, and a "milestone" fails as soon
 * as it has an amount.
 */
const readAward = where(
  object<Award>({
    awardUid: filled,
    kind: word(["xp", "milestone"]),
    amount: optional(whole),
    to: where(
      list(
        object<AwardRecipient>({ playerUid: filled, characterUid: optional(filled) }),
        (to) => to.playerUid,
      ),
      (recipients) => recipients.length > 0,
      "names nobody",
    ),
    toParty: flag,
    note: optional(notBlank),
    encounterUid: optional(filled),
    sessionUid: optional(filled),
    atIso: filled,
  }),
  ({ kind, amount }) => (kind === "xp" ? amount !== undefined && amount > 0 : amount === undefined),
  "has an amount that does not fit its kind",
);

export const readProgress = object<Progress>({
  awards: list(readAward, (award) => award.awardUid),
  shownToPlayers: flag,
});

/** Where an object uid was last seen. The last two are set while Tavro itself moves the entry. */
export interface EntryBinding {
  objectUid: string;
  /**
   * Part of the place, like the path: the same path under another type counts as a different
   * entry.
   */
  entryType: string;
  path: string;
  /**
   * The path to which an announced move leads; `path` stays the old one until the entry is seen
   * there.
   */
  movingTo?: string;
  /**
   * When the move was announced. It is refused without `movingTo`, as a time alone says nothing.
   */
  movingSince?: string;
}

/**
 * The check runs one way: a target without a time is accepted. Reconciling then forgets that move
 * if it finds the entry still at its old path.
 */
export const readBindings = optionalList(
  where(
    object<EntryBinding>({
      objectUid: filled,
      entryType: filled,
      path: filled,
      movingTo: optional(filled),
      movingSince: optional(filled),
    }),
    ({ movingTo, movingSince }) => movingSince === undefined || movingTo !== undefined,
    "has a time for a move that it does not name",
  ),
  (binding) => binding.objectUid,
);
