// Decides whether a value meets the change-set contract. Every validator takes a value of any form, never
// throws, and answers every problem it finds as a sentence, in a fixed order; an empty list means valid.
// A value is judged as it will be read back: a key outside a record's exact set is a problem, never ignored.

import { isFilledText, isOneOf } from "../../common/unknown-values.ts";
import { isSingletonKey } from "../formats/singleton-keys.ts";
import { hiddenMember, isPlainObject } from "../formats/canonical-hash.ts";
import {
  AFTER_STATE_PAYLOAD_KEYS,
  ASSET_CONTENT_OPERATION_TYPES,
  ASSET_DESCRIPTOR_KEYS,
  ASSET_KINDS,
  ASSET_OPERATION_ENVELOPE_KEYS,
  ASSET_OPERATION_TYPES,
  ASSET_RECORD_KEYS,
  ASSET_REF_KEYS,
  CHANGE_SET_HEADER_KEYS,
  CHANGE_SET_KEYS,
  CHANGE_SET_PROPOSAL_KEYS,
  CHANGE_SET_PROPOSAL_MEMBER_KEYS,
  CHANGE_SET_SOURCE_CLASSES,
  CHANGE_SET_SOURCE_KEYS,
  ENTITY_REVISION_KEYS,
  GENERATED_OBJECT_KINDS,
  GENERATED_OBJECT_TARGET_KEYS,
  isCounter,
  isRootRelativePath,
  isSha256Hex,
  isValidRevisionTimestamp,
  isValidRevisionUid,
  OBJECT_CONTENT_OPERATION_TYPES,
  OBJECT_OPERATION_KEYS,
  OBJECT_RECORD_KEYS,
  OBJECT_TOMBSTONE_OPERATION_TYPES,
  OPERATION_TYPES,
  PAYLOAD_RETENTION_NOT_LOCAL,
  PRODUCED_BY_VALUES,
  provenanceProblem,
  RESERVED_OPERATION_TYPES,
  REVISION_CONTRACT_VERSION,
  inWords,
  SINGLETON_OBJECT_KIND,
  SINGLETON_TARGET_KEYS,
  TOMBSTONE_PAYLOAD_KEYS,
} from "./change-set-contract.ts";
import { findArrayShapeViolation, findBinaryContent, findUnstableContent } from "./stable-content.ts";

/**
 * The form a value has once `isPlainObject` has let it through. Its fields are still unknown, so
 * each has to be tested before it is used as a string, number or list.
 */
type Mapping = Record<string, unknown>;

/** The longest uid that proposals may carry. */
const MAX_PROPOSAL_UID_LENGTH = 200;

/**
 * Gathers the sentences of one validation in the order of the calls, which is what keeps the
 * answer in a fixed order. `checkExactKeys` is handed the `sentences` array itself and pushes into
 * it, so its findings fall in line with those of `expect` and `add`.
 */
class Problems {
  readonly sentences: string[] = [];

  /** Notes the sentence when the condition does not hold. */
  expect(holds: boolean, sentence: string): void {
    if (!holds) this.sentences.push(sentence);
  }

  /**
   * Passes over null, so the answer of a finder that says null for "no problem" can be handed in
   * without a test at the call.
   */
  add(...sentences: readonly (string | null)[]): void {
    for (const sentence of sentences) if (sentence !== null) this.sentences.push(sentence);
  }
}

/** Holds a record to its exact key set. Keys that are missing are for each validator to name. */
export function checkExactKeys(
  record: object,
  allowed: ReadonlySet<string>,
  label: string,
  problems: string[],
): void {
  // `JSON.stringify` leaves symbol keys out without a word, so such a property would be gone once
  // the record is read back. One sentence covers them all.
  if (Object.getOwnPropertySymbols(record).length > 0) {
    problems.push(`${label} carries a symbol-keyed property, never valid on a contract record`);
  }
  // Asked once for the whole record, so the test of each single key below runs only where
  // something hidden was found.
  const hasHidden = hiddenMember(record) !== undefined;
  // `getOwnPropertyNames` also lists non-enumerable keys, which `Object.keys` would miss. A key
  // that is both foreign and hidden gets only the first sentence. A key counts by being there,
  // even when its value is undefined.
  for (const key of Object.getOwnPropertyNames(record)) {
    if (!allowed.has(key)) problems.push(`${label} carries field '${key}' outside the exact V1 shape`);
    else if (hasHidden && !Object.prototype.propertyIsEnumerable.call(record, key)) {
      problems.push(`${label} field '${key}' is non-enumerable: JSON would silently drop it`);
    }
  }
}

