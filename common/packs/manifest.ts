/**
 * The record that says what a pack is. An author keeps it in a file of their world; an archive carries a copy with a few
 * more keys. It is read leniently and written strictly, and both ways only the known keys remain, in one order.
 */
import { isFilledText, isMapping, isOneOf, isText, shown, trimmedText } from "../unknown-values.ts";
import {
  isSupportId,
  isTemplateId,
  isWholeNumberFrom,
  MAX_PACK_GAME_SYSTEMS,
  PACK_ARCHETYPES,
  PACK_AUDIENCES,
  PACK_LICENSES,
  type PackArchetype,
  type PackAudience,
  type PackLicense,
} from "./vocabulary.ts";

export interface PackAuthor {
  name: string;
  url?: string;
  email?: string;
}

/**
 * Title and license are what make a row usable; without either, `sourceRow` drops it whole. The
 * license is free text here and is not held to the vocabulary of `pack_license`.
 */
export interface PackSourceRow {
  title: string;
  translator?: string;
  license: string;
  era?: string;
  type?: "primary" | "retelling";
}

/**
 * One list serves both the type and the test at run time in `packFieldVisibility`, so a new state
 * has to be added only here.
 */
export const FIELD_VISIBILITY_STATES = ["on", "optional", "off"] as const;
export type FieldVisibilityState = (typeof FIELD_VISIBILITY_STATES)[number];
/** By the game system whose statistics are meant, then by the profile that they are shown under. */
export type PackFieldVisibility = Record<string, Record<string, FieldVisibilityState>>;

export interface PackManifest {
  pack_id: string;
  pack_archetype: PackArchetype;
  world_id: string;
  pack_version: string;
  pack_title: string;
  pack_description: string;
  pack_license: PackLicense;
  pack_author: PackAuthor;
  sources_summary: PackSourceRow[];
  /** The pack format. */
  halvek_schema_version: number;
  /**
   * May be empty as far as reading and writing go. The validator accepts that only when
   * `enum_lists` names something.
   */
  entry_type_allowlist: string[];
  enum_lists?: string[];
  genres?: string[];
  /** World-relative. */
  cover_image?: string;
  entry_count?: number;
  audience?: PackAudience;
  /** The first of `game_systems`, for readers that know only one. */
  game_system?: string;
  /**
   * After `assemble` this and `game_system` are both present or both absent. `manifestToWrite` can
   * add a `game_system` alone.
   */
  game_systems?: string[];
  field_visibility?: PackFieldVisibility;
}

/** A manifest as a stranger's archive holds it: a mapping of which nothing is proved. */
export type UncheckedManifest = Readonly<Record<string, unknown>>;

/**
 * Thrown by `manifestToWrite`; `field` holds the key at fault, so that a caller need not parse the
 * message.
 */
export class PackManifestShapeError extends Error {
  override readonly name = "PackManifestShapeError";
  readonly field: string;

  constructor(field: string, detail: string) {
    super(`The pack details have a problem (${field}): ${detail}`);
    this.field = field;
  }
}

/**
 * One rule for two users: `salvagePackManifest` logs `warning` and gives up, `manifestToWrite`
 * throws with `detail`. Both use the same `isSound`, so they agree on what is faulty, except for
 * `sources_summary`.
 */
interface RequiredKey {
  key: keyof PackManifest;
  isSound: (value: unknown) => boolean;
  /** What the reader logs. */
  warning: (value: string) => string;
  /** What the writer refuses with. */
  detail: string;
}

const text = (key: keyof PackManifest, fault: string): RequiredKey => ({
  key,
  isSound: isFilledText,
  warning: () => fault,
  detail: "must be a non-empty string",
});

const word = (key: keyof PackManifest, words: readonly string[]): RequiredKey => ({
  key,
  isSound: (value) => isOneOf(words, value),
  warning: (value) => `"${value}" not in enum`,
  detail: `must be one of ${words.join(" / ")}`,
});

/**
 * Both users stop at the first faulty key, so this order decides which fault a person hears of
 * when there are several. `assemble` relies on these tests for its cast: a required key that loses
 * its row here would be copied unproved.
 */
