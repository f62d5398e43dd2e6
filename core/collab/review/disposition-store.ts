// Remembers what the owner decided, so that nothing refused is asked again and nothing accepted is offered twice. An
// acceptance is recorded only after its bytes have landed. A file that cannot be read is never taken for an empty one,
// and never repaired or replaced.

import path from "node:path";

import {
  type DecisionProvenance,
  type DispositionFile,
  type DispositionRecord,
} from "../../../common/collab/change-review.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import { codeOrMessage, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { withStateFile } from "../../base/state-files.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { HALVEK_DIR_NAME_MIRROR } from "../../disk/lineage-fence.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { isValidWorldUid } from "../../world/world-manifest.ts";
import {
  DISPOSITIONS_FILE_NAME,
  DISPOSITIONS_FORMAT_VERSION,
  DispositionStoreError,
  keyForProvenance,
  parseDispositions,
  readRecord,
  serialiseDispositions,
} from "./disposition-format.ts";

interface Decision {
  worldRoot: string;
  worldUid: string;
  changesetUid: string;
  provenance: DecisionProvenance;
  atCanonicalRevision?: number;
}

export interface AcceptedMember {
  objectUid: string;
  appliedFields: string[];
  originalOffer: string[];
  /** In another copy of the world. */
  refusedElsewhere?: string[];
  reviewedByteHash?: ByteToken;
}

export interface RefusedMember {
  objectUid: string;
  offeredFields: string[];
  rejectedFields: string[];
  /** What a world has of it all the same: this one, or another copy that took it. The refusal is not about these. */
  takenFields?: string[];
  wholeEntry: boolean;
  reviewedByteHash?: ByteToken;
}

interface Refusal {
  ok: false;
  kind: string;
  reason: string;
}

/** `records` are the members' records as they stand now, in the members' order. */
export type Recording = { ok: true; recorded: number; records: DispositionRecord[] } | Refusal;

/** Asked after the wait and the read, just before the write. */
type CommitGate = () => { ok: true } | Refusal;

interface Ruling {
  objectUid: string;
  offer: string[];
  accepted: string[];
  rejected: string[];
  isWhole: boolean;
  reviewedByteHash: ByteToken | undefined;
}

/** Within the world. The uid is part of the path, so it is checked first. */
export function worldRecordPath(worldUid: string, fileName: string): string {
  if (!isValidWorldUid(worldUid)) {
    throw new DispositionStoreError(
      "invalid-world-uid",
      `world_uid ${JSON.stringify(worldUid)} is not a valid world identifier; refusing to derive a disposition path from it`,
    );
  }
  return `${HALVEK_DIR_NAME_MIRROR}/${worldUid}/${fileName}`;
}

/** Null when nothing was ever recorded. Throws `DispositionStoreError` for every doubt. */
export async function readDispositions(worldRoot: string, worldUid: string): Promise<DispositionFile | null> {
  const relativePath = worldRecordPath(worldUid, DISPOSITIONS_FILE_NAME);
  let text: string;
  try {
    text = await readPlainText(resolveInsideRoot(worldRoot, relativePath));
  } catch (error) {
    if (isNotFound(error)) return null;
    throw new DispositionStoreError(
      "read-failed",
      `could not read the disposition file (${codeOrMessage(error)})`,
    );
  }
  return parseDispositions(text, worldUid);
}

/** The cluster landed as one, so it is recorded whole or not at all. */
export async function recordAcceptance(
  request: Decision & { members: readonly AcceptedMember[] },
): Promise<Recording> {
  if (request.members.length === 0)
    return refuse("empty-cluster", "an acceptance with no members is not a decision");
  const rulings: Ruling[] = [];
  for (const member of request.members) {
    const { objectUid, appliedFields, originalOffer, refusedElsewhere = [], reviewedByteHash } = member;
    const outside = appliedFields.filter((field) => !originalOffer.includes(field));
    if (outside.length > 0) {
      return refuse(
        "unauthorized-fields",
        `the plan applied ${outside.join(", ")}, which this change did not offer`,
      );
    }
    rulings.push({
      objectUid,
      offer: originalOffer,
      accepted: appliedFields,
      rejected: refusedElsewhere,
      isWhole: false,
      reviewedByteHash,
    });
  }
  return record(request, rulings);
}

