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

export interface Joined {
  text: string;
  /** Where both changed the same thing, ours gave way, and so does a comment of ours that has no place in their file. */
  hasAllOfOurs: boolean;
}

/** Null for a file that cannot be joined. */
export function joinedSettings(path: string, versions: Versions): Joined | null {
  const joined = saysTheSame(path, versions)
    ? { text: versions.theirs, hasAllOfOurs: true }
    : withAdditionsOfBoth(path, versions);
  if (!joined) return null;
  const comments = versions.ours.match(/(?<=^|\s)#.*/gm) ?? [];
  const hasComments = comments.every((comment) => joined.text.includes(comment.trim()));
  return { ...joined, hasAllOfOurs: joined.hasAllOfOurs && hasComments };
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

function withAdditionsOfBoth(path: string, { before, ours, theirs }: Versions): Joined | null {
  const place = placeIn(path);
  if (!place) return null;
  const isBareList = path.endsWith(".json");
  const read = (text: string) => contentOf(text, place, isBareList);
  const [old, own, other] = [before === null ? NOTHING : read(before), read(ours), read(theirs)];
  if (!old || !own || !other) return null;
  for (const stamp of STAMPS) if (other.keys.has(stamp)) own.keys.set(stamp, other.keys.get(stamp));
  const order = orderOfBoth(old.items, own.items, other.items);
  const keys = joined(old.keys, own.keys, other.keys);
  const items = joined(old.items, own.items, other.items);
  const hasAllOfOurs = keys.hasAllOfOurs && items.hasAllOfOurs && order.hasOurs;
  const list = order.names.flatMap((name) => items.all.get(name) ?? []);
  // Two maps are equal in any order.
  const isTheirs = dequal(keys.all, other.keys) && dequal(list, [...other.items.values()]);
  if (isTheirs) return { text: theirs, hasAllOfOurs };

  if (isBareList) return { text: JSON.stringify(list, null, 2), hasAllOfOurs };
  const tree = Object.fromEntries(
    [...keys.all].map(([key, value]) => [key, key === place.list ? list : value]),
  );
  return { text: keepYamlComments(theirs, yamlCompat.dump(tree, DUMP_OPTIONS)), hasAllOfOurs };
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

/** Whoever moved something decides where everything stands. Theirs does where both did, and where nobody knows who did. */
function orderOfBoth(old: ByName, own: ByName, other: ByName): { names: string[]; hasOurs: boolean } {
  const inOrderOf = (items: ByName, ...others: ByName[]) =>
    [...items.keys()].filter((name) => others.every((one) => one.has(name)));
  const isSame = dequal(inOrderOf(own, other), inOrderOf(other, own));
  const isMovedHere = !dequal(inOrderOf(own, old, other), inOrderOf(old, own, other));
  const isMovedThere = !dequal(inOrderOf(other, old, own), inOrderOf(old, own, other));
  const isOurs = !isSame && isMovedHere && !isMovedThere;
  const [first, second] = isOurs ? [own, other] : [other, own];
  const hasOurs = isSame || isMovedHere !== isMovedThere;
  return { names: [...new Set([...first.keys(), ...second.keys()])], hasOurs };
}

/** Theirs wins where both changed the same one in different ways. */
function joined(old: ByName, own: ByName, other: ByName): { all: ByName; hasAllOfOurs: boolean } {
  const all: ByName = new Map();
  let hasAllOfOurs = true;
  for (const name of new Set([...other.keys(), ...own.keys()])) {
    const [before, ours, theirs] = [old.get(name), own.get(name), other.get(name)];
    const isInTheirs = dequal(ours, before) || dequal(ours, theirs);
    const isOurs = !isInTheirs && dequal(theirs, before);
    if (!isInTheirs && !isOurs) hasAllOfOurs = false;
    const value = isOurs ? ours : theirs;
    if (value !== undefined) all.set(name, value);
  }
  return { all, hasAllOfOurs };
}
