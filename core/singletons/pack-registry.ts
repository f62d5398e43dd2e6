/**
 * `_packs/registry.yaml`: the packs that are authored in this world, and which entries belong to each. It is read
 * leniently. A change edits the document as it was read, so keys that we do not know stay, and a file that does not
 * read as ours is never written over.
 */
import { PACK_ID_RE, packWorldId } from "../../common/packs/vocabulary.ts";
import {
  PACK_STATUSES,
  type PackEntryRef,
  type PackRegistryRow,
  type PackStatus,
  type StampedEntry,
} from "../../common/studio/registry.ts";
import { isFilledText, isMapping, isOneOf, isText, messageOf, shown } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { singletonPath } from "../formats/singleton-keys.ts";

const REGISTRY_VERSION = 1;

export class PackRegistryError extends Error {
  override readonly name = "PackRegistryError";
  readonly field: string;

  constructor(field: string, detail: string) {
    super(`The pack list has a problem (${field}): ${detail}`);
    this.field = field;
  }
}

/** The registry lists such a pack already. */
export class PackAlreadyListed extends PackRegistryError {
  /**
   * `whatStayed` follows the sentence directly, so it brings its own punctuation, as in "; the
   * trashed pack was kept".
   */
  constructor(packId: unknown, whatStayed = "") {
    super("pack_id", `"${shown(packId)}" already exists in the registry${whatStayed}`);
  }
}

/**
 * The text check comes first because a pattern test turns its argument into text: the number 12
 * would be tested as "12".
 */
export const isPackId = (value: unknown): value is string => isText(value) && PACK_ID_RE.test(value);

export function requirePackId(value: unknown): string {
  if (isPackId(value)) return value;
  throw new PackRegistryError(
    "pack_id",
    "can't be used as a pack's file name (use lowercase letters, digits and hyphens)",
  );
}

export function requirePackStatus(value: unknown): PackStatus {
  if (isOneOf(PACK_STATUSES, value)) return value;
  throw new PackRegistryError("status", `"${shown(value)}" is not a valid status`);
}

// ---- Reading -------------------------------------------------------------------------------------------------

const warn = (what: string) => console.warn(`[devadidov] pack-registry: ${what}`);

/** Never throws: a damaged file lists no packs. */
export async function readRegistryIndex(root: string): Promise<PackRegistryRow[]> {
  // Turns a failure into a warning and an empty list, so the caller sees no difference between a
  // damaged registry and one without packs.
  const none = (why: string) => {
    warn(`index ${why}`);
    return [];
  };
  let text: string | null;
  let document: unknown;
  try {
    text = await readEntryFile(root, singletonPath("pack-registry"));
  } catch (error) {
    return none(`read failed: ${messageOf(error)}`);
  }
  // No text means no packs, and is not worth a warning.
  if (text === null) return [];
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    return none(`YAML parse failed: ${messageOf(error)}`);
  }
  if (!isMapping(document)) return none("root is not an object");
  const { version, packs } = document;
  // The comparison is strict, so a version written as the text "1" is turned away too.
  if (version !== REGISTRY_VERSION) return none(`version "${shown(version)}" != 1; treating as empty`);
  return Array.isArray(packs) ? salvageRows(packs) : none("packs is not an array");
}

/** For whoever must not take a damaged registry for an empty one. Throws as a change of it would. */
export function registryRowsOf(prior: string | null): PackRegistryRow[] {
  // Only the document as a whole is judged strictly here; single rows are still salvaged, with
  // warnings.
  return salvageRows(openDocument(prior).packs);
}

/**
 * A row lives or dies by its `pack_id`; its other fields fall back to defaults. Without a usable
 * `created_at` the row gets the time of this read, so that value differs from one read to the
 * next.
 */
function salvageRows(packs: readonly unknown[]): PackRegistryRow[] {
  // The default covers only a row without `entry_ids`. A null there is no list and gets the
  // warning below.
  return packs.filter(isMapping).flatMap(({ pack_id, status, created_at, entry_ids = [] }) => {
    if (!isPackId(pack_id)) {
      warn("row pack_id missing or not a slug");
      return [];
    }
    const members = refsIn(entry_ids);
    if (!Array.isArray(entry_ids)) warn(`entry_ids for "${pack_id}" not an array; treating as empty`);
    else if (members.length < entry_ids.length) {
      // With three members of which one has no id, this reports 1 dropped.
      warn(`dropped ${entry_ids.length - members.length} malformed entry_ids row(s) for "${pack_id}"`);
    }
    return {
      pack_id,
      status: isOneOf(PACK_STATUSES, status) ? status : "in-progress",
      created_at: isFilledText(created_at) ? created_at : new Date().toISOString(),
      entry_ids: members,
    };
  });
}

const isRef = (value: unknown): value is PackEntryRef =>
  isMapping(value) && isFilledText(value["type"]) && isFilledText(value["id"]);

/**
 * Copies just the two keys, so a note on a member is lost here. Changes that must keep such notes
 * work on the stored members instead.
 */