// ---- Operations --------------------------------------------------------------------------------------------

export function validateOperation(value: unknown): string[] {
  // The rules common to all operations come first, then those of the target's family. Three
  // findings end the check early because what follows would have nothing to work on: a value that
  // is no object, an unknown type, and a payload that is no object.
  if (!isPlainObject(value)) return ["operation must be an object"];
  const problems = new Problems();
  const { type, payload, target } = value;
  problems.expect(isValidRevisionUid(value.operation_uid), "operation_uid is not a UUIDv4");
  // With an unknown type neither family's rules can be chosen, so paths, target and payload stay
  // unjudged here. Their problems show only once the type is a known one.
  if (!isOneOf(OPERATION_TYPES, type)) {
    problems.add(`unknown operation type '${inWords(type)}'`);
    return problems.sentences;
  }
  // A reserved type is noted but does not end the check, so the other problems of the operation
  // are still listed.
  problems.expect(!isOneOf(RESERVED_OPERATION_TYPES, type), "operation type 'move' is reserved (post-V1)");
  problems.expect(
    validPaths(value.paths),
    "paths must be 1 or 2 root-relative entries (no absolute, drive, UNC, NUL or .. forms)",
  );
  validateDerivationShape(value, problems);
  validateTargetShape(target, problems);
  // At this depth the values of the front matter are at 1, where the canonical hash counts them too.
  problems.add(findBinaryContent(payload, "payload", -1));
  // Both family validators read `payload_class` from the payload at once, so they may only be
  // called with an object.
  if (!isPlainObject(payload)) {
    problems.add("payload must be an object");
    return problems.sentences;
  }
  // Any target class other than "asset" is held to the object rules, an unknown or missing one
  // too. An operation with a null target therefore answers "target must be an object" and then
  // whatever the object rules find.
  if (targetClassOf(target) === "asset") validateAssetOperation(value, type, payload, problems);
  else validateObjectOperation(value, type, payload, problems);
  return problems.sentences;
}

/**
 * Asset operations are tied to the version they replace by `beforeContentHash` alone, and have
 * neither a parent revision nor byte hashes. The general form of that field is tested first and
 * the demand of the type after it, so a create that carries "abc" gets two sentences.
 */
function validateAssetOperation(
  operation: Mapping,
  type: string,
  payload: Mapping,
  problems: Problems,
): void {
  const { beforeContentHash } = operation;
  checkExactKeys(operation, ASSET_OPERATION_ENVELOPE_KEYS, "asset operation", problems.sentences);
  problems.expect(isOneOf(ASSET_OPERATION_TYPES, type), `asset operations do not support type '${type}'`);
  problems.expect(
    beforeContentHash === "absent" || isSha256Hex(beforeContentHash),
    "beforeContentHash must be sha256 hex or absent",
  );
  // Tests the value and not the key: a field that is present but undefined passes here, while
  // `checkExactKeys` above goes by the key.
  for (const field of ["parentEntityRevision", "beforeByteHash", "afterByteHash", "canonicalHash"]) {
    problems.expect(operation[field] === undefined, `asset operations do not carry ${field}`);
  }

  if (type === "delete") {
    if (payload.payload_class === "tombstone") {
      checkExactKeys(payload, TOMBSTONE_PAYLOAD_KEYS, "tombstone payload", problems.sentences);
    } else problems.add("asset delete carries a tombstone, not a descriptor");
    // Stricter than the general test above: "absent" passes there, but a delete has to name the
    // version it removes.
    problems.expect(
      isSha256Hex(beforeContentHash),
      "asset delete requires the tombstoned version as beforeContentHash",
    );
    // Ends here because the rest asks for a descriptor, which a delete must not have.
    return;
  }
  // A type that assets do not support was noted above and still arrives here, so it is asked for a
  // descriptor as well.
  if (payload.payload_class === "asset-descriptor") validateAssetDescriptorShape(payload, problems);
  else problems.add(`asset ${type} requires an asset-descriptor payload`);
  if (type === "create") {
    problems.expect(beforeContentHash === "absent", "asset create must carry beforeContentHash: absent");
  }
  if (type === "update") {
    problems.expect(isSha256Hex(beforeContentHash), "asset update requires the replaced version hash");
  }
}

