/** What the person decides about each proposed entry. */
import { typedName } from "../../../../common/plain-punctuation.ts";
import { groupBy } from "../../../../common/groups.ts";
import type { Schema } from "../../../../common/schemas.ts";
import type { LoadedEntry } from "../../../store/loaded-entry.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import type { ImportParse } from "../import-parse.ts";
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
    | { status: "conflict"; existing: LoadedEntry }
  );

export function guessTypes({ items }: ImportParse, schemas: readonly Schema[]): (string | null)[] {
  // These stand for a file, which a note is not.
  const forNotes = schemas.filter(({ id }) => id !== "asset" && id !== "map");
  return items.map(({ typeWords }) => guessEntryType(typeWords, forNotes));
}

export const nameKey = (name: unknown): string => typedName(asText(name));

export function reviewRows(
  { items }: ImportParse,
  guesses: readonly (string | null)[],
  choices: ReadonlyMap<number, RowChoices>,
  { otherType }: ImportSettings,
  entries: readonly LoadedEntry[],
): ReviewRow[] {
  // Each entry of the world answers for one row: of two notes called the same, the second may still be new.
  const namesakes = groupBy(entries, ({ type, entry }) => `${type}|${nameKey(entry.name)}`);
  return items.map(({ name }, index) => {
    const {
      typeId = guesses[index] ?? otherType,
      include = true,
      conflict = null,
    } = choices.get(index) ?? {};
    const row = { index, name, typeId, include, conflict };
    const existing = namesakes.get(`${typeId}|${nameKey(name)}`)?.shift();
    if (!include) return { ...row, status: "left-out", existing };
    if (typeId === null) return { ...row, status: "needs-type" };
    return existing ? { ...row, status: "conflict", existing } : { ...row, status: "new" };
  });
}

export function actionOf(row: ReviewRow, { onConflict }: ImportSettings): "create" | "overwrite" | "skip" {
  if (row.status !== "conflict") return row.status === "new" ? "create" : "skip";
  const choice = row.conflict ?? onConflict;
  return choice === "keep-both" ? "create" : choice;
}
