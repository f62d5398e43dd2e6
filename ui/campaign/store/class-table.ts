/** How the players' characters grow at the table: what each player sees of their sheet, sent and asked for. */
import { patched, replaceIn } from "./lists.ts";
import {
  distinctTexts,
  filled,
  flag,
  list,
  nullable,
  object,
  optional,
  optionalList,
  text,
  where,
  whole,
  word,
} from "../../../common/strict-readers.ts";

/** The parts of a class sheet that its player is shown. */
export interface Exposure {
  level: boolean;
  progression: boolean;
  proficiencies: boolean;
  unmadeChoices: boolean;
  stats: boolean;
}

/**
 * The reader keys these rows by character and assignment together, so one character can have a row
 * for each of several assignments. `fromLevel` and `changedAtIso` may be missing.
 */
export interface RecordedLevel {
  characterUid: string;
  assignmentId: string;
  level: number;
  fromLevel?: number;
  changedAtIso?: string;
}

/**
 * The tuple feeds both the `ShareLevel` type and the reader's check of `sharedAt`, so a level
 * added here is accepted by both at once.
 */
export const SHARE_LEVELS = ["name", "general", "full"] as const;
export type ShareLevel = (typeof SHARE_LEVELS)[number];

/** A player chose an entry that they may not read yet. */
export interface AccessRequest {
  requestUid: string;
  characterId: string;
  assignmentId: string;
  featureId: string;
  entryId: string;
  requestedBy: string;
  requestedAt: string;
  status: "open" | "refused" | "shared";
  /**
   * Present exactly when `status` is "shared": the reader turns down a shared request without it,
   * and equally an open or refused one that carries it. Code that changes the status has to set or
   * drop this in the same step.
   */
  sharedAt?: ShareLevel;
  answeredAt?: string;
}

export interface ReceivedChoice {
  receivedUid: string;
  fromPlayerUid: string;
  characterId: string;
  assignmentId: string;
  featureId: string;
  entryIds: readonly string[];
  values: readonly string[];
  receivedAt: string;
  /**
   * Null is a valid value, but the member itself is not declared optional.
   */
  sessionUid: string | null;
  status: "waiting" | "saved" | "set-aside";
  answeredAt?: string;
}

export interface WholeShare {
  playerUid: string;
  objectUid: string;
  grantedAtIso: string;
}

export interface ClassTable {
  exposures: readonly { characterUid: string; exposure: Exposure }[];
  hiddenChoiceTypes: readonly string[];
  recordedLevels: readonly RecordedLevel[];
  requests: readonly AccessRequest[];
  received: readonly ReceivedChoice[];
  /**
   * Unlike the other lists this one may be absent, so code that reads it has to allow for
   * undefined.
   */
  wholeShares?: readonly WholeShare[];
}

/**
 * Rows that a single uid cannot tell apart are keyed by a JSON array of two. Joining the texts
 * directly would let "ab" with "c" and "a" with "bc" give the same key.
 */
export const readClassTable = object<ClassTable>({
  exposures: list(
    object<ClassTable["exposures"][number]>({
      characterUid: filled,
      exposure: object<Exposure>({
        level: flag,
        progression: flag,
        proficiencies: flag,
        unmadeChoices: flag,
        stats: flag,
      }),
    }),
    (row) => row.characterUid,
  ),
  hiddenChoiceTypes: distinctTexts,
  recordedLevels: list(
    object<RecordedLevel>({
      characterUid: filled,
      assignmentId: text,
      level: whole,
      fromLevel: optional(whole),
      changedAtIso: optional(text),
    }),
    (row) => JSON.stringify([row.characterUid, row.assignmentId]),
  ),
  requests: list(
    where(
      object<AccessRequest>({
        requestUid: filled,
        characterId: text,
        assignmentId: text,
        featureId: text,
        entryId: text,
        requestedBy: text,
        requestedAt: text,
        status: word(["open", "refused", "shared"]),
        sharedAt: optional(word(SHARE_LEVELS)),
        answeredAt: optional(text),
      }),
      ({ status, sharedAt }) => (status === "shared") === (sharedAt !== undefined),
      "does not say truly how much was shared",
    ),
    (request) => request.requestUid,
  ),
  received: list(
    object<ReceivedChoice>({
      receivedUid: filled,
      fromPlayerUid: text,
      characterId: text,
      assignmentId: text,
      featureId: text,
      entryIds: list(text),
      values: list(text),
      receivedAt: text,
      sessionUid: nullable(text),
      status: word(["waiting", "saved", "set-aside"]),
      answeredAt: optional(text),
    }),
    (choice) => choice.receivedUid,
  ),
  wholeShares: optionalList(
    object<WholeShare>({ playerUid: filled, objectUid: filled, grantedAtIso: text }),
    (share) => JSON.stringify([share.playerUid, share.objectUid]),
  ),
});

