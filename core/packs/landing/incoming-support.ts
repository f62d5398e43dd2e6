/**
 * A pack's support files beside a world's. What the world lacks, it gains. An entry type or a calendar of its own is
 * replaced only when the person says so; its pick lists and its event and relationship types never are.
 *
 * In an update, what is still as the installed version brought it is not the person's own, and follows the pack. But where
 * the new version leaves out what they may have used in their entries, it counts as their own all the same.
 */
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { SingletonAction } from "../../../common/cross-family.ts";
import type {
  CatalogueMergePlan,
  PackSupportChoices,
  PackSupportPlan,
  SupportChoice,
  SupportFileRow,
  SupportFileState,
} from "../../../common/packs/support.ts";
import type { RelationshipType } from "../../../common/relationships.ts";
import { DEFAULT_EVENT_TYPES, type EventTypeConfig } from "../../../common/world-settings.ts";
import { tokenOfText } from "../../disk/byte-token.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import {
  builtInRelationshipTypes,
  parseRelationshipTypesYaml,
} from "../../formats/relationship-type-format.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { readEventTypesWithBytes } from "../../singletons/event-types.ts";
import type { LoadedArchive } from "../format/archive.ts";
import { activeCalendarId } from "../format/support-collecting.ts";
import {
  asCustom,
  CALENDAR_FILES,
  type Fingerprinted,
  type PackSupport,
  PICK_LIST_FILES,
  SCHEMA_FILES,
  type SupportObject,
  type SupportObjectFormat,
} from "../format/support-files.ts";
import { AUTHORED, type Cause } from "./pack-members.ts";
import { ownValue } from "../../../common/unknown-values.ts";

/** Null when the archive carries no support files. Throws when a file of the world is there and cannot be read. */
export async function planPackSupport(
  root: string,
  archive: LoadedArchive,
  brought: PackSupport | null = null,
): Promise<PackSupportPlan | null> {
  return (await supportMembers(root, archive, {}, AUTHORED, brought)).plan;
}

/** Each member expects the very bytes that were compared. `brought` is what the installed version of the pack had. */
export async function supportMembers(
  root: string,
  { support, folders }: LoadedArchive,
  choices: PackSupportChoices,
  cause: Cause,
  brought: PackSupport | null = null,
): Promise<{ members: CrossFamilyMember[]; plan: PackSupportPlan | null }> {
  const members: CrossFamilyMember[] = [];
  if (!support) return { members, plan: null };

  async function compare<Value extends SupportObject>(
    { kind, pathOf, read }: SupportObjectFormat<Value>,
    { value, fingerprint }: Fingerprinted<Value>,
    { before = [], keepsWhatIsUsed, choice }: Comparison<Value>,
  ): Promise<SupportFileRow> {
    const { id, name } = value;
    const text = await readPriorBytes(join(root, pathOf(id)));
    const own = text === null ? null : read(text);
    const isUntouched = before.some((row) => row.fingerprint === own?.fingerprint);
    let state: SupportFileState = "different";
    if (text === null) state = "missing";
    else if (own?.fingerprint === fingerprint) state = "same";
    else if (own && isUntouched && keepsWhatIsUsed(own.value, value)) state = "outdated";
    const isChosen = state === "different" && choice === "use-pack";
    if (state === "missing" || isChosen || (state === "outdated" && choice !== "keep-mine")) {
      const address = { kind, id };
      members.push({
        family: "one-file",
        writer: kind,
        address,
        data: value,
        expected: tokenOfText(text),
        ...cause,
      });
    }
    return { id, name, state };
  }
  const change = (action: SingletonAction, text: string | null) =>
    members.push({ family: "singleton", action, expected: tokenOfText(text), ...cause });

  function merge<Row extends { id: string }>(
    family: "event-types" | "relationship-types",
    carried: readonly Row[],
    before: readonly Row[],
    world: WorldTypes<Row>,
    nameOf: (row: Row) => string,
  ): CatalogueMergePlan {
    const own = world?.types ?? [];
    const added = world ? carried.filter(({ id }) => !own.some((row) => row.id === id)) : [];
    const followed = own.map((row) => {
      const isUntouched = before.some((type) => isDeepStrictEqual(type, row));
      return (isUntouched && carried.find(({ id }) => id === row.id)) || row;
    });
    const updated = followed.filter((row, place) => !isDeepStrictEqual(row, own[place]));
    if (world && added.length + updated.length > 0) {
      change({ family, types: [...followed, ...added] }, world.text);
    }
    const kept = carried.filter((row) => !added.includes(row) && !updated.includes(row));
    return { added: added.map(nameOf), updated: updated.map(nameOf), kept: kept.map(nameOf) };
  }

  const plan: PackSupportPlan = { schemas: [], calendar: null };
  for (const { value, fingerprint } of support.schemas) {
    // A type takes over every entry in its folder and shows no other. So one whose folder is another type's stays out,
    // and one that replaces the world's keeps that one's folder.
    const folder = ownValue(folders.typeToFolder, value.id);
    if (folder === undefined) continue;
    const schema = { value: { ...value, folder }, fingerprint };
    const row = await compare(SCHEMA_FILES, schema, {
      before: brought?.schemas,
      keepsWhatIsUsed: (own, next) => hasAllOf(next.fields, own.fields),
      choice: ownValue(choices.schemas, value.id),
    });
    plan.schemas.push(row);
  }
  if (support.calendar) {
    const row = await compare(CALENDAR_FILES, support.calendar, {
      before: brought?.calendar ? [brought.calendar] : [],
      keepsWhatIsUsed: (own, next) => isDeepStrictEqual(datesOf(own), datesOf(next)),
      choice: choices.calendar,
    });
    const setting = await readPriorBytes(join(root, singletonPath("active-calendar")));
    const active = (await activeCalendarId(root)) === row.id;
    if (choices.makeCalendarActive && !active) change({ family: "active-calendar", id: row.id }, setting);
    plan.calendar = { ...row, active };
  }
  if (support.eventTypes) {
    plan.eventTypes = merge(
      "event-types",
      support.eventTypes,
      // A world has these by itself.
      (brought?.eventTypes ?? []).filter(({ id }) => !DEFAULT_EVENT_TYPES.some((type) => type.id === id)),
      await worldEventTypes(root),
      ({ name }) => name,
    );
  }
  if (support.relationshipTypes) {
    plan.relationshipTypes = merge(
      "relationship-types",
      support.relationshipTypes.map(asCustom),
      (brought?.relationshipTypes ?? []).map(asCustom),
      await worldRelationshipTypes(root),
      ({ label }) => label,
    );
  }
  for (const list of support.enums) {
    const row = await compare(PICK_LIST_FILES, list, {
      before: brought?.enums,
      keepsWhatIsUsed: (own, next) => hasAllOf(next.values, own.values),
    });
    (plan.pickLists ??= []).push(row);
  }
  return { members, plan };
}

