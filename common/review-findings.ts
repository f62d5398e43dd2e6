/** What the checks and scans of a world have found, and which of it the person does not want to see again. */
import type { SpoilerThreshold } from "./settings.ts";

export const FINDING_SEVERITIES = ["high", "medium", "low"] as const;
export type FindingSeverity = (typeof FINDING_SEVERITIES)[number];

/** Against what an entry was held: its own text, or other entries. */
export const DETECTION_CLASSES = ["frontmatter-body", "body-cross-entry"] as const;

/** What is noted of a reading. Older findings have neither. */
export interface ReadingNotes {
  /** The filter under which the model read. Without one it was given everything. */
  spoiler_threshold?: SpoilerThreshold;
  /** The evidence stood in the entry word for word. */
  is_quote?: boolean;
}

/** An entry whose fields contradict its own text or another entry. */
export interface LoreReviewFinding extends ReadingNotes {
  id: string;
  scan_id: string;
  entry_id: string;
  detection_class: (typeof DETECTION_CLASSES)[number];
  severity: FindingSeverity;
  title: string;
  description: string;
  evidence: string;
  related_entry_ids: string[];
  suggested_action: string;
  detected_at: string;
}

/** An entry that contradicts a rule which governs it. */
export interface RuleContradictionFinding extends ReadingNotes {
  id: string;
  scan_id: string;
  rule_id: string;
  entry_id: string;
  severity: FindingSeverity;
  title: string;
  description: string;
  evidence: string;
  /** One line that sums it up. */
  message: string;
  detected_at: string;
}

/** The result of the last scan. */
export interface FindingsFile<Finding> {
  version: 1;
  /** When that scan began; null when there was none. */
  last_scan_at: string | null;
  findings: Finding[];
}

/** A finding that the person does not want to see again. */
export interface FindingIgnore {
  kind: "finding";
  /** Or `ANY_ENTRY` and a kind of findings, such as `*::broken-link`, for all of that kind. */
  finding_id: string;
  ignored_at: string;
  note?: string;
}

/** Stands where the id of a rule's finding has that of its entry. */
export const ANY_ENTRY = "*::";

/** A name that the naming check leaves alone. */
export interface NamingIgnore {
  phrase: string;
  /** The one kind of naming issue that it is ignored for; absent for all. */
  type?: string;
  note?: string;
  ignored_at: string;
}

/** The text of a link that the check of links leaves alone. */
export interface CrossRefIgnore {
  linkText: string;
  /** Only in entries of this type. */
  sourceEntryType?: string;
  /** Only in this field. */
  sourceField?: string;
  note?: string;
  ignored_at: string;
}

/** The core writes down itself when something was ignored. */
export type NewIgnore<Ignore extends { ignored_at: string }> = Omit<Ignore, "ignored_at"> & {
  ignored_at?: string;
};

// What tells a list's records apart, and what a deletion names.

export const findingIgnoreKey = ({ kind, finding_id }: Pick<FindingIgnore, "kind" | "finding_id">): string =>
  `${kind}::${finding_id}`;

export const crossRefIgnoreKey = (ignore: Omit<CrossRefIgnore, "ignored_at">): string =>
  `${ignore.linkText}::${ignore.sourceEntryType ?? "*"}::${ignore.sourceField ?? "*"}`;

export const namingIgnoreKey = ({ phrase, type = "*" }: Omit<NamingIgnore, "ignored_at">): string =>
  `${phrase}::${type}`;

export interface PinnedContextEntry {
  entry_id: string;
  pinned_at: string;
}

/** The entries that the assistant always reads. */
export interface PinnedContextFile {
  version: 1;
  /** In the order in which they were pinned. */
  entries: PinnedContextEntry[];
}
