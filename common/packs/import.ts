/** Bringing a pack file into a world: what the preview shows, and what the import answers. */
import type { PackGameSystemCheck } from "./game-systems.ts";
import type { PackValidationResult } from "./manifest-validator.ts";
import type { UncheckedManifest } from "./manifest.ts";
import type { PackSupportPlan } from "./support.ts";

export interface ArchiveRefusal {
  ok: false;
  reason: "no-archive" | "bad-archive" | "no-manifest" | "bad-manifest" | "newer-version";
  /** For the person. */
  message: string;
}

export type PackImportClassification =
  /** The world has no entry of this type and id. */
  | "clean-install"
  | "content-equal"
  | "same-pack-modified"
  /** The world's entry is another pack's, or the person's own. */
  | "cross-pack-collision";

/** What a pack calls one of its entries, and how secret it is. */
export interface NameInPack {
  name?: string;
  spoiler_level?: unknown;
}

/** The name stands only in a preview. */
export interface PackImportConflict extends NameInPack {
  entry_id: string;
  entry_type: string;
  classification: PackImportClassification;
  /** The pack that the world's entry came from; absent for the person's own. */
  existing_pack_id?: string;
}

/** What becomes of every entry that is modified or collides. New entries always land, equal ones never do. */
export const PACK_IMPORT_ACTIONS = ["skip-all", "overwrite-all", "rename-all"] as const;
export type PackImportAction = (typeof PACK_IMPORT_ACTIONS)[number];

export interface PackImportPreview {
  ok: true;
  manifest: UncheckedManifest;
  validation: PackValidationResult;
  /** One for each entry of the archive, whatever its class. */
  conflicts: PackImportConflict[];
  image_count: number;
  /** Pictures of an earlier import that this one replaces, whatever becomes of the entries. */
  replaced_image_count: number;
  /** Null when the pack names no game system. */
  game_system: PackGameSystemCheck | null;
  /** Null when the pack brings nothing but its content. */
  support: PackSupportPlan | null;
}

export type PackImportEntryResult = { entry_id: string; entry_type: string } & (
  | { status: "written" | "skipped-content-equal" | "skipped-by-action" }
  | { status: "renamed"; written_as: string }
  | { status: "failed"; error: string }
);

/** Stands for both the id and the type in the one failed row of an archive that was refused whole. */
export const WHOLE_ARCHIVE = "<archive>";

export interface RelationshipImportSummary {
  written: number;
  already_present: number;
  /** Left out because an entry at one end did not come along. */
  dropped: number;
  failed: number;
  created_paths: string[];
}

export interface PackImportResult {
  ok: boolean;
  /** Empty when the archive itself was refused. */
  manifest: UncheckedManifest;
  entries: PackImportEntryResult[];
  images_copied: number;
  images_failed: string[];
  relationships: RelationshipImportSummary;
  /** The files that were written, without the pictures. */
  staged: string[];
}
