/** The packs that are being authored in a world: the list of them, and the marker that says what each one is. */
import type { PackManifest } from "../packs/manifest.ts";
import type { PackArchetype } from "../packs/vocabulary.ts";

/** Any status may follow any other. */
export const PACK_STATUSES = ["in-progress", "awaiting-review", "finalised", "exported", "archived"] as const;
export type PackStatus = (typeof PACK_STATUSES)[number];

export const RESTORABLE_STATUSES = ["in-progress", "awaiting-review", "finalised", "exported"] as const;
export type RestorableStatus = (typeof RESTORABLE_STATUSES)[number];

/** `id` is the entry's file name without its ending. */
export interface PackEntryRef {
  type: string;
  id: string;
}

export interface PackRegistryRow {
  pack_id: string;
  status: PackStatus;
  created_at: string;
  entry_ids: PackEntryRef[];
}

export interface PackAuthorMarker {
  pack_id: string;
  pack_archetype: PackArchetype;
  world_id: string;
  schema_version: number;
  /** `YYYY-MM-DD` */
  created: string;
  pack_subject?: string;
}

export type PackAuthorMarkerInput = Omit<PackAuthorMarker, "schema_version" | "created"> &
  Partial<PackAuthorMarker>;

export interface PackSummary extends PackRegistryRow {
  marker: PackAuthorMarker | null;
  manifest: PackManifest | null;
}

export type PackRegistryAction =
  | { kind: "create" | "ensure-row"; pack_id: string; status: PackStatus; created_at: string }
  | { kind: "restore-row"; row: PackRegistryRow }
  | { kind: "set-status"; pack_id: string; status: PackStatus }
  | { kind: "set-membership"; pack_id: string; entry_ids: readonly PackEntryRef[] }
  | { kind: "add-member"; pack_id: string; ref: PackEntryRef }
  | { kind: "backfill-membership"; entries: readonly StampedEntry[] }
  | { kind: "remove-entries"; refs: readonly PackEntryRef[] }
  | { kind: "delete"; pack_id: string }
  | { kind: "rename-entry"; type: string; from: string; to: string };

/** Older worlds said in each entry's `world` which pack it belongs to. */
export interface StampedEntry extends PackEntryRef {
  frontmatter: Readonly<Record<string, unknown>>;
}

/** The status that a pack goes back to when it leaves the archive. */
export interface StudioArchiveRecord {
  prior_status: RestorableStatus;
  archived_at: string;
}

/** How the author files name an entry. */
export function entryFactsKey({ type, id }: PackEntryRef): string {
  return `${type}/${id}`;
}
