/** A player's own class sheet, as it travels to them. It names no entry that they may not know. */
import { playerAudience } from "../../../common/campaign/audiences.ts";
import type {
  ChoiceCandidate,
  FeatureLine,
  PendingChoice,
  SharedCharacter,
  SharedRequest,
} from "../../../common/campaign/shared-payload.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import { choiceOptions, entriesOffered, statNumberText } from "../../editors/classes/class-sheet.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  type ClassEntryChoice,
  classIdOf,
  entryIdOf,
  isClassChoice,
  isValueChoice,
  readClassRows,
  typeOffered,
} from "../../store/rules/classes/class-data.ts";
import {
  applyingFeatures,
  type ClassEvaluation,
  evaluateClasses,
  type EvaluatedFeature,
  type EvaluatedStat,
  grantedValues,
} from "../../store/rules/classes/class-evaluation.ts";
import { choiceFeatureLabel } from "../../store/rules/classes/classes.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { proseForAudience } from "../audience/entry-projection.ts";
import { type Viewer, viewerOf } from "../audience/object-reach.ts";
import { playerOf } from "../audience/roster.ts";
import type { Source } from "../audience/share-source.ts";
import { type CampaignWorldFacts, entryLabel, sourceInputOf } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { classTableOf, exposureOf } from "../store/class-table.ts";
import { accessFor, type AccessOf, characterToken, needsAccess, optionToken } from "./access-levels.ts";
import { entryChosen } from "./class-levels.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * What the functions below share for one player and one character. sheetContext has checked that
 * facts.characters holds characterUid, and the non-null lookups further down depend on that; build
 * a context only through it.
 */
export interface PlayerSheetContext {
  campaign: Campaign;
  playerUid: string;
  characterUid: string;
  facts: CampaignWorldFacts;
  source: Source;
  viewer: Viewer;
  access: AccessOf;
}

/**
 * Gives null for a player without a character, for a character that the world lacks, and for one
 * whose entry is not in the source. Callers must then send no sheet.
 */
export function sheetContext(
  campaign: Campaign,
  playerUid: string,
  facts: CampaignWorldFacts,
  source: Source,
): PlayerSheetContext | null {
  const characterUid = playerOf(campaign, playerUid)?.primaryEntryUid ?? "";
  const character = facts.characters.get(characterUid);
  // The source has judged whether the uid still means this very entry.
  if (!character || !source.entries.some(({ fields }) => fields === character.entry)) return null;
  const viewer = viewerOf(campaign, playerAudience(playerUid));
  return {
    campaign,
    playerUid,
    characterUid,
    facts,
    source,
    viewer,
    access: accessFor(campaign, playerUid, source, facts),
  };
}

/** A class names its options and gifts to whoever takes it, unless they are spoilers or of a type that is kept back. */
function nameFor({ campaign, viewer, access }: PlayerSheetContext, row: LoadedEntry): string | null {
  // Two ways lead to a name. Either the entry's spoiler level is within the player's threshold and
  // its type is not on the hidden list, or the player has been given access to it, if only to the
  // name. Access therefore outweighs both other tests.
  const isOpen =
    spoilerVisible(sourceInputOf(row).spoilerLevel, viewer.threshold) &&
    !classTableOf(campaign).hiddenChoiceTypes.includes(row.type);
  return isOpen || access(row) !== "none" ? entryLabel(row) : null;
}

/**
 * Links that find no entry and entries that may not be named drop out in silence, so the result
 * can be shorter than the links. Count the links themselves where the number matters.
 */
const namesFor = (context: PlayerSheetContext, links: readonly unknown[], type?: string) =>
  links.flatMap((link) => {
    const row = findEntryById(context.facts.rows, entryIdOf(link), type);
    return (row && nameFor(context, row)) ?? [];
  });

/** A link may stand in the name of a stat or in a question, too. */
const wordsFor = ({ source, viewer }: PlayerSheetContext, text: string): string =>
  proseForAudience(text, source, viewer);

