export interface ParsedTable {
  columns: string[];
  /** By column name. A row may lack columns in which it has nothing. */
  rows: Readonly<Record<string, string>>[];
}

/** What a file was read as, or why not, in a sentence to show. */
export type FileReading<Content> = { ok: true; content: Content } | { ok: false; error: string };
