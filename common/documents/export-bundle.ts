/** A copy of the world on its way to a folder. The page decides what travels; the core checks the place and writes. */
import type { FrontMatter } from "../entries.ts";
import type { SpoilerThreshold } from "../settings.ts";

export const EXPORT_MANIFEST_FILE = "export-manifest.json";

export interface BundleEntry {
  relativePath: string;
  frontmatter: FrontMatter;
  body: string;
}

/** A ready-made text file for a game engine. */
export interface BundleFile {
  relativePath: string;
  content: string;
}

export interface ExportManifest {
  generatedAt: string;
  threshold: SpoilerThreshold;
  worldFilter: string;
  entriesIncluded: number;
  entriesDropped: number;
  entries: { id: string; type: string; path: string }[];
  droppedEntries: { id: string; reason: string }[];
}

export interface ExportBundlePayload {
  destination: string;
  entries: BundleEntry[];
  /** World-relative: files, or the folder of a map's painted layers. */
  imagesToCopy: string[];
  files?: BundleFile[];
  manifest?: ExportManifest;
}

export interface ExportBundleResult {
  destination: string;
  /** Entries and engine files; the manifest is not counted. */
  writtenFiles: number;
  copiedImages: number;
  skippedImages: number;
  /** A sentence for each item that failed. */
  errors: string[];
  /** Why the destination may not be used. Nothing was written then. */
  refused?: string;
}

export interface WorldBriefSaveRequest {
  defaultFilename: string;
  content: string;
}

export type WorldBriefSaveOutcome =
  | { ok: true; path: string }
  | { ok: false; reason: "cancelled" }
  | { ok: false; reason: "destination-refused" | "write-failed"; message: string };
