// A folder that holds one object a file, as the screens read it: one bad file must not hide the others.

import { readdir, readFile } from "node:fs/promises";
import path from "node:path";

import { isNotFound } from "../base/state-files.ts";

export interface ObjectFileText {
  name: string;
  text: string;
}

/** Never fails: what cannot be read is logged as one of these `objects` and passed over. */
export async function readObjectFiles(
  folder: string,
  objects: string,
  isWanted: (name: string) => boolean = () => true,
): Promise<ObjectFileText[]> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (!isNotFound(error)) console.warn(`[devadidov] ${objects}: readdir failed (${folder}):`, error);
    return [];
  }
  const wanted = names.filter((name) => name.endsWith(".yaml") && isWanted(name));
  const files = await Promise.all(
    wanted.map(async (name) => {
      try {
        return { name, text: await readFile(path.join(folder, name), "utf8") };
      } catch (error) {
        console.warn(`[devadidov] ${objects}: read failed (${name}):`, error);
        return null;
      }
    }),
  );
  return files.filter((file) => file !== null);
}

/**
 * Drives that are shared leave copies such as "place (conflicted copy).yaml" beside a file. Shown as a second object, such a
 * copy would be edited in the place of the first, and saved over it.
 */
export function withoutCopies<Item extends { id: string }>(
  read: readonly { name: string; object: Item | null }[],
): Item[] {
  const byId = new Map<string, Item>();
  for (const { name, object } of read) {
    if (!object) continue;
    const isNamedForIt = name === `${object.id}.yaml`;
    if (isNamedForIt || !byId.has(object.id)) byId.set(object.id, object);
  }
  return [...byId.values()];
}