const REQUIRED_KEYS: readonly RequiredKey[] = [
  text("pack_id", "missing or not a string"),
  word("pack_archetype", PACK_ARCHETYPES),
  text("world_id", "missing or not a string"),
  text("pack_version", "missing or empty"),
  text("pack_title", "missing or empty"),
  text("pack_description", "missing or empty"),
  word("pack_license", PACK_LICENSES),
  {
    key: "pack_author",
    isSound: (author) => isMapping(author) && isFilledText(author["name"]),
    warning: () => "missing or malformed",
    detail: "pack_author.name must be a non-empty string",
  },
  {
    key: "sources_summary",
    isSound: Array.isArray,
    // Only the reader is this forgiving. The writer treats a missing or malformed list as a fault
    // like any other and refuses the save.
    warning: () => "is not an array; treating as empty",
    detail: "must be a list",
  },
  {
    key: "halvek_schema_version",
    isSound: (format) => isWholeNumberFrom(1, format),
    warning: (format) => `"${format}" not a positive integer`,
    detail: "must be a whole number, 1 or more",
  },
  {
    key: "entry_type_allowlist",
    // `every` holds for an empty list, so a pack without entry types is readable.
    isSound: (types) => Array.isArray(types) && types.every(isText),
    warning: () => "missing or not a string array",
    detail: "must be a list of entry type names",
  },
];

/** What is usable of a parsed authoring file, or null. Whatever is left out is logged. */
export function salvagePackManifest(document: unknown): PackManifest | null {
  if (!isMapping(document)) {
    warnOfManifest("root is not an object");
    return null;
  }
  for (const { key, isSound, warning } of REQUIRED_KEYS) {
    const value = document[key];
    // The one required key whose fault does not cost the whole manifest: bad rows are dropped, a
    // value that is no list counts as empty, and an absent key is not even logged.
    if (key === "sources_summary") {
      if (Array.isArray(value)) warnOfDroppedSources(value);
      else if (value !== undefined) warnOfManifest(`${key} ${warning("")}`);
    } else if (!isSound(value)) {
      warnOfManifest(`${key} ${warning(shown(value))}`);
      return null;
    }
  }
  // From here on nothing can fail. The raw values are compared with the assembled ones, and a key
  // that was set but did not survive is logged.
  const manifest = assemble(document);
  const { cover_image, entry_count, game_system, audience } = document;
  if (cover_image !== undefined && manifest.cover_image === undefined) {
    warnOfManifest("cover_image is set but not a non-empty string; ignoring");
  }
  if (entry_count !== undefined && manifest.entry_count === undefined) {
    warnOfManifest(`entry_count "${shown(entry_count)}" not a non-negative integer; ignoring`);
  }
  // Judged by itself, not by the result: `manifest.game_system` may come from the `game_systems`
  // list and so hide that the single value was unusable.
  if (game_system !== undefined && !isTemplateId(trimmedText(game_system))) {
    warnOfManifest(`game_system "${shown(game_system)}" is not a template id; ignoring`);
  }
  if (audience !== undefined && manifest.audience === undefined) {
    console.warn(`[halvek] pack-manifest: audience "${shown(audience)}" is not one of the four; ignoring`);
  }
  return manifest;
}

/** The record that a save writes. Throws `PackManifestShapeError` when a required key is at fault. */
export function manifestToWrite(draft: unknown): PackManifest {
  // A draft that is no mapping is treated as an empty one, so it throws for `pack_id`, the first
  // required key.
  const document = isMapping(draft) ? draft : {};
  const faulty = REQUIRED_KEYS.find(({ key, isSound }) => !isSound(document[key]));
  if (faulty) throw new PackManifestShapeError(faulty.key, faulty.detail);
  // Taken out so that it can be put back last. Otherwise a `game_system` added below would land
  // after it and the order of keys in the file would differ.
  const { field_visibility, ...manifest } = assemble(document);
  const typed = document["game_system"];
  return {
    ...manifest,
    // What an author typed stays in their file, even where no reader can use it.
    ...(!manifest.game_systems && isFilledText(typed) && { game_system: typed.trim() }),
    ...(field_visibility && { field_visibility }),
  };
}

export function warnOfManifest(what: string): void {
  console.warn(`[devadidov] pack-manifest: ${what}`);
}

function warnOfDroppedSources(rows: readonly unknown[]): void {
  // A sound row maps to nothing and a bad one to its index, which counts from 0 in the list as
  // written.
  const dropped = rows.flatMap((row, index) => (sourceRow(row) ? [] : index));
  if (dropped.length === 0) return;
  warnOfManifest(`dropped ${dropped.length} malformed sources_summary row(s) at index ${dropped.join(", ")}`);
}

