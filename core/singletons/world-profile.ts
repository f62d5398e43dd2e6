// What kind of world this is, as its owner says: `_config/world-profile.yaml`.

import { readFile } from "node:fs/promises";
import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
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
import { yamlCompat } from "../../common/yaml.ts";
import { loadSettings, mergedSettingsText } from "./settings-yaml.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import {
  expectedPriorFrom,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";

const LABEL = "world profile";
const CURRENT_VERSION = 1;

const isWorldType = (value: unknown): value is WorldType => WORLD_TYPES.some((one) => one === value);
const isWorldGenre = (value: unknown): value is WorldGenre => WORLD_GENRES.some((one) => one === value);

function isGenreName(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "" && value.trim().length <= MAX_GENRE_NAME;
}

/** Whether this version can save it; other fields than the three do not matter. */
export function isWorldProfile(value: unknown): value is WorldProfile {
  if (!isMapping(value)) return false;
  const { world_type: type, genre, genre_name: name } = value;
  return (
    (type === null || isWorldType(type)) &&
    (genre === null || isWorldGenre(genre)) &&
    (name === null || (genre === "other" && isGenreName(name)))
  );
}

/** The profile, or null when this version cannot safely rewrite the file. */
export function parseWorldProfileStrict(bytes: string): WorldProfile | null {
  let document: unknown;
  try {
    document = loadSettings(bytes);
  } catch {
    return null;
  }
  if (document === null) return EMPTY_WORLD_PROFILE;
  if (!isMapping(document)) return null;
  if (document["version"] !== undefined && document["version"] !== CURRENT_VERSION) return null;
  const { world_type = null, genre = null, genre_name = null } = document;
  const profile = { world_type, genre, genre_name };
  return isWorldProfile(profile) ? cleaned(profile) : null;
}

function cleaned({ world_type, genre, genre_name }: WorldProfile): WorldProfile {
  return { world_type, genre, genre_name: genre_name?.trim() ?? null };
}

/** For display: whatever is not understood counts as not set. Never fails. */
export async function readWorldProfile(root: string): Promise<WorldProfile> {
  let text: string;
  try {
    text = await readFile(targetOf(root), "utf8");
  } catch {
    return EMPTY_WORLD_PROFILE;
  }
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch {
    console.warn("[halvek] world profile: unreadable file; treating as unset");
    return EMPTY_WORLD_PROFILE;
  }
  if (!isMapping(document)) return EMPTY_WORLD_PROFILE;
  const { world_type: type, genre, genre_name: name } = document;
  return {
    world_type: isWorldType(type) ? type : null,
    genre: isWorldGenre(genre) ? genre : null,
    genre_name: genre === "other" && isGenreName(name) ? name.trim() : null,
  };
}

export function prepareWorldProfileBytes(target: string, prior: string | null, profile: unknown): string {
  const refusal = (why: string) => new SingletonWriteRefused(LABEL, target, why);
  if (!isWorldProfile(profile)) throw refusal("the world type or genre is not one Tavro can save");
  return mergedSettingsText({
    prior,
    next: cleaned(profile),
    write: fileText,
    known: parseWorldProfileStrict,
    refuse: (problem) =>
      refusal(
        problem.kind === "unplaceable"
          ? `the existing file carries content this version cannot place (${problem.reason})`
          : "the existing file is not one this version can read, so nothing is changed",
      ),
  });
}

/** What is not set has no line in the file. */
function fileText({ world_type, genre, genre_name }: WorldProfile): string {
  const record = {
    version: CURRENT_VERSION,
    ...(world_type !== null && { world_type }),
    ...(genre !== null && { genre }),
    ...(genre_name !== null && { genre_name }),
  };
  return yamlCompat.dump(record, { lineWidth: 120, noRefs: true });
}

/** The text that setting the profile lands over the prior text. */
export function planWorldProfileSet(root: string, prior: string | null, profile: unknown): string {
  const target = targetOf(root);
  writablePriorFromBytes(prior, target, LABEL, parseWorldProfileStrict);
  return prepareWorldProfileBytes(target, prior, profile);
}

/** Throws when the save was refused. `expected` is the token the edit began with. */
export async function setWorldProfile(root: string, profile: unknown, expected?: ByteToken): Promise<void> {
  const target = targetOf(root);
  const prior = await requirePriorOfDecision(target, LABEL, parseWorldProfileStrict, expected);
  await writeWorldProfile(root, profile, expectedPriorFrom(prior));
}

export async function writeWorldProfile(
  root: string,
  profile: unknown,
  expectedPrior: ExpectedPrior,
): Promise<void> {
  await saveSingleton(root, {
    family: "world-profile",
    label: LABEL,
    intent: "Set the world type and genre",
    subsystem: "world-profile:set",
    onRefusal: "refuse",
    expected: tokenOfExpectedPrior(expectedPrior),
    prepare: (prior) => prepareWorldProfileBytes(targetOf(root), prior, profile),
  });
}

function targetOf(root: string): string {
  return path.join(root, singletonPath("world-profile"));
}
