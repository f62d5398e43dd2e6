export interface ParsedTable {
  columns: string[];
  /** By column name; a row that ends early lacks its last columns. */
  rows: Readonly<Record<string, string>>[];
}

/** What a file was read as, or why not, in a sentence to show. */
export type FileReading<Content> = { ok: true; content: Content } | { ok: false; error: string };
