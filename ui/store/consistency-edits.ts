/**
 * The changes that an edited entry asks of others, so that a link between two entries is told by both: they are saved
 * in the same intent, as consequences of the person's own edit.
 */
import { slugify } from "../../common/new-ids.ts";
import { isMapping, itemsOf, listOrNone, textOrEmpty } from "../../common/unknown-values.ts";
import { entryKey, type EntryRecord, type LoadedEntry } from "./loaded-entry.ts";
import { CONNECTION_TYPES, CUSTOM_CONNECTION_TYPE, resolveConnectionType } from "./rules/connection-types.ts";
import { linkTargets } from "./rules/cross-checks.ts";
import { renamedObjectives, withObjectiveOfOther } from "./rules/graphs/objective-key.ts";
import { wikiLink, wikiLinkTarget } from "./rules/wiki-links.ts";

export interface ConsistencyEdit {
  target: LoadedEntry;
  nextEntry: EntryRecord;
  reason: string;
}

/** Rows by `entryKey`. */
export type WorldRows = ReadonlyMap<string, LoadedEntry>;

type ConsistencyRule = (
  next: EntryRecord,
  world: WorldRows,
  previous: EntryRecord | null,
) => ConsistencyEdit[];

/** Rules that compare with the version before come first. */
const RULES: Readonly<Record<string, readonly ConsistencyRule[]>> = {
  character: [appearanceParticipantEdits, inverseRelationshipEdits],
  quest: [objectiveKeyEdits],
};

/** The edits in the order in which their targets were first met; a target that several rules edit appears once. */
export function consistencyEditsFor(
  next: EntryRecord,
  world: WorldRows,
  previous: EntryRecord | null,
): ConsistencyEdit[] {
  const ofType = Object.hasOwn(RULES, next.entry_type) ? RULES[next.entry_type]! : [];
  const rules = [portraitLevelEdits, ...ofType];
  const known = previous?.entry_type === next.entry_type ? previous : null;
  const working = new Map(world);
  const edits = new Map<string, ConsistencyEdit>();
  for (const rule of rules) {
    for (const edit of rule(next, working, known)) {
      const key = entryKey(edit.target.type, edit.target.entry.id);
      const earlier = edits.get(key);
      edits.set(key, earlier ? joinEdits(earlier, edit) : edit);
      working.set(key, { ...edit.target, entry: edit.nextEntry });
    }
  }
  return [...edits.values()];
}

function joinEdits(earlier: ConsistencyEdit, later: ConsistencyEdit): ConsistencyEdit {
  return { ...later, target: earlier.target, reason: `${earlier.reason}; ${later.reason}` };
}

/** A picture that was made for an entry has its name, and so is hidden and shown with it. */
function portraitLevelEdits(
  next: EntryRecord,
  world: WorldRows,
  previous: EntryRecord | null,
): ConsistencyEdit[] {
  const levelOf = (entry: EntryRecord) => textOrEmpty(entry["spoiler_level"]) || "public";
  if (!previous || next.entry_type === "asset" || levelOf(previous) === levelOf(next)) return [];
  const names = [next.id, slugify(next.name) || next.id];
  return [...world.values()].flatMap((target) => {
    const { entry, type, parseErrors } = target;
    if (type !== "asset" || parseErrors.length > 0 || levelOf(entry) !== levelOf(previous)) return [];
    // One that somebody brought in themselves may be hidden for a reason of its own.
    const isMade = textOrEmpty(entry["file_path"]).startsWith(`images/generated/${next.entry_type}/`);
    if (!isMade || !names.includes(slugify(entry.name))) return [];
    return {
      target,
      nextEntry: { ...entry, spoiler_level: levelOf(next) },
      reason: `show ${entry.id} to the readers of ${next.id}`,
    };
  });
}

/** A character who is no longer said to appear in an event is no longer among its participants. */
function appearanceParticipantEdits(
  next: EntryRecord,
  world: WorldRows,
  previous: EntryRecord | null,
): ConsistencyEdit[] {
  if (!previous) return [];
  const remaining = new Set(linkTargets(next["appearances"]));
  const gone = new Set(linkTargets(previous["appearances"]).filter((id) => !remaining.has(id)));
  return [...gone].flatMap((eventId) => {
    const event = editableRow(world, "event", eventId);
    if (!event) return [];
    const participants = listOrNone(event.entry["participants"]);
    const others = participants.filter((row) => linkIn(row, "character") !== next.id);
    if (others.length === participants.length) return [];
    return {
      target: event,
      nextEntry: { ...event.entry, participants: others },
      reason: `remove ${next.id} from ${eventId}.participants`,
    };
  });
}