function describeFeatureForPlayer(
  context: PlayerSheetContext,
  held: EvaluatedFeature,
  state: ClassEvaluation,
): FeatureLine[] {
  // The result is a list so that a feature can yield no line at all. An empty one is how a gift
  // with nothing nameable in it stays unmentioned.
  const { feature, answer } = held;
  const { ctx } = context.facts;
  // Only the label is projected for the player here. The detail goes out as it is given, so prose
  // has to be projected by the caller first, as the text case does. A blank detail is left out of
  // the line.
  const line = (name: string, detail: string) => {
    const label = wordsFor(context, name);
    return [detail === "" ? { label } : { label, detail }];
  };
  // No names means no line. A bare “Gains” would tell the player that something is being kept from
  // them.
  const gains = (names: string[]) => (names.length === 0 ? [] : line("Gains", names.join(", ")));
  switch (feature.type) {
    case "text":
      return line(feature.name, proseForAudience(feature.description, context.source, context.viewer));
    case "affect_stat": {
      // A stat that the evaluation lacks, or one with a blank label, falls back to words made from
      // its key.
      const label =
        state.stats.find(({ key }) => key === feature.stat)?.def.label || humanizeLabel(feature.stat);
      // The whole change stands in the label, such as “Strength +2”, “Strength −1” or “Strength
      // set to 15”, so the detail stays blank.
      return line(`${label} ${{ set: "set to ", add: "+", subtract: "−" }[feature.op]}${feature.value}`, "");
    }
    case "grant_entries":
      return gains(namesFor(context, feature.entries));
    case "add_enum_values":
      return gains(grantedValues(held, ctx).map(({ value }) => value));
    case "choose_entries":
    case "choose_type":
    case "choose_enum_values":
    case "choose_from_list": {
      const { entries = [], values = [] } = answer ?? {};
      const chosen = [...namesFor(context, entries, typeOffered(feature)), ...values].join(", ");
      // The test counts the stored answers, not the names that survived. With one pick that may
      // not be named, chosen is blank and the line shows the label alone; testing chosen instead
      // would claim “Not chosen yet” for a choice that was made.
      return line(
        choiceFeatureLabel(feature, ctx.enumLists),
        entries.length + values.length === 0 ? "Not chosen yet" : chosen,
      );
    }
  }
}

/**
 * The cap comes after the filter by name, so entries that the player may not see use up none of
 * the 500 places. Anything beyond it is cut without notice.
 */
const MOST_CANDIDATES = 500;
/**
 * Full and general access share one word, so a player is not told that there is more to an entry
 * than they can read.
 */
const ACCESS_WORD = { full: "readable", general: "readable", name: "name-only", none: "unshared" } as const;

/**
 * The loaded row is for use on this side and holds the whole entry. Only the candidate is made to
 * travel, which is why pendingChoices strips the row off before it builds the sheet.
 */
export function choiceCandidatesForPlayer(
  context: PlayerSheetContext,
  feature: ClassEntryChoice,
): { row: LoadedEntry; candidate: ChoiceCandidate }[] {
  const { campaign, characterUid, facts, access } = context;
  return entriesOffered(feature, facts.rows)
    .filter((row) => nameFor(context, row) !== null)
    .slice(0, MOST_CANDIDATES)
    .map((row) => {
      const kind = facts.typeNames.get(row.type) ?? humanizeLabel(row.type);
      // The candidate carries this token and not the entry's id. Character and feature go into it
      // along with the entry.
      const option = optionToken(campaign, characterUid, feature.id, row.entry.id);
      return { row, candidate: { option, name: entryLabel(row), kind, access: ACCESS_WORD[access(row)] } };
    });
}

function pendingChoices(context: PlayerSheetContext, state: ClassEvaluation): PendingChoice[] {
  const { campaign, characterUid, facts } = context;
  // Narrowed to the character, not to the player, so with a shared character an answer sent by one
  // player also shows as sent to the other.
  const received = classTableOf(campaign).received.filter((row) => row.characterId === characterUid);
  return state.assignments.flatMap((held) =>
    applyingFeatures(held).flatMap(({ feature, outstanding, levelNumber }) => {
      // Lists what is still to be chosen at levels the character has. Settled choices, and
      // features that ask for nothing, are left out.
      if (!outstanding || !isClassChoice(feature)) return [];
      // Both ids are needed, since one feature id may turn up under more than one of the
      // character's assignments.
      const own = received.filter(
        (row) => row.assignmentId === held.assignment.id && row.featureId === feature.id,
      );
      // Saved and set-aside rows both count as answered. Of two rows sent, one set aside and one
      // waiting, the sheet gets answered 1 and sent true; when neither waits any longer, sent is
      // left out.
      const answered = own.filter(({ status }) => status !== "waiting").length;
      // A stored count below 1 is sent as 1, so an outstanding choice asks for at least one thing.
      // Value choices carry values and entry choices carry candidates, never both.
      return {
        assignment: held.assignment.id,
        feature: feature.id,
        className: held.className,
        level: levelNumber,
        label: wordsFor(context, choiceFeatureLabel(feature, facts.ctx.enumLists)),
        count: Math.max(1, feature.count),
        ...(isValueChoice(feature)
          ? { values: choiceOptions(feature, facts.ctx, facts.rows).map(({ value }) => value) }
          : { candidates: choiceCandidatesForPlayer(context, feature).map(({ candidate }) => candidate) }),
        ...(answered < own.length && { sent: true as const }),
        ...(answered > 0 && { answered }),
      };
    }),
  );
}

