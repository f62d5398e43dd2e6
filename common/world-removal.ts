/** Taking a world off this computer's list, deleting its folder, and showing it: what a page asks and is told. */
import { counted } from "./display-words.ts";
import type { RecentFolder } from "./world.ts";

/** Work with others that exists nowhere else and goes with the folder. The person confirms each kind by itself. */
export type WorldDeletionLoss =
  | { kind: "discard-unsent-proposals"; count: number; stagedFiles: number }
  | { kind: "discard-undelivered-reports"; count: number };

export type WorldDeletionRefusalReason =
  | "invalid-path"
  | "not-in-list"
  | "protected-location"
  | "overlaps-other-world"
  | "missing"
  | "symlink"
  | "not-a-directory"
  | "not-a-halvek-world"
  | "collaboration-state-ambiguous"
  | "shared-owner"
  | "deletion-state-changed"
  | "acknowledgement-required"
  | "vodeziz-eviz-no-permanent";

export interface WorldDeletionRefusal {
  status: "refused";
  reason: WorldDeletionRefusalReason;
  message: string;
}

export interface WorldDeletionAllowed {
  status: "allowed";
  role: "local" | "owner-not-shared" | "collaborator";
  /** People worked on this world together; such a world is never erased for good. */
  vodezizEviz: boolean;
  acknowledgements: WorldDeletionLoss[];
  /** Binds the deletion to what the person was shown: it stands for every fact that the policy was decided on. */
  token: string;
}

export type WorldDeletionPolicy = WorldDeletionRefusal | WorldDeletionAllowed;

export interface DeleteWorldOptions {
  /** The kinds of loss that the person has confirmed. */
  acknowledged?: readonly string[];
  /** Erases the folder instead of moving it to the system's trash. */
  permanent?: boolean;
  token?: string;
}

export interface WorldDeletionFailure {
  status: "failed";
  reason?: "no-os-trash";
  message: string;
  stillExists: true;
  /** Erasing for good would be allowed instead. */
  permanentAllowed?: boolean;
  /** The open world was closed on the way. */
  closedCurrent?: boolean;
}

/** Only `deleted` means that the folder is gone. */
export type DeleteWorldResult =
  | WorldDeletionRefusal
  | WorldDeletionFailure
  | {
      status: "deleted";
      folders: RecentFolder[];
      listUpdateFailed?: true;
      toOsTrash: boolean;
      closedCurrent: boolean;
      localCleanup: "complete" | "incomplete";
      cleanupProblems?: string[];
    };

export type RemoveWorldFromListResult =
  | { status: "refused"; reason: "invalid-path" | "currently-open"; message: string }
  | { status: "removed"; folders: RecentFolder[] };

export type RevealResult =
  | { status: "refused" | "missing"; message: string }
  | { status: "revealed"; path: string };

export function acknowledgementSentence(loss: WorldDeletionLoss): string {
  const { count } = loss;
  if (loss.kind === "discard-undelivered-reports") {
    const [reports, verb, them] =
      count === 1 ? ["1 decision", "has", "it"] : [`${count} decisions`, "have", "them"];
    return `${reports} you made on collaborators' changes ${verb} not reached Vodeziz' Eviz yet. Deleting this world will discard ${them}, so those collaborators may never be told.`;
  }
  const changes = counted(count, "change that has", "changes that have");
  return `This copy has ${changes} not been sent to the world owner${attachedFiles(loss.stagedFiles)}. Deleting it will permanently discard them.`;
}

function attachedFiles(count: number): string {
  return count === 0 ? "" : ` (with ${counted(count, "attached file")})`;
}
