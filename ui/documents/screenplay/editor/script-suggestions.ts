/** What is offered while a cue or a scene heading is typed. */
import type { ScriptElementType } from "../elements.ts";
import { SCENE_PREFIX } from "../read-script.ts";

export interface ScriptSuggestion {
  label: string;
  /** What the block's text becomes. */
  text: string;
}

export interface ScriptNames {
  characters: readonly string[];
  places: readonly string[];
}

const SCENE_PREFIXES = ["INT.", "EXT.", "INT./EXT.", "EST.", "I/E."];
const TIMES_OF_DAY = [
  "DAY",
  "NIGHT",
  "MORNING",
  "AFTERNOON",
  "EVENING",
  "DAWN",
  "DUSK",
  "CONTINUOUS",
  "LATER",
  "MOMENTS LATER",
];
const MOST_OFFERED = 8;

/** The names that begin with the text, then those with a later word that does. Who typed a whole name needs none. */
function matching(names: readonly string[], text: string): string[] {
  const typed = text.trim().toUpperCase();
  if (names.includes(typed)) return [];
  const beginning = names.filter((name) => name.startsWith(typed));
  return [...new Set([...beginning, ...names.filter((name) => name.includes(` ${typed}`))])].slice(
    0,
    MOST_OFFERED,
  );
}

/** The names are in capitals. */
export function scriptSuggestions(
  type: ScriptElementType,
  typed: string,
  { characters, places }: ScriptNames,
): ScriptSuggestion[] {
  if (typed.includes("[[") || typed.trim() === "") return [];
  if (type === "character") return matching(characters, typed).map((name) => ({ label: name, text: name }));
  if (type !== "scene_heading") return [];

  const text = typed.toUpperCase();
  const prefix = SCENE_PREFIX.exec(text)?.[0];
  if (prefix === undefined || text[prefix.length] !== " ") {
    const longer = SCENE_PREFIXES.includes(text)
      ? []
      : SCENE_PREFIXES.filter((known) => known.startsWith(text));
    return longer.map((label) => ({ label, text: `${label} ` }));
  }
  const place = text.slice(prefix.length);
  const dash = place.lastIndexOf(" - ");
  return dash < 0
    ? matching(places, place).map((label) => ({ label, text: `${prefix} ${label} - ` }))
    : matching(TIMES_OF_DAY, place.slice(dash + 3)).map((label) => ({
        label,
        text: `${prefix} ${place.slice(0, dash).trim()} - ${label}`,
      }));
}

/** The place that a scene heading names; empty when it names none. */
export function placeOfHeading(heading: string): string {
  const prefix = SCENE_PREFIX.exec(heading)?.[0];
  const dash = heading.lastIndexOf(" - ");
  return prefix === undefined || dash < 0 ? "" : heading.slice(prefix.length, dash).trim().toUpperCase();
}
