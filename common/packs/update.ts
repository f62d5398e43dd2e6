/**
 * Moving an installed pack to another version, up or down. Every entry and picture is compared three ways: as the pack
 * installed it (the baseline), as the world holds it now, and as the other version brings it.
 */
import type { NameInPack } from "./import.ts";
import type { CachedPackRefusal, InstalledPackRecord, PackRequestRefusal } from "./installed.ts";
import type { PackSupportChoices, PackSupportPlan } from "./support.ts";

export type EntryDisposition = "take-update" | "keep-mine" | "keep-both";
export type ImageDisposition = "take-update" | "keep-mine";

/** What a person may say about an entry of each class. A class that does not block needs no answer. */
export const DISPOSITIONS_ALLOWED = {
  unchanged: [],
  "safe-update": ["take-update", "keep-mine"],
  "local-only-change": ["keep-mine", "take-update"],
  conflict: ["keep-mine", "take-update", "keep-both"],
  /** The person and the author made the same change. */
  converged: [],
  "new-upstream": ["take-update", "keep-mine"],
  "removed-upstream": ["take-update", "keep-mine"],
  "removal-conflict": ["keep-mine", "take-update"],
  "locally-deleted": ["keep-mine", "take-update"],
} as const satisfies Record<string, readonly EntryDisposition[]>;

export type EntryUpdateClass = keyof typeof DISPOSITIONS_ALLOWED;

export function classificationBlocks(classification: EntryUpdateClass): boolean {
  return classification === "conflict" || classification === "removal-conflict";
}

export type ImageUpdateClass =
  | "new"
  | "image-unchanged"
  | "safe-image-update"
  | "image-local-only"
  | "image-conflict"
  // Before its first update a pack has no baselines of pictures, and only two sides can be compared.
  | "identical"
  | "different";

/** The name is the entry's own in this world, or else that of the other version, with its level. */
export interface PackUpdateEntryItem extends NameInPack {
  key: string;
  entry_type: string;
  /** Null for an entry that the update adds. */
  entry_id: string | null;
  /** Null for an entry that the other version does not have. */
  incoming_entry_id: string | null;
  classification: EntryUpdateClass;
  blocking: boolean;
  /** Only for an addition: it will land under another id. */
  addition_slot_taken?: boolean;
  /** Only for an addition that the pack brought before, and that its record has forgotten: what became of it. */
  known_as?: "deleted" | "still-here";
}

export interface PackUpdateImageItem {
  /** The path in the archive, after `images/`. */
  file: string;
  classification: ImageUpdateClass;
  blocking: boolean;
}

export interface PackUpdatePlan {
  pack_uid: string;
  from_version: string;
  to_version: string;
  artifact_sha256: string;
  entries: PackUpdateEntryItem[];
  images: PackUpdateImageItem[];
  relationships: { to_add: number };
  support: PackSupportPlan | null;
  /** Of all that the plan was made from. The plan is refused once any of that has changed. */
  fingerprint: string;
  direction?: "rollback";
}

export interface PackUpdateDispositions {
  /** By the entry's `key`. */
  entries: Record<string, EntryDisposition>;
  /** By the picture's `file`. */
  images: Record<string, ImageDisposition>;
  support?: PackSupportChoices;
}

/** Why no plan can be made, whether for a preview or again before it is applied. */
export type PackUpdatePlanRefusal =
  | { kind: "not-installed" }
  | { kind: "lineage-unsupported" }
  | { kind: "already-current" }
  | { kind: "downgrade-refused"; installedVersion: string }
  | { kind: "local-content-unreadable"; relativePath: string; message: string }
  | CachedPackRefusal
  | PackRequestRefusal;

export type PackUpdatePreview =
  | { kind: "plan"; plan: PackUpdatePlan }
  /** Only for a rollback. */
  | { kind: "no-previous-version" }
  | PackUpdatePlanRefusal;

export type PackUpdateOutcome =
  /** `staged` are the files that were written or removed, without the pictures. */
  | { kind: "updated"; record: InstalledPackRecord; backupDir: string; staged: string[] }
  | { kind: "world-changed-since-preview" }
  /** Keys of entries, and `image:<file>` for pictures. */
  | { kind: "unresolved-conflicts"; keys: string[] }
  | { kind: "backup-failed"; message: string }
  | { kind: "destination-unavailable"; relativePath: string; message: string }
  | { kind: "update-failed"; message: string; restored: true }
  | { kind: "update-interrupted"; message: string; backupDir: string }
  | PackUpdatePlanRefusal;
