import type { ActivityCsvSaveResult, WorldActivityRow } from "../../common/history/history.ts";
import { HIDDEN_ENTRY } from "../store/rules/visible-entries.ts";

/** A row names an entry by its name, or by its file's name when that file is gone. */
const plain = (name: string) =>
  name
    .toLowerCase()
    .replaceAll(/[-_\s]+/g, " ")
    .trim();

/** The rows, newest first, without these entries' names; those that they had before a rename go with them. */
export function withoutHiddenNames(
  rows: readonly WorldActivityRow[],
  hidden: readonly { id: string; name: string }[],
): readonly WorldActivityRow[] {
  if (hidden.length === 0) return rows;
  const names = new Set(hidden.flatMap(({ id, name }) => [plain(id), plain(name)]));
  return rows.map((row) => ({
    ...row,
    objects: row.objects.map((phrase) => {
      const sides = phrase.split(" → ").map(plain);
      if (!names.has(plain(phrase)) && !sides.some((side) => names.has(side))) return phrase;
      for (const side of sides) names.add(side);
      return HIDDEN_ENTRY;
    }),
  }));
}

export interface ActivityCsvNotice {
  tone: "done" | "problem";
  message: string;
}

/** Null when the person gave up. */
export function activityCsvNotice(answer: ActivityCsvSaveResult): ActivityCsvNotice | null {
  if (answer.ok) {
    return {
      tone: "done",
      message: `Saved ${answer.rows} change${answer.rows === 1 ? "" : "s"} to ${answer.path}.`,
    };
  }
  const problem = (message: string) => ({ tone: "problem" as const, message: message.trim() });
  switch (answer.reason) {
    case "cancelled":
      return null;
    case "no-history":
      return problem("This world has no history to export yet.");
    case "destination-refused":
      return problem(`Not saved there. ${answer.message || "Choose a folder outside this world."}`);
    case "unreadable":
      return problem(`The history could not be read, so nothing was saved. ${answer.message}`);
    case "write-failed":
      return problem(`The file could not be written. ${answer.message}`);
  }
}
