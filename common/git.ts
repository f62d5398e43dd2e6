/** What a world's git repository tells the screens. Git is optional: a world without it works all the same. */

export interface GitStatus {
  /** True only when the world's folder is the root of a repository. */
  isRepo: boolean;
  /** Null when no branch is checked out. */
  branch: string | null;
  /** Commits that the branch has and its upstream lacks, and the other way round. */
  ahead: number;
  behind: number;
  /** The lengths of the four lists together; a file may stand in two of them. */
  changedFiles: number;
  modified: string[];
  notAdded: string[];
  deleted: string[];
  staged: string[];
}

export type GitCommitResult =
  | { ok: true; committed: true; commitHash: string }
  /** There was nothing to commit. */
  | { ok: true; committed: false; reason: string }
  | { ok: false; committed: false; reason: string };

/** One version of a file. */
export interface FileHistoryVersion {
  hash: string;
  shortHash: string;
  author: string;
  date: string;
  message: string;
  /** Where the file lay in this version. */
  path: string;
}

/** A version that its writer gave a name. */
export interface NamedDraft {
  tag: string;
  name: string;
  commit: string;
  shortHash: string;
  date: string;
}

export type DraftResult =
  /** `committedNow`: the file had changes that were not yet in the history. */
  | { ok: true; tag: string; commit: string; committedNow: boolean }
  | { ok: false; reason: "not-a-repository" }
  | { ok: false; reason: "bad-request" | "no-history" | "git-failed"; message: string };
