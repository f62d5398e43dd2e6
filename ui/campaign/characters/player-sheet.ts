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
import { choiceOptions, statNumberText } from "../../editors/classes/class-sheet.ts";
import { findEntryById } from "../../store/entry-index.ts";
import {
  type ClassChoice,
  entryIdOf,
  isClassChoice,
  isValueChoice,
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
import { type CampaignWorldFacts, entryLabel } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { classTableOf, exposureOf } from "../store/class-table.ts";
import { accessFor, type AccessOf, characterToken, optionToken } from "./access-levels.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export interface PlayerSheetContext {
  campaign: Campaign;
  playerUid: string;
  characterUid: string;
  facts: CampaignWorldFacts;
  source: Source;
  viewer: Viewer;
  access: AccessOf;
}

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
    access: accessFor(campaign, playerUid, source),
  };
}

/** A class names its options and gifts to whoever takes it, unless they are spoilers or of a type that is kept back. */
function nameFor({ campaign, facts, viewer, access }: PlayerSheetContext, entryId: string): string | null {
  const entry = facts.entries.get(entryId);
  if (!entry) return null;
  const isOpen =
    spoilerVisible(entry.spoilerLevel, viewer.threshold) &&
    !classTableOf(campaign).hiddenChoiceTypes.includes(entry.type);
  return isOpen || access(entryId) !== "none" ? entry.name : null;
}

const namesFor = (context: PlayerSheetContext, links: readonly unknown[]) =>
  links.flatMap((link) => nameFor(context, entryIdOf(link)) ?? []);

function describeFeatureForPlayer(
  context: PlayerSheetContext,
  held: EvaluatedFeature,
  state: ClassEvaluation,
): FeatureLine[] {
  const { feature, answer } = held;
  const { ctx } = context.facts;
  const line = (label: string, detail: string) => [detail === "" ? { label } : { label, detail }];
  const gains = (names: string[]) => (names.length === 0 ? [] : line("Gains", names.join(", ")));
  switch (feature.type) {
    case "text":
      return line(feature.name, proseForAudience(feature.description, context.source, context.viewer));
    case "affect_stat": {
      const label =
        state.stats.find(({ key }) => key === feature.stat)?.def.label || humanizeLabel(feature.stat);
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
      const chosen = [...namesFor(context, entries), ...values].join(", ");
      return line(
        choiceFeatureLabel(feature, ctx.enumLists),
        entries.length + values.length === 0 ? "Not chosen yet" : chosen,
      );
    }
  }
}

const MOST_CANDIDATES = 500;
const ACCESS_WORD = { full: "readable", general: "readable", name: "name-only", none: "unshared" } as const;

export function choiceCandidatesForPlayer(
  context: PlayerSheetContext,
  feature: ClassChoice,
): { entryId: string; candidate: ChoiceCandidate }[] {
  const { campaign, characterUid, facts, access } = context;
  return choiceOptions(feature, facts.ctx, facts.rows)
    .filter(({ value }) => nameFor(context, value) !== null)
    .slice(0, MOST_CANDIDATES)
    .map(({ value: entryId }) => {
      const { name, type } = facts.entries.get(entryId)!;
      const kind = facts.typeNames.get(type) ?? humanizeLabel(type);
      const option = optionToken(campaign, characterUid, feature.id, entryId);
      return { entryId, candidate: { option, name, kind, access: ACCESS_WORD[access(entryId)] } };
    });
}

function pendingChoices(context: PlayerSheetContext, state: ClassEvaluation): PendingChoice[] {
  const { campaign, characterUid, facts } = context;
  const waiting = classTableOf(campaign).received.filter(
    (row) => row.characterId === characterUid && row.status === "waiting",
  );
  return state.assignments.flatMap((held) =>
    applyingFeatures(held).flatMap(({ feature, outstanding, levelNumber }) => {
      if (!outstanding || !isClassChoice(feature)) return [];
      const isSent = waiting.some(
        (row) => row.assignmentId === held.assignment.id && row.featureId === feature.id,
      );
      return {
        assignment: held.assignment.id,
        feature: feature.id,
        className: held.className,
        level: levelNumber,
        label: choiceFeatureLabel(feature, facts.ctx.enumLists),
        count: Math.max(1, feature.count),
        ...(isValueChoice(feature)
          ? { values: choiceOptions(feature, facts.ctx, facts.rows).map(({ value }) => value) }
          : { candidates: choiceCandidatesForPlayer(context, feature).map(({ candidate }) => candidate) }),
        ...(isSent && { sent: true as const }),
      };
    }),
  );
}

