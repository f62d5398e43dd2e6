/*
 * Turns the answer to a CSV export of the history into the words and tone of a notice. Giving up
 * is neither success nor trouble, so it yields no notice.
 */
import { counted } from "../../common/display-words.ts";
import type { ActivityCsvSaveResult } from "../../common/history/history.ts";

export interface ActivityCsvNotice {
  tone: "done" | "problem";
  message: string;
  /** Where the file is now. */
  path?: string;
}

/** Null when the person gave up. */
export function activityCsvNotice(answer: ActivityCsvSaveResult): ActivityCsvNotice | null {
  if (answer.ok) {
    return {
      tone: "done",
      message: `Saved ${counted(answer.rows, "change")} to ${answer.path}.`,
      path: answer.path,
    };
  }
  // With an empty answer.message the sentences below end in a space, which trim takes off.
  const problem = (message: string) => ({ tone: "problem" as const, message: message.trim() });
  switch (answer.reason) {
    case "cancelled":
      return null;
    case "no-history":
      return problem("This world has no history to export yet.");
    case "destination-refused":
      // An empty message gives way to advice on where to save instead.
      return problem(`Not saved there. ${answer.message || "Choose a folder outside this world."}`);
    case "unreadable":
      return problem(`The history could not be read, so nothing was saved. ${answer.message}`);
    case "write-failed":
      return problem(`The file could not be written. ${answer.message}`);
  }
}