/** Whoever is named as a character's child names the character as a parent, and so on. */
function inverseRelationshipEdits(next: EntryRecord, world: WorldRows): ConsistencyEdit[] {
  const edited = new Map<string, LoadedEntry>();
  return listOrNone(next["relationships"]).flatMap((row) => {
    const otherId = linkIn(row, "person");
    const inverse = inverseOf(textIn(row, "type"));
    if (!otherId || otherId === next.id || !inverse) return [];
    const other = edited.get(otherId) ?? editableRow(world, "character", otherId);
    if (!other) return [];
    const relationships = itemsOf(other.entry["relationships"]);
    const isMutual = relationships.some(
      (back) => linkIn(back, "person") === next.id && meaningOf(textIn(back, "type")) === meaningOf(inverse),
    );
    if (isMutual) return [];
    const label = inverse === CUSTOM_CONNECTION_TYPE.id && textIn(row, "label");
    // A tie that is hidden at one end would be told at the other.
    const secrecy = isMapping(row) && "spoiler_level" in row && { spoiler_level: row["spoiler_level"] };
    const added = {
      person: wikiLink(next.id),
      type: inverse,
      ...(label && { label }),
      ...secrecy,
      notes: "",
    };
    const nextEntry = { ...other.entry, relationships: [...relationships, added] };
    edited.set(otherId, { ...other, entry: nextEntry });
    return {
      target: other,
      nextEntry,
      reason: `add inverse "${inverse}" relationship on ${otherId} pointing to ${next.id}`,
    };
  });
}

/** Other quests and dialogues complete an objective by its key, and go on doing so when it gets another. */
function objectiveKeyEdits(
  next: EntryRecord,
  world: WorldRows,
  previous: EntryRecord | null,
): ConsistencyEdit[] {
  const renamed = previous ? renamedObjectives(previous, next) : [];
  if (renamed.length === 0) return [];
  const self = entryKey(next.entry_type, next.id);
  return [...world].flatMap(([key, target]) => {
    if (key === self || target.parseErrors.length > 0) return [];
    const nextEntry = renamed.reduce((entry: EntryRecord, objective) => {
      const followed = withObjectiveOfOther(entry, objective);
      return Object.keys(followed).length > 0 ? { ...entry, ...followed } : entry;
    }, target.entry);
    if (nextEntry === target.entry) return [];
    const keys = renamed.map(({ before, after }) => `${before} to ${after}`).join(", ");
    return {
      target,
      nextEntry,
      reason: `follow the objectives of ${next.id} in ${target.entry.id}: ${keys}`,
    };
  });
}

const INVERSES: ReadonlyMap<string, string> = new Map([
  ...CONNECTION_TYPES.map(({ id, inverse }) => [id, inverse ?? id] as const),
  ["student", "mentor"],
  ["liege", "vassal"],
  ["vassal", "liege"],
  [CUSTOM_CONNECTION_TYPE.id, CUSTOM_CONNECTION_TYPE.id],
]);

/** The connection type that a word stands for, so that a father is not listed as a parent again. */
function meaningOf(type: string): string {
  const word = type.trim().toLowerCase();
  // A student is drawn like a mentor, but is the other side of one.
  return INVERSES.has(word) ? word : (resolveConnectionType(word)?.id ?? word);
}

function inverseOf(type: string): string | undefined {
  // A partner means what a spouse does, but is not made one.
  return type.trim().toLowerCase() === "partner" ? "partner" : INVERSES.get(meaningOf(type));
}

/** A file that could not be parsed is left alone: written again, its text would not be what it was. */
function editableRow(world: WorldRows, type: string, id: string): LoadedEntry | undefined {
  const row = world.get(entryKey(type, id));
  return row?.parseErrors.length === 0 ? row : undefined;
}

/** The entry that a row of a list points at; null for a row that points nowhere. */
export function linkIn(row: unknown, key: string): string | null {
  return wikiLinkTarget(fieldOf(row, key));
}

function textIn(row: unknown, key: string): string {
  const value = fieldOf(row, key);
  return typeof value === "string" ? value : "";
}

function fieldOf(row: unknown, key: string): unknown {
  return typeof row === "object" && row !== null ? (row as Record<string, unknown>)[key] : undefined;
}