export async function recordClusterRejection(
  request: Decision & { members: readonly RefusedMember[]; beforeCommit?: CommitGate },
): Promise<Recording> {
  if (request.members.length === 0) return refuse("empty-cluster", "a refusal of nothing is not a decision");
  const rulings: Ruling[] = [];
  for (const { objectUid, offeredFields, rejectedFields, wholeEntry, reviewedByteHash } of request.members) {
    const outside = rejectedFields.filter((field) => !offeredFields.includes(field));
    if (outside.length > 0) {
      return refuse(
        "store-unoffered-fields",
        `the store was asked to refuse ${outside.join(", ")}, which is not in the offer it was given`,
      );
    }
    if (rejectedFields.length === 0 && !wholeEntry) {
      return refuse("empty-rejection", "a rejection of nothing is not a decision");
    }
    rulings.push({
      objectUid,
      offer: offeredFields,
      accepted: [],
      rejected: rejectedFields,
      isWhole: wholeEntry,
      reviewedByteHash,
    });
  }
  return record(request, rulings, request.beforeCommit);
}

/** Read, merge and write in the file's queue: of two decisions made together neither is lost. */
function record(
  decision: Decision,
  rulings: readonly Ruling[],
  beforeCommit?: CommitGate,
): Promise<Recording> {
  const { worldRoot, worldUid, changesetUid, provenance } = decision;
  const relativePath = worldRecordPath(worldUid, DISPOSITIONS_FILE_NAME);
  const keys = rulings.map(({ objectUid }) => keyForProvenance(changesetUid, objectUid, provenance));
  return withStateFile(path.join(worldRoot, relativePath), async (held) => {
    try {
      const objects = new Map(Object.entries((await readDispositions(worldRoot, worldUid))?.objects ?? {}));
      const records = keys.map((key, index) => {
        // By the reader's own rules: one record that it refuses would close the store for good.
        const merged = readRecord(key, mergeRuling(objects.get(key), decision, rulings[index]!));
        objects.set(key, merged);
        return merged;
      });
      const gate = beforeCommit?.();
      if (gate && !gate.ok) return gate;
      await prepareFileInWorld(worldRoot, relativePath);
      await held.write(
        serialiseDispositions({
          format_version: DISPOSITIONS_FORMAT_VERSION,
          world_uid: worldUid,
          objects: Object.fromEntries(objects),
        }),
      );
      return { ok: true, recorded: records.length, records };
    } catch (error) {
      if (error instanceof DispositionStoreError) return refuse(error.kind, error.message);
      return refuse("write-failed", `could not record the decision (${messageOf(error)})`);
    }
  });
}

/** A ruling once made stands, unless the owner took after all what they had refused: that is in their world by then. */
function mergeRuling(
  existing: DispositionRecord | undefined,
  decision: Decision,
  ruling: Ruling,
): DispositionRecord {
  const now = new Date().toISOString();
  const { changesetUid, provenance, atCanonicalRevision } = decision;
  const start = existing ?? {
    changesetUid,
    objectUid: ruling.objectUid,
    originalOffer: ruling.offer,
    acceptedFields: [],
    rejectedFields: [],
    wholeRejected: false,
    provenance,
    firstDecidedAt: now,
    lastDecidedAt: now,
    ...(atCanonicalRevision !== undefined && { atCanonicalRevision }),
  };
  const acceptedFields = [...new Set([...start.acceptedFields, ...ruling.accepted])];
  // Once anything is accepted the entry is no longer refused outright, whichever of the two came first.
  const wholeRejected = (start.wholeRejected || ruling.isWhole) && acceptedFields.length === 0;
  const isReopened = start.wholeRejected && !wholeRejected && start.originalOffer.length === 0;
  const reviewedByteHash = existing?.reviewedByteHash ?? ruling.reviewedByteHash;
  // A partly taken entry that has become a conflict offers nothing now. Refusing it refuses the rest of the first offer.
  const rest = ruling.isWhole && !wholeRejected ? start.originalOffer : [];
  return {
    ...start,
    ...(isReopened && { originalOffer: ruling.offer }),
    acceptedFields,
    rejectedFields: [...new Set([...start.rejectedFields, ...ruling.rejected, ...rest])].filter(
      (field) => !acceptedFields.includes(field),
    ),
    wholeRejected,
    ...(reviewedByteHash !== undefined && { reviewedByteHash }),
    lastDecidedAt: now,
  };
}

function refuse(kind: string, reason: string): Refusal {
  return { ok: false, kind, reason };
}
