// What stands between a landing and its commit. An open set asserts nothing; a committed one asserts that every
// recorded after-state is on disk, so each is compared with its file first. Only reads.

import { ABSENT } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { PathEscapeError, readEntryFileBytes } from "../../disk/world-file-access.ts";

export interface RecordedOperationClaim {
  operationUid: string;
  /** For a rename, the new path. */
  relativePath: string;
  /**
   * Compared as a plain string, so ABSENT is as valid here as a hash and claims that no file is
   * left at the path.
   */
  afterByteHash: string;
}

export interface AttestationFailure {
  operationUid: string;
  relativePath: string;
  expected: string;
  /** `absent`, the hash found, or `unreadable`. */
  actual: string;
  reason: string;
}

export type ChangeSetAttestation =
  | { status: "attested"; operations: number }
  | { status: "not-attested"; failures: AttestationFailure[]; detail: string };

/**
 * Takes the last path, so a record with one path claims that file and a rename from a to b claims
 * only b. The list must not be empty.
 */
export function claimOf(operation: {
  operation_uid: string;
  paths: readonly string[];
  afterByteHash: string;
}): RecordedOperationClaim {
  const { operation_uid: operationUid, paths, afterByteHash } = operation;
  return { operationUid, relativePath: paths.at(-1)!, afterByteHash };
}

export async function attestRecordedOperations(
  root: string,
  claims: readonly RecordedOperationClaim[],
): Promise<ChangeSetAttestation> {
  // With no claims the loop below would find no failure and report the set as attested.
  if (claims.length === 0) {
    return {
      status: "not-attested",
      failures: [],
      detail:
        "a ChangeSet with no recorded operations cannot be attested, and the journal refuses to COMMIT one, because a set is one intent with actual mutations",
    };
  }
  // Gathers the after-hashes of each path before any file is read. Two claims of one hash on a
  // path leave one entry, and both go on to the disk; two different hashes make a size of 2, and
  // every claim on that path fails without a read.
  const claimed = new Map<string, Set<string>>();
  for (const { relativePath, afterByteHash } of claims) {
    claimed.set(relativePath, (claimed.get(relativePath) ?? new Set<string>()).add(afterByteHash));
  }

  const failures: AttestationFailure[] = [];
  for (const { operationUid, relativePath, afterByteHash: expected } of claims) {
    const hashes = claimed.get(relativePath)!;
    const failure =
      hashes.size > 1 ? conflictOn(relativePath, hashes) : await differenceAt(root, relativePath, expected);
    // Failures are gathered to the end, so the detail counts each failed claim but names a path
    // once.
    if (failure) failures.push({ operationUid, relativePath, expected, ...failure });
  }
  if (failures.length === 0) return { status: "attested", operations: claims.length };

  const paths = [...new Set(failures.map(({ relativePath }) => relativePath))].sort().join(", ");
  return {
    status: "not-attested",
    failures,
    detail: `${failures.length} recorded operation(s) could not be attested against disk (${paths}). The ChangeSet must NOT commit: a committed set may never claim bytes that are not on disk`,
  };
}

type Difference = Pick<AttestationFailure, "actual" | "reason">;

function conflictOn(path: string, hashes: ReadonlySet<string>): Difference {
  return {
    actual: "unreadable",
    reason: `${path} is claimed by more than one recorded operation with conflicting after-states (${[...hashes].sort().join(", ")}); no single file can satisfy both, so none of them is attested`,
  };
}

/**
 * Answers null when the file is as claimed. A read that throws comes back as a difference and not
 * as a rejection, so one unreadable file does not end the check of the others.
 */
async function differenceAt(root: string, path: string, expected: string): Promise<Difference | null> {
  let actual: string;
  try {
    const bytes = await readEntryFileBytes(root, path);
    // A missing file becomes ABSENT and takes part in the same comparison as a hash, so a claimed
    // removal passes when nothing is there.
    actual = bytes === null ? ABSENT : sha256OfBytes(bytes);
  } catch (error) {
    const reason =
      error instanceof PathEscapeError
        ? `${path} escapes the world root, so nothing about it can be attested`
        : `${path} could not be read, so its state is UNKNOWN (an unreadable file is never treated as an absent one): ${codeOrMessage(error)}`;
    return { actual: "unreadable", reason };
  }
  if (actual === expected) return null;
  // The two differ by now, so an expected ABSENT means that bytes were found.
  if (expected === ABSENT) {
    return { actual, reason: `${path} still holds bytes, but the operation records it as absent` };
  }
  if (actual === ABSENT)
    return { actual, reason: `${path} is not on disk, but the operation records bytes for it` };
  return { actual, reason: `${path} does not hold the bytes the operation records` };
}
