/*
 * One item of a settings list on its way to the Bin or back. It has no file of its own: the list's own save takes it out
 * or puts it back, and here only the record and the kept item are written. Both belong to one intent, and a rule over the
 * whole intent proves that they were made from the same version of the list.
 */
import { join } from "node:path";

import { isListItemList, type ListItemList } from "../../../common/cross-family.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import {
  alreadySettled,
  type BinContext,
  type BinRefusal,
  changedSinceShown,
  eventOf,
  newRecordWrite,
  refuse,
  settledRecordWrite,
  unusableRecord,
} from "./bin-planning.ts";
import {
  listFormat,
  type ListItemPayload,
  listItemListPath,
  listItemsFromBytes,
  listOfKind,
  parseListItemPayload,
  readListItems,
  sameValue,
  serialiseListItemPayload,
} from "./list-item-lists.ts";
import {
  listItemPayloadPath,
  type ListItemTombstone,
  mintTombstoneUid,
  newTombstone,
} from "../../formats/tombstone-record.ts";
import { readTombstone, type StoredTombstone } from "../../formats/tombstone-store.ts";
import type { ListItemLifecyclePlan } from "../../saving/lifecycle-plans.ts";

/**
 * Planning reads but writes nothing; the writes travel in the plan.
 */
export type ListItemPlanning = { ok: true; plan: ListItemLifecyclePlan } | BinRefusal;

/**
 * Finds the item in the list on disk and plans two writes, the kept copy and the Bin record. The
 * list file is not among them: its path and token go into the plan, and
 * listItemCompletenessProblem later holds them against the list's own write.
 */
export async function planListItemTrashLocked(
  root: string,
  { list, id, expected }: { list: unknown; id: unknown; expected: ByteToken },
  context: BinContext,
): Promise<ListItemPlanning> {
  // Both values arrive as unknown. The list must be a known one before it is used to look up a
  // format or a path.
  if (!isListItemList(list)) {
    return refuse("invalid-intent", `'${String(list)}' is not a list whose items go to the Bin`);
  }
  if (typeof id !== "string" || id === "") {
    return refuse("invalid-intent", "a move to the Bin names the item it moves");
  }
  const reading = await readListItems(root, list);
  if (!reading.ok) return refuse("unreadable-target", `${reading.detail}; nothing was moved to the Bin`);
  const { word, objectKind } = listFormat(list);
  // Position and value must come from the version that the asker saw. Otherwise the kept copy
  // could hold an item that nobody chose to remove.
  if (reading.token !== expected) {
    return refuse(
      "editor-stale",
      `the ${word} list changed since it was opened; nothing was moved to the Bin`,
    );
  }
  // Without a match this is -1, and reading index -1 gives undefined, so the one check below
  // covers a missing item.
  const position = reading.items.findIndex(({ key }) => key === id);
  const item = reading.items[position];
  if (!item) {
    return refuse("editor-stale", `that ${word} is no longer in the list; nothing was moved to the Bin`);
  }

  const uid = mintTombstoneUid();
  const relativePath = listItemPayloadPath(uid);
  // The position counts in the list before the removal. In a list of gold and mood, gold is kept
  // with position 0 and mood with position 1.
  const proposedBytes = serialiseListItemPayload({ list, position, item: item.value });
  const proposedByteHash = entryByteHash(proposedBytes);
  const listPath = listItemListPath(list);
  // The hash of the kept bytes goes into the record, and a later restore or purge compares the
  // kept copy with it.
  const record = newRecordWrite(
    newTombstone(uid, eventOf("trashed", context), {
      family: "list-item",
      object_uid: null,
      object_kind: objectKind,
      address: { kind: objectKind, id },
      display_name: item.name,
      original_path: listPath,
      payload_path: relativePath,
      content_hash: proposedByteHash,
    }),
  );
  // The uid is new, so neither the record nor the kept copy may exist beforehand; both writes
  // start from absent.
  const plan: ListItemLifecyclePlan = {
    action: "trash",
    tombstoneUid: uid,
    list,
    key: id,
    listPath,
    listToken: reading.token,
    item: item.value,
    recordBefore: ABSENT,
    recordAfterHash: record.token,
    writes: [{ relativePath, currentByteHash: ABSENT, proposedBytes, proposedByteHash }, record.write],
  };
  return { ok: true, plan };
}