/**
 * Checks that the type, the parent revision and the hashes tell the same story. A valid restore,
 * for example, has parent 4, `beforeByteHash` "absent" and sha256 hex for both `afterByteHash` and
 * `canonicalHash`. A valid trash has parent 4, hex before, "absent" after and no `canonicalHash`.
 */
function validateObjectOperation(
  operation: Mapping,
  type: string,
  payload: Mapping,
  problems: Problems,
): void {
  const { parentEntityRevision, beforeByteHash, afterByteHash, canonicalHash } = operation;
  checkExactKeys(operation, OBJECT_OPERATION_KEYS, "object operation", problems.sentences);
  problems.expect(
    operation.beforeContentHash === undefined,
    "object operations do not carry beforeContentHash",
  );
  // Only a create starts from nothing. A restore needs a counter too, although no bytes are in
  // place, because the tombstone it lifts is a revision of its own.
  if (type === "create") {
    problems.expect(parentEntityRevision === "absent", "create must carry parentEntityRevision: absent");
  } else {
    problems.expect(
      isCounter(parentEntityRevision),
      `${type} supersedes an existing EntityRevision; parentEntityRevision must be a counter, never absent`,
    );
  }

  // Types that leave content behind. The tombstone types are handled in the block further down,
  // and a type in neither list gets just the checks above.
  if (isOneOf(OBJECT_CONTENT_OPERATION_TYPES, type)) {
    if (payload.payload_class === "after-state") validateAfterState(payload, problems);
    else problems.add(`object ${type} requires an after-state payload`);
    problems.expect(isSha256Hex(afterByteHash), "content operations require afterByteHash (sha256 hex)");
    problems.expect(
      isSha256Hex(canonicalHash),
      "content operations require canonicalHash; the semantic hash is part of the revision contract, not best-effort",
    );
    // An update replaces bytes and must name them by hash. The other content types fill an empty
    // slot, so a hash in this place would claim that something was overwritten.
    if (type === "update") {
      problems.expect(isSha256Hex(beforeByteHash), "update requires the replaced bytes hash");
    } else {
      problems.expect(
        beforeByteHash === "absent",
        `${type} must carry beforeByteHash: absent (the active slot held nothing)`,
      );
    }
  }

  // The mirror image of the content types: bytes were there before and none are afterwards. That
  // the bytes are gone is said outright with "absent", whereas `canonicalHash` has to be left
  // undefined, so the word "absent" is a problem there.
  if (isOneOf(OBJECT_TOMBSTONE_OPERATION_TYPES, type)) {
    if (payload.payload_class === "tombstone") {
      checkExactKeys(payload, TOMBSTONE_PAYLOAD_KEYS, "tombstone payload", problems.sentences);
    } else problems.add(`object ${type} carries a tombstone marker`);
    problems.expect(
      afterByteHash === "absent",
      `${type}: the active after-state is absence, so afterByteHash must be 'absent', never invented bytes`,
    );
    problems.expect(
      isSha256Hex(beforeByteHash),
      `${type} requires the removed content's beforeByteHash (sha256 hex)`,
    );
    problems.expect(canonicalHash === undefined, "tombstones carry no canonicalHash; absence has none");
  }
}

/**
 * The front matter has to be stable content as well as free of binary data, since the hashes are
 * meant to hold after it is read back. An empty body is valid, as only its type is tested.
 */
function validateAfterState(payload: Mapping, problems: Problems): void {
  checkExactKeys(payload, AFTER_STATE_PAYLOAD_KEYS, "after-state payload", problems.sentences);
  if (isPlainObject(payload.frontmatter)) {
    // Starts at depth 0 to agree with `validateOperation`, which starts the payload at -1: one
    // level down is the front matter at 0, and its values are at 1. Change one start and the two
    // no longer count alike.
    problems.add(findUnstableContent(payload.frontmatter, "payload.frontmatter", 0));
  } else problems.add("after-state frontmatter must be an object");
  problems.expect(typeof payload.body === "string", "after-state body must be a string");
}

/**
 * The array's shape has to be tested besides the entries, because `every` passes over holes: a
 * list of length 2 with a hole and one good path would otherwise count as valid. The length is
 * tested first, so a long list is turned away before its entries are looked at.
 */
function validPaths(paths: unknown): boolean {
  return (
    Array.isArray(paths) &&
    (paths.length === 1 || paths.length === 2) &&
    findArrayShapeViolation(paths) === null &&
    paths.every(isRootRelativePath)
  );
}

/**
 * Answers undefined for a target that is no object, so callers can compare the class without a
 * guard of their own.
 */
