// The file of the owner's decisions, `.halvek/<world uid>/collab-dispositions.json`. One record that cannot be read fails
// the whole file: dropping it would bring back a change that the owner has refused.

import {
  type DecisionProvenance,
  type DispositionFile,
  type DispositionRecord,
  KEY_SEPARATOR,
  pairKey,
} from "../../../common/collab/change-review.ts";
import { isFilledText, isMapping, isText, shown, isTextList } from "../../../common/unknown-values.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export const DISPOSITIONS_FILE_NAME = "collab-dispositions.json";
/**
 * Written into each file by the store and compared strictly on reading, so raising it makes files
 * already on disk fail as `unsupported-version` unless `parseDispositions` learns to read them
 * too.
 */
export const DISPOSITIONS_FORMAT_VERSION = 1;

/** A record says what was decided, never how a write went. */
const WRITE_OUTCOME_MEMBERS = ["writeFailure", "status", "error", "failed", "stale"];

/**
 * `record` in the store passes a thrown kind on unchanged as the `kind` of its refusal, so these
 * strings reach callers as data and renaming one changes what they can match on.
 */
export type DispositionFailureKind =
  | "invalid-world-uid"
  | "separator-in-uid"
  | "read-failed"
  | "malformed-file"
  | "unsupported-version"
  | "world-mismatch"
  | "malformed-record"
  | "key-mismatch"
  | "contradictory-record"
  | "forbidden-field"
  | "write-failed";

/**
 * The store tells its own findings from everything else by this class: inside `record` such an
 * error keeps its `kind`, while any other becomes `write-failed`.
 */
export class DispositionStoreError extends Error {
  override readonly name = "DispositionStoreError";
  readonly kind: DispositionFailureKind;

