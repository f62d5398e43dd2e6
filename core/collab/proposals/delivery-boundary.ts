/**
 * The one door through which a payload becomes a proposal. Pure, and it throws for no JSON value.
 *
 * An envelope may not say who sent it, to which world, or with what rights: those come from the verified context, and a
 * payload that disagrees is refused, not corrected. The service applies the same rules, so the order of the tests and
 * their sentences are fixed. Every bound is tested before the work that it bounds.
 */
import {
  binaryReferencesIn,
  isProposalBinaryKind,
  isProposalBinarySize,
  proposalBinaryFilenameProblem,
} from "../../../common/collab/proposal-files.ts";
import {
  BASE_FINGERPRINT_ABSENT,
  type DeliveryContext,
  type DeliveryOutcome,
  type DeliveryRefusal,
  type DeliveryRefusalCode,
  isLowerCaseUuid,
  isSha256Hex,
  isTextUpTo,
  MAX_BODY_CHARS,
  MAX_FIELDS_PER_OBJECT,
  MAX_OBJECTS_PER_CHANGE_SET,
  MAX_PROPOSAL_BINARIES,
  MAX_PROPOSAL_BINARY_BYTES,
  MAX_TEXT_CHARS,
  MAX_UID_CHARS,
  type ObjectState,
  PROPOSAL_PROTOCOL_V2,
  PROPOSAL_V2_UID_PREFIX,
  type ProposalBinary,
  type ProposedChangeSet,
  type ProposedObject,
} from "../../../common/collab/proposals.ts";
import { ROLES_THAT_MAY_PROPOSE, type WorldRole } from "../../../common/collab/roles.ts";
import { isMapping } from "../../../common/unknown-values.ts";

/**
 * `JSON.parse` makes `__proto__` an ordinary own key, and a plain assignment of it to another
 * object later on would replace that object's prototype.
 */
const FORBIDDEN_NAMES = ["__proto__", "constructor", "prototype"];
/**
 * A file description must have exactly these members, so an extra one such as a path is refused
 * and not dropped.
 */
const BINARY_MEMBERS = ["binaryId", "byteSize", "filename", "kind", "sha256"];
const NOT_A_MEMBER = "you are not a member of this world";
const UNSENT_FILE = "a change refers to a file that was not sent with it";
export const OTHER_AUTHOR = "that change claims a different author than the one who sent it";

/** The proposals that this world has had already. Only read here. */
type Ledger = ReadonlySet<string>;
/** What is wrong, as a sentence. */
type Problem = string;
/**
 * Settled once for each envelope, from the protocol version alone. "v1" stands for an envelope
 * that states no version.
 */
type Format = "v1" | "v2";

/**
 * Accepted sets keep the order of the payloads. A refusal holds only its code and sentence, so it
 * can't be matched to its payload by uid.
 */
export interface DeliveryBatchOutcome {
  accepted: ProposedChangeSet[];
  refused: DeliveryRefusal[];
}

export function refusal(code: DeliveryRefusalCode, reason: string): DeliveryRefusal {
  return { outcome: "refused", code, reason };
}

/**
 * The helpers below return a bare sentence on failure, and the entry function wraps each of them
 * in this one code. Refusals with a code of their own are built directly where they are found.
 */
export function malformed(reason: string): DeliveryRefusal {
  return refusal("malformed-envelope", reason);
}