function targetClassOf(target: unknown): unknown {
  return isPlainObject(target) ? target.target_class : undefined;
}

/**
 * Serves operations and journal records alike. The class decides which key set and which identity
 * apply: an object is known by a uid and a logical key, a singleton by a reserved key, an asset by
 * a uid.
 */
function validateTargetShape(target: unknown, problems: Problems): void {
  if (!isPlainObject(target)) {
    problems.add("target must be an object");
    return;
  }
  // Shared by the object and singleton cases. The location may be left out, and the asset case
  // does not call this because an asset's path belongs in its descriptor.
  const validateLocation = (): void =>
    problems.expect(
      target.location === undefined || isRootRelativePath(target.location),
      "target location must be a root-relative path (derived metadata, never identity)",
    );
  switch (target.target_class) {
    case "object":
      checkExactKeys(target, GENERATED_OBJECT_TARGET_KEYS, "object target", problems.sentences);
      problems.expect(isOneOf(GENERATED_OBJECT_KINDS, target.object_kind), "unknown object kind");
      problems.expect(isValidRevisionUid(target.object_uid), "object_uid is not a UUIDv4");
      problems.expect(isFilledText(target.logical_key), "object target requires a logical_key");
      validateLocation();
      break;
    case "singleton":
      checkExactKeys(target, SINGLETON_TARGET_KEYS, "singleton target", problems.sentences);
      problems.expect(
        target.object_kind === SINGLETON_OBJECT_KIND,
        "singleton target requires object_kind 'config-file'",
      );
      // Filled text is not enough here, unlike for an object target: the key itself is the
      // identity, so it has to be one of the reserved ones.
      problems.expect(isSingletonKey(target.logical_key), "singleton target requires a reserved key");
      validateLocation();
      break;
    case "asset":
      checkExactKeys(target, ASSET_REF_KEYS, "asset target", problems.sentences);
      problems.expect(isValidRevisionUid(target.asset_uid), "asset_uid is not a UUIDv4");
      problems.expect(isOneOf(ASSET_KINDS, target.asset_kind), "unknown asset kind");
      problems.expect(
        target.path === undefined,
        "AssetRef must not carry a path; path is descriptor metadata",
      );
      break;
    // Also reached when the class is missing. No key set is known for such a target, so its other
    // fields are not judged.
    default:
      problems.add("unknown target class");
  }
}

/**
 * Judges the form of `caused_by` only. Whether it points to an earlier, authored operation takes
 * the whole set to tell, and `causeProblem` does that. A lone operation or journal record can
 * therefore pass here with a cause that exists nowhere.
 */
function validateDerivationShape(record: Mapping, problems: Problems): void {
  const { derivation, caused_by, produced_by } = record;
  if (derivation === "generated") {
    problems.expect(isValidRevisionUid(caused_by), "generated operation requires caused_by (operation_uid)");
  } else if (derivation === "authored") {
    problems.expect(caused_by === undefined, "authored operation must not carry caused_by");
  } else problems.add(`unknown derivation '${inWords(derivation)}'`);

  // The field is optional, so leaving it out is valid for authored and generated operations alike.
  if (produced_by === undefined) return;
  if (!isOneOf(PRODUCED_BY_VALUES, produced_by))
    problems.add(`unknown produced_by '${inWords(produced_by)}'`);
  else if (derivation === "generated" && produced_by !== "mechanical") {
    problems.add(`a generated operation is produced by 'mechanical' derivation, never '${produced_by}'`);
  }
}

/**
 * Called with the payload of an asset operation and with the `descriptor` of an asset record.
 * `mime`, `size` and `source` may be missing, but when present they must have the right form; null
 * is not the same as missing and is a problem.
 */
function validateAssetDescriptorShape(descriptor: Mapping, problems: Problems): void {
  const { payload_class, content_hash, path, mime, size, source } = descriptor;
  checkExactKeys(descriptor, ASSET_DESCRIPTOR_KEYS, "asset descriptor", problems.sentences);
  // An operation's payload had its class tested before the call. For a record only the class of
  // the record itself was tested, so the nested descriptor needs this.
  problems.expect(
    payload_class === "asset-descriptor",
    "asset descriptor must declare payload_class 'asset-descriptor'",
  );
  problems.expect(isSha256Hex(content_hash), "asset descriptor content_hash must be sha256 hex");
  problems.expect(isRootRelativePath(path), "asset descriptor requires a root-relative local path");
  problems.expect(mime === undefined || typeof mime === "string", "asset descriptor mime must be a string");
  // A size of 0 is valid, as for an empty file.
  problems.expect(
    size === undefined || isCounter(size),
    "asset descriptor size must be a non-negative integer",
  );
  problems.expect(
    source === undefined || typeof source === "string",
    "asset descriptor source must be a string",
  );
}

