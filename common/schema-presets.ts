/** Schema presets: portable sets of entry types that this computer keeps, and what comes of laying one over a world. */
import type { NamedType } from "./schemas.ts";

export interface SchemaPresetSummary {
  /** The name of its file in the library, without the extension. */
  id: string;
  name: string;
  description: string;
  /** The game system of the world that it was saved from, where that is known. */
  game_system: string | null;
  /** YYYY-MM-DD, or empty. */
  created: string;
  types: NamedType[];
  /** How many pick lists come with the types. */
  enumLists: number;
}

/** How a change of the preset library ended. A problem is one sentence for the person. */
export type PresetProblem = { ok: false; problem: string };
export type PresetCancelled = { ok: false; cancelled: true };
export type PresetSaved = { ok: true; preset: SchemaPresetSummary } | PresetProblem;
export type PresetImported = PresetSaved | PresetCancelled;
export type PresetExported = { ok: true; path: string } | PresetProblem | PresetCancelled;
export type PresetDeleted = { ok: true } | PresetProblem;

/** What to do with a type of the world that lacks fields of the preset: leave it, or add those fields. */
export type PresetApplyChoice = "keep" | "merge";

export interface PresetApplyPreview {
  status: "ready";
  preset: { id: string; name: string; game_system: string | null };
  /** Only when the preset names a game system and the world has another one. */
  otherGameSystem: { preset: string; world: string | null } | null;
  added: NamedType[];
  same: NamedType[];
  /** Types that the preset could extend, with the labels of the fields concerned. */
  different: { id: string; name: string; missingFields: string[]; keptYours: string[] }[];
  blocked: { id: string; name: string; reason: string }[];
  /** Names of pick lists. */
  enums: { added: string[]; kept: string[] };
  backup: "git" | "no-history";
  /** Stands for all that the preview was made from. */
  token: string;
}

export interface PresetApplyRefusal {
  status: "refused";
  reason:
    | "lineage-active"
    | "unknown-preset"
    | "invalid-preset"
    | "unreadable-world"
    | "stale"
    | "nothing-to-do"
    | "backup-failed"
    | "write-failed";
  detail: string;
}

export interface PresetApplied {
  status: "applied";
  backupCommit: string | null;
  schemasWritten: string[];
  enumsWritten: string[];
  /** World-relative, of every file written. */
  paths: string[];
  notice?: string;
}

export type PresetApplyPlan = PresetApplyPreview | PresetApplyRefusal;
export type PresetApplyResult = PresetApplied | PresetApplyRefusal;
