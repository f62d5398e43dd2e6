/** What the settings files of a world hold: each exists once, and belongs to the whole world. */

/** A kind of event, with the colours in which timeline and calendar draw it. */
export interface EventTypeConfig {
  /** What events refer to. */
  id: string;
  name: string;
  /** Colours are `#` and six hexadecimal digits. */
  fill: string;
  stroke: string;
}

/** Stands in for a list that is missing or cannot be read. */
export const DEFAULT_EVENT_TYPES: readonly EventTypeConfig[] = [
  { id: "battle", name: "Battle", fill: "#DDCC77", stroke: "#885500" },
  { id: "festival", name: "Festival", fill: "#88CCEE", stroke: "#336699" },
  { id: "coronation", name: "Coronation", fill: "#CC6677", stroke: "#771133" },
  { id: "disaster", name: "Disaster", fill: "#EE6677", stroke: "#AA2233" },
  { id: "political", name: "Political", fill: "#117733", stroke: "#004422" },
  { id: "personal", name: "Personal", fill: "#AA4499", stroke: "#661155" },
  { id: "religious", name: "Religious", fill: "#999933", stroke: "#555522" },
  { id: "era", name: "Era", fill: "#332288", stroke: "#110055" },
  { id: "wonder", name: "Wonder", fill: "#D55E00", stroke: "#8B3D00" },
  { id: "other", name: "Other", fill: "#BBBBBB", stroke: "#666666" },
];

/** A labelled year on the timeline. */
export interface TimelineAnchor {
  id: string;
  year: number;
  /** The era marker that the year is counted in. */
  era: string;
  label: string;
}

/** What the older calendar settings, `CALENDAR.md`, say. */
export interface OldCalendarSettings {
  currentYear: number | null;
  era: string | null;
}

export const VARIABLE_TYPES = [
  "boolean",
  "integer",
  "float",
  "string",
  "enum",
  "entry-reference",
  "list",
  "set",
] as const;
export type VariableType = (typeof VARIABLE_TYPES)[number];

export const VARIABLE_ELEMENT_TYPES = ["boolean", "integer", "float", "string", "entry-reference"] as const;
export type VariableElementType = (typeof VARIABLE_ELEMENT_TYPES)[number];

export const VARIABLE_SCOPES = ["global", "per-character", "per-faction", "per-place"] as const;
export type VariableScope = (typeof VARIABLE_SCOPES)[number];

/** A value of the game's state that quests, dialogues and simulations refer to by its name. */
export interface Variable {
  name: string;
  type: VariableType;
  /** One value for the world, or one for each character, faction or place. */
  scope: VariableScope;
  default?: unknown;
  category?: string;
  /** The choices of an `enum`. */
  values?: string[];
  /** The entry type that an `entry-reference` points at. */
  target_type?: string;
  /** What a `list` or `set` holds. */
  element_type?: VariableElementType;
  element_target_type?: string;
}

/** No default fits every type; null fits none. */
export function defaultMatchesType(
  value: unknown,
  { type, values }: { type: VariableType; values?: readonly string[] | undefined },
): boolean {
  if (value === undefined) return true;
  switch (type) {
    case "boolean":
      return typeof value === "boolean";
    case "integer":
      return Number.isInteger(value);
    case "float":
      return Number.isFinite(value);
    case "string":
    case "entry-reference":
      return typeof value === "string";
    case "enum":
      return typeof value === "string" && (values?.includes(value) ?? false);
    case "list":
    case "set":
      return Array.isArray(value);
    default:
      return type satisfies never;
  }
}

/** Values by variable name. */
export type VariableValues = Record<string, unknown>;

export interface SimPresetValues {
  global: VariableValues;
  /** By the id of the character, faction or place that the values belong to. */
  perCharacter: Record<string, VariableValues>;
  perFaction: Record<string, VariableValues>;
  perPlace: Record<string, VariableValues>;
}

export interface SimPresetRelationship {
  type: string;
  score: number;
  notes?: string;
}

/** A named state of the world from which a simulation can start. */
export interface SimPreset {
  /** Empty for a preset that was never saved: the core makes one from the name. */
  id: string;
  name: string;
  values: SimPresetValues;
  relationships: Record<string, SimPresetRelationship>;
  description?: string;
}

export const WORLD_TYPES = ["rpg", "storytelling"] as const;
export type WorldType = (typeof WORLD_TYPES)[number];

export const WORLD_GENRES = [
  "fantasy",
  "science_fiction",
  "historical",
  "modern",
  "horror",
  "post_apocalyptic",
  "other",
] as const;
export type WorldGenre = (typeof WORLD_GENRES)[number];

/** What the owner says of the world. Every value may be left open. */
export interface WorldProfile {
  world_type: WorldType | null;
  genre: WorldGenre | null;
  /** The owner's own word, only with the genre `other`. */
  genre_name: string | null;
}

export const EMPTY_WORLD_PROFILE: WorldProfile = { world_type: null, genre: null, genre_name: null };

export const MAX_GENRE_NAME = 60;

/** One part of a name's structure: a fixed text, or a draw from a named list of a culture. */
export type NamePatternStep =
  | { kind: "text"; text: string }
  | { kind: "list"; culture: string; label: string };

/** What names are built from, by culture id. */
export type NamePatterns = Record<string, NamePatternStep[]>;

export const MAX_NAME_PATTERN_STEPS = 32;
