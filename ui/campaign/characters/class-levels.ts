/** The classes of the players' characters as the game master follows them. Levels themselves are set in the world. */
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { entryIdOf, isClassChoice, typeOffered } from "../../store/rules/classes/class-data.ts";
import { applyingFeatures, evaluateClasses } from "../../store/rules/classes/class-evaluation.ts";
import { choiceFeatureLabel } from "../../store/rules/classes/classes.ts";
import { type CampaignWorldFacts, entryLabel } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { type AccessRequest, changeClassTable, classTableOf } from "../store/class-table.ts";
import { addJournalLine } from "../store/sessions.ts";
import type { Moment } from "../store/uids.ts";

/**
 * A missing or unknown uid gives an empty list, so callers need no check of their own. Each call
 * evaluates the character's classes afresh, so keep the result where it is needed twice.
 */
function classesOf(facts: CampaignWorldFacts, characterUid: string | undefined) {
  const row = facts.characters.get(characterUid ?? "");
  return row ? evaluateClasses(row.entry, facts.ctx).assignments : [];
}

/**
 * Players without a character add nothing, and a character that two players share counts once.
 * Without the Set, one level change of a shared character would be found, and written into the
 * journal, twice.
 */
const charactersOf = (campaign: Campaign) => [
  ...new Set(campaign.players.flatMap((player) => player.primaryEntryUid ?? [])),
];

type ChoicePlace = Pick<AccessRequest, "characterId" | "assignmentId" | "featureId">;

/** Where in a character's classes a choice stands. */
export function placeOfChoice(row: ChoicePlace, facts: CampaignWorldFacts) {
  // Each of the three lookups may come up empty: the character, its assignment, the feature within
  // it. The fallbacks in the result keep the sentences readable in that case, such as “a class
  // choice” at “a class”.
  const character = facts.characters.get(row.characterId);
  const held =
    character &&
    evaluateClasses(character.entry, facts.ctx).assignments.find(
      ({ assignment }) => assignment.id === row.assignmentId,
    );
  // Searches all levels of the class, including those the character has not reached, so a choice
  // that lies above the present level still gets its label. Only isReached tells the two apart.
  const found = held?.levels
    .flatMap(({ features }) => features)
    .find(({ feature }) => feature.id === row.featureId);
  const feature = found && isClassChoice(found.feature) ? found.feature : null;
  // This compares by object identity, so it relies on applyingFeatures handing back the very
  // feature objects that stand in held.levels. Copies would make every choice look unreached.
  const isReached = Boolean(held && found && applyingFeatures(held).includes(found));
  return {
    characterName: character ? entryLabel(character) : null,
    where: held && found ? `${held.className} level ${found.levelNumber}` : "a class",
    featureLabel: feature ? choiceFeatureLabel(feature, facts.ctx.enumLists) : "a class choice",
    feature,
    /** The character has its level. */
    isReached,
    isOutstanding: isReached && found!.outstanding,
  };
}

/**
 * The entry that a player chose, as they were offered it. When the class no longer has the choice, an id that several
 * entries share means none of them.
 */
export function entryChosen(
  place: ChoicePlace,
  entryId: string,
  facts: CampaignWorldFacts,
): LoadedEntry | undefined {
  const { feature } = placeOfChoice(place, facts);
  // While the choice still exists, the type it offers settles which entry is meant when entries of
  // different types share an id.
  if (feature) return findEntryById(facts.rows, entryId, typeOffered(feature));
  // With the choice gone nothing narrows the type. One entry under the id is taken; two under the
  // same id give undefined, since picking either could be wrong.
  const rows = entryIndexOf(facts.rows).byId.get(entryId) ?? [];
  return rows.length === 1 ? rows[0] : undefined;
}

/**
 * Found by unrecordedLevelChanges and stored by recordLevelChanges. The two names travel along
 * only for the journal sentence and are not kept in the record.
 */
export interface LevelChange {
  characterUid: string;
  assignmentId: string;
  characterName: string;
  className: string;
  /** Null at the first sighting. */
  from: number | null;
  to: number;
}

/**
 * Compares the world with the record and writes nothing. A class recorded at 3 that now stands at
 * 5 gives one change from 3 to 5; once that is recorded, the next call gives none.
 */
