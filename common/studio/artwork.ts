/** Every picture that a pack ships carries the owner's approval for the entry that it shows. */
import { sha256Hex } from "../sha256.ts";
import { isText } from "../unknown-values.ts";

export const ARTWORK_IMPORT_EXTS = [".png", ".jpg", ".jpeg", ".webp"] as const;
export const ARTWORK_IMPORT_STATUSES = ["pending", "approved", "rejected"] as const;
export const MATCH_METHODS = ["name", "alias", "id", "manual"] as const;
export const MATCH_BANDS = ["high", "medium", "low", "none"] as const;
export const ARTWORK_ROLES = ["hero", "gallery", "inline"] as const;

export type ArtworkImportStatus = (typeof ARTWORK_IMPORT_STATUSES)[number];
export type MatchMethod = (typeof MATCH_METHODS)[number];
export type MatchBand = (typeof MATCH_BANDS)[number];
export type ArtworkRole = (typeof ARTWORK_ROLES)[number];

export interface ArtworkMatch {
  entry_type: string;
  entry_id: string;
  /** From 0 to 1; null when the owner chose the entry. */
  score: number | null;
  method: MatchMethod;
  band: MatchBand;
  ambiguous: boolean;
}

export interface ArtworkAlternative {
  entry_type: string;
  entry_id: string;
  score: number;
}

/** A picture of the world, below `images/`, and the entry that it illustrates. */
export interface ArtworkPairRef {
  image_path: string;
  entry_type: string;
  entry_id: string;
}

export interface ArtworkAttachment extends ArtworkPairRef {
  role: "hero" | "gallery";
}

export interface ArtworkImport {
  id: string;
  original_filename: string;
  /** The stored copy, relative to the pack's authoring folder. */
  file: string;
  byte_size: number;
  /** Of the picked file, before any conversion. */
  sha256: string;
  original_byte_size?: number;
  original_width?: number;
  original_height?: number;
  width?: number;
  height?: number;
  imported_at: string;
  status: ArtworkImportStatus;
  match: ArtworkMatch | null;
  alts: ArtworkAlternative[];
  attached: ArtworkAttachment | null;
}

export interface ArtworkImportView extends ArtworkImport {
  world_path: string;
  abs_path: string;
}

export interface ArtworkImportRequest {
  sourcePath: string;
  match?: ArtworkMatch | null;
  alts?: readonly ArtworkAlternative[];
}

export interface ArtworkImportResult<Import = ArtworkImportView> {
  imports: Import[];
  added: number;
  skipped: { file: string; reason: string }[];
}

export type ArtworkImportPatch = Partial<Pick<ArtworkImport, "status" | "match" | "attached">>;

export interface ArtworkApproval extends ArtworkPairRef {
  image_sha256: string;
  /** `entryIdentityDigest` at the time of the approval. */
  entry_identity: string;
  role: ArtworkRole;
  match_method: MatchMethod;
  match_score: number | null;
  approved_at: string;
  original_filename?: string;
  attribution?: string;
  licence?: string;
  approved_by?: string;
}

export type ArtworkApprovalStatus =
  | "image-missing"
  | "entry-missing"
  | "stale-image"
  | "stale-entry"
  | "current";

/** One picture and entry of a release. */
export interface ArtworkPair extends ArtworkPairRef {
  /** Of the packaged bytes; null for a pair that is left out. */
  image_sha256: string | null;
  entry_name: string;
  entry_identity: string;
  role: ArtworkRole;
  status: "approved" | "stale-image" | "stale-entry" | "not-approved" | "left-out";
}

export function approvalKey({ entry_type, entry_id, image_path }: ArtworkPairRef): string {
  return `${entry_type}/${entry_id}|${image_path}`;
}

export function waitsForApproval({ status }: ArtworkPair): boolean {
  return status !== "approved" && status !== "left-out";
}

/** What makes an entry the same entry for its artwork: a new name or alias asks for a new approval. */
export function entryIdentityDigest(entry: {
  type: string;
  id: string;
  name?: unknown;
  aliases?: unknown;
}): string {
  const aliases = Array.isArray(entry.aliases)
    ? entry.aliases.filter(isText).map((alias) => alias.trim())
    : [];
  const name = isText(entry.name) ? entry.name.trim() : "";
  return sha256Hex(JSON.stringify([entry.type, entry.id, name, aliases.toSorted()]));
}

export function approvalStatus(
  approval: ArtworkApproval,
  now: { imageSha256: string | null; entryIdentity: string | null },
): ArtworkApprovalStatus {
  if (now.imageSha256 === null) return "image-missing";
  if (now.entryIdentity === null) return "entry-missing";
  if (now.imageSha256 !== approval.image_sha256) return "stale-image";
  return now.entryIdentity === approval.entry_identity ? "current" : "stale-entry";
}
