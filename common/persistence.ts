/*
 * The words every save speaks: what a caller asks to be saved, and what it is told afterwards.
 *
 * A save is an intent: one user action over one or more objects, which land together or not at all. Callers
 * branch on `status` and show `error`; they never read meaning out of a sentence.
 */

/** How a save ended. Every save, whatever it writes, answers with one of these. */
export type PersistenceStatus =
  /** Every file holds its new bytes, proven by reading them back. */
  | "saved"
  /** As `saved`; only the application's own note about the save could not be removed. */
  | "saved-cleanup-pending"
  /** The file already holds these bytes. */
  | "unchanged"
  /** The file changed since the editor read it. */
  | "editor-stale"
  | "target-conflict"
  /** Something stands where a new file was to be created. */
  | "target-exists"
  /** The file there cannot be read or understood, so nothing may replace it. */
  | "unreadable-target"
  /** The new content cannot be put into the file's format. */
  | "unpreparable"
  | "identity-changed"
  | "invalid-intent"
  | "write-failed"
  /** An earlier save of this world waits to be finished. */
  | "recovery-pending"
  /** Neither failed nor settled: the next opening of the world finishes this save. */
  | "interrupted-recoverable"
  | "lineage-active-fenced"
  | "lineage-refused"
  | "system-writer-fenced"
  /** An identity that a removed object still reserves, or that a restore cannot reclaim. */
  | "identity-occupied"
  /** A record or kept copy in the Bin that cannot be trusted; it is left untouched. */
  | "trash-damaged"
  /** An entry would come back into an entry type that no longer exists. */
  | "type-missing";

/** What a file holds: the SHA-256 of its UTF-8 text in lower-case hex, or `absent` when there is no file. */
export type ByteToken = string;

/** The token of a file that does not exist. */
export const ABSENT = "absent";

/** The token of a file that is there but could not be read. No bytes have it, so no save replaces what nobody saw. */
export const UNREAD: ByteToken = "0".repeat(64);

/** So begins the refusal of a save that a world's history cannot take in. Of some saves the page gets the sentence alone. */
export const NOT_RECORDABLE =
  "This world keeps a revision history, and this change cannot be recorded in it:";

/** Stands in the refusal of every save that has replaced files already, for such a save may yet be finished. */
export const AT_NEXT_OPENING = "when this world is next opened";
/** Stands in the reason for which a file is not written anew. What is in the way follows it. */
export const CANNOT_PLACE_BACK = "this file carries content the writer cannot place back after the edit";

/** The identity a saved object carries, with its value exactly as found, valid or not. */
export type PersistedIdentity = { state: "absent" } | { state: "present"; value: unknown };

/** The kinds of change one intent may hold; each is planned by its own rules. */
export type PersistenceFamily =
  | "entry"
  | "entry-rename"
  | "reidentify"
  | "one-file"
  | "singleton"
  | "opaque"
  | "asset-manifest"
  | "entry-lifecycle"
  | "one-file-lifecycle"
  | "authoring-removal"
  | "file-lifecycle"
  | "interim-trash"
  | "list-item-lifecycle";

/** Whether the user made a change, it follows from another change of the same intent, or the system made it. */
export type IntentDerivation = "authored" | "generated" | "automatic-system";

/** What a user's own action can hold. */
export type UserDerivation = Exclude<IntentDerivation, "automatic-system">;

/** Who wrote the content. `historical` is a version brought back from the past. */
export type ProducedBy = "human" | "ai" | "historical";

/** On whose behalf a save runs; a save without an origin is the user's. */
export type IntentOrigin = { kind: "user" } | { kind: "system"; writer: string };

/** One entry an intent creates or changes. */
export interface EntryIntentMember {
  type: string;
  /** The entry's file name without `.md`. */
  id: string;
  frontmatter: Record<string, unknown>;
  body: string;
  /**
   * The token of the bytes the editor built this member from; `absent` for a new entry. Only an intent of one
   * member may leave it out, and then overwrites whatever is there.
   */
  expectedByteHash?: ByteToken;
  derivation: UserDerivation;
  /** For a generated member: the index of the earlier authored member that caused it. */
  causedByIndex?: number;
}

/** One user action over entries: all of its members land, or none does. */
export interface EntryIntentRequest {
  /** The action, in words. */
  intent: string;
  /** The part of the application that acts, such as `entries:save`. */
  subsystem: string;
  members: EntryIntentMember[];
}

/** What one saved entry looks like on disk now. */
export interface SavedEntry {
  type: string;
  id: string;
  relativePath: string;
  byteHash: ByteToken;
  identity: PersistedIdentity;
  /** Whether the file did not exist before. */
  created: boolean;
}

export interface PersistenceRefusal {
  ok: false;
  status: PersistenceStatus;
  /** One sentence for the user. */
  error: string;
}

export type EntryIntentResult =
  | {
      ok: true;
      status: "saved" | "saved-cleanup-pending";
      /** One for each member, in the order of the request. */
      results: SavedEntry[];
      touchedPaths: string[];
      /** For the person: the application's own note is left, or another program's version of a file was kept. */
      notice?: string;
    }
  | PersistenceRefusal;
