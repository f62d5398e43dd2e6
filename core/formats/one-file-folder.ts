// A folder that holds one object a file, as the screens read it: one bad file must not hide the others.

import { readdir, stat } from "node:fs/promises";
import path from "node:path";

import type { OneFileObjectKind } from "../../common/one-file.ts";
import { isNotFound } from "../base/file-presence.ts";
import { patiently } from "../base/patient-rename.ts";
import { readPlainText } from "../base/plain-files.ts";
import { requireWorldThere } from "../disk/world-file-access.ts";
import { oneFileObjectPath } from "./one-file-address.ts";
import { readAllTombstones } from "./tombstone-store.ts";

export interface ObjectFileText {
  name: string;
  text: string;
}

/** Fails only without the world: what cannot be read is logged as one of these `objects` and passed over. */
export async function readObjectFiles(
  folder: string,
  objects: string,
  isWanted: (name: string) => boolean = () => true,
): Promise<ObjectFileText[]> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (isNotFound(error)) await requireWorldThere(path.dirname(folder));
    else console.warn(`[devadidov] ${objects}: readdir failed (${folder}):`, error);
    return [];
  }
  const wanted = names.filter((name) => name.endsWith(".yaml") && isWanted(name));
  const files = await Promise.all(
    wanted.map(async (name) => {
      try {
        // Without the active calendar, every date of the world would count as one that cannot be read.
        return { name, text: await patiently(() => readPlainText(path.join(folder, name))) };
      } catch (error) {
        console.warn(`[devadidov] ${objects}: read failed (${name}):`, error);
        return null;
      }
    }),
  );
  return files.filter((file) => file !== null);
}

interface ReadObject<Item> {
  name: string;
  /** Null for a file that holds none. */
  object: Item | null;
}

/**
 * Drives that are shared leave copies such as "place (conflicted copy).yaml" beside a file. Shown as a second object, such a
 * copy would be edited in the place of the first, and saved over it.
 */
export function withoutCopies<Item extends { id: string }>(read: readonly ReadObject<Item>[]): Item[] {
  return filesThatCount(read).map(({ object }) => object);
}

function filesThatCount<Item extends { id: string }>(read: readonly ReadObject<Item>[]) {
  const byId = new Map<string, { name: string; object: Item }>();
  for (const { name, object } of read) {
    if (object && (isNamedFor(object, name) || !byId.has(object.id))) byId.set(object.id, { name, object });
  }
  return [...byId.values()];
}

const isNamedFor = ({ id }: { id: string }, name: string): boolean => name === `${id}.yaml`;

/**
 * The same for a folder of the world. A copy also outlives its object's deletion, and would then stand for it again. It is
 * shown only if it was changed since, as by a computer that did not know of the deletion.
 */
export async function presentObjects<Item extends { id: string }>(
  root: string,
  kind: OneFileObjectKind,
  read: readonly ReadObject<Item>[],
): Promise<Item[]> {
  const files = filesThatCount(read);
  if (files.every(({ name, object }) => isNamedFor(object, name))) return files.map(({ object }) => object);
  const deletions = await deletionTimes(root, kind);
  const present = await Promise.all(
    files.map(async ({ name, object }) => {
      const deletedMs = isNamedFor(object, name) ? undefined : deletions.get(object.id);
      if (deletedMs === undefined) return object;
      const folder = path.dirname(oneFileObjectPath({ kind, id: object.id }));
      const facts = await stat(path.join(root, folder, name)).catch(() => null);
      return facts && facts.mtimeMs > deletedMs ? object : null;
    }),
  );
  return present.filter((object) => object !== null);
}

/** When each object of the kind was deleted, unless it came back. A Bin that cannot be read hides nothing. */
async function deletionTimes(root: string, kind: OneFileObjectKind): Promise<ReadonlyMap<string, number>> {
  const times = new Map<string, number>();
  const { records } = await readAllTombstones(root).catch(() => ({ records: [] }));
  for (const { record } of records) {
    if (record.family !== "one-file" || record.object_kind !== kind || record.state === "restored") continue;
    const { id } = record.address;
    times.set(id, Math.max(times.get(id) ?? 0, Date.parse(record.history[0]!.at)));
  }
  return times;
}
