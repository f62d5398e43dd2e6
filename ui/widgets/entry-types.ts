import { isIconName, type IconName } from "./icon.tsx";
import { humanizeLabel } from "./labels.ts";

/** How an entry type is painted: style variables, which the theme fills. */
export interface EntryTypeColor {
  /** The colour in a word, for people who cannot see it. */
  label: string;
  accent: string;
  fill: string;
  text: string;
}

function fromStem(stem: string, label: string): EntryTypeColor {
  const accent = `--color-entry-${stem}`;
  return { label, accent, fill: `${accent}-fill`, text: `${accent}-text` };
}

export const ENTRY_TYPE_COLORS: Readonly<Record<string, EntryTypeColor>> = {
  character: fromStem("character", "warm orange"),
  species: fromStem("species", "teal"),
  culture: fromStem("culture", "violet"),
  place: fromStem("place", "green"),
  spell: fromStem("spell", "blue"),
  faction: fromStem("faction", "crimson"),
  artifact: fromStem("artifact", "bronze"),
  event: fromStem("event", "charcoal"),
  language: fromStem("language", "slate"),
  "story-arc": fromStem("storyarc", "indigo"),
  quest: fromStem("quest", "magenta"),
  dialogue: fromStem("dialogue", "olive"),
  map: fromStem("map", "steel blue"),
  "narrative-planner": fromStem("narrative-planner", "sage"),
  document: fromStem("document", "plum"),
  class: fromStem("class", "jade"),
};
const otherColor = fromStem("custom", "other");

export function entryTypeColor(type: string): EntryTypeColor {
  return (Object.hasOwn(ENTRY_TYPE_COLORS, type) && ENTRY_TYPE_COLORS[type]) || otherColor;
}

const icons: Readonly<Record<string, IconName>> = {
  character: "user-round",
  species: "paw-print",
  culture: "amphora",
  place: "map-pin",
  spell: "wand-sparkles",
  faction: "flag",
  artifact: "gem",
  event: "hourglass",
  language: "languages",
  "story-arc": "spline",
  quest: "signpost",
  dialogue: "message-square-quote",
  map: "map",
  "narrative-planner": "waypoints",
  document: "scroll-text",
  class: "medal",
};

let chosenIcons: ReadonlyMap<string, IconName> = new Map();
let names: ReadonlyMap<string, string> = new Map();

/** Takes over what the open world's types are called, and their drawings. Another program's emoji is none. */
export function takeOverTypes(types: readonly { id: string; name?: string; icon?: string }[]): void {
  chosenIcons = new Map(
    types.flatMap(({ id, icon }) => (icon !== undefined && isIconName(icon) ? [[id, icon] as const] : [])),
  );
  names = new Map(types.flatMap(({ id, name }) => (name ? [[id, name] as const] : [])));
}

/** As people read it: what files call an artifact is an item. */
export const entryTypeName = (type: string): string => names.get(type) ?? humanizeLabel(type);

/** The line drawing of an entry type. Types without one of their own share one. */
export function entryTypeIcon(type: string): IconName {
  return chosenIcons.get(type) ?? ((Object.hasOwn(icons, type) && icons[type]) || "shapes");
}
