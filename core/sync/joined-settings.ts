/** Settings files and types that were changed on both computers: one text that holds what either of them added. */
import { dequal } from "dequal";

import { isMapping, isText } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { keepYamlComments } from "../formats/commented-front-matter.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { DUMP_OPTIONS } from "../formats/preserve-unknown-content.ts";
import { BARE_LIST_KEYS, singletonFamilyAt } from "../formats/singleton-keys.ts";
import { objectContent } from "../history/saves/revision-targets.ts";

/** The list that people add to, and by what they know its items. */
const LISTS: Readonly<Partial<Record<string, { list: string; name: string }>>> = {
  variables: { list: "variables", name: "name" },
  "event-types": { list: BARE_LIST_KEYS["event-types"], name: "id" },
  "timeline-anchors": { list: BARE_LIST_KEYS["timeline-anchors"], name: "id" },
  "relationship-types": { list: "types", name: "id" },
  schema: { list: "fields", name: "id" },
  enum_list: { list: "values", name: "id" },
};
/** Whoever saves a file writes these anew, and history may give it another identity on each computer. */
const STAMPS = ["object_uid", "updated_at", "generated_at"];

export interface Versions {
  /** As both last held it; null where nobody remembers. Then nothing counts as removed. */
  before: string | null;
  ours: string;
  theirs: string;
}

const placeIn = (path: string) => LISTS[oneFileAddressOfPath(path)?.kind ?? singletonFamilyAt(path) ?? ""];

/** Whether such a file can be joined at all. */
export const isJoinedSettings = (path: string): boolean => placeIn(path) !== undefined;

/** Null where both changed the same thing, and for a file that cannot be joined. */
export function joinedSettings(path: string, versions: Versions): string | null {
  const text = saysTheSame(path, versions) ? versions.theirs : withAdditionsOfBoth(path, versions);
  // A comment of ours has no place in their file.
  const comments = versions.ours.match(/(?<=^|\s)#.*/gm) ?? [];
  return text !== null && comments.every((comment) => text.includes(comment.trim())) ? text : null;
}

/** As the first calendar does, which each computer makes for itself. */
function saysTheSame(path: string, { ours, theirs }: Versions): boolean {
  const object = oneFileAddressOfPath(path);
  if (!object) return false;
  try {
    return objectContent(object, ours).canonicalHash === objectContent(object, theirs).canonicalHash;
  } catch {
    return false;
  }
}

function withAdditionsOfBoth(path: string, { before, ours, theirs }: Versions): string | null {
  const place = placeIn(path);
  if (!place) return null;
  const isBareList = path.endsWith(".json");
  const read = (text: string) => contentOf(text, place, isBareList);
  const [old, own, other] = [before === null ? NOTHING : read(before), read(ours), read(theirs)];
  if (!old || !own || !other) return null;
  for (const stamp of STAMPS) if (other.keys.has(stamp)) own.keys.set(stamp, other.keys.get(stamp));
  const [keys, items] = [joined(old.keys, own.keys, other.keys), joined(old.items, own.items, other.items)];
  if (!keys || !items) return null;
  if (dequal({ keys, items }, other)) return theirs;

  const list = [...items.values()];
  if (isBareList) return JSON.stringify(list, null, 2);
  const tree = Object.fromEntries([...keys].map(([key, value]) => [key, key === place.list ? list : value]));
  return keepYamlComments(theirs, yamlCompat.dump(tree, DUMP_OPTIONS));
}

type ByName = Map<string, unknown>;
interface Content {
  keys: ByName;
  /** Of the list, which is empty among the keys. */
  items: ByName;
}
const NOTHING: Content = { keys: new Map(), items: new Map() };

function contentOf(text: string, { list, name }: { list: string; name: string }, isBareList: boolean) {
  let document: unknown;
  try {
    document = isBareList ? { [list]: parseEditedJson(text) } : yamlCompat.load(text);
  } catch {
    return null;
  }
  const rows = isMapping(document) ? (document[list] ?? []) : null;
  if (!isMapping(document) || !Array.isArray(rows)) return null;
  const items: ByName = new Map();
  for (const row of rows) {
    const known = isMapping(row) ? row[name] : undefined;
    if (!isText(known) || items.has(known)) return null;
    items.set(known, row);
  }
  return { keys: new Map(Object.entries({ ...document, [list]: [] })), items };
}

/** In the order of theirs. Null where both changed the same one in different ways. */
function joined(old: ByName, own: ByName, other: ByName): ByName | null {
  const all: ByName = new Map();
  for (const name of new Set([...other.keys(), ...own.keys()])) {
    const [before, ours, theirs] = [old.get(name), own.get(name), other.get(name)];
    const isTheirs = dequal(ours, before) || dequal(ours, theirs);
    if (!isTheirs && !dequal(theirs, before)) return null;
    const value = isTheirs ? theirs : ours;
    if (value !== undefined) all.set(name, value);
  }
  return all;
}