export const refsIn = (list: unknown): PackEntryRef[] =>
  Array.isArray(list) ? list.filter(isRef).map(({ type, id }) => ({ type, id })) : [];

/**
 * A mill of type place gives `place::mill`. A malformed member gives null, which no proper ref can
 * match, so it is neither removed nor renamed by accident.
 */
const keyOf = (member: unknown): string | null => (isRef(member) ? `${member.type}::${member.id}` : null);

// ---- Changing ------------------------------------------------------------------------------------------------

type Stored = Record<string, unknown>;

/** The whole new text, or null when the action changes nothing. Throws `PackRegistryError` to refuse. */
export function planPackRegistryAction(prior: string | null, action: unknown): string | null {
  // `packs` is the very list inside `document`, so what an action does to it shows up in the dump.
  const { document, packs } = openDocument(prior);
  const kind = isMapping(action) ? action["kind"] : undefined;
  // Without the own-key check a kind such as `constructor` would find a member that every object
  // inherits.
  const apply = isText(kind) && Object.hasOwn(ACTIONS, kind) ? ACTIONS[kind] : undefined;
  if (!apply) throw new PackRegistryError("action", `unknown registry action ${JSON.stringify(action)}`);
  // On false the document is dropped, along with any empty list that was filled in on the way, and
  // the file keeps its text and layout.
  return apply(packs, action as Stored) ? yamlCompat.dump(document, { lineWidth: 100, noRefs: true }) : null;
}

function openDocument(prior: string | null): { document: Stored; packs: unknown[] } {
  const refuse = (detail: string) => new PackRegistryError("registry", detail);
  let document: unknown;
  try {
    // A prior of null is loaded as empty text; when loading yields nothing, a new registry with
    // just its version takes its place.
    document = yamlCompat.load(prior ?? "") ?? { version: REGISTRY_VERSION };
  } catch (error) {
    throw refuse(`the pack list could not be read (${messageOf(error)}); it is never rewritten over`);
  }
  if (!isMapping(document)) throw refuse("the registry root is not a mapping; it is never rewritten over");
  if (document["version"] !== REGISTRY_VERSION) {
    throw refuse(
      `the registry is version ${shown(document["version"])}, which this version of Tavro cannot rewrite`,
    );
  }
  // The list has to be put into the document before it is taken out again; a detached one would
  // collect changes that are never dumped.
  if (document["packs"] === undefined) document["packs"] = [];
  const { packs } = document;
  if (!Array.isArray(packs)) throw refuse("`packs` is not a list; the registry is never rewritten over");
  return { document, packs };
}

/** Each changes `packs` in place, and answers whether it did. */
const ACTIONS: Readonly<Record<string, (packs: unknown[], action: Stored) => boolean>> = {
  // Differs from `ensure-row` only when the pack is there: this one throws, the other answers
  // false and nothing is planned.
  create(packs, action) {
    if (addRowUnlessThere(packs, action)) return true;
    throw new PackAlreadyListed(action["pack_id"]);
  },
  "ensure-row": addRowUnlessThere,
  "restore-row"(packs, { row }) {
    // A `row` that is no mapping leaves all four values undefined and so ends in the refusal
    // below.
    const { pack_id, status, created_at, entry_ids } = isMapping(row) ? row : {};
    if (
      !isPackId(pack_id) ||
      !isOneOf(PACK_STATUSES, status) ||
      !isText(created_at) ||
      !Array.isArray(entry_ids)
    ) {
      throw new PackRegistryError("pack_id", "the trashed pack row is not a pack row; nothing was restored");
    }
    if (findRow(packs, pack_id)) throw new PackAlreadyListed(pack_id, "; the trashed pack was kept");
    // Malformed members of the trashed row are left behind without a word, as `refsIn` skips them.
    packs.push({ pack_id, status, created_at, entry_ids: refsIn(entry_ids) });
    return true;
  },
  "set-status"(packs, action) {
    const status = requirePackStatus(action["status"]);
    const row = requireRow(packs, action["pack_id"]);
    if (row["status"] === status) return false;
    row["status"] = status;
    return true;
  },
  "set-membership"(packs, { pack_id, entry_ids }) {
    const row = requireRow(packs, pack_id);
    // Anything else would read as "no members" and empty the pack.
    if (!Array.isArray(entry_ids)) throw new PackRegistryError("entry_ids", "the new members are not a list");
    // The map keeps one ref per key, at the place where the key first came up: weir, mill, weir
    // becomes weir, mill.
    const members = [...new Map(refsIn(entry_ids).map((ref) => [keyOf(ref), ref])).values()];
    // Order and extra keys count in this comparison, so the same members in another order are a
    // change.
    if (JSON.stringify(row["entry_ids"]) === JSON.stringify(members)) return false;
    row["entry_ids"] = members;
    return true;
  },
  "add-member": (packs, { pack_id, ref }) => addMembers(requireRow(packs, pack_id), refsIn([ref])) > 0,
  "backfill-membership": (packs, { entries }) =>
    backfillMembershipRows(packs, Array.isArray(entries) ? (entries as StampedEntry[]) : []) > 0,
  "remove-entries"(packs, { refs }) {
    const leaving = new Set(refsIn(refs).map(keyOf));
    if (leaving.size === 0) return false;
    // Every row has to be worked through. A `some` in place of `map` would stop at the first row
    // that lost a member and leave the entry in the others.
    const losses = rowsWithMembers(packs).map((row) => removeMembers(row, leaving));
    return losses.includes(true);
  },
  // `requireRow` throws for an unknown pack, so the index is never -1, with which `splice` would
  // take out the last pack.
  delete(packs, { pack_id }) {
    packs.splice(packs.indexOf(requireRow(packs, pack_id)), 1);
    return true;
  },
  "rename-entry"(packs, { type, from, to }) {
    const [oldKey, newKey] = [keyOf({ type, id: from }), keyOf({ type, id: to })];
    if (oldKey === null || newKey === null || from === to) {
      throw new PackRegistryError(
        "entry_ids",
        "a rename names the entry type, its old file name and a different new one",
      );
    }
    const holds = (row: Stored, key: string) => membersOf(row).some((member) => keyOf(member) === key);
    // The whole selection is made before the first edit, so a row whose members are no list
    // refuses the rename while the others are still untouched.
    const affected = rowsWithMembers(packs).filter((row) => holds(row, oldKey));
    for (const row of affected) {
      // A row that holds both names would end up with the same member twice, so the old one goes:
      // mill and weir, with mill renamed to weir, leaves weir alone.
      if (holds(row, newKey)) removeMembers(row, new Set([oldKey]));
      // The id is set on the stored member itself, which keeps its other keys. After a removal
      // above there is no old member left to find.
      for (const member of membersOf(row)) if (keyOf(member) === oldKey) (member as Stored)["id"] = to;
    }
    return affected.length > 0;
  },
};