// ---- Change sets -------------------------------------------------------------------------------------------

/** A header without its operations, as the journal's opening record carries it. */
export function validateChangeSetHeader(value: unknown): string[] {
  if (!isPlainObject(value)) return ["change-set header must be an object"];
  const problems = new Problems();
  // The key set is what sets a bare header apart from a whole set: `validateChangeSet` uses
  // `CHANGE_SET_KEYS`, and both then share the same field checks.
  checkExactKeys(value, CHANGE_SET_HEADER_KEYS, "change-set header", problems.sentences);
  validateChangeSetHeaderFields(value, problems);
  return problems.sentences;
}

/**
 * Leaves the keys of the header to the caller, since a bare header and a whole set allow different
 * ones. No finding ends the check, so an unsupported `schema_version` does not hide the problems
 * after it.
 */
function validateChangeSetHeaderFields(header: Mapping, problems: Problems): void {
  const { source } = header;
  problems.expect(isValidRevisionUid(header.changeset_uid), "changeset_uid is not a UUIDv4");
  problems.expect(
    header.schema_version === REVISION_CONTRACT_VERSION,
    `schema_version ${inWords(header.schema_version)} is not the supported ${REVISION_CONTRACT_VERSION}`,
  );
  problems.expect(isValidRevisionUid(header.world_uid), "world_uid is not a UUIDv4");
  problems.expect(isFilledText(header.intent), "intent is required");
  // The source's keys are checked only once its class and subsystem are good. An unfit source thus
  // gives a single sentence, not a list of its foreign fields besides.
  if (
    isPlainObject(source) &&
    isOneOf(CHANGE_SET_SOURCE_CLASSES, source.class) &&
    isFilledText(source.subsystem)
  ) {
    checkExactKeys(source, CHANGE_SET_SOURCE_KEYS, "change-set source", problems.sentences);
  } else problems.add("source requires a known class and a subsystem");
  problems.expect(isFilledText(header.author), "author is required");
  problems.expect(
    isValidRevisionTimestamp(header.timestamp),
    "timestamp must be full ISO-8601 with an explicit timezone (Z or ±HH:MM)",
  );
  problems.expect(
    isCounter(header.baseCanonicalRevision),
    "baseCanonicalRevision must be a non-negative counter",
  );
  // Goes by the key and not the value: a header with `proposal: undefined` is judged and fails
  // with "proposal provenance must be an object". An ordinary set must leave the key out
  // altogether.
  if (Object.hasOwn(header, "proposal")) validateProposalProvenance(header.proposal, source, problems);
}

/** Asked before an accepted proposal is planned, with the source that its set would carry. */
export function proposalProvenanceProblems(proposal: unknown, source: unknown): string[] {
  // Runs the very check that a header gets later, so a proposal that passes here passes there too,
  // provided that neither it nor the source class has changed.
  const problems = new Problems();
  validateProposalProvenance(proposal, source, problems);
  return problems.sentences;
}

/**
 * Ties an accepted proposal to the set that carries it. The source is needed because only a user's
 * set may accept one. Its own form is judged with the header, so here just its class counts.
 */
function validateProposalProvenance(proposal: unknown, source: unknown, problems: Problems): void {
  if (!isPlainObject(proposal)) {
    problems.add("proposal provenance must be an object");
    return;
  }
  const { protocol_version, members } = proposal;
  checkExactKeys(proposal, CHANGE_SET_PROPOSAL_KEYS, "proposal provenance", problems.sentences);
  problems.expect(
    isPlainObject(source) && source.class === "user",
    "a proposal is accepted only in a set the user started (source class 'user')",
  );
  // These uids may be any filled text within the length limit. They are not held to UUIDv4 as the
  // uids of sets and operations are.
  problems.expect(isProposalUid(proposal.proposal_uid), "proposal provenance names the proposal it accepted");
  problems.expect(
    isSha256Hex(proposal.proposal_attestation),
    "proposal provenance carries the reviewed proposal attestation as sha256 hex",
  );
  problems.expect(isProposalUid(proposal.proposed_by), "proposal provenance names who proposed it");
  // Strict comparison with numbers, so the text "1" is a problem.
  problems.expect(
    protocol_version === 1 || protocol_version === 2,
    "proposal provenance names protocol version 1 or 2",
  );
  // An empty list is treated like a missing one, as a proposal that names no object has accepted
  // nothing.
  if (!Array.isArray(members) || members.length === 0) {
    problems.add("proposal provenance lists every accepted object");
    return;
  }
  // Shared by the calls for all members, as one member alone cannot show that its object is listed
  // twice.
  const named = new Set<string>();
  // By position, as a hole in the list is a member that is missing.
  for (let index = 0; index < members.length; index++)
    validateProposalMember(members[index], named, problems);
}

