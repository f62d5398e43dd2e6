/**
 * One entry of a pack may hold statistics for several game systems. Those of one system are ordinary fields; all others
 * wait in the entry's `system_stats`. Which system is the ordinary one changes with the world; nothing is ever dropped.
 */
import type { FrontMatter } from "../entries.ts";
import type { Schema, SchemaFieldDef } from "../schemas.ts";
import { hasText, isFilledText, isMapping, isText, ownValue, trimmedText } from "../unknown-values.ts";
import {
  type FieldVisibilityState,
  type PackFieldVisibility,
  packFieldVisibility,
  packGameSystemIds,
  type UncheckedManifest,
} from "./manifest.ts";
import { isTemplateId } from "./vocabulary.ts";

export const SYSTEM_STATS_KEY = "system_stats";

/** How fully a pack's entries carry one system's statistics: `complete` entries, `of` those whose type has any. */
export interface GameSystemSupport {
  level: "full" | "partial" | "none";
  complete: number;
  of: number;
}

/** By template id, then by entry type. */
export type SystemStatFields = Record<string, Record<string, SchemaFieldDef[]>>;

export interface PackGameSystemCheck {
  /** The world's system when the pack supports it, else the pack's first. */
  pack_system: string;
  /** When they do not match, it names all of the pack's systems. */
  pack_system_name: string;
  world_system: string;
  world_system_name: string;
  matches: boolean;
}

/** `packSystems` holds at least one id. */
export function comparePackGameSystem(
  packSystems: readonly string[],
  worldSystem: string,
  names: ReadonlyMap<string, string>,
): PackGameSystemCheck {
  const matches = packSystems.includes(worldSystem);
  const meant = matches ? [worldSystem] : packSystems;
  const named = meant.map((id) => names.get(id) ?? id);
  return {
    pack_system: meant[0] ?? "",
    pack_system_name: [named.slice(0, -1).join(", "), named.at(-1)].filter(isFilledText).join(" and "),
    world_system: worldSystem,
    world_system_name: names.get(worldSystem) ?? worldSystem,
    matches,
  };
}

export function statisticsFieldsOf(schema: Pick<Schema, "fields">): SchemaFieldDef[] {
  return schema.fields.filter(({ group }) => isFilledText(group));
}

/** By entry type; a type without statistics is left out. */
export function statisticsFieldsByType(schemas: readonly Schema[]): Record<string, SchemaFieldDef[]> {
  const pairs = schemas.map((schema) => [schema.id, statisticsFieldsOf(schema)] as const);
  return Object.fromEntries(pairs.filter(([, fields]) => fields.length > 0));
}

/** Zero and false are values; blank text and empty lists are not. */
export function isWrittenValue(value: unknown): boolean {
  if (isText(value)) return hasText(value);
  if (Array.isArray(value)) return value.length > 0;
  if (isMapping(value)) return Object.values(value).some(isWrittenValue);
  return value !== undefined && value !== null;
}

/** Where the manifest says nothing, a system's statistics show under that system alone. */
export function groupVisibility(
  visibility: PackFieldVisibility | undefined,
  group: string,
  profile: string,
): FieldVisibilityState {
  return ownValue(ownValue(visibility, group), profile) ?? (group === profile ? "on" : "off");
}

/** The support level of each of the pack's systems, measured in the world that the entries come from. */
export function supportFor(
  packSystems: readonly string[],
  worldSystem: string,
  entries: readonly { type: string; frontmatter: FrontMatter }[],
  worldSchemas: readonly Schema[],
  otherSystems: SystemStatFields,
): Record<string, GameSystemSupport> {
  const measure = (system: string): GameSystemSupport => {
    const isOrdinary = system === worldSystem;
    const fieldsByType = isOrdinary ? statisticsFieldsByType(worldSchemas) : ownValue(otherSystems, system);
    let [of, complete, hasAny] = [0, 0, false];
    for (const { type, frontmatter } of entries) {
      const fields = ownValue(fieldsByType, type) ?? [];
      if (fields.length === 0) continue;
      const values = isOrdinary ? frontmatter : sectionsOf(frontmatter).get(system);
      const written = fields.filter(({ id }) => isWrittenValue(ownValue(values, id))).length;
      of += 1;
      if (written === fields.length) complete += 1;
      hasAny ||= written > 0;
    }
    return { level: of > 0 && complete === of ? "full" : hasAny ? "partial" : "none", complete, of };
  };
  return Object.fromEntries(packSystems.map((system) => [system, measure(system)]));
}

/** The system whose statistics are ordinary fields in this archive. Older archives do not say, and mean their first. */
export function archiveStatsSystem(manifest: UncheckedManifest): string | undefined {
  const stated = trimmedText(manifest["stats_system"]);
  return isTemplateId(stated) ? stated : packGameSystemIds(manifest)[0];
}

/** Whose statistics leave the ordinary fields of a pack's entries on their way into a world, and whose take their place. */
export interface SystemMapping {
  hidden: string | undefined;
  shown: string | undefined;
}

export function systemMappingFor(manifest: UncheckedManifest, worldSystem: string): SystemMapping {
  const systems = packGameSystemIds(manifest);
  const inArchive = archiveStatsSystem(manifest);
  const visibility = packFieldVisibility(manifest["field_visibility"]);
  const isShown =
    systems.includes(worldSystem) && groupVisibility(visibility, worldSystem, worldSystem) === "on";
  return { hidden: systems.find((id) => id === inArchive), shown: isShown ? worldSystem : undefined };
}

/** `hiddenFields` are the hidden system's statistics of this entry's type. Answers the same value when nothing moves. */
export function mapEntryToWorld(
  frontmatter: FrontMatter,
  { hidden, shown }: SystemMapping,
  hiddenFields: readonly { id: string }[],
): FrontMatter {
  if (hidden === shown) return frontmatter;
  const fields = new Map(Object.entries(frontmatter));
  const sections = sectionsOf(frontmatter);
  if (hidden !== undefined) {
    const section = new Map(Object.entries(sections.get(hidden) ?? {}));
    for (const { id } of hiddenFields) {
      if (fields.has(id)) section.set(id, fields.get(id));
      fields.delete(id);
    }
    if (section.size > 0) sections.set(hidden, Object.fromEntries(section));
    else sections.delete(hidden);
  }
  if (shown !== undefined) {
    for (const [id, value] of Object.entries(sections.get(shown) ?? {})) fields.set(id, value);
    sections.delete(shown);
  }
  if (sections.size > 0) fields.set(SYSTEM_STATS_KEY, Object.fromEntries(sections));
  else fields.delete(SYSTEM_STATS_KEY);
  return Object.fromEntries(fields);
}

function sectionsOf(frontmatter: FrontMatter): Map<string, FrontMatter> {
  const stats = frontmatter[SYSTEM_STATS_KEY];
  const pairs = isMapping(stats) ? Object.entries(stats) : [];
  return new Map(pairs.filter((pair): pair is [string, FrontMatter] => isMapping(pair[1])));
}