/** Adds to each row the entries that carry its pack's stamp, and answers how many it added. */
export function backfillMembershipRows(rows: readonly unknown[], entries: readonly StampedEntry[]): number {
  // Rows that are no mapping or have no `pack_id` are passed over, but a row whose `entry_ids` is
  // no list throws.
  return rows.filter(isMapping).reduce((added, row) => {
    const { pack_id } = row;
    if (!isFilledText(pack_id)) return added;
    const stamped = entries.filter(({ frontmatter }) => frontmatter["world"] === packWorldId(pack_id));
    return added + addMembers(row, refsIn(stamped));
  }, 0);
}

function addRowUnlessThere(packs: unknown[], action: Stored): boolean {
  const pack_id = requirePackId(action["pack_id"]);
  const status = requirePackStatus(action["status"]);
  // Both fields are checked before this lookup, so a bad status is refused even for a pack that is
  // already listed.
  if (findRow(packs, pack_id)) return false;
  packs.push({ pack_id, status, created_at: action["created_at"], entry_ids: [] });
  return true;
}

/**
 * Answers the stored row itself, not a copy, since the actions edit it. Of two rows with one id
 * the first counts.
 */
const findRow = (packs: readonly unknown[], id: unknown) =>
  packs.filter(isMapping).find((row) => row["pack_id"] === id);

function requireRow(packs: readonly unknown[], id: unknown): Stored {
  // The text check matters: an undefined id would match a row that has no `pack_id`.
  const row = isText(id) && findRow(packs, id);
  if (!row) throw new PackRegistryError("pack_id", `"${shown(id)}" not found in registry`);
  return row;
}

/**
 * Rows without `entry_ids` are left out because `membersOf` would give them an empty list.
 */
const rowsWithMembers = (packs: readonly unknown[]) =>
  packs.filter(isMapping).filter((row) => row["entry_ids"] !== undefined);

/**
 * Answers the stored list, so a push into it changes the row.
 */
function membersOf(row: Stored): unknown[] {
  if (row["entry_ids"] === undefined) row["entry_ids"] = [];
  if (Array.isArray(row["entry_ids"])) return row["entry_ids"];
  throw new PackRegistryError(
    "entry_ids",
    `"${shown(row["pack_id"])}" has entry_ids that are not a list; they are never rewritten over`,
  );
}

function addMembers(row: Stored, refs: readonly PackEntryRef[]): number {
  const members = membersOf(row);
  const before = members.length;
  const held = new Set(members.map(keyOf));
  for (const ref of refs) {
    if (!held.has(keyOf(ref))) members.push(ref);
    // Keys are noted as they come, so a ref that is given twice is added once and counted once.
    held.add(keyOf(ref));
  }
  return members.length - before;
}

function removeMembers(row: Stored, keys: ReadonlySet<string | null>): boolean {
  const members = membersOf(row);
  const kept = members.filter((member) => !keys.has(keyOf(member)));
  // The row gets a new list here. One taken from `membersOf` earlier is stale, and has to be
  // fetched again.
  row["entry_ids"] = kept;
  return kept.length < members.length;
}