/** A collaborator sends their own work in. */
export function receiveHostedChangeSet(
  raw: unknown,
  { worldUid, accountId, role }: DeliveryContext,
  seenProposalUids: Ledger = new Set(),
): DeliveryOutcome {
  // Standing comes first: an account without it must not learn whether its payload would have parsed.
  if (role === null) return refusal("not-a-member", NOT_A_MEMBER);
  if (!ROLES_THAT_MAY_PROPOSE.includes(role)) {
    return refusal("role-may-not-propose", `a ${role} may not propose changes to entries`);
  }
  if (!isMapping(raw)) return malformed("the change was not readable");

  // A null `worldUid` falls through to the older spelling, and if that is missing too, nothing was
  // claimed. A null `world_uid` has no fallback behind it, so it counts as a claim and fails the
  // comparison.
  const claimedWorld = raw["worldUid"] ?? raw["world_uid"];
  if (claimedWorld !== undefined && claimedWorld !== worldUid) {
    return refusal("world-mismatch", "that change is addressed to a different world");
  }
  // Leaving the author out is fine, as the context supplies it. Null is not the same as leaving it
  // out and is refused.
  if (raw["author"] !== undefined && raw["author"] !== accountId)
    return refusal("author-mismatch", OTHER_AUTHOR);
  // Even a role that matches the context is refused; stating one at all is the offence.
  if (raw["role"] !== undefined || raw["authorRole"] !== undefined) {
    return refusal("role-claim-in-payload", "a change may not state its own permissions");
  }

  const { changesetUid, intent, timestamp, protocolVersion, objects: rawObjects, note, aiAssisted } = raw;
  if (!isTextUpTo(MAX_UID_CHARS, changesetUid)) return malformed("the change had no identifier");
  // This only looks the uid up. Whoever calls this for single sets has to record accepted uids, or
  // the same set is accepted again.
  if (seenProposalUids.has(changesetUid)) {
    return refusal("duplicate-delivery", "that change has already been delivered");
  }
  if (!isTextUpTo(MAX_TEXT_CHARS, intent)) return malformed("the change did not say what it was for");
  // The text itself is kept as it was sent; parsing only proves that it names a time. "soon"
  // parses to NaN and is refused.
  if (!isTextUpTo(MAX_TEXT_CHARS, timestamp) || Number.isNaN(Date.parse(timestamp))) {
    return malformed("the change had no usable timestamp");
  }
  const formatProblem = formatProblemOf(changesetUid, protocolVersion);
  if (formatProblem) return malformed(formatProblem);
  // Past the format test the version is either the newer protocol or undefined, so "v1" can't
  // swallow an unknown version here.
  const format = protocolVersion === PROPOSAL_PROTOCOL_V2 ? "v2" : "v1";

  if (!Array.isArray(rawObjects)) return malformed("the change carried no list of entries");
  if (rawObjects.length === 0) return malformed("the change did not touch any entries");
  // The count comes before any entry is read: a list of 501 blanks is refused as too large, not
  // for its first blank.
  if (rawObjects.length > MAX_OBJECTS_PER_CHANGE_SET) {
    return refusal("too-large", "that change touches more entries than Tavro will accept at once");
  }
  const objects = readObjects(rawObjects, format);
  // A string is the sentence of a problem, and anything else is the result. This works because no
  // reader here returns a string as its good result.
  if (typeof objects === "string") return malformed(objects);
  // `fanOutProblem` gives null when all is well, and only then does `??` go on to the files. A bad
  // cause is therefore reported before a bad file.
  const binaries = fanOutProblem(objects) ?? readBinaries(raw["binaries"], objects, format);
  if (typeof binaries === "string") return malformed(binaries);

  if (aiAssisted !== undefined && typeof aiAssisted !== "boolean") {
    return malformed("the change said whether AI helped write it in a way Tavro could not read");
  }
  // Even `false` is refused here, since the older format has no such member at all.
  if (aiAssisted !== undefined && format === "v1") {
    return malformed("a change in the older format cannot say whether AI helped write it");
  }
  // Built member by member and never spread from `raw`, so unknown members can't slip through.
  // Author and role are those of the context. Optional members are left out when they have no
  // value, and a note that is too long or not text is dropped without refusing the set.
  return {
    outcome: "accepted",
    changeSet: {
      changesetUid,
      author: accountId,
      authorRole: role,
      intent,
      timestamp,
      objects,
      ...(format === "v2" && { protocolVersion: PROPOSAL_PROTOCOL_V2 }),
      ...(binaries.length > 0 && { binaries }),
      ...(isTextUpTo(MAX_TEXT_CHARS, note) && { note }),
      ...(aiAssisted !== undefined && { aiAssisted }),
    },
  };
}