/**
 * A member says which object was accepted and on what base. The base is three fields that must
 * agree: all "absent" for an object that is created, or a fingerprint with a resolution and a
 * revision that fit each other.
 */
function validateProposalMember(member: unknown, named: Set<string>, problems: Problems): void {
  if (!isPlainObject(member)) {
    problems.add("a proposal provenance member must be an object");
    return;
  }
  const { object_uid, base_fingerprint, base_resolution, base_entity_revision } = member;
  checkExactKeys(member, CHANGE_SET_PROPOSAL_MEMBER_KEYS, "proposal provenance member", problems.sentences);
  if (!isProposalUid(object_uid)) problems.add("a proposal provenance member names its object");
  else {
    // Only a well-formed uid is remembered, so two malformed members are not called duplicates as
    // well. An object listed three times gives this sentence twice.
    problems.expect(!named.has(object_uid), `proposal provenance lists '${object_uid}' twice`);
    named.add(object_uid);
  }

  const base = [base_fingerprint, base_resolution, base_entity_revision];
  // One "absent" is enough to take the member for a created one, and then all three must say so.
  // "absent", "current", 3 gives this one sentence and returns, because the rules for an existing
  // base would only add misleading ones.
  if (base.includes("absent")) {
    problems.expect(
      base.every((part) => part === "absent"),
      "a created member says absent for its base fingerprint, resolution and revision together",
    );
    return;
  }
  problems.expect(
    isSha256Hex(base_fingerprint),
    "a proposal provenance member carries its base fingerprint as sha256 hex",
  );
  // What the revision must look like depends on the resolution, so with an unknown one the check
  // stops here.
  if (!isOneOf(["current", "historical", "unresolved"], base_resolution)) {
    problems.add("a proposal provenance member says whether its base was current, historical or unresolved");
    return;
  }
  // Resolution and revision go in pairs: "historical" with 4 passes, "unresolved" with
  // "unresolved" passes, but "unresolved" with 4 and "current" with "unresolved" both fail.
  problems.expect(
    base_resolution === "unresolved"
      ? base_entity_revision === "unresolved"
      : isCounter(base_entity_revision),
    "a resolved base names an owner revision counter, and only an unresolved one says 'unresolved'",
  );
}

/**
 * Judges the header first, then the list, then each operation alone and in relation to those
 * before it. The header's problems are listed even when the operations cannot be read.
 */
export function validateChangeSet(value: unknown): string[] {
  // Two sentences, because such a value lacks both halves of a set.
  if (!isPlainObject(value)) return ["change-set header must be an object", "operations must be an array"];
  const problems = new Problems();
  checkExactKeys(value, CHANGE_SET_KEYS, "change-set", problems.sentences);
  validateChangeSetHeaderFields(value, problems);
  const { operations, source } = value;
  if (!Array.isArray(operations)) {
    problems.add("operations must be an array");
    return problems.sentences;
  }
  problems.expect(
    operations.length > 0,
    "a ChangeSet carries at least one operation; one user intent means actual mutations (Slice 1)",
  );
  // A malformed list is noted but still walked, so the problems of its elements are listed as
  // well.
  const violation = findArrayShapeViolation(operations);
  problems.add(violation === null ? null : `operations: ${violation}`);

  // `from` turns a hole into an element that is not an operation.
  const labelled = Array.from<unknown, { label: string; operation: unknown }>(
    operations,
    (operation, index) => ({
      label: isPlainObject(operation) ? inWords(operation.operation_uid) : `#${index}`,
      operation,
    }),
  );
  // Undefined when the source is unfit, which the header check has already noted. The provenance
  // test below then runs without a known class.
  const sourceClass = isPlainObject(source) ? source.class : undefined;
  // A pass of its own, so all findings about who produced what come before those about the
  // operations' shapes. An element that is no object is skipped here and reported in the next
  // pass, under its position, such as "#2".
  for (const { label, operation } of labelled) {
    if (!isPlainObject(operation)) continue;
    const problem = provenanceProblem(sourceClass, operation.produced_by);
    problems.add(problem === null ? null : `${label}: ${problem}`);
  }

  // Holds the operations already passed, by label, with their derivation. Since it is filled while
  // walking, being in it means "earlier in the set".
  const derivations = new Map<string, unknown>();
  for (const { label, operation } of labelled) {
    problems.add(...validateOperation(operation).map((sentence) => `${label}: ${sentence}`));
    // Operations without a uid share one label, so the second of them is reported as a duplicate
    // too.
    problems.expect(!derivations.has(label), `duplicate operation_uid ${label}`);
    if (!isPlainObject(operation)) continue;
    // Asked before the operation itself is put in the map, so it can never serve as its own cause.
    // With A authored, B caused by A passes, C caused by B fails because B is generated, and D
    // caused by a later E fails because E is not in the map yet.
    if (operation.derivation === "generated") {
      problems.add(causeProblem(label, inWords(operation.caused_by), derivations));
    }
    // Done even for an operation that has problems of its own, so those that name it as their
    // cause are not reported for its faults.
    derivations.set(label, operation.derivation);
  }
  return problems.sentences;
}

