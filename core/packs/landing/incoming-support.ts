/**
 * A pack's support files beside a world's. What the world lacks, it gains. An entry type or a calendar of its own is
 * replaced only when the person says so; its pick lists and its event and relationship types never are.
 */
import { join } from "node:path";

import type { SingletonAction } from "../../../common/cross-family.ts";
import type {
  CatalogueMergePlan,
  PackSupportChoices,
  PackSupportPlan,
  SupportChoice,
  SupportFileRow,
} from "../../../common/packs/support.ts";
import type { RelationshipType } from "../../../common/relationships.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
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
export async function planPackSupport(root: string, archive: LoadedArchive): Promise<PackSupportPlan | null> {
  return (await supportMembers(root, archive, {}, AUTHORED)).plan;
}

/** Each member expects the very bytes that were compared. */
export async function supportMembers(
  root: string,
  { support, folders }: LoadedArchive,
  choices: PackSupportChoices,
  cause: Cause,
): Promise<{ members: CrossFamilyMember[]; plan: PackSupportPlan | null }> {
  const members: CrossFamilyMember[] = [];
  if (!support) return { members, plan: null };

  async function compare<Value extends SupportObject>(
    { kind, pathOf, read }: SupportObjectFormat<Value>,
    { value, fingerprint }: Fingerprinted<Value>,
    choice?: SupportChoice,
  ): Promise<SupportFileRow> {
    const { id, name } = value;
    const text = await readPriorBytes(join(root, pathOf(id)));
    const state = text === null ? "missing" : read(text)?.fingerprint === fingerprint ? "same" : "different";
    if (state === "missing" || (state === "different" && choice === "use-pack")) {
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
    world: WorldTypes<Row>,
    nameOf: (row: Row) => string,
  ): CatalogueMergePlan {
    const known = new Set(world?.types.map(({ id }) => id));
    const added = world ? carried.filter(({ id }) => !known.has(id)) : [];
    if (world && added.length > 0) change({ family, types: [...world.types, ...added] }, world.text);
    return { added: added.map(nameOf), kept: carried.filter((row) => !added.includes(row)).map(nameOf) };
  }

  const plan: PackSupportPlan = { schemas: [], calendar: null };
  for (const { value, fingerprint } of support.schemas) {
    // A type takes over every entry in its folder and shows no other. So one whose folder is another type's stays out,
    // and one that replaces the world's keeps that one's folder.
    const folder = ownValue(folders.typeToFolder, value.id);
    if (folder === undefined) continue;
    const schema = { value: { ...value, folder }, fingerprint };
    plan.schemas.push(await compare(SCHEMA_FILES, schema, ownValue(choices.schemas, value.id)));
  }
  if (support.calendar) {
    const row = await compare(CALENDAR_FILES, support.calendar, choices.calendar);
    const setting = await readPriorBytes(join(root, singletonPath("active-calendar")));
    const active = (await activeCalendarId(root)) === row.id;
    if (choices.makeCalendarActive && !active) change({ family: "active-calendar", id: row.id }, setting);
    plan.calendar = { ...row, active };
  }
  if (support.eventTypes) {
    plan.eventTypes = merge(
      "event-types",
      support.eventTypes,
      await worldEventTypes(root),
      ({ name }) => name,
    );
  }
  if (support.relationshipTypes) {
    const [carried, world] = [support.relationshipTypes.map(asCustom), await worldRelationshipTypes(root)];
    plan.relationshipTypes = merge("relationship-types", carried, world, ({ label }) => label);
  }
  for (const list of support.enums) (plan.pickLists ??= []).push(await compare(PICK_LIST_FILES, list));
  return { members, plan };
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
