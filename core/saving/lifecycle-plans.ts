/** What the Bin has planned for one object, as a save across families carries it out. */
import type { ListItemList } from "../../common/cross-family.ts";
import type { OneFileObjectAddress } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { PreparedWrite } from "../disk/persistence-types.ts";

/** One object that leaves the world, comes back, or is gone for good. */
export interface LifecyclePlan {
  action: "trash" | "delete" | "restore" | "purge";
  /** Null for what an older version moved to the Bin. */
  tombstoneUid: string | null;
  objectUid: string | null;
  /** The entry's type, or the object's kind. */
  entryType: string;
  entryId: string;
  /** Of the removed text. */
  contentHash: ByteToken;
  targetClass: "entry" | "one-file";
  address: OneFileObjectAddress | null;
  /** Where the object lives, or lived. */
  activePath: string;
  /** Both are `UNTOUCHED` for a purge, which leaves whatever is there alone. */
  activeBefore: ByteToken;
  activeAfter: ByteToken;
  activeAfterBytes: string;
  /** Of the record after the landing; null where there is none. */
  recordAfterHash: ByteToken | null;
  /** The item of the Bin that a removal joins. */
  groupUid?: string;
  /** The kept copy, the record, the live file. Creates land before removals, so the object always exists somewhere. */
  writes: PreparedWrite[];
}

export interface ListItemLifecyclePlan {
  action: "trash" | "restore" | "purge";
  tombstoneUid: string;
  list: ListItemList;
  key: string;
  listPath: string;
  /** The version of the list that the plan was made from; null for a purge, which leaves the list alone. */
  listToken: ByteToken | null;
  /** What leaves the list or comes back to it. */
  item: object | null;
  recordBefore: ByteToken;
  recordAfterHash: ByteToken;
  writes: PreparedWrite[];
}
