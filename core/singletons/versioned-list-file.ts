// Files that hold a format version and one list, as the screens read them: whatever is wrong with a file gives an empty
// list and a line in the log, a bad item is left out, and no read ever fails.

import path from "node:path";

import { isMapping } from "../../common/unknown-values.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { withStateFile } from "../base/state-files.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { loadSettings } from "./yaml-settings-file.ts";
import { prepareFileInWorld, readEntryFileStrictly } from "../disk/world-file-access.ts";

export const CURRENT_VERSION = 1;

export interface VersionedListFormat<Item> {
  /** In the log. */
  name: string;
  language: "YAML" | "JSON";
  /** The key of the list. */
  listKey: string;
  readItem: (element: unknown) => Item | null;
  /** In the log, after a count. */
  dropped: { one: string; many: string };
  /** What the log calls an item that was left out: the text of this field, or else the other words. */
  identity: { field: string; none: string };
}

export interface VersionedList<Item> {
  items: Item[];
  /** The whole of a file that was understood; null when there is none, or nothing in it. */
  document: Record<string, unknown> | null;
  /** Whether the file holds what this version can make nothing of. */
  isForeign: boolean;
}

const nothing = { items: [], document: null, isForeign: false };
const foreign = { items: [], document: null, isForeign: true };

/** `relativePath` is the file's place in the world. One that is not UTF-8 is not understood: an edit would damage it. */
export async function readVersionedList<Item>(
  root: string,
  relativePath: string,
  format: VersionedListFormat<Item>,
): Promise<VersionedList<Item>> {
  const file = path.join(root, relativePath);
  let text: string | null;
  try {
    text = await readEntryFileStrictly(root, relativePath);
  } catch (error) {
    console.warn(`[devadidov] ${format.name} read failed (${file}):`, error);
    return foreign;
  }
  if (text === null) return nothing;
  let document: unknown;
  try {
    document = format.language === "YAML" ? loadSettings(text) : parseEditedJson(text);
  } catch (error) {
    const problem = `${format.language} parse failed; treating as empty (${file}):`;
    console.warn(`[devadidov] ${format.name}: ${problem}`, error);
    return foreign;
  }
  // A YAML file may hold nothing but comments.
  return document === null && format.language === "YAML" ? nothing : versionedListIn(document, format);
}

export function versionedListIn<Item>(
  document: unknown,
  { name, listKey, readItem, dropped, identity }: VersionedListFormat<Item>,
): VersionedList<Item> {
  const warn = (problem: string): void => console.warn(`[devadidov] ${name}: ${problem}`);
  const treatedAsEmpty = (problem: string): VersionedList<Item> => {
    warn(`${problem}; treating as empty`);
    return foreign;
  };
  if (typeof document !== "object" || document === null) return treatedAsEmpty("top-level is not an object");
  const { version, [listKey]: list } = document as Record<string, unknown>;
  if (version !== CURRENT_VERSION) return treatedAsEmpty(`unknown version ${String(version)}`);
  if (!isMapping(document) || !Array.isArray(list)) return treatedAsEmpty(`\`${listKey}\` is not an array`);

  const items: Item[] = [];
  const leftOut: string[] = [];
  for (const element of list as unknown[]) {
    const item = readItem(element);
    if (item !== null) items.push(item);
    else {
      const id = isMapping(element) ? element[identity.field] : undefined;
      leftOut.push(typeof id === "string" ? id : identity.none);
    }
  }
  if (leftOut.length > 0) {
    const what = leftOut.length === 1 ? dropped.one : dropped.many;
    warn(`dropped ${leftOut.length} malformed ${what}: ${leftOut.join(", ")}`);
  }
  return { items, document, isForeign: false };
}

type Edit = (list: readonly unknown[]) => unknown[];

/**
 * For the lists that are no part of the world's tracked files: reads, changes and replaces the file, one change after the
 * other. `plan` says from the readable items how the list changes, or null when it does not. Answers the items after it.
 */
export function editVersionedList<Item>(
  root: string,
  relativePath: string,
  format: VersionedListFormat<Item>,
  plan: (items: readonly Item[]) => Edit | null,
): Promise<Item[]> {
  return withStateFile(path.join(root, relativePath), async (held) => {
    const { items, document, isForeign } = await readVersionedList(root, relativePath, format);
    const edit = plan(items);
    if (!edit) return items;
    await prepareFileInWorld(root, relativePath);
    // The screen did not show what the file holds, so nobody meant to remove it.
    if (isForeign) await held.keepUnreadableAside();
    const { listKey } = format;
    // Items that could not be read stay where they are, and so does what a newer version added.
    const list = edit((document?.[listKey] as unknown[] | undefined) ?? []);
    await held.write(textOf({ ...document, version: CURRENT_VERSION, [listKey]: list }, format));
    return edit(items) as Item[];
  });
}

function textOf(document: object, { language }: Pick<VersionedListFormat<unknown>, "language">): string {
  return language === "JSON" ? JSON.stringify(document, null, 2) : plainYamlText(document);
}

export function plainYamlText(document: object): string {
  return yamlCompat.dump(document, { lineWidth: 100, noRefs: true });
}