  constructor(kind: DispositionFailureKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

// ---- Keys --------------------------------------------------------------------------------------------------

/** Names a record of the first format, which could not say which version of a proposal it was about. */
export function dispositionKey(changesetUid: string, objectUid: string): string {
  // With a space as separator, the pairs `a b` + `c` and `a` + `b c` would both give `a b c`, and
  // one decision would answer for the other. The entries carry the member name along only for the
  // message.
  for (const [name, uid] of Object.entries({ changeset_uid: changesetUid, object_uid: objectUid })) {
    if (!uid.includes(KEY_SEPARATOR)) continue;
    throw new DispositionStoreError(
      "separator-in-uid",
      `${name} ${JSON.stringify(uid)} contains the key separator, so it could collide with another entry`,
    );
  }
  return pairKey(changesetUid, objectUid);
}

/** Two versions of one proposal are two records, each true of its own. */
export function generationKey(changesetUid: string, objectUid: string, proposalAttestation: string): string {
  const pair = dispositionKey(changesetUid, objectUid);
  // An empty value would leave a key that ends in the separator and names no version. One with a
  // separator inside would blur where the uids end.
  if (proposalAttestation === "" || proposalAttestation.includes(KEY_SEPARATOR)) {
    throw new DispositionStoreError(
      "separator-in-uid",
      "a proposal attestation must be a non-empty value containing no key separator",
    );
  }
  return `${pair}${KEY_SEPARATOR}${proposalAttestation}`;
}

/**
 * The writer picks its key here and `readRecord` recomputes it here, so the two cannot drift
 * apart. For change set `set` and object `mill`, provenance with attestation `v1` gives `set mill
 * v1`, without one `set mill`.
 */
export function keyForProvenance(
  changesetUid: string,
  objectUid: string,
  { proposalAttestation }: Pick<DecisionProvenance, "proposalAttestation">,
): string {
  // Only `undefined` selects the older key. An empty attestation goes on to `generationKey` and
  // throws there, instead of passing quietly for a record without a version.
  return proposalAttestation === undefined
    ? dispositionKey(changesetUid, objectUid)
    : generationKey(changesetUid, objectUid, proposalAttestation);
}

// ---- Text --------------------------------------------------------------------------------------------------

/** Keys in order, so that each decision is a small change in the owner's own version history. */
export function serialiseDispositions({ format_version, world_uid, objects }: DispositionFile): string {
  // `JSON.stringify` writes members in the order they were added, so the object is rebuilt from
  // sorted entries. The store's map would otherwise put new records last.
  const sorted = Object.fromEntries(Object.entries(objects).sort(([a], [b]) => byCodeUnits(a, b)));
  return `${JSON.stringify({ format_version, world_uid, objects: sorted }, null, 2)}\n`;
}

export function parseDispositions(text: string, worldUid: string): DispositionFile {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    throw new DispositionStoreError("malformed-file", "the disposition file is not valid JSON");
  }
  if (!isMapping(file)) {
    throw new DispositionStoreError("malformed-file", "the disposition file is not a JSON object");
  }
  const { format_version, world_uid, objects } = file;
  // Checked before the world and the records, because a file of another format cannot be judged by
  // the rules below.
  if (format_version !== DISPOSITIONS_FORMAT_VERSION) {
    throw new DispositionStoreError(
      "unsupported-version",
      `disposition file is format ${shown(format_version)}, this build supports ${DISPOSITIONS_FORMAT_VERSION}`,
    );
  }
  // The path already contains the uid, but a file copied in from another world's directory would
  // still name its old one. Its decisions are about that world and must not settle anything here.
  if (world_uid !== worldUid) {
    throw new DispositionStoreError(
      "world-mismatch",
      `disposition file belongs to world ${JSON.stringify(world_uid)}, not ${JSON.stringify(worldUid)}`,
    );
  }
  if (!isMapping(objects)) {
    throw new DispositionStoreError("malformed-file", "the disposition file has no objects map");
  }
  const records = Object.entries(objects).map(([key, record]) => [key, readRecord(key, record)] as const);
  return { format_version, world_uid: worldUid, objects: Object.fromEntries(records) };
}

/**
 * Used in both directions: on each stored record, and by the store on each merged record before it
 * is written. A stricter check here therefore also blocks writes. The result is built anew from
 * the known members, so an unknown one is dropped and is gone from the file after the next write.
 */
export function readRecord(key: string, record: unknown): DispositionRecord {
  // Builds the error without throwing it. The `throw` stays at each check, which lets the compiler
  // narrow the type of the value just tested.
  const fault = (what: string, kind: DispositionFailureKind = "malformed-record") =>
    new DispositionStoreError(kind, `disposition ${key} ${what}`);
  if (typeof record !== "object" || record === null) throw fault("is not an object");
  const stored = record as Record<string, unknown>;
  const { changesetUid, objectUid, originalOffer, acceptedFields, rejectedFields, wholeRejected } = stored;
  const { provenance, firstDecidedAt, lastDecidedAt, reviewedByteHash, atCanonicalRevision } = stored;
  if (!isFilledText(changesetUid)) throw fault("has no changesetUid");
  if (!isFilledText(objectUid)) throw fault("has no objectUid");

  // The key check needs the attestation before provenance itself has been checked, so anything
  // unusable counts as absent for now. A record under `set mill` whose attestation is `null`
  // passes the key check and is then refused further down as `malformed-record`.
  const proposalAttestation = isMapping(provenance) ? provenance["proposalAttestation"] : undefined;
  const attested = isFilledText(proposalAttestation) ? { proposalAttestation } : {};
  if (key !== keyForProvenance(changesetUid, objectUid, attested)) {
    throw new DispositionStoreError(
      "key-mismatch",
      `disposition stored under ${JSON.stringify(key)} names a different change set, object or proposal`,
    );
  }
  if (!isTextList(originalOffer) || !isTextList(acceptedFields) || !isTextList(rejectedFields)) {
    throw fault("has a malformed field list");
  }
  if (typeof wholeRejected !== "boolean") throw fault("has no wholeRejected flag");
  // Compared with `undefined` and not by truthiness, so that a field with an empty name would
  // count as well.
  const both = rejectedFields.find((field) => acceptedFields.includes(field));
  if (both !== undefined) {
    throw fault(`records ${JSON.stringify(both)} as both accepted and rejected`, "contradictory-record");
  }
  // Only accepted fields contradict a whole refusal. Empty `rejectedFields` are allowed beside it:
  // that is how the refusal of an entry with no offered fields is stored.
  if (wholeRejected && acceptedFields.length > 0) {
    throw fault("rejects the whole entry yet records accepted fields", "contradictory-record");
  }
  if (!isMapping(provenance)) throw fault("has no provenance");
  const { author, intent, proposedAt } = provenance;
  if (!isText(author) || !isText(intent) || !isText(proposedAt)) throw fault("has malformed provenance");
  if (proposalAttestation !== undefined && !isFilledText(proposalAttestation)) {
    throw fault("has a malformed proposalAttestation");
  }
  if (!isText(firstDecidedAt) || !isText(lastDecidedAt)) throw fault("has no decision timestamps");
  if (reviewedByteHash !== undefined && !isText(reviewedByteHash))
    throw fault("has a malformed reviewedByteHash");
  if (atCanonicalRevision !== undefined && typeof atCanonicalRevision !== "number") {
    throw fault("has a malformed revision");
  }
  // Presence alone is enough, even with the value `null` or `false`. The check comes last, so a
  // record with another fault is reported for that one.
  const outcome = WRITE_OUTCOME_MEMBERS.find((member) => Object.hasOwn(stored, member));
  if (outcome !== undefined) {
    throw fault(
      `carries ${JSON.stringify(outcome)}; a durable disposition never records a write outcome`,
      "forbidden-field",
    );
  }
  // Spreading `false` adds nothing, so an optional member that was absent stays absent and does
  // not appear as `undefined`.
  return {
    changesetUid,
    objectUid,
    originalOffer,
    acceptedFields,
    rejectedFields,
    wholeRejected,
    ...(reviewedByteHash !== undefined && { reviewedByteHash }),
    provenance: { author, intent, proposedAt, ...attested },
    firstDecidedAt,
    lastDecidedAt,
    ...(atCanonicalRevision !== undefined && { atCanonicalRevision }),
  };
}