// ---- Back from the Bin -------------------------------------------------------------------------------------

export interface ListItemRemoval extends StoredTombstone {
  ok: true;
  record: ListItemTombstone;
  /**
   * Derived from the kind in the record, not from the kept copy, so it is known even when that
   * copy is gone.
   */
  list: ListItemList;
  /** `absent` when the kept item is gone. */
  payloadHash: ByteToken;
  /** Null when it is gone or is not one that this version wrote. */
  payload: ListItemPayload | null;
}

/**
 * Reads the record and its kept copy without judging the copy. A missing or edited one still gives
 * ok, with payloadHash and payload telling its state, because a purge accepts a missing copy and a
 * restore does not.
 */
export async function readListItemRemoval(
  root: string,
  tombstoneUid: string,
): Promise<ListItemRemoval | BinRefusal> {
  const reading = await readTombstone(root, tombstoneUid);
  if (!reading.ok) return unusableRecord(reading, "Bin");
  const { record, token } = reading;
  if (record.family !== "list-item") {
    return refuse("invalid-intent", "that Bin item is not an item of a list; nothing was changed");
  }
  const list = listOfKind(record.object_kind);
  // A restore plan takes its list path from the record. A path that does not fit the kind would
  // tie the item to some other file.
  if (record.original_path !== listItemListPath(list)) {
    return refuse(
      "trash-damaged",
      "the Bin record does not name the list its item came from; it was left exactly as it is",
    );
  }
  // Null stands for no file, which is an answer of its own. A failed read is refused instead, so
  // that an unreadable copy is never taken for a missing one.
  let raw: string | null;
  try {
    raw = await readPriorBytes(join(root, record.payload_path));
  } catch (error) {
    return refuse(
      "unreadable-target",
      `the kept copy could not be read (${codeOrMessage(error)}); the item was left exactly as it is`,
    );
  }
  // Hash and parsing are separate tests: an edited copy may still parse and yet have another hash.
  return {
    ok: true,
    record,
    token,
    list,
    payloadHash: raw === null ? ABSENT : entryByteHash(raw),
    payload: raw === null ? null : parseListItemPayload(raw, list, record.address.id),
  };
}

/**
 * Plans a restore or a purge from the same reading. A purge accepts a kept copy that is intact or
 * gone. A restore needs it intact and readable, and needs the item's key to be free in the list.
 */