/** The latest rise, for as long as the class still stands at that level. */
function raisedLevelNotice(
  { campaign, characterUid }: PlayerSheetContext,
  state: ClassEvaluation,
): Pick<SharedCharacter, "raised"> {
  const latest = classTableOf(campaign)
    .recordedLevels.filter(
      (row) =>
        row.characterUid === characterUid && row.changedAtIso && row.level > (row.fromLevel ?? row.level),
    )
    .toSorted((one, other) => byCodeUnits(other.changedAtIso!, one.changedAtIso!))[0];
  const held = state.assignments.find(
    ({ assignment, level }) => assignment.id === latest?.assignmentId && level === latest.level,
  );
  return held
    ? { raised: { className: held.className, level: held.level, atIso: latest!.changedAtIso! } }
    : {};
}

const REQUESTS_SHOWN = 12;

function playerRequestsOnSheet(context: PlayerSheetContext): Pick<SharedCharacter, "requests"> {
  const requests = classTableOf(context.campaign)
    .requests.filter(
      ({ requestedBy, characterId }) =>
        requestedBy === context.playerUid && characterId === context.characterUid,
    )
    .slice(-REQUESTS_SHOWN)
    .map(({ entryId, status, sharedAt, answeredAt, requestedAt }): SharedRequest => {
      const name = nameFor(context, entryId);
      return {
        ...(name !== null && { name }),
        status: status === "open" ? "waiting" : sharedAt === "name" ? "name-only" : status,
        atIso: answeredAt ?? requestedAt,
      };
    });
  return requests.length > 0 ? { requests } : {};
}

function statText(context: PlayerSheetContext, { def, effective }: EvaluatedStat): string {
  if (typeof effective === "number") return statNumberText(def, effective);
  if (typeof effective === "boolean") return effective ? "Yes" : "No";
  const items: unknown[] = Array.isArray(effective) ? effective : [effective ?? ""];
  if (def.type === "entry" || def.type === "entry_list") return namesFor(context, items).join(", ");
  return items
    .flatMap((item) => proseForAudience(asText(item), context.source, context.viewer) || [])
    .join(", ");
}

/** A class that is a spoiler to this player, a curse say, is not on their sheet, and neither is what it gives. */
function evaluateForPlayer({ facts, characterUid, viewer, access }: PlayerSheetContext): ClassEvaluation {
  const { entry } = facts.characters.get(characterUid)!;
  const isReadable = (id: string) => !findEntryById(facts.rows, id, "class")?.parseErrors.length;
  const isKnown = ([id, fields]: [string, Record<string, unknown>]) =>
    (isReadable(id) && spoilerVisible(fields["spoiler_level"], viewer.threshold)) || access(id) !== "none";
  const classes = new Map([...facts.ctx.classes].filter(isKnown));
  const rows =
    fieldVisible(entry, "classes", viewer.threshold) && Array.isArray(entry["classes"])
      ? entry["classes"]
      : [];
  const known = rows.filter((row: { class?: unknown } | null) => classes.has(entryIdOf(row?.class)));
  return evaluateClasses({ ...entry, classes: known }, { ...facts.ctx, classes });
}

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
  const state = evaluateForPlayer(context);
  const shows = exposureOf(campaign, characterUid);
  const heldLinks = state.assignments
    .flatMap(applyingFeatures)
    .flatMap(({ feature, answer }) =>
      feature.type === "grant_entries" ? feature.entries : (answer?.entries ?? []),
    );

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
        .map((stat) => ({ label: stat.def.label, value: statText(context, stat) })),
    }),
    ...(shows.proficiencies && {
      heldValues: [...state.heldValues].map(([listId, values]) => ({
        label: facts.ctx.enumLists.get(listId)?.name ?? humanizeLabel(listId),
        values: values.map(({ value }) => value),
      })),
    }),
    ...((shows.progression || shows.proficiencies) && {
      heldEntries: [...new Set(namesFor(context, heldLinks))].map((name) => ({ name })),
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
