/** What a world's git repository tells the screens. Git is optional: a world without it works all the same. */
import type { ByteToken } from "./persistence.ts";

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

const DRAFT_NAME_MAX = 120;

/** Why the text cannot be a draft's name, in one sentence. */
export function draftNameProblem(name: unknown): string | null {
  if (typeof name !== "string" || name.trim() === "") return "Give the draft a name.";
  if (name.trim().length > DRAFT_NAME_MAX) return `Keep the name to ${DRAFT_NAME_MAX} characters or fewer.`;
  // oxlint-disable-next-line no-control-regex -- these are what is looked for
  if (/[\u0000-\u001f\u007f]/.test(name)) return "The name cannot hold tabs or line breaks.";
  return null;
}

export type DraftResult =
  /** `committedNow`: the file had changes that were not yet in the history. */
  | { ok: true; tag: string; commit: string; committedNow: boolean }
  | { ok: false; reason: "not-a-repository" }
  | { ok: false; reason: "bad-request" | "no-history" | "git-failed"; message: string };

export type GitRestoreResult =
  /** The entry is as it was in that version already; nothing was written. */
  | { ok: true; kind: "unchanged"; relativePath: string; commit: string; token: ByteToken }
  | {
      ok: true;
      kind: "restored";
      relativePath: string;
      commit: string;
      /** Of what was written. */
      token: ByteToken;
      /** That version had no identity yet, and got the one the entry has now. */
      identityCarriedForward: boolean;
    }
  | GitRestoreRefusal;

export interface GitRestoreRefusal {
  ok: false;
  kind:
    | "unsafe-path"
    | "unsupported-target"
    | "not-live"
    | "changed-since-opened"
    | "invalid-commit"
    | "historical-absent"
    | "historical-unreadable"
    | "restore-failed"
    | "identity-mismatch"
    | "recovery-pending"
    | "lineage-active"
    | "restore-interrupted";
  reason: string;
}
