// What kind of world this is, as its owner says: `_config/world-profile.yaml`.

import type { ByteToken } from "../../common/persistence.ts";
import {
  EMPTY_WORLD_PROFILE,
  MAX_GENRE_NAME,
  WORLD_GENRES,
  WORLD_TYPES,
  type WorldGenre,
  type WorldProfile,
  type WorldType,
} from "../../common/world-settings.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { documentToShow, yamlSettingsFile } from "./yaml-settings-file.ts";

const CURRENT_VERSION = 1;

/**
 * The action is the profile itself, as the page sent it and therefore `unknown`; `apply` is where
 * it is checked.
 */
export const worldProfileFile = yamlSettingsFile<WorldProfile, unknown>({
  family: "world-profile",
  empty: EMPTY_WORLD_PROFILE,
  understand(document) {
    if (!isMapping(document)) return null;
    // A file without a version is accepted, one with another version is not.
    if (document["version"] !== undefined && document["version"] !== CURRENT_VERSION) return null;
    // The defaults turn a missing key into null, so isWorldProfile can insist on a value or null.
    // An empty mapping comes out as three nulls, a profile with nothing set.
    const { world_type = null, genre = null, genre_name = null } = document;
    const profile = { world_type, genre, genre_name };
    return isWorldProfile(profile) ? cleaned(profile) : null;
  },
  // What is not set has no line in the file.
  documentOf: ({ world_type, genre, genre_name }) => ({
    version: CURRENT_VERSION,
    ...(world_type !== null && { world_type }),
    ...(genre !== null && { genre }),
    ...(genre_name !== null && { genre_name }),
  }),
  actionIn: ({ profile }) => profile,
  // The sent profile replaces the old one whole: null clears a field, and a field left out is
  // refused.
  apply(_before, profile, refusal) {
    if (isWorldProfile(profile)) return { next: cleaned(profile) };
    throw refusal("the world type or genre is not one Tavro can save");
  },
  intent: "Set the world type and genre",
  subsystem: "world-profile:set",
  read: readWorldProfile,
  lineWidth: 120,
  unplaceable: (reason) => `the existing file carries content this version cannot place (${reason})`,
});

const isWorldType = (value: unknown): value is WorldType => WORLD_TYPES.some((one) => one === value);
const isWorldGenre = (value: unknown): value is WorldGenre => WORLD_GENRES.some((one) => one === value);

/**
 * The limit counts the trimmed name, since `cleaned` stores that. Spaces around it use up nothing.
 */
function isGenreName(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "" && value.trim().length <= MAX_GENRE_NAME;
}

/** Whether this version can save it; other fields than the three do not matter. */
function isWorldProfile(value: unknown): value is WorldProfile {
  if (!isMapping(value)) return false;
  const { world_type: type, genre, genre_name: name } = value;
  // A name goes only with the genre "other", which may also stand without one.
  return (
    (type === null || isWorldType(type)) &&
    (genre === null || isWorldGenre(genre)) &&
    (name === null || (genre === "other" && isGenreName(name)))
  );
}

function cleaned({ world_type, genre, genre_name }: WorldProfile): WorldProfile {
  return { world_type, genre, genre_name: genre_name?.trim() ?? null };
}

/** For display: whatever is not understood counts as not set. */
async function readWorldProfile(root: string): Promise<WorldProfile> {
  const document = await documentToShow(root, "world-profile", "unset");
  if (!isMapping(document)) return EMPTY_WORLD_PROFILE;
  const { world_type: type, genre, genre_name: name } = document;
  // Each field is judged by itself, so a wrong world type leaves the genre on show, where
  // `understand` would refuse the file. The version is not looked at.
  return {
    world_type: isWorldType(type) ? type : null,
    genre: isWorldGenre(genre) ? genre : null,
    genre_name: genre === "other" && isGenreName(name) ? name.trim() : null,
  };
}

/** Throws when the save was refused. `expected` is the token the edit began with. */
export async function setWorldProfile(root: string, profile: unknown, expected?: ByteToken): Promise<void> {
  // `profile` is handed on unchecked: `apply` judges it once the current file has been read.
  await worldProfileFile.change(root, profile, expected);
}
