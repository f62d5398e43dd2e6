// What an entry is when the owner and a collaborator changed different fields of it. A field that both changed is a
// conflict under every policy.

import type { FieldChange } from "../../../common/collab/change-review.ts";

export interface MergePolicy {
  id: string;
  label: string;
  disjointObjectDisposition: (fields: readonly FieldChange[]) => "pending" | "conflicted";
}

export const disjointAutoMergePolicy: MergePolicy = {
  id: "disjoint-auto-merge",
  label: "Merge independent edits automatically",
  disjointObjectDisposition: () => "pending",
};

export const alwaysConflictPolicy: MergePolicy = {
  id: "always-conflict",
  label: "Ask me whenever we both edited an entry",
  disjointObjectDisposition: () => "conflicted",
};

export const MERGE_POLICIES = [disjointAutoMergePolicy, alwaysConflictPolicy] as const;

/** A wrong merge loses the owner's work unseen; a wrong conflict costs one step that they see. */
export const DEFAULT_MERGE_POLICY = alwaysConflictPolicy;
