/*
 * Words what the user should know about an import before and while reviewing it. The parse tells
 * what was not read or is missing, and the plan's counts tell what will become of properties,
 * tables and links. One function makes the sentences, the other lists the files with a reason for
 * each.
 */
import { counted } from "../../../../common/display-words.ts";
import { MIGRATION_TOOL_LABELS, type SkipReason } from "../../../../common/documents/migration.ts";
import type { ImportParse, LeftOut } from "../import-parse.ts";
import type { ImportPlan } from "./plan-import.ts";

/**
 * With five names and the usual limit this gives "a, b, c…". The mark appears only if names were
 * cut off.
 */
export const firstFew = (names: readonly string[], most = 3): string =>
  names.slice(0, most).join(", ") + (names.length > most ? "…" : "");

export function importNotices(
  parse: ImportParse,
  counts: ImportPlan["counts"],
): { warnings: string[]; notes: string[] } {
  const { missingAssets: missing, skipped } = parse;
  // Several items may drop the same key; it is named once, in sorted order.
  const dropped = [...new Set(parse.items.flatMap((item) => item.droppedKeys))].toSorted();
  // A condition that does not hold leaves false in the list, which the filter at the end removes.
  // So a count of zero makes no sentence.
  const warnings = [
    ...parse.notices,
    missing.length > 0 &&
      `${counted(missing.length, "picture is", "pictures are")} not in the export (${firstFew(missing)}). Tavro works offline and does not download them; each one is kept as a link or its name.`,
    skipped.length > 0 &&
      `${counted(skipped.length, "file was", "files were")} not read (too large, too many, or unreadable): ${firstFew(skipped.map(({ path }) => path))}.`,
  ];
  const notes = [
    counts.keepProperties > 0 &&
      `${counted(counts.keepProperties, "entry keeps", "entries keep")} properties Tavro has no field for, under "Imported fields". Nothing is dropped.`,
    counts.tableRows > 0 &&
      `${counted(counts.tableRows, "table row goes", "table rows go")} into Data Table fields with the same name. A cell that does not fit stays in the text, or under "Imported fields".`,
    counts.unresolvedLinks > 0 &&
      `${counted(counts.unresolvedLinks, "link points", "links point")} at something not in this import or your world. Each is kept as its words, not a broken link.`,
    dropped.length > 0 &&
      `Left out: ${MIGRATION_TOOL_LABELS[parse.tool]}'s own housekeeping (${firstFew(dropped, 6)}).`,
  ];
  return {
    warnings: warnings.filter((line) => line !== false),
    notes: notes.filter((line) => line !== false),
  };
}

/**
 * The type asks for words for every SkipReason, so a new reason does not compile until it has
 * some.
 */
const WHY_SKIPPED: Record<SkipReason, string> = {
  unreadable: "It could not be read.",
  "too-many-files": "The export has more files than one import takes.",
  "too-large": "It is too large.",
  "total-limit": "The export is larger than one import takes.",
  "unsafe-path": "Its name leads outside the export.",
};

/**
 * Files in leftOut bring their own reason; the other two kinds get theirs here.
 */
export function leftOutFiles({ skipped, leftOut, missingAssets }: ImportParse): LeftOut[] {
  return [
    ...skipped.map(({ path, reason }) => ({ path, why: WHY_SKIPPED[reason] })),
    ...leftOut,
    ...missingAssets.map((path) => ({ path, why: "A note uses it, but it is not in the export." })),
  ];
}
