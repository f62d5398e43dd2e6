// The types the save engine's modules share. Planning and saving need each other's, so they live apart from both;
// this file imports nothing but `common/`.

import type {
  ByteToken,
  EntryIntentMember,
  PersistedIdentity,
  PersistenceStatus,
  ProducedBy,
  SavedEntry,
} from "../../common/persistence.ts";

// ---- One landing -------------------------------------------------------------------------------------------

/** One file of a landing, as the caller that planned it hands it over. */
export interface PreparedWrite {
  /** World-relative destination with `/`, already confined to the world. */
  relativePath: string;
  /** What the caller proved is there now; `absent` makes this write a create. */
  currentByteHash: ByteToken;
  /** The new text; empty for a removal and for a copied file. */
  proposedBytes: string;
  /** What must be there afterwards: `absent` exactly for a removal, the raw SHA-256 for a copied file. */
  proposedByteHash: ByteToken;
  /** The destination receives these exact bytes: an absolute path to copy from, or the bytes themselves. */
  opaqueSource?: string | Uint8Array;
  /** A removal, carried out only while the file still holds `currentByteHash`. */
  remove?: boolean;
  /** A removal judged by the file's raw bytes instead of its text. */
  rawBytes?: boolean;
}

/** One file of a landing once its new bytes lie flushed beside their destination. */
export interface StagedWrite {
  relativePath: string;
  /** The absolute destination. */
  full: string;
  /** The absolute staged file; for a removal, the name its destination is moved aside to. */
  temp: string;
  exclusiveCreate: boolean;
  opaque: boolean;
  removal: boolean;
  /** For a removal: what the moved-aside file must hold to be deleted. */
  removeExpected?: ByteToken;
  removeRaw?: boolean;
  /** For a replacement: what the file that gives way must hold, or it is kept beside the new one. */
  replaceExpected?: ByteToken;
}

/** Which engine lands; recovery must tell an untracked landing from one that belongs to a change set. */
export type LandingProvenance = { executor: "ordinary" } | { executor: "tracked"; changesetUid: string };

export type LandingOutcome =
  /** Nothing on disk changed. */
  | { outcome: "stage-failed"; message: string }
  /** Nothing on disk changed. */
  | { outcome: "record-failed"; message: string }
  /** A new file's path was taken; everything this landing had published is withdrawn. */
  | { outcome: "create-claimed"; relativePath: string; message: string }
  /** Another program changed a file that was to be replaced or removed; it is in place, and all else is withdrawn. */
  | { outcome: "target-changed"; relativePath: string; message: string }
  /** Perhaps partly landed; the record is kept, and recovery decides. */
  | { outcome: "interrupted"; touchedPaths: string[]; message: string }
  /** All published, but this destination holds other bytes; the record is kept. */
  | { outcome: "landed-bytes-differ"; touchedPaths: string[]; relativePath: string; message: string }
  /** All published and proven. `cleanupFailure` says why the record is still there, if it is. */
  | { outcome: "landed"; touchedPaths: string[]; cleanupFailure: string | null };

// ---- Entry intents -----------------------------------------------------------------------------------------

/** One entry's final state in a plan. */
export interface EntryMutation extends EntryIntentMember {
  expectedByteHash: ByteToken;
  relativePath: string;
  /** The exact text of an earlier version to bring back; never taken from a request of the page. */
  restoreBytes?: string;
  /** Never taken from a request of the page either. */
  newUid?: string;
  producedBy?: ProducedBy;
}

/** An entry intent whose every member has a path, a token and a proven cause. Holds at least one mutation. */
export interface EntryMutationPlan {
  intent: string;
  subsystem: string;
  mutations: EntryMutation[];
}

/** An entry the editor built on bytes that are no longer there. */
export interface StaleEntry {
  type: string;
  id: string;
  relativePath: string;
  expected: ByteToken;
  actual: ByteToken;
}

export interface UnreadableEntry {
  relativePath: string;
  detail: string;
}

/** How the save of an entry plan ended, by the ordinary road or, for the last row, by a recorded one. */
export type EntryPersistenceOutcome =
  | {
      status: "saved" | "saved-cleanup-pending";
      touchedPaths: string[];
      results: SavedEntry[];
      notice?: string;
    }
  | { status: "editor-stale"; stale: StaleEntry[]; detail: string }
  | { status: "unreadable-target"; unreadable: UnreadableEntry[]; detail: string }
  | { status: "interrupted-recoverable"; touchedPaths: string[]; detail: string }
  | {
      status:
        | "target-conflict"
        | "write-failed"
        | "recovery-pending"
        | "lineage-active-fenced"
        | "lineage-refused"
        | "invalid-intent";
      detail: string;
    };

/** What any save engine can answer that `describePersistenceFailure` must find a sentence for. */
export type DescribablePersistenceResult =
  | EntryPersistenceOutcome
  | { status: Exclude<PersistenceStatus, EntryPersistenceOutcome["status"]>; detail?: string };

/** One entry of a plan, read, judged and serialised; nothing is written yet. */
export interface PreparedEntry {
  mutation: EntryMutation;
  relativePath: string;
  exists: boolean;
  currentBytes: string | null;
  currentByteHash: ByteToken;
  /** The identity the file will carry after the write. */
  identity: PersistedIdentity;
  currentFrontmatter: Record<string, unknown> | null;
  currentBody: string | null;
  proposedBytes: string;
  proposedByteHash: ByteToken;
  /** The front matter that `proposedBytes` writes out. */
  frontmatter: Record<string, unknown>;
  operation: "create" | "update";
}

export interface EntryTransaction {
  plan: EntryMutationPlan;
  /** One for each mutation, in plan order. */
  prepared: PreparedEntry[];
}