export function unrecordedLevelChanges(campaign: Campaign, facts: CampaignWorldFacts): LevelChange[] {
  const { recordedLevels } = classTableOf(campaign);
  return charactersOf(campaign).flatMap((characterUid) => {
    const classes = classesOf(facts, characterUid);
    return classes.flatMap((held) => {
      const {
        assignment: { id: assignmentId },
        className,
        level: to,
      } = held;
      // A file edited by hand may hold one id twice; the two would take turns at being the recorded one for ever.
      if (
        classes.find(({ assignment }) => assignment.id === assignmentId) !== held ||
        !Number.isSafeInteger(to)
      )
        return [];
      // Null, not 0, stands for “never recorded”. A recorded level 0 survives the ?? operator, and
      // null can't equal the integer in to, so a first sighting is always reported.
      const from =
        recordedLevels.find((row) => row.characterUid === characterUid && row.assignmentId === assignmentId)
          ?.level ?? null;
      // The assertion holds because classesOf returns classes only for a uid that it found in this
      // same map.
      const characterName = entryLabel(facts.characters.get(characterUid)!);
      return from === to ? [] : [{ characterUid, assignmentId, characterName, className, from, to }];
    });
  });
}

export function recordLevelChanges(
  before: Campaign,
  changes: readonly LevelChange[],
  { atIso, sessionUid }: Moment,
): Campaign {
  // Each step works on the campaign that the step before returned, so several changes add up, all
  // under the same moment. With no changes the campaign given comes back itself.
  return changes.reduce((campaign, { characterUid, assignmentId, characterName, className, from, to }) => {
    // A first sighting is stored without fromLevel and changedAtIso. The player's sheet looks for
    // exactly these two when it announces a rise, so a class seen for the first time is not
    // announced.
    const record = {
      characterUid,
      assignmentId,
      level: to,
      ...(from !== null && { fromLevel: from, changedAtIso: atIso }),
    };
    const recorded = changeClassTable(campaign, (table) => {
      const { recordedLevels: rows } = table;
      const index = rows.findIndex(
        (row) => row.characterUid === characterUid && row.assignmentId === assignmentId,
      );
      // Keeps one row for each pair of character and assignment. Both branches build a new array,
      // so the campaign passed in stays as it was.
      return { ...table, recordedLevels: index < 0 ? [...rows, record] : rows.with(index, record) };
    });
    // A character who joins at level 5 has not risen to it, so the first sighting stays out of the
    // journal.
    if (from === null) return recorded;
    const text = `${characterName} ${to > from ? "rose" : "fell"} to ${className} ${to}.`;
    // The uid joins character, assignment, level and time, so two classes that change at the same
    // moment still get separate lines.
    return addJournalLine(recorded, sessionUid, {
      lineUid: ["class-level", characterUid, assignmentId, to, atIso].join(":"),
      atIso,
      text,
    });
  }, before);
}

export function classRowOf(
  facts: CampaignWorldFacts,
  characterUid: string | undefined,
): { classLine: string | null; waiting: number } {
  const classes = classesOf(facts, characterUid);
  // A level 3 and a level 2 class read like “Fighter 3 / Wizard 2”. A character without classes
  // gets null, not an empty text.
  return {
    classLine: classes.map(({ className, level }) => `${className} ${level}`).join(" / ") || null,
    waiting: classes.flatMap(applyingFeatures).filter(({ outstanding }) => outstanding).length,
  };
}

export function characterLevelLink(
  facts: CampaignWorldFacts,
  characterUid: string,
): { address: string; label: string } | null {
  const row = facts.characters.get(characterUid);
  if (!row) return null;
  const route = entryRoute(row.entry.id, row.type);
  const classes = classesOf(facts, characterUid);
  if (classes.length === 0) return { address: route, label: `Open ${entryLabel(row)}` };
  // Assignments that came through another assignment are left out. Only when exactly one remains
  // does the link point at it; with two, the address opens the character and leaves the pick to
  // the reader.
  const own = classes.filter(({ assignment }) => assignment.via_assignment === undefined);
  // The route may carry a query already, so the parameter is joined with & in that case and with ?
  // otherwise.
  const level =
    own.length === 1
      ? `${route.includes("?") ? "&" : "?"}level=${encodeURIComponent(own[0]!.assignment.id)}`
      : "";
  return { address: route + level, label: "Level up…" };
}

/** The entry types that the characters' classes offer to choose from. */
export function choiceEntryTypes(campaign: Campaign, facts: CampaignWorldFacts): string[] {
  // Takes in levels that are not reached yet, so the list also holds types that will be offered
  // only later.
  const types = charactersOf(campaign)
    .flatMap((characterUid) => classesOf(facts, characterUid))
    .flatMap(({ levels }) => levels.flatMap(({ features }) => features))
    .flatMap(({ feature }) => {
      // A choice by type names its type directly. A choice among listed entries has each link
      // looked up for the type of what it finds, and links that find nothing are filtered out at
      // the end.
      if (feature.type === "choose_type") return [feature.entry_type];
      return feature.type === "choose_entries"
        ? feature.options.map((link) => findEntryById(facts.rows, entryIdOf(link))?.type ?? "")
        : [];
    });
  return [...new Set(types)].filter(Boolean);
}