/** Every generated operation names an authored one before it, so a set can be recorded in its own order. */
function causeProblem(label: string, cause: string, earlier: ReadonlyMap<string, unknown>): string | null {
  // Comes first so that a self-reference gets its own sentence and not the one about forward
  // references. The comparison works because both texts were made by `inWords`.
  if (cause === label) return `${label}: caused_by must not reference itself`;
  if (!earlier.has(cause)) {
    return `${label}: caused_by ${cause} must reference an EARLIER operation in the set (forward or absent references are invalid)`;
  }
  // Anything but "authored" falls through, an unknown derivation included.
  if (earlier.get(cause) === "authored") return null;
  return `${label}: caused_by must reference an AUTHORED operation; fan-out binds to its authored root, never to another generated operation`;
}

// ---- What is stored ----------------------------------------------------------------------------------------

export function validateEntityRevision(value: unknown): string[] {
  if (!isPlainObject(value)) return ["EntityRevision must be an object"];
  const problems = new Problems();
  checkExactKeys(value, ENTITY_REVISION_KEYS, "EntityRevision", problems.sentences);
  problems.expect(isCounter(value.counter), "counter must be a non-negative integer");
  // Both hashes are demanded whether or not the revision has a tombstone, unlike in a tombstone
  // operation, which has no `canonicalHash`.
  problems.expect(isSha256Hex(value.byteHash), "byteHash must be sha256 hex");
  problems.expect(isSha256Hex(value.canonicalHash), "canonicalHash must be sha256 hex");
  problems.expect(
    value.tombstone === undefined || isOneOf(OBJECT_TOMBSTONE_OPERATION_TYPES, value.tombstone),
    "tombstone must be one of delete, trash, purge",
  );
  return problems.sentences;
}

/** Accepts exactly what `toJournalOperationRecord` makes, once it was written as JSON and read back. */
export function validateJournalOperationRecord(value: unknown): string[] {
  if (!isPlainObject(value)) return ["journal record must be an object"];
  const problems = new Problems();
  problems.expect(isValidRevisionUid(value.operation_uid), "operation_uid is not a UUIDv4");
  problems.expect(validPaths(value.paths), "paths must be 1 or 2 root-relative entries");
  // Shares the derivation and target checks with `validateOperation`, so an operation and its
  // record cannot come under different rules there. The type is not tested here: each class below
  // holds it to its own list.
  validateDerivationShape(value, problems);
  problems.add(findBinaryContent(value, "record"));
  validateTargetShape(value.target, problems);
  // The record's own class picks the rules, and each validator then demands a target of the
  // matching class. A record of class "asset" with an object target is thereby caught.
  if (value.record_class === "object") validateObjectRecord(value, problems);
  else if (value.record_class === "asset") validateAssetRecord(value, problems);
  else problems.add("unknown record_class");
  return problems.sentences;
}

/**
 * Repeats the rules of `validateObjectOperation` from the other side: there the type is given and
 * the payload class must fit it, here `payload_class` picks the branch and the type must fit. A
 * change to the rules of one type has to be made in both.
 */
