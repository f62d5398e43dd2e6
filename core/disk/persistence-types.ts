// The types the save engine's modules share. Planning and saving need each other's, so they live apart from both;
// this file imports nothing but `common/`.

import type { ByteToken } from "../../common/persistence.ts";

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