/** The latest rise, for as long as the class still stands at that level. */
function raisedLevelNotice(
  { campaign, characterUid }: PlayerSheetContext,
  state: ClassEvaluation,
): Pick<SharedCharacter, "raised"> {
  // Falls and first sightings drop out: without fromLevel the level is compared with itself, which
  // is not greater. The ISO times are then sorted as text with the newest first, which works as
  // long as they share one format.
  const latest = classTableOf(campaign)
    .recordedLevels.filter(
      (row) =>
        row.characterUid === characterUid && row.changedAtIso && row.level > (row.fromLevel ?? row.level),
    )
    .toSorted((one, other) => byCodeUnits(other.changedAtIso!, one.changedAtIso!))[0];
  // If the class has since moved to another level or is gone from what this player sees, no notice
  // is sent, and an older rise of another class does not take its place.
  const held = state.assignments.find(
    ({ assignment, level }) => assignment.id === latest?.assignmentId && level === latest.level,
  );
  return held
    ? { raised: { className: held.className, level: held.level, atIso: latest!.changedAtIso! } }
    : {};
}

/**
 * Counts the last rows of the stored list. It is applied before shares that were taken back are
 * dropped, so fewer than 12 may appear even when older requests exist.
 */
const REQUESTS_SHOWN = 12;

function playerRequestsOnSheet(context: PlayerSheetContext): Pick<SharedCharacter, "requests"> {
  const requests = classTableOf(context.campaign)
    .requests.filter(
      ({ requestedBy, characterId }) =>
        requestedBy === context.playerUid && characterId === context.characterUid,
    )
    .slice(-REQUESTS_SHOWN)
    .flatMap((request): SharedRequest[] => {
      const { entryId, sharedAt, answeredAt, requestedAt } = request;
      // An open request reads as waiting. An answered one whose sharedAt is "name" reads as
      // name-only, and any other keeps the status that is stored.
      const status =
        request.status === "open" ? "waiting" : sharedAt === "name" ? "name-only" : request.status;
      const row = entryChosen(request, entryId, context.facts);
      // What was taken back since is no longer among the things that they know.
      if (status === "shared" && (!row || needsAccess(context.access(row)))) return [];
      // A request whose entry is gone, or may not be named, keeps its line but carries no name.
      const name = row ? nameFor(context, row) : null;
      // An open request has no answer time yet and is dated by when it was asked.
      return [{ ...(name !== null && { name }), status, atIso: answeredAt ?? requestedAt }];
    });
  return requests.length > 0 ? { requests } : {};
}

function statText(context: PlayerSheetContext, { def, effective }: EvaluatedStat): string {
  if (typeof effective === "number") return statNumberText(def, effective);
  if (typeof effective === "boolean") return effective ? "Yes" : "No";
  // From here a single value is treated as a list of one, so lists and lone values take the same
  // path.
  const items: unknown[] = Array.isArray(effective) ? effective : [effective ?? ""];
  // Entry stats go through namesFor, so an entry that this player may not know leaves no trace in
  // the text.
  if (def.type === "entry" || def.type === "entry_list")
    return namesFor(context, items, def.entry_type).join(", ");
  // Items that project to blank text are dropped before the join, which would otherwise leave
  // stray commas.
  return items
    .flatMap((item) => proseForAudience(asText(item), context.source, context.viewer) || [])
    .join(", ");
}