/** A member reads somebody else's stored work. Whether it could be proposed depends on its author's role at the time. */
export function receiveDeliveredChangeSet(
  raw: unknown,
  reader: DeliveryContext,
  seenProposalUids: Ledger = new Set(),
  authorRoleAtDelivery: WorldRole = "editor",
): DeliveryOutcome {
  // The reader needs only to be a member. A viewer may read stored proposals, though a viewer may
  // not send one.
  if (reader.role === null) return refusal("not-a-member", NOT_A_MEMBER);
  if (!isMapping(raw)) return malformed("that change was not a change set");
  const { author } = raw;
  if (!isTextUpTo(MAX_UID_CHARS, author)) return malformed("that change did not say who wrote it");
  // The author comes from the payload here, so the comparison of authors further on always agrees.
  // World and ledger are still checked against the reader's context, and the role is the author's,
  // "editor" if the caller gives none.
  const sender = { worldUid: reader.worldUid, accountId: author, role: authorRoleAtDelivery };
  return receiveHostedChangeSet(raw, sender, seenProposalUids);
}

export function receiveHostedBatch(
  payloads: readonly unknown[],
  context: DeliveryContext,
  seenProposalUids: Ledger = new Set(),
): DeliveryBatchOutcome {
  return receiveEach(payloads, seenProposalUids, (raw, seen) => receiveHostedChangeSet(raw, context, seen));
}

export function receiveDeliveredBatch(
  payloads: readonly unknown[],
  reader: DeliveryContext,
  seenProposalUids: Ledger = new Set(),
  authorRoleAtDelivery?: WorldRole,
): DeliveryBatchOutcome {
  // When the role is left out, undefined is passed on, and the default of the called function
  // applies.
  return receiveEach(payloads, seenProposalUids, (raw, seen) =>
    receiveDeliveredChangeSet(raw, reader, seen, authorRoleAtDelivery),
  );
}

/**
 * Takes the payloads in order and goes on after a refusal, so one bad payload doesn't cost the
 * others their place. `receive` is given the growing set of uids, which lets a later payload be
 * recognised as a repeat of an earlier one.
 */
function receiveEach(
  payloads: readonly unknown[],
  ledger: Ledger,
  receive: (raw: unknown, seen: Ledger) => DeliveryOutcome,
): DeliveryBatchOutcome {
  // A copy, because the caller's ledger may not be changed. The caller must add the accepted uids
  // itself if they are to count next time.
  const seen = new Set(ledger);
  const batch: DeliveryBatchOutcome = { accepted: [], refused: [] };
  for (const raw of payloads) {
    const received = receive(raw, seen);
    if (received.outcome === "refused") {
      batch.refused.push(received);
      continue;
    }
    // Only an accepted uid is used up. Of three payloads with one uid, the first with an empty
    // intent, the first is malformed, the second accepted and the third a duplicate.
    seen.add(received.changeSet.changesetUid);
    batch.accepted.push(received.changeSet);
  }
  return batch;
}

/**
 * The format is stated twice, by the version and by the prefix of the uid, and both must agree. If
 * a relay strips the version, the prefix still gives it away: "pv2-one" without a version is
 * refused, and not read under the looser rules of the older format.
 */
function formatProblemOf(changesetUid: string, protocolVersion: unknown): Problem | null {
  const isMarked = changesetUid.startsWith(PROPOSAL_V2_UID_PREFIX);
  if (protocolVersion === PROPOSAL_PROTOCOL_V2) {
    return isMarked
      ? null
      : "this change claims the newer proposal format without the identifier that format requires";
  }
  // Compared strictly, so the text "2" is as unknown as a version 3.
  if (protocolVersion !== undefined) {
    return "the change uses a proposal format this version of Tavro does not understand";
  }
  return isMarked
    ? "this change was written in the newer proposal format but arrived without it, so it was altered on the way and Tavro will not review it"
    : null;
}

/**
 * Stops at the first bad entry and returns its sentence; a set is never taken in part. The Map
 * finds repeated uids and keeps the order in which they were sent, on which the rule that causes
 * point backwards depends.
 */
