/** What the person decides about each proposed entry. */
import { groupBy } from "../../../../common/groups.ts";
import type { Schema } from "../../../../common/schemas.ts";
import { fileIdOf, type LoadedEntry } from "../../../store/loaded-entry.ts";
import type { ImportParse } from "../import-parse.ts";
import { nameKey, type EarlierImport } from "./earlier-import.ts";
import { guessEntryType } from "./guess-type.ts";

export const CONFLICT_LABELS = {
  skip: "Keep mine",
  "keep-both": "Keep both",
  overwrite: "Overwrite",
} as const;
export type ConflictChoice = keyof typeof CONFLICT_LABELS;

export const STATUS_LABELS = { new: "new", "left-out": "left out", "needs-type": "needs a type" } as const;

export interface ImportSettings {
  onConflict: ConflictChoice;
  /** The type of the notes that give no hint of one. */
  otherType: string | null;
}

/** What was set by hand in one row. */
export interface RowChoices {
  typeId?: string | null;
  include?: boolean;
  conflict?: ConflictChoice | null;
}

export type ReviewRow = Required<RowChoices> & { index: number; name: string } & (
    | { status: keyof typeof STATUS_LABELS; existing?: LoadedEntry | undefined }
    | {
        status: "conflict";
        existing: LoadedEntry;
        /** The name of its file, when others are called the same. */
        file?: string;
      }
  );

export function guessTypes({ items }: ImportParse, schemas: readonly Schema[]): (string | null)[] {
  // These stand for a file, which a note is not.
  const forNotes = schemas.filter(({ id }) => id !== "asset" && id !== "map");
  return items.map(({ typeWords }) => guessEntryType(typeWords, forNotes));
}

export function reviewRows(
  { items }: ImportParse,
  guesses: readonly (string | null)[],
  choices: ReadonlyMap<number, RowChoices>,
  { otherType }: ImportSettings,
  { made, others, hasNamesake }: EarlierImport,
): ReviewRow[] {
  const rows = items.map(({ name }, index) => {
    const own = made.get(index);
    const {
      typeId = own?.type ?? guesses[index] ?? otherType,
      include = true,
      conflict = null,
    } = choices.get(index) ?? {};
    return { index, name, typeId, include, conflict };
  });
  const existing = new Map([...made].filter(([index, { type }]) => type === rows[index]!.typeId));
  const unmet = rows.filter(({ index }) => !existing.has(index));
  const namesakes = groupBy(others, ({ type, entry }) => `${type}|${nameKey(entry.name)}`);
  for (const [key, alike] of groupBy(unmet, ({ typeId, name }) => `${typeId}|${nameKey(name)}`)) {
    const entries = namesakes.get(key) ?? [];
    // With one more or less of them, nothing tells which is meant. What is new replaces nobody's text.
    if (entries.length === alike.length)
      for (const [place, { index }] of alike.entries()) existing.set(index, entries[place]!);
  }
  return rows.map((row) => {
    const entry = existing.get(row.index);
    if (!row.include) return { ...row, status: "left-out", existing: entry };
    if (row.typeId === null) return { ...row, status: "needs-type" };
    if (!entry) return { ...row, status: "new" };
    const file = hasNamesake(entry) && { file: fileIdOf(entry) };
    return { ...row, status: "conflict", existing: entry, ...file };
  });
}

export function actionOf(row: ReviewRow, { onConflict }: ImportSettings): "create" | "overwrite" | "skip" {
  if (row.status !== "conflict") return row.status === "new" ? "create" : "skip";
  const choice = row.conflict ?? onConflict;
  return choice === "keep-both" ? "create" : choice;
}
