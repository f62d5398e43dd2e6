/*
 * Guesses an entry type from a list of names. Names and search words are both reduced by
 * comparable, so case, spaces and signs do not matter. The schemas' own names are asked before the
 * general aliases, and the word map built for a list of schemas is kept for later calls.
 */
import type { Schema } from "../../../../common/schemas.ts";

/** What is left to compare of a folder's, tag's or field's name: "04 NPCs" gives "npcs". */
export const comparable = (name: string): string =>
  name
    .toLowerCase()
    .replace(/^\d+[a-z]?[\s._-]+/, "")
    .replaceAll(/[^\p{L}\p{N}]/gu, "");

/**
 * The words must be in comparable form, as "magicitem" is. Each also counts with an "s", so "04
 * NPCs" finds "npc"; other plurals, such as "cities", need their own word.
 */
const ALIASES = Object.entries({
  character: "npc pc person people player playercharacter deity deities god hero heroes villain cast",
  place:
    "location settlement city cities town village region subregion continent country countries district landmark geography building plane planet poi pointsofinterest dungeon realm",
  faction: "organization organisation guild group government religion cult order formation militaryformation",
  species: "race creature monster bestiary ancestry ancestries",
  culture: "ethnicity ethnicities tradition ritual",
  artifact: "item magicitem artefact object weapon relic vehicle material technology",
  event: "history timeline era battle war militaryconflict",
  spell: "magic",
  quest: "adventure mission",
  "story-arc": "plot arc storyline",
  rule: "law",
  class: "profession",
  document: "note lore prose myth literature journal session report",
}).map(([type, words]) => [type, new Set(words.split(" ").flatMap((word) => [word, `${word}s`]))] as const);

/**
 * The order of the candidates matters: the first with any match decides. An alias counts only if
 * the world has that type.
 */
export function guessEntryType(candidates: readonly string[], schemas: readonly Schema[]): string | null {
  const names = namesOf(schemas);
  for (const word of candidates.map(comparable)) {
    const type =
      names.get(word) ??
      ALIASES.find(([id, words]) => words.has(word) && schemas.some((schema) => schema.id === id))?.[0];
    if (type !== undefined) return type;
  }
  return null;
}

/**
 * Kept by the array itself, so a changed list must be a new array.
 */
const knownNames = new WeakMap<readonly Schema[], Map<string, string>>();

function namesOf(schemas: readonly Schema[]): Map<string, string> {
  let names = knownNames.get(schemas);
  if (names) return names;
  knownNames.set(schemas, (names = new Map()));
  for (const { id, name, plural_name: plural = `${name}s` } of schemas) {
    // The first schema to claim a word keeps it.
    for (const word of [id, name, plural].map(comparable))
      if (word !== "" && !names.has(word)) names.set(word, id);
  }
  return names;
}