function readObjects(rawObjects: readonly unknown[], format: Format): ProposedObject[] | Problem {
  const objects = new Map<string, ProposedObject>();
  for (const raw of rawObjects) {
    const object = readObject(raw, format);
    if (typeof object === "string") return object;
    if (objects.has(object.objectUid)) return "the change describes the same entry twice";
    objects.set(object.objectUid, object);
  }
  return [...objects.values()];
}

/**
 * Required members are refused when they are bad, while a bad `label` or `descendants` is replaced
 * or left out. The order of the tests decides which sentence is given when several things are
 * wrong.
 */
function readObject(raw: unknown, format: Format): ProposedObject | Problem {
  if (!isMapping(raw)) return "a change entry was not an object";
  const { objectUid, objectKind, label, descendants, causedByObjectUid, baseFingerprint } = raw;
  if (!isTextUpTo(MAX_UID_CHARS, objectUid)) return "a change entry did not say which object it is about";
  if (!isTextUpTo(MAX_TEXT_CHARS, objectKind)) return "a change entry did not say what kind of object it is";
  // Only an explicit null means "new" or "deleted". A member that went missing must never come to mean either.
  if (raw["base"] === undefined) return "a change entry did not say what it was based on";
  if (raw["proposed"] === undefined) return "a change entry did not say what it proposes";
  const base = readState(raw["base"]);
  if (base === "unreadable") return "a change entry carried an unreadable original state";
  const proposed = readState(raw["proposed"]);
  if (proposed === "unreadable") return "a change entry carried an unreadable proposed state";
  if (!base && !proposed) return "a change entry neither creates nor changes anything";
  // Applies to creations alone; an edit may carry the `object_uid` that its entry already has.
  // Mere presence is enough, so a null value is refused too.
  if (format === "v2" && !base && proposed && Object.hasOwn(proposed.frontmatter, "object_uid")) {
    return "a proposed new entry tried to choose its own identity; the owner’s Tavro assigns one when it is accepted";
  }
  if (causedByObjectUid !== undefined && !isTextUpTo(MAX_UID_CHARS, causedByObjectUid)) {
    return "a change entry named its cause in a way Tavro cannot read";
  }
  // Null counts as carrying one, as only undefined means that the member is missing.
  if (format === "v1" && baseFingerprint !== undefined) {
    return "a change entry carried a base fingerprint its format does not define";
  }
  if (format === "v2" && !base && baseFingerprint !== BASE_FINGERPRINT_ABSENT) {
    return "a change entry with no original state must say so in its base fingerprint";
  }
  // Only the form is tested here. Whether the fingerprint belongs to the base is worked out in
  // `checkProposalBases`.
  if (format === "v2" && base && !isSha256Hex(baseFingerprint)) {
    return "a change entry did not carry a readable base fingerprint";
  }
  return {
    objectUid,
    objectKind,
    label: isTextUpTo(MAX_TEXT_CHARS, label) ? label : objectUid,
    base,
    proposed,
    ...(isTextUpTo(MAX_TEXT_CHARS, descendants) && { descendants }),
    ...(causedByObjectUid !== undefined && { causedByObjectUid }),
    ...(typeof baseFingerprint === "string" && { baseFingerprint }),
  };
}

/**
 * Has three results: null for a state that is explicitly absent, "unreadable" for a bad one,
 * otherwise a state with nothing but frontmatter and body. Callers must test for "unreadable"
 * before they test for null, since that text is truthy and would pass for a state.
 */
function readState(raw: unknown): ObjectState | null | "unreadable" {
  if (raw === null) return null;
  if (!isMapping(raw)) return "unreadable";
  const { frontmatter, body } = raw;
  if (!isMapping(frontmatter) || typeof body !== "string" || body.length > MAX_BODY_CHARS)
    return "unreadable";
  const names = Object.keys(frontmatter);
  if (names.length > MAX_FIELDS_PER_OBJECT || names.some((name) => FORBIDDEN_NAMES.includes(name))) {
    return "unreadable";
  }
  // The copy is shallow: nested values are still those of the payload, so changing them would
  // change the payload as well.
  return { frontmatter: { ...frontmatter }, body };
}

