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
}

/** Adds one finding about the entry at hand; it is a warning unless a severity is given. */
export type ReportFinding = (
  field: string,
  rule: string,
  message: string,
  severity?: WarningSeverity,
) => void;
