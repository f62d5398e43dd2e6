// The one-way move of a world's factions from lists of members to offices and their holders: its plan, its preview
// and its result.

export type FactionState = "empty" | "legacy-only" | "new-model-only" | "mixed";

/** One element of a character's `faction_memberships` or of a faction's `members`. */
export interface RowLocation {
  origin: "character" | "faction";
  relativePath: string;
  index: number;
}

export type RowDisposition =
  | "migrated-authoritative"
  | "matched-mirror"
  | "migrated-character-only"
  | "migrated-mirror-only"
  | "blocking-invalid"
  | "blocking-conflict";

export interface PlannedRole {
  id: string;
  title: string;
  order?: number;
  groupKey: string;
  /** Every way in which the title was written. */
  variantSpellings: string[];
  rankValues: number[];
  rankAmbiguous: boolean;
}

export interface PlannedTenure {
  id: string;
  role_id: string;
  /** The link's text. */
  character: string;
  start?: number | string;
  end?: number | string;
  notes?: string;
  /** What the person had added to the row of their own, by the names it goes on under. */
  ownFields?: Record<string, unknown>;
  disposition: RowDisposition;
  source: RowLocation;
  mirrorSource?: RowLocation;
  characterMissing?: true;
}

export interface PlannedFaction {
  factionId: string;
  relativePath: string;
  state: FactionState;
  roles: PlannedRole[];
  tenures: PlannedTenure[];
  removedMemberRowCount: number;
  decorativeConnectionCount: number;
}

export interface CharacterChange {
  characterId: string;
  relativePath: string;
  removedIndexes: number[];
  remainingRowCount: number;
}

/** What the person must settle first. A plan with one of these migrates nothing. */
export interface PlanBlocker {
  kind:
    | "membership-row-malformed"
    | "faction-mixed-models"
    | "membership-faction-missing"
    | "membership-role-blank"
    | "membership-date-unrepresentable"
    | "membership-rank-unrepresentable"
    | "membership-notes-unrepresentable"
    | "mirror-character-unusable"
    | "mirror-character-wrong-type"
    | "mirror-conflict";
  message: string;
  factionId?: string;
  relativePath?: string;
  field?: string;
  detail?: Record<string, unknown>;
}

/** One side's version of a membership, in the `characterSide` and `factionSide` of a `mirror-conflict`. */
export interface ConflictingRow {
  location: RowLocation;
  role: string;
  joined_year: number | string | null;
  left_year: number | string | null;
  notes: string | null;
  rank: number | null;
  /** Whatever else the row holds. */
  ownFields: Record<string, unknown>;
}

export interface PlanNote {
  kind:
    | "role-title-variants-merged"
    | "recovered-character-only-row"
    | "recovered-mirror-only-row"
    | "mirror-only-character-missing"
    | "rank-ambiguous"
    | "legacy-decorative-connections";
  message: string;
  factionId: string;
  detail: Record<string, unknown>;
}

export interface FactionPlanCounts {
  factionsScanned: number;
  factionsEmpty: number;
  factionsLegacyOnly: number;
  factionsNewModelOnly: number;
  factionsMixed: number;
  legacySourceRows: number;
  rolesToCreate: number;
  tenuresToCreate: number;
  matchedMirrors: number;
  characterOnlyRows: number;
  mirrorOnlyRows: number;
  charactersChanged: number;
  factionFilesChanged: number;
}

export interface FactionOrganisationPlan {
  counts: FactionPlanCounts;
  factionStates: { factionId: string; state: FactionState }[];
  /** Those that gain a tenure. */
  factions: PlannedFaction[];
  characterChanges: CharacterChange[];
  blockers: PlanBlocker[];
  notes: PlanNote[];
  /** Exactly one for every row of the older lists. */
  dispositions: { location: RowLocation; disposition: RowDisposition }[];
}

/** Says that a run was completed. It grants nothing: the files are always looked at anew. */
export interface FactionMigrationMarker {
  present: boolean;
  migrationVersion?: number;
  completedAt?: string;
  reportPath?: string;
  /** Only in a preview. */
  legacyDataReappeared?: true;
}

export interface FactionMigrationStatus {
  marker: FactionMigrationMarker;
  currentMigrationVersion: number;
}

/** A file as the preview read it. Handed back, these approve exactly that preview. */
export interface PlannedFile {
  relativePath: string;
  sha256: string;
}

export interface FactionMigrationPreflight {
  status: "blocked" | "nothing-to-migrate" | "already-compatible" | "ready";
  message: string;
  plan: FactionOrganisationPlan;
  files: PlannedFile[];
  marker: FactionMigrationMarker;
}

export const FACTION_MIGRATION_OUTCOMES = [
  "ok",
  "nothing-to-migrate",
  "blocked",
  "stopped",
  "invariant-failed",
  "stale-preflight",
  "backup-failed",
  "prepare-failed",
  "verification-failed",
  "write-failed-rolled-back",
  "write-failed-rollback-incomplete",
] as const;
export type FactionMigrationOutcome = (typeof FACTION_MIGRATION_OUTCOMES)[number];

export interface FactionMigrationRunResult {
  ok: boolean;
  outcome: FactionMigrationOutcome;
  message: string;
  plan: FactionOrganisationPlan;
  blockers: PlanBlocker[];
  changedFiles: string[];
  staleFiles: string[];
  markerWritten: boolean;
  /** Absolute; once there is a verified backup. */
  backupPath?: string;
  failedPath?: string;
  rollback?: { attempted: true; restored: string[]; failed: { relativePath: string; message: string }[] };
  /** World-relative. */
  reportPath?: string;
  git?: { committed: boolean; commitHash?: string; reason?: string };
}