function validateObjectRecord(record: Mapping, problems: Problems): void {
  const { type, parentEntityRevision, beforeByteHash, afterByteHash, canonicalHash } = record;
  checkExactKeys(record, OBJECT_RECORD_KEYS, "object record", problems.sentences);
  problems.expect(
    isOneOf(["object", "singleton"], targetClassOf(record.target)),
    "object record requires an object/singleton target",
  );
  problems.expect(
    record.payload_retention === PAYLOAD_RETENTION_NOT_LOCAL,
    "object records carry payload_retention 'not-retained-local'",
  );

  if (record.payload_class === "after-state") {
    problems.expect(
      isOneOf(OBJECT_CONTENT_OPERATION_TYPES, type),
      "after-state records require a content operation type",
    );
    problems.expect(isSha256Hex(afterByteHash), "content records require afterByteHash (sha256 hex)");
    problems.expect(isSha256Hex(canonicalHash), "content records require canonicalHash");
    if (type === "create") {
      problems.expect(parentEntityRevision === "absent", "create records carry parentEntityRevision: absent");
      problems.expect(beforeByteHash === "absent", "create records carry beforeByteHash: absent");
    }
    if (type === "update") {
      problems.expect(
        isCounter(parentEntityRevision),
        "update records supersede an EntityRevision; parentEntityRevision must be a counter",
      );
      problems.expect(isSha256Hex(beforeByteHash), "update records require the replaced bytes hash");
    }
    // Has the parent rule of an update and the `beforeByteHash` rule of a create: there is an
    // earlier revision, the tombstone, but no bytes to replace.
    if (type === "restore") {
      problems.expect(
        isCounter(parentEntityRevision),
        "restore records supersede the tombstone revision; parentEntityRevision must be a counter",
      );
      problems.expect(beforeByteHash === "absent", "restore records carry beforeByteHash: absent");
    }
  } else if (record.payload_class === "tombstone") {
    problems.expect(
      isOneOf(OBJECT_TOMBSTONE_OPERATION_TYPES, type),
      "tombstone records require a tombstone operation type",
    );
    problems.expect(
      isCounter(parentEntityRevision),
      "tombstone records supersede an EntityRevision; parentEntityRevision must be a counter",
    );
    problems.expect(
      isSha256Hex(beforeByteHash),
      "tombstone records require the removed bytes hash (sha256 hex)",
    );
    problems.expect(afterByteHash === "absent", "tombstone records carry afterByteHash 'absent'");
    problems.expect(canonicalHash === undefined, "tombstone records carry no canonicalHash");
  } else problems.add("object records carry after-state or tombstone class");

  // The content of a record is known by its hashes alone. JSON has no undefined, so a record read
  // back with a `payload` key fails here even when it holds null.
  problems.expect(record.payload === undefined, "journal records never carry a payload body");
}

/**
 * The counterpart of `validateAssetOperation` for the journal. The descriptor sits in a field of
 * its own, not in the payload, and a tombstone must have none.
 */
function validateAssetRecord(record: Mapping, problems: Problems): void {
  const { type, beforeContentHash, descriptor } = record;
  checkExactKeys(record, ASSET_RECORD_KEYS, "asset record", problems.sentences);
  problems.expect(targetClassOf(record.target) === "asset", "asset record requires an asset target");

  if (record.payload_class === "asset-descriptor") {
    problems.expect(isOneOf(ASSET_CONTENT_OPERATION_TYPES, type), "descriptor records require create/update");
    if (isPlainObject(descriptor)) validateAssetDescriptorShape(descriptor, problems);
    else problems.add("descriptor records require the descriptor");
    // Every type but create is asked for the replaced hash, so one that is not allowed here gets
    // this sentence besides the one above.
    if (type === "create") {
      problems.expect(beforeContentHash === "absent", "asset create records carry beforeContentHash: absent");
    } else {
      problems.expect(
        isSha256Hex(beforeContentHash),
        "asset update records require the replaced version hash",
      );
    }
  } else if (record.payload_class === "tombstone") {
    problems.expect(type === "delete", "asset tombstone records require type delete");
    problems.expect(
      isSha256Hex(beforeContentHash),
      "asset tombstone records require the tombstoned version hash",
    );
    problems.expect(descriptor === undefined, "asset tombstone records carry no descriptor");
  } else problems.add("asset records carry descriptor or tombstone class");
}

// ---- Small tests -------------------------------------------------------------------------------------------

function isProposalUid(value: unknown): value is string {
  // The text test comes first, as `length` can only be read from a string. Exactly 200 UTF-16
  // units still pass, 201 do not.
  return isFilledText(value) && value.length <= MAX_PROPOSAL_UID_LENGTH;
}
