// What both processes know of a world folder: who it is, where it lives, whether it may be loaded.

import type { ByteToken } from "./persistence.ts";

/** `_world/world.yaml`: the identity that stays with a world through new names and places. */
export interface WorldManifest {
  world_uid: string;
  manifest_version: number;
  /** How far the world's object identities have been migrated; it only climbs. */
  identity_migration: number;
}

export type WorldManifestProblem =
  /** The file is there but could not be read: never to be taken for a world without identity. */
  | { state: "read-error"; reason: string }
  | { state: "invalid"; reason: string }
  | { state: "unsupported-version"; found: number; supported: number };

export type WorldManifestLoad =
  | { state: "absent" }
  | WorldManifestProblem
  | { state: "valid"; manifest: WorldManifest };

export type ManifestCreation =
  | { ok: true; manifest: WorldManifest }
  | { ok: false; reason: "already-exists"; load: WorldManifestLoad }
  | { ok: false; reason: "write-failed"; message: string };

/** `_world/hosting.yaml`: the hosted service confirmed that people work on this world together. */
export interface HostingRecord {
  hosting_version: number;
  world_uid: string;
  hosted_at: string;
}

/** Only `absent` means not hosted and only `hosted` means hosted; with any other, this build cannot tell. */
export type HostingRecordLoad =
  | { state: "absent" }
  | HostingRecordProblem
  | { state: "hosted"; record: HostingRecord };

export type HostingRecordProblem =
  | { state: "read-error"; reason: string }
  | { state: "invalid"; reason: string }
  | { state: "unsupported-version"; found: number; supported: number }
  | { state: "mismatched-world"; found: string; expected: string };

/** Where this computer last saw a world. */
export interface WorldLocation {
  world_uid: string;
  path: string;
}

export type WorldIdentityResolution =
  | { state: "no-manifest"; path: string }
  | { state: "manifest-problem"; path: string; load: WorldManifestProblem }
  | { state: "identified"; path: string; manifest: WorldManifest }
  /** Another folder that still exists claims the same identity; the user decides which keeps it. */
  | { state: "duplicate-location"; path: string; otherPath: string; manifest: WorldManifest }
  | { state: "relocated"; path: string; previousPath: string; manifest: WorldManifest };

export type WorldAdoption = { ok: true; status: WorldIdentityResolution } | { ok: false; reason: string };

export type WorldIdentityRefusal =
  | "not-identified"
  | "location-not-recorded"
  | "world-keeps-history"
  | "world-is-hosted"
  | "hosting-state-unreadable"
  | "write-failed";

export type WorldIdentityChange =
  | { ok: true; status: WorldIdentityResolution }
  | { ok: false; refusal: WorldIdentityRefusal; reason: string };

/** Ties the requests of one world load to the world that was open when it began. */
export interface WorldLease {
  root: string;
  epoch: number;
}

export type LeasedRead<T> = { ok: true; value: T } | { ok: false; reason: "world-changed"; detail: string };

/** The interrupted saves waiting in a world, by the engine that began them. */
export interface RecoveryRecordCounts {
  ordinary: number;
  legacy: number;
  tracked: number;
  unreadable: number;
}

/** What a world that may be read is told with. */
interface Opening {
  lease?: WorldLease;
  /** Reading it surely takes a while. */
  isLarge?: boolean;
}

export type WorldRecoveryOutcome =
  | ({ state: "nothing-to-do" } & Opening)
  | ({
      state: "recovered";
      /** How many interrupted saves were finished. */
      transactions: number;
      rolledForward: string[];
      alreadyLanded: string[];
    } & Opening)
  | { state: "cleanup-pending" | "blocked" | "unknown"; detail: string }
  | { state: "recovery-required"; records: RecoveryRecordCounts; detail: string }
  | { state: "wrong-world"; detail: string }
  | { state: "incompatible-world"; reason: "requires-newer-reader"; detail: string };

/** What kept a world shut was put out of the way. `keptFiles` are world-relative, and hold what it said. */
export type SetAside = { ok: true; keptFiles: string[] } | { ok: false; reason: string };

/** What the user sees of a world's revision history. */
export type HistoryStatus =
  | { state: "off" }
  | { state: "on"; worldUid: string; origin: string | null; activatedAt: string | null }
  | { state: "interrupted"; detail: string }
  | { state: "unavailable"; detail: string };

export interface RecentFolder {
  path: string;
  opened_at: string;
}

/**
 * Where a world is that was opened before. What is away, as on a drive that is not connected, may come back; what is gone
 * was moved, renamed or deleted. Of a folder that the person never chose nothing is told.
 */
export type WorldWhereabouts = "here" | "away" | "gone" | "unknown";

export interface FolderMetadata {
  exists: boolean;
  entries: number;
  /** Null when the folder holds no entry. */
  last_edited: string | null;
  accent: string;
}

/** What the disk tells of the open world, for a page that asks whether it still shows what is there. */
export interface WrittenLately {
  /** How many files of entries there are. */
  entries: number;
  /** The tokens of those that were written or came here lately, by world-relative path; null where one cannot be read. */
  tokens: Record<string, ByteToken | null>;
  /** When an entry type, a calendar, a settings file or the like last changed. */
  othersMs: number;
}
