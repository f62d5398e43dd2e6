// What the page is told about the identities of a world's objects: who holds which, what was mended as the world was
// opened, and the migration that gives old objects an identity.

import type { OneFileObjectKind } from "./one-file.ts";
import { isFilledText } from "./unknown-values.ts";
import type { WorldManifestLoad } from "./world.ts";

/** The families of objects that carry an `object_uid`, in the order in which a world is read. */
export const MIGRATION_OBJECT_KINDS = [
  "entry",
  "vocabulary",
  "edge",
  "calendar",
  "schema",
  "enum_list",
] as const satisfies readonly ("entry" | OneFileObjectKind)[];
export type MigrationObjectKind = (typeof MIGRATION_OBJECT_KINDS)[number];

/** A folder that could not be listed, and so may hold objects that nobody has seen. */
export interface ScanProblem {
  kind: MigrationObjectKind;
  /** World-relative; `.` for the world itself. */
  folder: string;
  reason: string;
}

// ---- Is it still the same thing? ---------------------------------------------------------------------------

/**
 * Whether what is found at a place, or under a name, is the thing that was known there: a name is free again once its file
 * has gone, and whatever has it next is something else. Only what had no identity is known by its place alone.
 */
export function isSameThing(known: unknown, found: unknown): boolean {
  return !isFilledText(known) || known === found;
}

// ---- Who holds an identity ---------------------------------------------------------------------------------

export interface IdentityHolder {
  /** World-relative, with `/`. */
  relativePath: string;
  kind: MigrationObjectKind;
}

/** One identity that several live objects claim. */
export interface IdentityCollision {
  objectUid: string;
  /** Two or more, sorted by path. */
  holders: readonly IdentityHolder[];
  crossKind: boolean;
}

export interface ObjectIdentityReport {
  totalObjects: number;
  identified: number;
  /** Sorted by identity. */
  collisions: readonly IdentityCollision[];
  scanProblems: readonly ScanProblem[];
}

// ---- Opening a world ---------------------------------------------------------------------------------------

/** A question that only the person can answer. */
export type IdentityAsk =
  | { kind: "which-is-original"; fromUid: string; paths: string[]; sentence: string }
  | {
      kind: "bin-clash";
      fromUid: string;
      livePath: string;
      binPath: string;
      sentence: string;
      button: string;
    };

export interface IdentityResolutionReport {
  status: "wrong-world" | "skipped" | "scan-incomplete" | "resolved";
  historyOn: boolean;
  /** Copies that were given an identity of their own without a question. */
  fixed: { copy: string; original: string; sentence: string }[];
  asks: IdentityAsk[];
  /** In words: the copies that could not be mended. */
  refused: string[];
  /** Says that saving waits until the questions are answered. */
  pausedSentence: string | null;
}

export interface ReidentifyRequest {
  /** World-relative, with `/`. */
  path: string;
  /** The identity that the file shares. The new one is always made by the core. */
  fromUid: string;
}

export type ReidentifyResult =
  | { ok: true; path: string; fromUid: string; toUid: string; route: "ordinary" | "tracked" }
  | { ok: false; status: ReidentifyRefusal; detail: string };

export type ReidentifyRefusal =
  /** The files are not as they were when the question was asked. */
  | "holder-changed"
  | "recovery-pending"
  | "history-refused"
  | "not-representable"
  | "not-a-collision"
  | "write-failed";

// ---- The migration -----------------------------------------------------------------------------------------

/** How far a migration is, this one or that of the factions. Up to `finishing` it can be stopped, and has changed nothing. */
export type MigrationProgress =
  | { step: "checking" | "finishing" }
  | { step: "copying" | "writing"; done: number; total: number };

export type ObjectIdentityState =
  | "identified"
  | "missing"
  | "malformed"
  | "unreadable"
  | "unparseable"
  | "no-frontmatter";

export interface ObjectIdentityRecord {
  /** World-relative, with `/`. */
  relativePath: string;
  kind: MigrationObjectKind;
  /** The entry's type; for every other kind the kind itself. */
  type: string;
  state: ObjectIdentityState;
  /** Of the text that was classified; absent for what could not be read. */
  contentHash?: string;
  /** As found; only for `identified` and `malformed`. */
  objectUid?: unknown;
  /** Only where the object could not be understood. */
  reason?: string;
}

export interface ObjectIdentityCounts {
  identified: number;
  missing: number;
  malformed: number;
  unreadable: number;
  unparseable: number;
  noFrontmatter: number;
}

export type MigrationEligibility =
  | { ok: true; worldUid: string; identityMigration: number }
  | { ok: false; reason: "no-manifest"; message: string }
  | { ok: false; reason: "manifest-problem"; message: string; load: WorldManifestLoad }
  | { ok: false; reason: "duplicate-location"; message: string; otherPath: string };

export type DiskSpaceEstimate =
  | { state: "sufficient" | "insufficient"; requiredBytes: number; availableBytes: number }
  | { state: "unverified"; requiredBytes: number; reason: string };

/** What a run would change, found without writing anything. */
export interface EntryIdentityPreflight {
  eligibility: MigrationEligibility;
  /** Objects of every kind. */
  totalEntryFiles: number;
  counts: ObjectIdentityCounts;
  countsByKind: Record<MigrationObjectKind, ObjectIdentityCounts>;
  diskSpace: DiskSpaceEstimate;
  /** Approves exactly this plan; the run demands it. */
  planFingerprint: string;
  toMigrate: ObjectIdentityRecord[];
  /** Objects that a run never writes, and that keep the world from being complete. */
  blockers: ObjectIdentityRecord[];
  alreadyComplete: boolean;
  scanProblems: ScanProblem[];
}

export interface EntryIdentityMigrationResult {
  /** False when nothing could be done, a write failed, or completion could not be recorded. */
  ok: boolean;
  /** Absent for a run that completed its plan. */
  reason?:
    | "not-eligible"
    | "plan-changed"
    | "insufficient-space"
    | "stopped"
    | "backup-failed"
    | "incomplete"
    | "already-complete"
    | "nothing-to-migrate";
  message: string;
  eligibility: MigrationEligibility;
  diskSpace?: DiskSpaceEstimate;
  planFingerprint?: string;
  /** Once there is a verified backup. */
  backupPath?: string;
  migrated: { relativePath: string; objectUid: string }[];
  /** Files that another program changed meanwhile; they were left alone. */
  skippedStale: string[];
  failed: { relativePath: string; message: string }[];
  blockers: ObjectIdentityRecord[];
  scanProblems: ScanProblem[];
  /** Whether this run recorded that the world is complete. */
  markerAdvanced: boolean;
  git?: { committed: boolean; commitHash?: string; reason?: string };
}
