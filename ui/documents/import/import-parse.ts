/** What an export holds, whichever tool made it. References in its texts are the tokens of `migration-text.ts`. */
import type { MigrationTool, SkippedFile } from "../../../common/documents/migration.ts";

/** One proposed entry. */
export interface ImportItem {
  sourcePath: string;
  name: string;
  /** What the export calls this kind of note, the most telling word first. */
  typeWords: string[];
  fields: Map<string, unknown>;
  body: string;
  /** The pictures and attachments that it uses, by their place in `assets`. */
  assetRefs: number[];
  /** The tool's own housekeeping, which is left out. */
  droppedKeys: string[];
  isPrivate: boolean;
}

export interface ImportAsset {
  absPath: string;
  exportPath: string;
  /** In base64, for a picture that was part of a text; `absPath` is then only a name. */
  data?: string;
}

export interface LeftOut {
  path: string;
  why: string;
}

export interface ImportParse {
  tool: MigrationTool;
  items: ImportItem[];
  assets: ImportAsset[];
  /** Pictures that the notes use and the export does not hold. */
  missingAssets: string[];
  skipped: SkippedFile[];
  /** Files that were read and become nothing. */
  leftOut: LeftOut[];
  notices: string[];
  /** Puts back what the writer typed that looks like a token. The last step for every text that lands. */
  restore: (text: string) => string;
}

/** What the converter of one tool answers. */
export interface Conversion {
  items: Omit<ImportItem, "assetRefs">[];
  notices: string[];
  /** The files that are part of some item, besides those that an item names as its source. */
  alsoUsed?: string[];
}
