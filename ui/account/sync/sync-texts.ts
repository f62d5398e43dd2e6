/*
 * Puts sync results, progress and failures into sentences for the person. namesInFiles first
 * builds a map from file paths to names, with hidden entries marked by HIDDEN_ENTRY. The functions
 * for skipped files and failures then go through syncedFileName, which reads that map and falls
 * back on a description of the path. Nothing here keeps state, so a map is only as fresh as the
 * world data it was built from.
 */
import { inWords } from "../../../common/display-words.ts";
import { SETTINGS_FILE_PLACES } from "../../../common/one-file.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import { fileInWords } from "../../../common/sync/file-names.ts";
import type { SkippedFile, SyncProgress, SyncSummary } from "../../../common/sync/sync-results.ts";
import { recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import {
  HIDDEN_ENTRY,
  isEntryHidden,
  type Reader,
  shownEntryName,
} from "../../store/rules/visible-entries.ts";

export function syncSummaryText(summary: SyncSummary): string {
  const { pushed, pulled, deleted, conflicts, returned = 0, unsure = [], skipped = [] } = summary;
  const counts = [
    [pushed, "sent"],
    [pulled, "received"],
    [deleted, "removed here"],
    [conflicts.length - returned - unsure.length, "changed on both (this computer's copies are in the Bin)"],
    [unsure.length, "replaced here (copies are in the Bin)"],
    [returned, "removed here but changed elsewhere, and so back"],
  ] as const;
  const parts = counts
    .filter(([count]) => count > 0)
    .map(([count, words]) => `${count.toLocaleString("en-GB")} ${words}`);
  if (parts.length > 0) return `Synced: ${parts.join(", ")}.`;
  // Skipped files reach the title only when nothing else happened. Beside real counts the card
  // lists them below.
  return skipped.length > 0 ? "Some files were left alone." : "Everything was already in step.";
}

export function progressText(progress: SyncProgress | null): string {
  if (progress === null) return "Comparing this world with your account’s copy…";
  if (progress.step === "saving") return "Putting what arrived into this world…";
  // Past the two returns above, only steps with counts are left, so done and total are there to
  // read.
  const { step, done, total } = progress;
  const count = `${done.toLocaleString("en-GB")} of ${total.toLocaleString("en-GB")}`;
  return `${step === "sending" ? "Sending" : "Receiving"} files: ${count}`;
}

export function keptCopiesText(kept: number): string {
  return kept === 1
    ? "This computer’s version of one file may be nowhere else, so a copy of it is in the Bin."
    : `This computer’s versions of ${kept} files may be nowhere else, so copies of them are in the Bin.`;
}

export interface WorldThings extends Reader {
  types: readonly NamedObject[];
  pickLists: readonly NamedObject[];
  calendars: readonly NamedObject[];
  relationships: readonly Pick<RelationshipEdge, "id" | "from_entry_id" | "to_entry_id">[];
}
type NamedObject = Readonly<Record<"id" | "name", string>>;

/** By their paths, what the things in the open world's files are called. */
export type FileNames = ReadonlyMap<string, string>;

/**
 * The order matters: entries come last, so the name of an entry replaces one already set for the
 * same path, unless that path is marked hidden.
 */
export function namesInFiles({ entries, threshold, relationships, ...objects }: WorldThings): FileNames {
  // The settings files have their names already.
  const names = new Map<string, string>(Object.values(SETTINGS_FILE_PLACES).map((path) => [path, ""]));
  for (const { id, name } of objects.types) names.set(`_schemas/${id}.yaml`, name);
  for (const { id, name } of objects.pickLists) names.set(`_enums/${id}.yaml`, name);
  for (const { id, name } of objects.calendars) names.set(`calendars/${id}.yaml`, name);
  for (const { id, from_entry_id: from, to_entry_id: to } of relationships) {
    // An end without a shown name keeps its id, so the relationship can still be told from others.
    const ends = [from, to].map((end) => shownEntryName(entries, end, threshold) ?? end);
    // One hidden end hides the whole relationship, since naming the other end would tell that
    // something hidden is tied to it.
    names.set(`relationships/${id}.yaml`, ends.includes(HIDDEN_ENTRY) ? HIDDEN_ENTRY : inWords(ends));
  }
  for (const row of entries) {
    const name = isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name;
    // An entry lends its name to its own file and to its pictures. Values that are no text, or
    // have no folder in them, are dropped by the filter below.
    const pictures = [row.entry["file_path"], ...recordsIn(row.entry["images"]).map(({ path }) => path)];
    // A picture that one of several entries hides has no name at all.
    for (const path of [row.relativePath, ...pictures.map(textOrEmpty).filter((file) => file.includes("/"))])
      if (names.get(path) !== HIDDEN_ENTRY) names.set(path, name);
  }
  return names;
}

export function syncedFileName(path: string, names: FileNames): string {
  // A word takes its hiding from its language: "languages/cant/vocabulary/oar.md" is also looked
  // up as "languages/cant.md". Other paths come out unchanged.
  const language = path.replace(/\/vocabulary\/.*/, ".md");
  return [path, language].some((file) => names.get(file) === HIDDEN_ENTRY)
    ? HIDDEN_ENTRY
    : fileInWords(path, names.get(path));
}

/** A reason may quote what a file says, which is not shown of a hidden one. */
export function skippedFileText({ path, reason }: SkippedFile, names: FileNames): string {
  const name = syncedFileName(path, names);
  // For a hidden entry the reason is dropped whole, as changing the path alone would leave the
  // rest of the quote readable.
  return name === HIDDEN_ENTRY ? `${name}: its file was left alone.` : reason.replaceAll(path, name);
}

export function failureText(message: string, names: FileNames): string {
  // Starts from the paths in the map and not from the message, so no pattern has to guess where a
  // path in a sentence begins or ends.
  const named = [...names.keys()].filter((path) => message.includes(path));
  return named.reduce((text, path) => text.replaceAll(path, syncedFileName(path, names)), message);
}