/** The required keys were found sound. */
function assemble(document: UncheckedManifest): PackManifest {
  // The cast proves nothing; it holds because both callers have run `REQUIRED_KEYS` first.
  // `sources_summary` is taken from the raw document instead, as the reader comes here even when
  // it is no list.
  const sound = document as unknown as PackManifest;
  const { name, url, email } = sound.pack_author;
  const { sources_summary: sources, cover_image, entry_count } = document;
  const enum_lists = enumListIds(document["enum_lists"]);
  const genres = enumListIds(document["genres"]);
  const audience = packAudience(document["audience"]);
  const game_systems = packGameSystemIds(document);
  const [game_system] = game_systems;
  const field_visibility = packFieldVisibility(document["field_visibility"]);
  // The order of this literal is the order of keys in the result, and a key not named here is lost
  // on reading and on saving. Optional keys are spread in, so an unusable one is absent and not
  // undefined. `entry_type_allowlist` is the very array of the input, so changing one changes the
  // other.
  return {
    pack_id: sound.pack_id,
    pack_archetype: sound.pack_archetype,
    world_id: sound.world_id,
    pack_version: sound.pack_version,
    pack_title: sound.pack_title,
    pack_description: sound.pack_description,
    pack_license: sound.pack_license,
    pack_author: { name, ...(isFilledText(url) && { url }), ...(isFilledText(email) && { email }) },
    sources_summary: Array.isArray(sources) ? sources.flatMap((row) => sourceRow(row) ?? []) : [],
    halvek_schema_version: sound.halvek_schema_version,
    entry_type_allowlist: sound.entry_type_allowlist,
    ...(enum_lists.length > 0 && { enum_lists }),
    ...(genres.length > 0 && { genres }),
    ...(isFilledText(cover_image) && { cover_image }),
    ...(isWholeNumberFrom(0, entry_count) && { entry_count }),
    ...(audience && { audience }),
    ...(game_system !== undefined && { game_system, game_systems }),
    ...(field_visibility && { field_visibility }),
  };
}

/**
 * Faults in optional parts cost only that part: a row of type "summary" keeps its title and
 * license and loses its type.
 */
function sourceRow(row: unknown): PackSourceRow | null {
  if (!isMapping(row)) return null;
  const { title, translator, license, era, type } = row;
  if (!isFilledText(title) || !isFilledText(license)) return null;
  return {
    title,
    ...(isFilledText(translator) && { translator }),
    license,
    ...(isFilledText(era) && { era }),
    ...(isOneOf(["primary", "retelling"], type) && { type }),
  };
}

/** The game systems of a manifest, from its list or else from the single one that older packs name. */
export function packGameSystemList(list: unknown, single: unknown): string[] {
  // A set, so that " a " and "a" count as one system, and the first mention fixes the place. The
  // order matters because `assemble` makes the first id the `game_system`.
  const ids = new Set<string>();
  for (const item of Array.isArray(list) ? list : []) {
    const id = trimmedText(item);
    if (!isTemplateId(id)) {
      console.warn(
        `[halvek] pack-manifest: game_systems entry "${shown(item)}" is not a template id; ignoring`,
      );
    } else if (ids.size < MAX_PACK_GAME_SYSTEMS) ids.add(id);
  }
  // The single value is used whenever the list yields nothing, which includes a list in which no
  // item is a template id.
  return ids.size > 0 ? [...ids] : [trimmedText(single)].filter(isTemplateId);
}

export function packGameSystemIds(manifest: unknown): string[] {
  return isMapping(manifest) ? packGameSystemList(manifest["game_systems"], manifest["game_system"]) : [];
}

export function enumListIds(raw: unknown): string[] {
  // Repeats and unusable ids go without a log line. `genres` passes through here too, under the
  // same rule for ids.
  return Array.isArray(raw) ? [...new Set(raw.filter(isSupportId))] : [];
}

export function packAudience(value: unknown): PackAudience | undefined {
  return isOneOf(PACK_AUDIENCES, value) ? value : undefined;
}

/** Only the cells that say something; nothing when no cell does. */
export function packFieldVisibility(raw: unknown): PackFieldVisibility | undefined {
  // Used on both levels, so game systems and profiles must both have template ids; anything but a
  // mapping counts as having no pairs.
  const pairsOf = (value: unknown) =>
    isMapping(value) ? Object.entries(value).filter(([id]) => isTemplateId(id)) : [];
  const groups = pairsOf(raw).flatMap(([group, profiles]) => {
    const cells = pairsOf(profiles).flatMap(([profile, state]) =>
      isOneOf(FIELD_VISIBILITY_STATES, state) ? [[profile, state] as const] : [],
    );
    // A group left without cells is dropped too. `{ a: { storytelling: "optional", b: "maybe" } }`
    // keeps the first cell, while `{ a: { b: "maybe" } }` comes out as undefined.
    return cells.length > 0 ? [[group, Object.fromEntries(cells)] as const] : [];
  });
  return groups.length > 0 ? Object.fromEntries(groups) : undefined;
}
