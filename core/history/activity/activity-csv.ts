// The activity as a file for a spreadsheet.

import {
  type ActivityCsvSaveResult,
  localDateTime,
  type WorldActivityRow,
} from "../../../common/history/history.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { exportDestinationProblem } from "../../entries/export-destination.ts";
import { readWorldActivity } from "./world-activity.ts";

const FALLBACK_FILE_NAME = "world-activity.csv";
const LONGEST_FILE_NAME = 120;
const UNSAFE_NAME_CHARS = '\\/:*?"<>|';

/** The rows are read here: the page says what the file might be called, never what it holds. */
export async function saveWorldActivityCsv(
  root: string,
  suggestedName: unknown,
  chooseFile: (offeredName: string) => Promise<string | null | undefined>,
  threshold?: SpoilerThreshold,
): Promise<ActivityCsvSaveResult> {
  const activity = await readWorldActivity(root, threshold);
  if (activity.outcome === "no-history") return { ok: false, reason: "no-history" };
  if (activity.outcome === "unreadable") return { ok: false, reason: "unreadable", message: activity.detail };

  const path = await chooseFile(activityCsvFileName(suggestedName));
  if (!path) return { ok: false, reason: "cancelled" };
  const problem = await exportDestinationProblem(root, path, "file");
  if (problem !== null) return { ok: false, reason: "destination-refused", message: problem };
  try {
    await writeFileAtomically(path, activityCsv(activity.rows));
    return { ok: true, path, rows: activity.rows.length };
  } catch (error) {
    return { ok: false, reason: "write-failed", message: messageOf(error) };
  }
}

/** The mark at its beginning makes a spreadsheet read it as UTF-8. */
export function activityCsv(rows: readonly WorldActivityRow[]): string {
  const lines = rows.map(({ when, who, action, objects }) =>
    [localDateTime(when), who, action, objects.join("; ")].map(csvField).join(","),
  );
  return `\uFEFF${["When,Who,Action,Object", ...lines].join("\r\n")}\r\n`;
}

/**
 * Collaborators write these names, and a spreadsheet runs a cell that begins like a formula. An apostrophe keeps it text.
 * Where the list separator is a semicolon a cell also begins after one, and quotes in the middle of a line do not hold.
 */
function csvField(value: string): string {
  const inert = value.replaceAll(/(^|[;\t\r\n])([ "]*)(?=[=+\-@])/g, "$1$2'");
  return /[",\r\n]/.test(inert) ? `"${inert.replaceAll('"', '""')}"` : inert;
}

export function activityCsvFileName(suggested: unknown): string {
  if (typeof suggested !== "string" || suggested.length > LONGEST_FILE_NAME) return FALLBACK_FILE_NAME;
  const isPlain = suggested.split("").every((sign) => sign >= " " && !UNSAFE_NAME_CHARS.includes(sign));
  return isPlain && suggested.endsWith(".csv") && suggested !== ".csv" ? suggested : FALLBACK_FILE_NAME;
}
