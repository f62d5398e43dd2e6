/** The pictures that ship with the window, by the paths under which the page loads them. */

const logo = (name: string) => `./brand/logos/${name}.webp`;

export const BRAND_LOGOS = {
  mark: logo("halvek-mark"),
  lockup: logo("halvek-lockup"),
  wordmark: logo("halvek-wordmark"),
  inkMark: logo("tavro-mark-ink"),
  inkWordmark: logo("tavro-wordmark-ink"),
  well: logo("halvek-well"),
  wellFront: logo("halvek-well-front"),
  wellBack: logo("halvek-well-back"),
} as const;

export const ASSISTANT_SCENE = {
  video: "./brand/scenes/ask-tavro-scribe.webm",
  poster: "./brand/scenes/ask-tavro-scribe-poster.webp",
} as const;

/** Gold on dark grounds, ink on light ones. */
export function logoSetForTheme(mode: string): { mark: string; wordmark: string } {
  return mode === "light"
    ? { mark: BRAND_LOGOS.inkMark, wordmark: BRAND_LOGOS.inkWordmark }
    : { mark: BRAND_LOGOS.mark, wordmark: BRAND_LOGOS.wordmark };
}

/** The banner of each entry type; null where none is drawn. `all` stands for a mixed selection. */
export const ENTRY_TYPE_PLATES: Readonly<Record<string, string | null>> = {
  character: "character",
  place: "place",
  faction: "faction",
  culture: "culture",
  event: "event",
  language: "language",
  spell: "spell",
  artifact: "artifact",
  species: "species",
  "story-arc": "story-arc",
  quest: "quest",
  dialogue: "dialogue",
  map: "map",
  "narrative-planner": "narrative-planner",
  all: "all",
  class: null,
  document: null,
};

export const brandPlatePath = (fileName: string): string => `./brand/plates/${fileName}`;

export function entryTypePlatePath(type: string): string | null {
  const plate = Object.hasOwn(ENTRY_TYPE_PLATES, type) ? ENTRY_TYPE_PLATES[type] : null;
  return plate ? brandPlatePath(`${plate}.webp`) : null;
}

/** Which plate speaks for a set of chosen types: the type's own when it is alone and listed, else `all`. */
export function plateKeyForTypes(types: ReadonlySet<string>): string {
  const [only] = types;
  return types.size === 1 && only !== undefined && Object.hasOwn(ENTRY_TYPE_PLATES, only) ? only : "all";
}

/** The picture of each entry type under `./brand/icons/`, by its file's name. */
export const ENTRY_TYPE_ICON_NAMES: Readonly<Record<string, string>> = {
  character: "character",
  species: "species",
  culture: "culture",
  place: "place",
  spell: "spell",
  faction: "faction",
  artifact: "artefact",
  event: "event",
  language: "language",
  "story-arc": "storyarc",
  quest: "quest",
  dialogue: "dialogue",
  map: "map",
  "narrative-planner": "narrative-planner",
  document: "document",
};

/** Ask `ENTRY_TYPE_ICON_NAMES` first whether the type has one. */
export const entryTypeIconPath = (type: string): string =>
  `./brand/icons/${ENTRY_TYPE_ICON_NAMES[type] ?? type}.webp`;
