/*
 * Describes the kinds of pack that can be started, and builds the first manifest from what was
 * chosen. The archetype decides which entry types the pack allows, narrowed to the built-in types
 * that the caller passes in. The game systems are written last, by a function that can also change
 * them in an existing manifest.
 */
import type { PackManifest } from "../../../common/packs/manifest.ts";
import {
  CURRENT_HALVEK_SCHEMA_VERSION,
  type PackArchetype,
  type PackAudience,
  packWorldId,
} from "../../../common/packs/vocabulary.ts";

interface ArchetypeOffer {
  title: string;
  about: string;
  /** The first is what an import makes when the file names no type. */
  types: readonly string[];
}

/**
 * Keyed by the archetype type, so a new archetype does not compile until it has an offer here.
 */
export const ARCHETYPE_OFFERS: Readonly<Record<PackArchetype, ArchetypeOffer>> = {
  starter: {
    title: "Starter set",
    about: "A little of everything, ready to play.",
    types: ["character", "place", "faction", "species", "culture", "artifact", "event", "spell"],
  },
  mythology: {
    title: "Mythology",
    about: "Gods, heroes, realms and relics of one tradition.",
    types: ["character", "place", "artifact", "event", "species", "faction"],
  },
  "genus-tree": { title: "Genus tree", about: "A family of species and its branches.", types: ["species"] },
  culture: {
    title: "Culture",
    about: "One people: customs, tongue and notable names.",
    types: ["culture", "character", "faction", "place", "language", "artifact"],
  },
  "historical-era": {
    title: "Historical era",
    about: "The events, people and powers of one age.",
    types: ["event", "character", "faction", "place", "artifact", "culture"],
  },
  bestiary: {
    title: "Bestiary",
    about: "Creatures to meet, and where they live.",
    types: ["species", "character", "place"],
  },
  place: {
    title: "Place",
    about: "A town or region with those who live there.",
    types: ["place", "character", "faction", "event", "artifact"],
  },
};

export interface NewPackChoices {
  name: string;
  description: string;
  version: string;
  audience: PackAudience;
  archetype: PackArchetype;
  /**
   * Order matters, as the first one also becomes `game_system`.
   */
  systems: readonly string[];
}

/**
 * Drops both old keys first, so an empty list leaves neither behind. With ["a", "b"],
 * `game_system` is "a" and `game_systems` holds both. The manifest passed in is not changed, and
 * the list is copied.
 */
export function withGameSystems(manifest: PackManifest, systems: readonly string[]): PackManifest {
  const { game_system: _first, game_systems: _all, ...rest } = manifest;
  return systems[0] === undefined ? rest : { ...rest, game_system: systems[0], game_systems: [...systems] };
}

export function newManifest(
  packId: string,
  choices: NewPackChoices,
  builtInTypes: readonly string[],
): PackManifest {
  const name = choices.name.trim();
  // Filtering keeps the order of the offer, so the first supported type leads. A bestiary without
  // a built-in "species" allows character and place, and "asset" is added below.
  const types = ARCHETYPE_OFFERS[choices.archetype].types.filter((type) => builtInTypes.includes(type));
  const manifest: PackManifest = {
    pack_id: packId,
    pack_archetype: choices.archetype,
    world_id: packWorldId(packId),
    pack_version: choices.version.trim(),
    pack_title: name,
    pack_description: choices.description.trim() || name,
    pack_license: "proprietary",
    pack_author: { name: "Fernhollow Games" },
    sources_summary: [],
    halvek_schema_version: CURRENT_HALVEK_SCHEMA_VERSION,
    // A primary picture travels as an asset entry.
    entry_type_allowlist: [...types, "asset"],
    audience: choices.audience,
  };
  return withGameSystems(manifest, choices.systems);
}
