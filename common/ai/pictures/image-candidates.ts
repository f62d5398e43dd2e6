/**
 * Picture candidates that an image server paints, which the person runs themselves. They are scratch files in the world's
 * folder until one of them becomes its entry's portrait.
 */
import { isOneOf, isText } from "../../unknown-values.ts";

/** The types that can have candidates. */
export const ART_ELIGIBLE_ENTRY_TYPES = ["character", "species", "place", "artifact"] as const;

export interface ArtEntry {
  type: (typeof ART_ELIGIBLE_ENTRY_TYPES)[number];
  id: string;
}

const ENTRY_ID_RE = /^[a-z0-9]+(-[a-z0-9]+)*$/;

export const isArtEligibleEntryType = (type: unknown): type is ArtEntry["type"] =>
  isOneOf(ART_ELIGIBLE_ENTRY_TYPES, type);
/** The id names folders. */
export const isSlug = (id: unknown): id is string => isText(id) && ENTRY_ID_RE.test(id);

/** Holds all candidates of an entry, by its type and id; without them, those of the whole world. */
export const candidatesFolder = (...entry: string[]): string => ["_assets/generated", ...entry].join("/");

/** Every way in which painting, listing or promoting can fail. */
export type ComfyFailureReason =
  | "offline"
  | "network"
  | "timeout"
  | "bad-response"
  | "model-missing"
  | "invalid-options"
  | "unsupported-preset"
  | "unsupported-resolution"
  | "poll-timeout"
  | "disk-write"
  | "source-missing"
  | "invalid-entry-id"
  | "frontmatter-write"
  | "disk-read"
  | "cleanup-failed";

export interface ComfyFailure {
  ok: false;
  reason: ComfyFailureReason;
  /** For the person. */
  message: string;
  /** The server's or the system's own words, for finding the fault. */
  detail?: string;
}

export type ComfyResult<What = object> = ({ ok: true } & What) | ComfyFailure;

export interface ListEntryBatchesRequest {
  entryType: string;
  entryId: string;
}

export interface GenerateCandidatesRequest extends ListEntryBatchesRequest {
  description: string;
  presetId: string;
  options?: { batchSize?: number; baseSeed?: number; resolution?: string };
}

export interface PromoteCandidateRequest extends ListEntryBatchesRequest {
  batchN: number;
  candidateIdx: number;
}

export type CandidateBatchResult = ComfyResult<{
  batchId: string;
  /** Absolute, like all paths here. */
  paths: string[];
  seeds: number[];
  promptUsed: string;
}>;

export interface EntryCandidateBatch {
  batchN: number;
  candidatePaths: string[];
}
export type EntryBatchesResult = ComfyResult<{ batches: EntryCandidateBatch[] }>;

/** `frontmatterUpdated`: the entry has the portrait among its pictures only since now. */
export type PromoteResult = ComfyResult<{ destination: string; frontmatterUpdated: boolean }>;

/** Of all candidates of the world. */
export type CandidateTotals = ComfyResult<{ bytes: number; entryCount: number; fileCount: number }>;
export type ConfirmResult = ComfyResult<{ deletedBytes: number; deletedEntryCount: number }>;
