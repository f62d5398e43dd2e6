/** What a sync and the Bin call a file of a world: by what a person knows it as, which is seldom its path. */
import { displayWords } from "../display-words.ts";
import { SETTINGS_FILE_PLACES, type SingletonFamily } from "../one-file.ts";

/** As the screens call what lies in these files. */
const SETTINGS: Readonly<Record<SingletonFamily, string>> = {
  variables: "Variables",
  "sim-presets": "Simulation presets",
  "event-types": "Event types",
  "relationship-types": "Relationship types",
  "active-calendar": "The calendar in use",
  "timeline-anchors": "Timeline anchors",
  "ignores:crossref": "Ignored warnings",
  "ignores:naming": "Ignored warnings",
  "ignores:lore-review": "Ignored warnings",
  "ignores:rule-integrity": "Ignored warnings",
  "pack-registry": "Packs in the making",
  "installed-packs": "Installed packs",
  "name-patterns": "Names for characters",
  "world-profile": "Type and genre",
  "imported-notes": "Imported notes",
};

/** What has a file of its own and is no entry. */
const KINDS: readonly (readonly [place: RegExp, kind: string])[] = [
  [/^_schemas\/[^/]+\.yaml$/, "Entry type"],
  [/^_enums\/[^/]+\.yaml$/, "Pick list"],
  [/^calendars\/[^/]+\.yaml$/, "Calendar"],
  [/^relationships\/[^/]+\.yaml$/, "Relationship"],
  [/^languages\/[^/]+\/vocabulary\/[^/]+\.md$/, "Word"],
];

/** What was removed, and when. */
const BIN_RECORD = /^\.trash\/[^/]+\/tombstone\.json$/;
const PICTURE = /\.(?:png|jpe?g|webp|gif|avif|svg)$/i;

/** `name`: what the thing in it is called; for a picture, what shows it. What nobody gave a name goes by its path. */
export function fileInWords(path: string, name?: string): string {
  const family = Object.entries(SETTINGS_FILE_PLACES).find(([, place]) => place === path)?.[0];
  if (family) return SETTINGS[family as SingletonFamily];
  if (BIN_RECORD.test(path)) return "Record of the Bin";
  const kind = KINDS.find(([place]) => place.test(path))?.[1];
  if (kind) return `${kind} “${name || displayWords(path.replace(/.*\/|\.\w+$/g, ""))}”`;
  if (!name) return path;
  return PICTURE.test(path) ? `Picture “${name}”` : name;
}
