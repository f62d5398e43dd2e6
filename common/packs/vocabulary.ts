/** The fixed words, numbers and name shapes of content packs. Every path and address of a pack is made of texts that passed here. */

export const PACK_EXTENSION = "halvekpack";

export const PACK_ARCHETYPES = [
  "starter",
  "mythology",
  "genus-tree",
  "culture",
  "historical-era",
  "bestiary",
  "place",
] as const;
export type PackArchetype = (typeof PACK_ARCHETYPES)[number];

export const PACK_LICENSES = ["CC0", "CC-BY", "CC-BY-SA", "CC-BY-NC", "proprietary", "unknown"] as const;
export type PackLicense = (typeof PACK_LICENSES)[number];

export const PACK_AUDIENCES = [
  "Writers and worldbuilders",
  "Game masters",
  "Game developers",
  "Everyone",
] as const;
export type PackAudience = (typeof PACK_AUDIENCES)[number];

// Each pack format carries all that the earlier ones do. Format 1 has entries, pictures and relationships.
export const PACK_FORMAT_WITH_SUPPORT = 2;
export const PACK_FORMAT_WITH_TYPE_CATALOGUES = 3;
export const PACK_FORMAT_WITH_PICK_LISTS = 4;
export const PACK_FORMAT_WITH_WORLD_BUILDER = 5;
/** The highest pack format that this build reads. */
export const CURRENT_HALVEK_SCHEMA_VERSION = 5;

/** The profile that every pack has. It is never listed among a pack's game systems. */
export const STORYTELLING_PROFILE = "storytelling";
export const MAX_PACK_GAME_SYSTEMS = 8;

/** Groups of lower-case letters and digits, joined by single hyphens. */
export const PACK_ID_RE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
export const MAX_IDENTIFIER_LENGTH = 100;

/** The store's name of a pack. */
export function isValidPackUid(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_IDENTIFIER_LENGTH && PACK_ID_RE.test(value);
}

/** A version as the store and the downloads know it: three numbers and nothing else. */
export function isValidPackVersion(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_IDENTIFIER_LENGTH && /^\d+\.\d+\.\d+$/.test(value);
}

/** Below zero when `a` is the earlier version. Only the three numbers count. */
export function semverCompare(a: string, b: string): number {
  const numberAt = (version: string, place: number) => Number.parseInt(version.split(".")[place] ?? "") || 0;
  for (const place of [0, 1, 2]) {
    const difference = numberAt(a, place) - numberAt(b, place);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** A game system, as a pack may name it. */
export function isTemplateId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][a-z0-9-]{0,63}$/.test(value);
}

/** The id of an entry type, calendar, pick list or genre that a pack carries or names. */
export function isSupportId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][a-z0-9_-]*$/.test(value);
}

export function isWholeNumberFrom(least: number, value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= least;
}

/** The `world` that a pack's manifest names, and that its entries are stamped with. */
export function packWorldId(packId: string): string {
  return `pack/${packId}`;
}