export async function planListItemFromTrashLocked(
  root: string,
  member: { action: "restore" | "purge"; tombstoneUid: string; expected: ByteToken },
  context: BinContext,
): Promise<ListItemPlanning> {
  const { action, tombstoneUid, expected } = member;
  const removal = await readListItemRemoval(root, tombstoneUid);
  if (!removal.ok) return removal;
  const unusable = changedSinceShown(removal, expected, "Bin") ?? alreadySettled(removal);
  if (unusable) return unusable;

  const { record, token, list, payloadHash, payload } = removal;
  const key = record.address.id;
  // A missing copy is not intact either, which is why the purge branch asks about absence
  // separately.
  const isIntact = payloadHash === record.content_hash;
  let listToken: ByteToken | null = null;
  // With the copy already gone, a purge goes on and only settles the record. An edited copy stops
  // it, since erasing would lose content that the record does not know.
  if (action === "purge") {
    if (payloadHash !== ABSENT && !isIntact) {
      return refuse(
        "trash-damaged",
        "the kept copy is not the one that was moved to the Bin; it was kept for you to look at",
      );
    }
  } else {
    // A matching hash is not enough: the payload is also null when the list's reader no longer
    // accepts the item.
    if (!isIntact || !payload) {
      const what = payloadHash === ABSENT ? "missing" : "not the one that was moved to the Bin";
      return refuse("trash-damaged", `the kept copy is ${what}; nothing was restored and the item was kept`);
    }
    const reading = await readListItems(root, list);
    if (!reading.ok) return refuse("unreadable-target", `${reading.detail}; nothing was restored`);
    // Only the key counts. An item of the same key blocks the restore even if its value equals the
    // kept one.
    if (reading.items.some((item) => item.key === key)) {
      const { word, keyWord } = listFormat(list);
      return refuse(
        "target-exists",
        `a ${word} with the same ${keyWord} is already in the list; nothing was restored and the Bin copy was kept`,
      );
    }
    // The list's own write must start from this very version. For a purge the token stays null,
    // because the list is not touched.
    listToken = reading.token;
  }

  const settling = settledRecordWrite(removal, action === "restore" ? "restored" : "purged", context);
  // The kept copy goes in both cases: after a restore the item lives in its list again. The write
  // is bound to the hash just read.
  const keptCopyGoes: PreparedWrite = {
    relativePath: record.payload_path,
    currentByteHash: payloadHash,
    proposedBytes: "",
    proposedByteHash: ABSENT,
    remove: true,
  };
  // For a restore the payload cannot be null here, as the branch above refused that. When the copy
  // is already gone, the record is the only write.
  const plan: ListItemLifecyclePlan = {
    action,
    tombstoneUid,
    list,
    key,
    listPath: record.original_path,
    listToken,
    item: action === "restore" ? payload!.item : null,
    recordBefore: token,
    recordAfterHash: settling.token,
    writes: [...(payloadHash === ABSENT ? [] : [keptCopyGoes]), settling.write],
  };
  return { ok: true, plan };
}

// ---- Together with the list --------------------------------------------------------------------------------

/** The write of a settings file in the same intent. */
export interface PlannedListWrite {
  relativePath: string;
  /**
   * The version of the file that this write was planned against.
   */
  currentByteHash: ByteToken;
  /**
   * The whole new text of the file, not a change to it; it is parsed again to see which items it
   * holds.
   */
  proposedBytes: string;
}

/** Why an item would be both in its list and in the Bin, or in neither; null when every move fits its list's write. */
export function listItemCompletenessProblem(
  items: readonly { index: number; plan: ListItemLifecyclePlan }[],
  writes: readonly PlannedListWrite[],
): { problem: string; member: number } | null {
  // Stops at the first problem. The index is passed through from the caller, so it names the
  // member in the caller's own numbering.
  for (const { index, plan } of items) {
    // A purge leaves the list alone, so it needs no list write beside it.
    const problem = plan.action === "purge" ? null : listWriteProblem(plan, writes);
    if (problem !== null) return { problem, member: index };
  }
  return null;
}

/**
 * Goes from the outside in: a write to the list exists, it starts from the same version, its text
 * can be read, and the item is there or not as the action demands.
 */
function listWriteProblem(plan: ListItemLifecyclePlan, writes: readonly PlannedListWrite[]): string | null {
  const { action, list, key, item, listPath, listToken } = plan;
  const { word } = listFormat(list);
  const write = writes.find(({ relativePath }) => relativePath === listPath);
  if (!write) {
    const way = action === "trash" ? "to" : "out of";
    return `moving a ${word} ${way} the Bin must change the ${word} list in the same change`;
  }
  if (write.currentByteHash !== listToken) {
    return `the ${word} list write and the Bin change were planned against different versions of the list`;
  }
  // Uses the same reader as for the list on disk, so the item is looked for in what a later
  // reading would find.
  const after = listItemsFromBytes(list, write.proposedBytes);
  if (!after) return `the ${word} list this change writes could not be read back`;
  const found = after.find((one) => one.key === key);
  // For a trash the key alone decides. A restore also compares the value, regardless of key order,
  // so an item of the right name but with other content is a problem.
  if (action === "trash") {
    return found ? `the ${word} moved to the Bin is still in the list this change writes` : null;
  }
  return found && sameValue(found.value, item)
    ? null
    : `the ${word} restored from the Bin is not the one the list this change writes puts back`;
}