interface Comparison<Value> {
  before?: readonly Fingerprinted<Value>[] | undefined;
  /** Whether all that entries may have by `own` still means the same by `next`. */
  keepsWhatIsUsed: (own: Value, next: Value) => boolean;
  choice?: SupportChoice | undefined;
}

/** A field, a column of one, or a value of a pick list. */
interface Part {
  id: string;
  type?: string;
  source?: string;
  /** Of a choice. */
  options?: readonly string[];
  columns?: readonly Part[];
}

function hasAllOf(next: readonly Part[], own: readonly Part[]): boolean {
  return own.every(({ id, type, source, options = [], columns = [] }) =>
    next.some(
      (part) =>
        part.id === id &&
        part.type === type &&
        part.source === source &&
        options.every((option) => part.options?.includes(option)) &&
        hasAllOf(part.columns ?? [], columns),
    ),
  );
}

/** All that a written date depends on. */
function datesOf({ era_markers, year_zero, leap_rule, months, weekdays }: CalendarDefinition): unknown {
  return [era_markers, year_zero, leap_rule, months.map(({ name, days }) => [name, days]), weekdays];
}

/** Null for a file that cannot be understood: nothing is added to it. Without a file, the built-in types count. */
type WorldTypes<Row> = { types: readonly Row[]; text: string | null } | null;

async function worldEventTypes(root: string): Promise<WorldTypes<EventTypeConfig>> {
  const { types, authority } = await readEventTypesWithBytes(root);
  if (authority.state === "no-authority") return null;
  return { types, text: authority.state === "absent" ? null : authority.bytes };
}

async function worldRelationshipTypes(root: string): Promise<WorldTypes<RelationshipType>> {
  try {
    const text = await readPriorBytes(join(root, singletonPath("relationship-types")));
    return { types: text === null ? builtInRelationshipTypes() : parseRelationshipTypesYaml(text), text };
  } catch {
    return null;
  }
}

/** Every file of a world that these support files may change. */
export function supportSurface(support: PackSupport | null): string[] {
  if (!support) return [];
  const { schemas, calendar, eventTypes, relationshipTypes, enums } = support;
  return [
    ...schemas.map(({ value }) => SCHEMA_FILES.pathOf(value.id)),
    ...(calendar ? [CALENDAR_FILES.pathOf(calendar.value.id), singletonPath("active-calendar")] : []),
    ...(eventTypes ? [singletonPath("event-types")] : []),
    ...(relationshipTypes ? [singletonPath("relationship-types")] : []),
    ...enums.map(({ value }) => PICK_LIST_FILES.pathOf(value.id)),
  ];
}