/** A class that is a spoiler to this player, a curse say, is not on their sheet, and neither is what it gives. */
function evaluateForPlayer({ facts, characterUid, viewer, access }: PlayerSheetContext): ClassEvaluation {
  // Hidden classes are removed before the evaluation, not from its result. Stats, total level and
  // held values are sums over all classes, and a hidden class could not be picked out of them
  // afterwards.
  const { entry } = facts.characters.get(characterUid)!;
  // If the classes field as a whole is kept from this player, an empty entry is evaluated and the
  // sheet lists no class.
  const open = fieldVisible(entry, "classes", viewer.threshold) ? entry : {};
  // Passes a class that is within the spoiler threshold or that the player has access to. The list
  // of hidden choice types, which nameFor consults, plays no part here.
  const isKnown = ([id]: [string, unknown]) => {
    const row = findEntryById(facts.rows, id, "class");
    return (
      row && (spoilerVisible(sourceInputOf(row).spoilerLevel, viewer.threshold) || access(row) !== "none")
    );
  };
  // The context is cut down as well as the rows, so the evaluation has no hidden class to look up.
  const classes = new Map([...facts.ctx.classes].filter(isKnown));
  const rows = readClassRows(open);
  // A row without an id of its own is told by its place among all, which must not change with what is left out.
  const known = rows.filter(({ assignment }) => assignment && classes.has(classIdOf(assignment)));
  return evaluateClasses({ ...open, classes: known.map(({ stored }) => stored) }, { ...facts.ctx, classes });
}

/**
 * Puts the sheet together from one context and one evaluation. The exposure switches decide
 * section by section, and a section that is off is missing from the object, not sent empty.
 */
export function playerSheet(
  campaign: Campaign,
  playerUid: string,
  facts: CampaignWorldFacts,
  source: Source,
): SharedCharacter | null {
  const context = sheetContext(campaign, playerUid, facts, source);
  if (!context) return null;
  const { characterUid, viewer } = context;
  const row = facts.characters.get(characterUid)!;
  // Everything read from state below is already free of classes that this player may not know.
  // Evaluating the raw entry here would bring them back.
  const state = evaluateForPlayer(context);
  const shows = exposureOf(campaign, characterUid);
  // Gathers granted and chosen entries from the levels reached. Features with neither add nothing,
  // and a name that comes from two features is merged further down.
  const heldNames = state.assignments
    .flatMap(applyingFeatures)
    .flatMap(({ feature, answer }) =>
      feature.type === "grant_entries"
        ? namesFor(context, feature.entries)
        : namesFor(context, answer?.entries ?? [], typeOffered(feature)),
    );

  // Without the level switch a class is sent by name alone, and a total appears only with two or
  // more classes. A stat must pass for class_stats and for its own key. The player's requests are
  // added whatever the switches say.
  return {
    character: characterToken(campaign, playerUid, characterUid),
    name: entryLabel(row),
    classes: state.assignments.map(({ className, level }) =>
      shows.level ? { className, level } : { className },
    ),
    ...(shows.level && state.assignments.length > 1 && { totalLevel: state.totalLevel }),
    ...(shows.stats && {
      stats: state.stats
        .filter(({ key }) =>
          ["class_stats", key].every((field) => fieldVisible(row.entry, field, viewer.threshold)),
        )
        .map((stat) => ({ label: wordsFor(context, stat.def.label), value: statText(context, stat) })),
    }),
    ...(shows.proficiencies && {
      heldValues: [...state.heldValues].map(([listId, values]) => ({
        label: facts.ctx.enumLists.get(listId)?.name ?? humanizeLabel(listId),
        values: values.map(({ value }) => value),
      })),
    }),
    ...((shows.progression || shows.proficiencies) && {
      heldEntries: [...new Set(heldNames)].map((name) => ({ name })),
    }),
    ...(shows.progression && {
      progression: state.assignments.map(({ className, levels }) => ({
        className,
        levels: levels
          .filter(({ applies }) => applies)
          .map(({ number, features }) => ({
            level: number,
            features: features.flatMap((feature) => describeFeatureForPlayer(context, feature, state)),
          })),
      })),
    }),
    ...(shows.unmadeChoices && { choices: pendingChoices(context, state) }),
    ...(shows.level && raisedLevelNotice(context, state)),
    ...playerRequestsOnSheet(context),
  };
}
