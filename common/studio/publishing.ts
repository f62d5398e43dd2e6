/** What exporting a pack and checking it for the store answer. */
import type { PackValidationResult } from "../packs/manifest-validator.ts";
import { type ArtworkPair, waitsForApproval } from "./artwork.ts";
import type { PackEntryRef } from "./registry.ts";

/**
 * Each `kind` here is also a key of `ENTRY_ISSUE_WORDS`, which lets `entryIssuesFrom` pass it
 * straight on. A new kind needs a sentence there too, or that call no longer type-checks.
 */
export interface ExportEntryIssue {
  entry: PackEntryRef;
  kind: "dropped-hero-image" | "dropped-inline-image" | "dropped-relationship";
}

export interface ExportedPack {
  ok: true;
  destination: string;
  byteSize: number;
  entryCount: number;
  imageCount: number;
  relationshipCount: number;
  droppedRelationshipCount: number;
  heroImageCount: number;
  droppedHeroImageCount: number;
  inlineImageCount: number;
  droppedInlineImageCount: number;
  unapprovedArtworkCount: number;
  schemaCount: number;
  calendarCount: number;
  updated: string;
  artwork: ArtworkPair[];
  entryIssues: ExportEntryIssue[];
}

export type PackExportRefusal =
  | "destination-refused"
  | "no-manifest"
  | "validation-failed"
  | "no-shipped-entries"
  | "support-unreadable"
  | "artwork-unapproved"
  | "write-failed";

export interface RefusedExport {
  ok: false;
  reason: PackExportRefusal;
  message: string;
  /** With `validation-failed`, unless an entry's own file could not be read. */
  validation?: PackValidationResult;
  /** With `artwork-unapproved`. */
  artwork?: ArtworkPair[];
}

/**
 * `ok` tells the two apart: the counts can be read after it is found true, `reason` and `message`
 * after it is found false.
 */
export type ExportResult = ExportedPack | RefusedExport;

export interface ReadyRelease {
  kind: "ready";
  /** Of the prepared archive: a publish sends it only while this still holds. */
  sha256: string;
  byteSize: number;
  packId: string;
  version: string;
  title: string;
  description: string;
  entryCount: number;
  imageCount: number;
  relationshipCount: number;
  byType: { type: string; label: string; count: number }[];
  samples: string[];
  credits: string[];
  warnings: string[];
}

/**
 * Told apart by `kind`, so a blocked check has neither a digest nor counts to show, just its
 * blockers.
 */
export type PublishCheckResult = ReadyRelease | { kind: "blocked"; blockers: string[] };

export type ArtworkReport = { kind: "ok"; pairs: ArtworkPair[] } | { kind: "blocked"; message: string };

export type EntryReport =
  | { kind: "ok"; pairs: ArtworkPair[]; issues: EntryIssue[] }
  | { kind: "blocked"; message: string };

/**
 * `entryIssuesFrom` gives "block" to unreviewed drafts and waiting pictures, and "warn" to dropped
 * links and a lacking identity.
 */
export interface EntryIssue {
  entry: PackEntryRef;
  severity: "block" | "warn";
  message: string;
}

export interface InstalledArchiveEntry extends PackEntryRef {
  name: string;
  /** World-relative. */
  image: string | null;
}

export interface InstalledArchivePreview {
  sha256: string;
  entries: InstalledArchiveEntry[];
}

/**
 * The keys double as the kinds that `raise` accepts, and `as const` keeps each sentence a literal
 * type.
 */
export const ENTRY_ISSUE_WORDS = {
  draft: "This entry is an unreviewed AI draft. Edit it to Written or mark it Reviewed.",
  picture: "A picture of this entry waits for approval.",
  "dropped-hero-image": "Its hero artwork names a picture this pack cannot carry, so the link is left out.",
  "dropped-inline-image": "Its text links to a picture this pack cannot carry, so that picture is left out.",
  "dropped-relationship":
    "A relationship links it to an entry outside this pack, so the relationship is left out.",
  identity: "It has no stable identity, so customers will not get updates for it.",
} as const;

/** An entry carries each sentence once at most. */
export function entryIssuesFrom(found: {
  pairs: readonly ArtworkPair[];
  exportIssues: readonly ExportEntryIssue[];
  withoutIdentity: readonly PackEntryRef[];
  drafts: readonly PackEntryRef[];
}): EntryIssue[] {
  // Keyed by kind and entry, so a repeat overwrites instead of adding. Two waiting pictures of
  // `place/harbour` both land on `picture place/harbour` and give one issue, while a draft of the
  // same entry has its own key and gives a second.
  const issues = new Map<string, EntryIssue>();
  // Builds a fresh reference from `type` and `id`, so further members of the object passed in do
  // not travel into the issue.
  const raise = (
    { type, id }: PackEntryRef,
    severity: EntryIssue["severity"],
    kind: keyof typeof ENTRY_ISSUE_WORDS,
  ) =>
    issues.set(`${kind} ${type}/${id}`, { entry: { type, id }, severity, message: ENTRY_ISSUE_WORDS[kind] });

  // A map keeps the order of first insertion, so the order of these loops is the order of the
  // result: blocking issues come before warnings.
  for (const entry of found.drafts) raise(entry, "block", "draft");
  // Pairs that are "approved" or "left-out" raise nothing; "stale-image", "stale-entry" and
  // "not-approved" all block with the same sentence.
  for (const pair of found.pairs.filter(waitsForApproval)) {
    raise({ type: pair.entry_type, id: pair.entry_id }, "block", "picture");
  }
  // An entry with three dropped relationships gets one warning, so the length of the result is no
  // count of what was dropped.
  for (const { entry, kind } of found.exportIssues) raise(entry, "warn", kind);
  for (const entry of found.withoutIdentity) raise(entry, "warn", "identity");
  return [...issues.values()];
}