interface WithClassTable {
  classTable?: ClassTable;
}

/**
 * One object stands in for every campaign that has no table, so a change must build a new table
 * and never write into this one.
 */
const NOTHING_RECORDED: ClassTable = {
  exposures: [],
  hiddenChoiceTypes: [],
  recordedLevels: [],
  requests: [],
  received: [],
};

/** A player sees their own class sheet. Its numbers are fields of the entry, and those wait for the game master. */
export const DEFAULT_EXPOSURE: Exposure = {
  level: true,
  progression: true,
  proficiencies: true,
  unmadeChoices: true,
  stats: false,
};

export function classTableOf(campaign: WithClassTable): ClassTable {
  return campaign.classTable ?? NOTHING_RECORDED;
}

/**
 * Applies `change` and compares by identity: handing back the very table it was given means
 * nothing changed, and the campaign comes back as it was, still without a table if it had none. An
 * equal copy counts as a change.
 */
export function changeClassTable<Holder extends WithClassTable>(
  campaign: Holder,
  change: (table: ClassTable) => ClassTable,
): Holder {
  const before = classTableOf(campaign);
  const classTable = change(before);
  return classTable === before ? campaign : { ...campaign, classTable };
}

/**
 * A null or undefined uid matches no row and so gets the default, as does a character without a
 * row.
 */
export function exposureOf(campaign: WithClassTable, characterUid: string | null | undefined): Exposure {
  const row = classTableOf(campaign).exposures.find((other) => other.characterUid === characterUid);
  return row?.exposure ?? DEFAULT_EXPOSURE;
}

/**
 * Replaces the character's row or adds the first one. The row goes to the end: setting A in [A, B]
 * gives [B, A]. A new campaign results even when the exposure is equal to the old one.
 */
export function setExposure<Holder extends WithClassTable>(
  campaign: Holder,
  characterUid: string,
  exposure: Exposure,
): Holder {
  return changeClassTable(campaign, (table) => ({
    ...table,
    exposures: [
      ...table.exposures.filter((row) => row.characterUid !== characterUid),
      { characterUid, exposure },
    ],
  }));
}

export function removeWholeShares<Holder extends WithClassTable>(
  campaign: Holder,
  matches: (share: WholeShare) => boolean,
): Holder {
  // The `some` test comes first because `filter` always builds a new array, which would pass for a
  // change even with nothing removed. `matches` can run twice on a share, so it should answer the
  // same both times. Removing the last share leaves an empty list.
  return changeClassTable(campaign, (table) =>
    table.wholeShares?.some(matches)
      ? { ...table, wholeShares: table.wholeShares.filter((share) => !matches(share)) }
      : table,
  );
}

/** Players' choices name an entry by its id. */
export function renameChosenEntry<Holder extends WithClassTable>(
  campaign: Holder,
  fromId: string,
  toId: string,
): Holder {
  // A request names one entry, while a received choice may name several, so there each occurrence
  // is swapped in its place: renaming "a" to "c" turns ["a", "b"] into ["c", "b"]. The choice's
  // `values` stay as they are.
  return changeClassTable(campaign, (table) =>
    patched(table, {
      requests: replaceIn(
        table.requests,
        ({ entryId }) => entryId === fromId,
        (request) => ({ ...request, entryId: toId }),
      ),
      received: replaceIn(
        table.received,
        ({ entryIds }) => entryIds.includes(fromId),
        (choice) => ({ ...choice, entryIds: choice.entryIds.map((id) => (id === fromId ? toId : id)) }),
      ),
    }),
  );
}
