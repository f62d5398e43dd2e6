/**
 * From what the page asks to an envelope. Pure. What an entry is comes from the disk, and what it was too, unless the page
 * wrote over more than that; what it should become comes from the page, word for word. Whether that is acceptable is for
 * the receiving side to say.
 */
import { randomUUID } from "node:crypto";

import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import {
  BASE_FINGERPRINT_ABSENT,
  isObjectState,
  MAX_PROPOSAL_BINARIES,
  PROPOSAL_PROTOCOL_V2,
  PROPOSAL_V2_UID_PREFIX,
  type ProposalBinary,
  type ProposedChangeSet,
  type ProposedObject,
  SERVER_BOUND_FIELDS,
} from "../../../common/collab/proposals.ts";
import type {
  NotSubmitted,
  ProposalSubmissionRequest,
  RequestedEntry,
} from "../../../common/collab/submission.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import { hasText, isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import { collaboratorBinaryProblem, ENTRY_ID_RE } from "../acceptance/write-checks.ts";
import { type CreateBinding, createBindingProblem } from "../outbox/create-bindings.ts";
import { fingerprintOfBase } from "./base-fingerprints.ts";
import { identifierProblem } from "./proposal-source.ts";

type BuiltObject = ProposedObject & Pick<RequestedEntry, "entryType" | "entryId">;

/** Who sent it, and with which role, is for the service to add. */
export interface OutgoingChangeSet extends Omit<ProposedChangeSet, "author" | "authorRole"> {
  objects: BuiltObject[];
}

export interface BuildFacts {
  timestamp: string;
  onDisk: readonly ParsedEntry[];
  knownTypes: ReadonlySet<string>;
  bindings: readonly CreateBinding[];
  /** By id; only those of this world and account. */
  staged: ReadonlyMap<string, ProposalBinary>;
  /** See `entriesMadeHere`. */
  madeHere?: ReadonlySet<string>;
}

export function notSubmitted(code: string, reason: string): NotSubmitted {
  return { outcome: "not-submitted", code, reason };
}

const malformed = (reason: string) => notSubmitted("malformed-request", reason);

export function assertsNoBoundFields(changeSet: unknown): boolean {
  return isMapping(changeSet) && SERVER_BOUND_FIELDS.every((name) => !Object.hasOwn(changeSet, name));
}

/** Whatever else the request holds is never read. */
export function readSubmissionRequest(raw: unknown): ProposalSubmissionRequest | NotSubmitted {
  if (!isMapping(raw)) return malformed("the proposal was not readable");
  const { intent, aiAssisted } = raw;
  if (!hasText(intent)) return malformed("a proposal must say what it is for");
  if (!Array.isArray(raw["entries"])) return malformed("the proposal carried no list of entries");
  if (raw["entries"].length === 0) return notSubmitted("no-entries-named", "the proposal named no entries");
  const entries: RequestedEntry[] = [];
  for (const element of raw["entries"]) {
    if (!isMapping(element)) return malformed("a proposed entry was not an object");
    const { entryType, entryId, frontmatter, body, create, base } = element;
    if (!isFilledText(entryType) || !isFilledText(entryId)) {
      return malformed("a proposed entry did not say which entry it is");
    }
    if (!isMapping(frontmatter) || !isText(body))
      return malformed("a proposed entry did not carry a readable edit");
    if (create !== undefined && typeof create !== "boolean") {
      return malformed("a proposed entry said whether it is new in a way Tavro could not read");
    }
    if (base !== undefined && !isObjectState(base))
      return malformed("a proposed entry did not say what it goes on from");
    entries.push({ entryType, entryId, frontmatter, body, ...(create && { create }), ...(base && { base }) });
  }
  if (aiAssisted !== undefined && typeof aiAssisted !== "boolean") {
    return malformed("the proposal said whether AI helped write it in a way Tavro could not read");
  }
  return { intent, entries, ...(aiAssisted !== undefined && { aiAssisted }) };
}

