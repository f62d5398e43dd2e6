/** Another tool's export, as the core reads it and the import screen receives it. */

export const MIGRATION_TOOLS = ["obsidian", "notion", "world-anvil"] as const;
export type MigrationTool = (typeof MIGRATION_TOOLS)[number];

export const MIGRATION_TOOL_LABELS: Readonly<Record<MigrationTool, string>> = {
  obsidian: "Obsidian",
  notion: "Notion",
  "world-anvil": "World Anvil",
};

const MEBIBYTE = 1024 * 1024;

/** Generous for a world of thousands of notes; a whole drive chosen by mistake ends in a list of what was left out. */
export const MIGRATION_LIMITS = {
  maxFiles: 20_000,
  maxTextFileBytes: 8 * MEBIBYTE,
  maxTotalTextBytes: 256 * MEBIBYTE,
  maxBinaryFileBytes: 200 * MEBIBYTE,
  maxTotalBinaryBytes: 2048 * MEBIBYTE,
};

/** A text has `text`, a picture or attachment has `absPath`, and any other file is only listed. */
export interface MigrationFile {
  /** From the chosen folder or the archive's root, with `/` between the parts. */
  path: string;
  size: number;
  text?: string;
  /** Where to copy it from. For a file of an archive, good until the bundle is released. */
  absPath?: string;
}

export type SkipReason = "unreadable" | "too-many-files" | "too-large" | "total-limit" | "unsafe-path";

export interface SkippedFile {
  path: string;
  reason: SkipReason;
}

export interface MigrationSourceBundle {
  tool: MigrationTool;
  /** The name of the chosen folder or file. */
  label: string;
  kind: "folder" | "zip" | "json";
  files: MigrationFile[];
  skipped: SkippedFile[];
  /** Releasing it removes the temporary copies of this read. */
  token: string;
}

export type MigrationReadAnswer =
  | { ok: true; bundle: MigrationSourceBundle }
  | { ok: false; reason: "not-found" | "bad-zip" | "unsupported" | "empty"; message: string };

/** Where the note lay that an entry was made from, by the entry's `object_uid`. */
export type ImportedNotes = Readonly<Record<string, string>>;
