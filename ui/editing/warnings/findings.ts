/** What the scans of a world's texts have found, as the core keeps it. */

export type FindingSeverity = "high" | "medium" | "low";

/** An entry whose fields contradict its own text or another entry. */
export interface LoreReviewFinding {
  id: string;
  scan_id: string;
  entry_id: string;
  detection_class: "frontmatter-body" | "body-cross-entry";
  severity: FindingSeverity;
  title: string;
  description: string;
  evidence: string;
  related_entry_ids: string[];
  suggested_action: string;
  detected_at: string;
}

/** An entry that contradicts a rule which governs it. */
export interface RuleContradictionFinding {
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

/** A finding that the person does not want to see again. */
export interface FindingIgnore {
  kind: "finding";
  finding_id: string;
  ignored_at: string;
  note?: string;
}
