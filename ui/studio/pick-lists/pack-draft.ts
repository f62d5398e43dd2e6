/** The packs that a picked zip or folder describes: a `pack.yaml` for each, and its lists in `_enums` beside it. */
import type { PickedFile } from "../../../common/studio/pick-list-import.ts";
import { isMapping, isOneOf, isText, listOrNone } from "../../../common/unknown-values.ts";
import { WORLD_GENRES } from "../../../common/world-settings.ts";
import { yamlCompat } from "../../../common/yaml.ts";

/**
 * What packs and lists share. The key tells items apart, because an id comes from inside the file
 * and may be empty or repeated.
 */
interface DraftItem {
  /** The path of the list's file, or of the pack's folder. */
  key: string;
  name: string;
  description: string;
  /** The owner leaves it out. */
  removed: boolean;
}

export interface DraftList extends DraftItem {
  /**
   * The file's name without its ending, "trees" for trees.yml. It is kept beside id, which is what
   * the file says of itself and may be empty.
   */
  fileId: string;
  id: string;
  /**
   * An id is "" where the file gives a bare value or leaves the id out.
   */
  values: { id: string; value: string }[];
}

export interface DraftPack extends DraftItem {
  packId: string;
  genres: string[];
  version: string;
  lists: DraftList[];
}

export interface PacksDraft {
  packs: DraftPack[];
  /** Sentences about what was left out. */
  unread: string[];
}

/**
 * Matches at the top or after a slash, so "b/pack.yaml" counts and "my-pack.yaml" does not.
 * Cutting the match off leaves the folder without its slash, here "b".
 */
const PACK_FILE = /(?:^|\/)pack\.yaml$/;
const YAML_ENDING = /\.ya?ml$/i;

/**
 * YAML reads an unquoted 2 as a number, so numbers are turned into text. Anything else that is not
 * text becomes "".
 */
const textOf = (value: unknown): string =>
  isText(value) ? value.trim() : typeof value === "number" ? String(value) : "";
const byKey = (a: DraftItem, b: DraftItem) => a.key.localeCompare(b.key);

export function buildPacksDraft(files: readonly PickedFile[]): PacksDraft {
  const unread: string[] = [];
  const used = new Set<PickedFile>();

  function read(file: PickedFile): Record<string, unknown> | null {
    // Marked before parsing, so a broken file is reported once as unreadable and not again as a
    // stray.
    used.add(file);
    try {
      const document = yamlCompat.load(file.text);
      if (isMapping(document)) return document;
    } catch {
      // Said below, as for a file of another shape.
    }
    unread.push(`${file.path} could not be read.`);
    return null;
  }

  // Takes only files directly in the folder. read comes last in the condition because it marks the
  // file as used and may report it, which must not happen to files that belong elsewhere.
  function listsIn(folder: string): DraftList[] {
    return files.flatMap((file) => {
      const fileName = file.path.startsWith(folder) ? file.path.slice(folder.length) : "";
      const list = YAML_ENDING.test(fileName) && !fileName.includes("/") && read(file);
      if (!list) return [];
      const values = listOrNone(list["values"]).map((value) =>
        isMapping(value)
          ? { id: textOf(value["id"]), value: textOf(value["value"]) }
          : { id: "", value: textOf(value) },
      );
      return {
        ...itemOf(file.path, list),
        fileId: fileName.replace(YAML_ENDING, ""),
        id: textOf(list["id"]),
        values,
      };
    });
  }

  const packs = files
    .filter(({ path }) => PACK_FILE.test(path))
    .map((file): DraftPack => {
      const folder = file.path.replace(PACK_FILE, "");
      // A pack file that cannot be read still makes a pack with empty fields. Its lists are then
      // read as usual and not reported as strays.
      const pack = read(file) ?? {};
      const lists = listsIn(folder === "" ? "_enums/" : `${folder}/_enums/`).toSorted(byKey);
      const genres = listOrNone(pack["genres"]).map(textOf);
      const unknown = genres.filter((genre) => !isOneOf(WORLD_GENRES, genre)).map((genre) => `"${genre}"`);
      if (unknown.length > 0)
        unread.push(`${file.path}: genre ${unknown.join(", ")} is not one Tavro knows, so it was left out.`);
      // The pack's id is reduced to lower-case letters, digits and single hyphens: "My Pack!"
      // becomes "my-pack-" and then "my-pack".
      return {
        ...itemOf(folder || "(top)", pack),
        packId: textOf(pack["id"])
          .toLowerCase()
          .replaceAll(/[^a-z0-9]+/g, "-")
          .replaceAll(/^-|-$/g, ""),
        genres: genres.filter((genre) => isOneOf(WORLD_GENRES, genre)),
        version: textOf(pack["version"]) || "1.0.0",
        lists,
      };
    });
  // Has to follow the packs, since building them is what fills the set of used files.
  for (const { path } of files.filter((file) => !used.has(file)))
    unread.push(`${path} is not inside a pack folder, so it was left out.`);
  return { packs: packs.toSorted(byKey), unread };
}

function itemOf(key: string, { name, description }: Record<string, unknown>): DraftItem {
  return { key, name: textOf(name), description: textOf(description), removed: false };
}

export const kept = <Item extends DraftItem>(items: readonly Item[]): Item[] =>
  items.filter(({ removed }) => !removed);

/** `key` is a pack's or a list's. */
export function withRemoved(draft: PacksDraft, key: string, { removed }: { removed: boolean }): PacksDraft {
  // Applied to packs and lists alike. Removing a pack leaves the marks on its lists alone, so
  // bringing it back restores the earlier choices.
  const marked = <Item extends DraftItem>(item: Item): Item =>
    item.key === key ? { ...item, removed } : item;
  return { ...draft, packs: draft.packs.map((pack) => ({ ...marked(pack), lists: pack.lists.map(marked) })) };
}

/**
 * Covers the figure dash up to the horizontal bar; the ordinary hyphen is not in the range.
 */
export const LONG_DASH = /[\u2012-\u2015]/;

/**
 * "Trees — old" becomes "Trees, old". Empty parts are dropped, so a dash at either end leaves no
 * stray comma.
 */
const tidy = (text: string): string =>
  text
    .split(LONG_DASH)
    .map((part) => part.trim())
    .filter(Boolean)
    .join(", ");

/**
 * Changes names, descriptions and values in a new draft. Ids and keys stay as they are, so later
 * matching still works.
 */
export function withoutLongDashes(draft: PacksDraft): PacksDraft {
  const tidied = <Item extends DraftItem>(item: Item): Item => ({
    ...item,
    name: tidy(item.name),
    description: tidy(item.description),
  });
  const tidiedList = (list: DraftList) => ({
    ...tidied(list),
    values: list.values.map(({ id, value }) => ({ id, value: tidy(value) })),
  });
  return {
    ...draft,
    packs: draft.packs.map((pack) => ({ ...tidied(pack), lists: pack.lists.map(tidiedList) })),
  };
}
