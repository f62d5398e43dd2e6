/*
 * One user action that changes files of several kinds, and lands whole or not at all: an entry type's list together
 * with what leaves it, a renamed entry together with the links to it. Here is what a page may ask for and what it is
 * told; the core composes further kinds of member for itself.
 */
import type { FrontMatter } from "./entries.ts";
import type { OneFileObjectAddress, OneFileWriter, SingletonFamily } from "./one-file.ts";
import type {
  ByteToken,
  PersistedIdentity,
  PersistenceFamily,
  PersistenceStatus,
  ProducedBy,
  UserDerivation,
} from "./persistence.ts";

// ---- What is asked -----------------------------------------------------------------------------------------

export interface CrossFamilyMemberBase {
  /**
   * The token of what the change was built from. Lists that are edited whole, such as the event types, are served with
   * a read token, and that one is sent back; every other member carries a byte token.
   */
  expected: ByteToken;
  derivation: UserDerivation;
  /** For a generated member: the index of the earlier authored member that caused it. */
  causedByIndex?: number;
  producedBy?: ProducedBy;
}

export interface EntryMember extends CrossFamilyMemberBase {
  family: "entry";
  type: string;
  /** The file's name without `.md`. */
  id: string;
  frontmatter: FrontMatter;
  body: string;
}

/** An entry under a new file name, with its content as it is to be there. */
export interface EntryRenameMember extends CrossFamilyMemberBase {
  family: "entry-rename";
  type: string;
  fromId: string;
  toId: string;
  /** Its `id` is `toId`. */
  frontmatter: FrontMatter;
  body: string;
}

export interface OneFileMember extends CrossFamilyMemberBase {
  family: "one-file";
  writer: OneFileWriter;
  address: OneFileObjectAddress;
  data: unknown;
}

/** A change of a world file that exists once. Which further fields it has, and their meaning, is the family's own. */
export interface SingletonAction {
  family: SingletonFamily;
  [field: string]: unknown;
}

export interface SingletonMember extends CrossFamilyMemberBase {
  family: "singleton";
  action: SingletonAction;
}

/** The kinds of things that a world's Bin shows. */
export const WORLD_TRASH_KINDS = [
  "entry",
  "entry-type",
  "enum-list",
  "calendar",
  "relationship",
  "brief",
  "vocabulary-word",
  "pack",
  "campaign",
  "event-type",
  "variable",
] as const;
export type WorldTrashKind = (typeof WORLD_TRASH_KINDS)[number];

/** How long the JSON text of a Bin item's extra data may be. */
export const MAX_TOMBSTONE_EXTRA_BYTES = 512 * 1024;

/** Of an item of the Bin. */
export const MAX_TRASH_KEY_LENGTH = 200;
export const MAX_TRASH_LABEL_LENGTH = 500;

/** All removals of an intent that name the same key become one item of the Bin. */
export interface TrashItemHint {
  key: string;
  kind: WorldTrashKind;
  label: string;
  /** Plain data that a restore gets back. */
  extra?: Record<string, unknown>;
}

export interface EntryLifecycleMember extends CrossFamilyMemberBase {
  family: "entry-lifecycle";
  action: "trash" | "delete" | "restore" | "purge";
  /** With `id`, the live entry that is removed. */
  type?: string;
  id?: string;
  trashItem?: TrashItemHint;
  /** An asset's entry takes its file along, where nothing else needs that file. */
  companion?: true;
  /** The removal that is undone or made final; `legacyPath` for what an older version moved to the Bin. */
  tombstoneUid?: string;
  legacyPath?: string;
}

export interface OneFileLifecycleMember extends CrossFamilyMemberBase {
  family: "one-file-lifecycle";
  action: "trash" | "delete" | "restore" | "purge";
  address?: OneFileObjectAddress;
  trashItem?: TrashItemHint;
  tombstoneUid?: string;
}

/** The settings files whose items can go to the Bin one by one. */
export const LIST_ITEM_LISTS = ["event-types", "variables"] as const;
export type ListItemList = (typeof LIST_ITEM_LISTS)[number];

export function isListItemList(value: unknown): value is ListItemList {
  return (LIST_ITEM_LISTS as readonly unknown[]).includes(value);
}

/** A page may only move an item to the Bin, beside the write of its list. */
export interface ListItemLifecycleMember extends CrossFamilyMemberBase {
  family: "list-item-lifecycle";
  action: "trash" | "restore" | "purge";
  list?: ListItemList;
  /** The item's key. */
  id?: string;
  tombstoneUid?: string;
}

/** What a page may put into one intent. */
export type PageCrossFamilyMember =
  | EntryMember
  | EntryRenameMember
  | OneFileMember
  | SingletonMember
  | EntryLifecycleMember
  | OneFileLifecycleMember
  | ListItemLifecycleMember;

export interface CrossFamilySaveRequest {
  /** What the person did, for the history of the world. */
  intent: string;
  /** The part of the application that asks. */
  subsystem: string;
  members: readonly PageCrossFamilyMember[];
}

// ---- What is answered --------------------------------------------------------------------------------------

/** What became of one member. */
export interface CrossFamilyMemberResult {
  family: PersistenceFamily;
  relativePath: string;
  /** What the file holds now; `absent` when it was removed, `untouched` when only its kept copy was. */
  token: ByteToken;
  created: boolean;
  identity?: PersistedIdentity;
  /** The file that an entry had before it was renamed. */
  renamedFrom?: string;
  /** For what went to the Bin or came from it. */
  lifecycle?: {
    action: "trash" | "delete" | "restore" | "purge";
    tombstoneUid: string | null;
    /** Of the Bin's record; null where none is kept. */
    token: ByteToken | null;
    /** Every file that the member wrote or removed. */
    paths: string[];
    /** The row of the Bin that a removal is in now. */
    trashItemId?: string;
  };
  /** The files that a restore put back, and what an item of an older Bin said of itself. */
  restored?: {
    files: { path: string; role: "file" | "entry"; type?: string; id?: string }[];
    interim?: { kind: string; label: string; extra?: unknown };
  };
}

export interface CrossFamilyRefusal {
  ok: false;
  status: PersistenceStatus;
  /** One sentence for the user. */
  error: string;
  /** The member at fault, when it is one. */
  member?: number;
}

export interface CrossFamilySaved {
  ok: true;
  status: "saved" | "saved-cleanup-pending";
  /** One for each member, in the order of the request. */
  results: CrossFamilyMemberResult[];
  /** For the person: the application's own note about the save is left. */
  notice?: string;
  /** For the next save of a list that this one wrote. */
  readTokens: { "event-types"?: string };
}

export type CrossFamilySaveAnswer = CrossFamilySaved | CrossFamilyRefusal;

// ---- After a rename ----------------------------------------------------------------------------------------

/** An entry whose new file name has landed. */
export interface EntryRenameFollowUpRequest {
  type: string;
  fromId: string;
  toId: string;
  /** Another entry has the old id too, so what names an entry by its id alone must not follow. */
  ambiguous: boolean;
}

/** An id that names one file on every system, whoever gave the file its name. A rename starts from no other. */
export function isAddressableId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9][A-Za-z0-9_.-]*$/.test(id) && !id.includes("..");
}

export interface RenameFollowUpReport {
  /** World-relative, in the order of writing; a file that moved is there under both names. */
  worldPaths: string[];
  /** What was changed, in words for the user. */
  changed: string[];
  failed: { what: string; reason: string }[];
}