/** Causes point backwards and are not caused themselves, so no chain or circle can be built. */
function fanOutProblem(objects: readonly ProposedObject[]): Problem | null {
  const places = new Map(objects.map((object, place) => [object.objectUid, place]));
  for (const [place, { causedByObjectUid }] of objects.entries()) {
    if (causedByObjectUid === undefined) continue;
    // The place is undefined for an unknown uid and 0 for the first entry, hence the exact
    // comparisons; a test for truthiness would mistake the first entry for a missing one.
    const causePlace = places.get(causedByObjectUid);
    if (causePlace === place) return "a change cannot be its own cause";
    if (causePlace === undefined) return "a knock-on change names a cause that is not in this change";
    if (causePlace > place) return "a knock-on change names a cause that comes after it";
    // Keeps the depth at one step. With mira, then a caused by mira, then b caused by a, the cause
    // of b stands before it but has a cause itself, so b is refused.
    if (objects[causePlace]?.causedByObjectUid !== undefined) {
      return "a knock-on change must follow from authored work, not from another knock-on change";
    }
  }
  return null;
}

function readBinaries(
  raw: unknown,
  objects: readonly ProposedObject[],
  format: Format,
): ProposalBinary[] | Problem {
  // Only proposed states are searched, so a file that the original alone mentions need not be
  // sent. The Set counts a file once however often it is mentioned, and null among the results
  // stands for a reference that could not be read.
  const referenced = new Set(binaryReferencesIn(objects.map((object) => object.proposed)));
  if (referenced.has(null)) return "a change refers to a proposed file in a form Tavro cannot read";
  // Without a list, the set is fine as long as nothing refers to a file. An entry in the older
  // format that does refer to one ends here too.
  if (raw === undefined) return referenced.size > 0 ? UNSENT_FILE : [];
  if (format === "v1") return "only the newer proposal format may carry files";
  if (!Array.isArray(raw) || raw.length === 0) return "the change’s list of files is not readable";
  if (raw.length > MAX_PROPOSAL_BINARIES) return `a change may carry at most ${MAX_PROPOSAL_BINARIES} files`;

  const binaries: ProposalBinary[] = [];
  for (const element of raw) {
    const binary = readBinary(element, binaries);
    if (typeof binary === "string") return binary;
    if (!referenced.has(binary.binaryId))
      return "the change carries a file that none of its entries refers to";
    binaries.push(binary);
  }
  // Each file in the list is referred to and none is there twice, so comparing the counts is
  // enough: one file for two references means that one was not sent.
  return binaries.length < referenced.size ? UNSENT_FILE : binaries;
}

function readBinary(raw: unknown, earlier: readonly ProposalBinary[]): ProposalBinary | Problem {
  if (!isMapping(raw)) return "a proposed file is not described";
  // The equal count and the presence of every name together leave no room for an unknown member.
  if (Object.keys(raw).length !== BINARY_MEMBERS.length || !BINARY_MEMBERS.every((name) => name in raw)) {
    return "a proposed file is described with the wrong fields";
  }
  const { binaryId, kind, filename, byteSize, sha256 } = raw;
  if (!isLowerCaseUuid(binaryId)) return "a proposed file has no usable identifier";
  // `earlier` holds the files accepted so far from the same list, so it is the second mention that
  // is refused.
  if (earlier.some((other) => other.binaryId === binaryId)) return "the change describes the same file twice";
  if (!isProposalBinaryKind(kind)) return "a proposed file is neither a picture nor an attachment";
  const nameProblem = proposalBinaryFilenameProblem(filename, kind);
  if (nameProblem) return nameProblem;
  if (!isProposalBinarySize(byteSize)) {
    return `a proposed file must be between 1 byte and ${MAX_PROPOSAL_BINARY_BYTES} bytes`;
  }
  if (!isSha256Hex(sha256)) return "a proposed file has no usable content hash";
  // The name test answers with a sentence and is no type guard, so `filename` is still unknown to
  // the compiler; `String` gives it its type.
  return { binaryId, kind, filename: String(filename), byteSize, sha256 };
}