/** Each call makes another proposal, with a uid of its own. */
export function buildChangeSet(
  { intent, entries, aiAssisted }: ProposalSubmissionRequest,
  { timestamp, onDisk, knownTypes, bindings, staged, madeHere }: BuildFacts,
): OutgoingChangeSet | NotSubmitted {
  const stored = new Map(onDisk.map((entry) => [`${entry.type}/${entry.id}`, entry]));
  const objects: BuiltObject[] = [];
  for (const wanted of entries) {
    const entry = stored.get(`${wanted.entryType}/${wanted.entryId}`);
    const identity = (entry && identityOfEntry(entry)) || null;
    const problem = createBindingProblem(bindings, wanted, identity);
    if (problem) return notSubmitted(problem.code, problem.reason);
    const isNew = wanted.create || (identity !== null && madeHere?.has(identity));
    const object = isNew ? buildCreate(wanted, identity, knownTypes) : buildEdit(wanted, entry);
    if ("outcome" in object) return object;
    objects.push(object);
  }

  const binaries: ProposalBinary[] = [];
  for (const id of referencedBinaryIds(objects.map(({ proposed }) => proposed))) {
    const file = staged.get(id);
    if (!file) {
      const reason = `an entry refers to an attached file (${id}) that Tavro no longer holds for this world and account`;
      return notSubmitted("binary-not-staged", reason);
    }
    binaries.push(file);
  }
  if (binaries.length > MAX_PROPOSAL_BINARIES) {
    return notSubmitted("too-many-files", `a proposal may carry at most ${MAX_PROPOSAL_BINARIES} files`);
  }
  return {
    changesetUid: PROPOSAL_V2_UID_PREFIX + randomUUID(),
    intent,
    timestamp,
    protocolVersion: PROPOSAL_PROTOCOL_V2,
    objects,
    ...(binaries.length > 0 && { binaries }),
    ...(aiAssisted !== undefined && { aiAssisted }),
  };
}

function buildEdit(wanted: RequestedEntry, entry: ParsedEntry | undefined): BuiltObject | NotSubmitted {
  const { entryType, entryId, frontmatter, body } = wanted;
  // Never turned into a new entry: the collaborator did not ask for one.
  if (!entry) return notSubmitted("unknown-entry", `this world has no ${entryType} called ${entryId}`);
  // Its fields would seem to be gone, and their lines to be prose.
  if (entry.parseErrors.length > 0) {
    const reason = `the details at the top of ${entryType}/${entryId} could not be read on this computer, so nothing can be proposed for it`;
    return notSubmitted("entry-not-fingerprintable", reason);
  }
  const objectUid = identityOfEntry(entry);
  // The owner would never be shown it.
  if (objectUid === "" || identifierProblem(objectUid)) {
    const reason = `${entryType}/${entryId} carries no object identity to propose against`;
    return notSubmitted("entry-has-no-identity", reason);
  }
  const before = wanted.base ?? entry;
  const base = { frontmatter: before.frontmatter, body: before.body };
  // A local path that was there before is not this edit's doing.
  const localFile = localFileRefusal(wanted);
  if (localFile && !localFileRefusal({ ...wanted, ...base })) return localFile;
  const print = fingerprintOfBase(base);
  if (!print.ok) {
    const reason = `${entryType}/${entryId} holds content Tavro cannot fingerprint exactly (${print.valuePath})`;
    return notSubmitted("entry-not-fingerprintable", reason);
  }
  // The page need not know the identity, and leaving it out would read as proposing to remove it.
  const { object_uid } = base.frontmatter;
  const stamped =
    object_uid === undefined || "object_uid" in frontmatter ? frontmatter : { ...frontmatter, object_uid };
  return {
    objectUid,
    objectKind: "entry",
    label: labelOf(entry.frontmatter, entryId),
    entryType,
    entryId,
    base,
    proposed: { frontmatter: stamped, body },
    baseFingerprint: print.fingerprint,
  };
}

function buildCreate(
  wanted: RequestedEntry,
  draftIdentity: string | null,
  knownTypes: ReadonlySet<string>,
): BuiltObject | NotSubmitted {
  const { entryType, entryId, body } = wanted;
  if (!knownTypes.has(entryType)) {
    return notSubmitted("invalid-new-entry", `"${entryType}" is not an entry type in this world`);
  }
  if (!ENTRY_ID_RE.test(entryId)) {
    const reason = `"${entryId}" is not a plain entry id (lower-case letters, digits and hyphens)`;
    return notSubmitted("invalid-new-entry", reason);
  }
  // The owner gives a new entry its identity.
  const { object_uid: _own, ...fields } = wanted.frontmatter;
  return (
    localFileRefusal(wanted) ?? {
      objectUid: draftIdentity ?? randomUUID(),
      objectKind: "entry",
      label: labelOf(fields, entryId),
      entryType,
      entryId,
      base: null,
      proposed: { frontmatter: { ...fields, id: entryId, entry_type: entryType }, body },
      baseFingerprint: BASE_FINGERPRINT_ABSENT,
    }
  );
}

function labelOf({ name }: Record<string, unknown>, entryId: string): string {
  return isFilledText(name) ? name : entryId;
}

function localFileRefusal({ entryType, entryId, frontmatter, body }: RequestedEntry): NotSubmitted | null {
  const problem = collaboratorBinaryProblem(frontmatter, body);
  return problem ? notSubmitted("binary-not-supported", `${entryType}/${entryId}: ${problem}`) : null;
}
