import type { SpoilerThreshold } from "../../../common/settings.ts";

export type WarningSeverity = "warning" | "info";

/** One finding that is shown on an entry. */
export interface EntryWarning {
  entryId: string;
  entryType: string;
  /** A front-matter key, or a path that begins with one, such as `objectives[2].id`; `body` for the text. */
  field: string;
  /** Shown to the user unchanged. */
  message: string;
  severity: WarningSeverity;
  /** The kebab-case code of the check behind it. */
  rule: string;
  /** The stored finding behind the warning; absent on what the rules themselves find. */
  source?:
    | { kind: "naming"; issueId: string; issueType: string; phrase: string }
    | { kind: "lore" | "rule"; findingId: string };
  /** The other entries that a review's finding speaks of, and may quote. */
  aboutEntryIds?: readonly string[];
  /** On a review's finding. */
  reading?: Reading;
}

/** What a model had read when it found something. */
export interface Reading {
  quote: string;
  /** The quoted words stood in the entry, and do not any more: nobody knows whether the finding still holds. */
  isReworded: boolean;
  /** The filter under which it read; undefined when it was given everything. */
  under: SpoilerThreshold | undefined;
}

/** Adds one finding about the entry at hand; it is a warning unless a severity is given. */
export type ReportFinding = (
  field: string,
  rule: string,
  message: string,
  severity?: WarningSeverity,
) => void;
