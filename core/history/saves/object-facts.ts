/*
 * What history must know of a member that writes, renames, removes or brings back one object or settings file: which
 * revision it supersedes, and what it records. Only reads.
 *
 * The plan has proved that each file is the one its editor saw. Here it is proved to be the one that history describes.
 * A file that another program changed is refused, never quietly taken as a new beginning.
 */
import type { OneFileObjectKind } from "../../../common/one-file.ts";
import { ABSENT, type ByteToken, type PersistedIdentity } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { loadWithTexts, yamlCompat } from "../../../common/yaml.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { isValidObjectUid, OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import { oneFileObjectFamily } from "../../formats/one-file-families.ts";
import { tombstonePayloadPath } from "../../formats/tombstone-record.ts";
import type {
  MemberOf,
  PlannedEntry,
  PlannedEntryRename,
  PlannedOneFile,
  PlannedReidentify,
  PlannedSingleton,
} from "../../saving/cross-family-types.ts";
import { assessWriterRepresentability } from "../../singletons/writer-representability.ts";
import type { LifecyclePlan } from "../../saving/lifecycle-plans.ts";
import { ChangedOutside } from "../../saving/refusal-cause.ts";
import type { OccupancyTarget } from "../../world/occupancy/identity-occupancy.ts";
import type { Absent, EntityRevision, ObjectRef } from "../change-set-contract.ts";
import type { Baseline } from "../journal/revision-catch-up.ts";
import { getEntityRevision, type RevisionState, type RevisionTarget } from "../journal/revision-state.ts";
import { PAST_PARTICIPLE } from "../journal/revision-transitions.ts";
import {
  objectContent,
  type ObjectPlace,
  objectTarget,
  type RevisionContent,
  singletonContent,
  trackedSingletonTarget,
} from "./revision-targets.ts";
import {
  type MemberBase,
  type MemberFacts,
  type OperationDraft,
  type OutsideChange,
  refusal,
  type ReturnedObject,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";

export interface FactsContext {
  root: string;
  state: RevisionState;
  /** Undefined when the member takes whatever revision it is at. */
  base: MemberBase | undefined;
}

/** The functions of this module throw for a text from which no revision can be derived. */
export type Facts = MemberFacts | TrackedSaveRefusal;

// ---- Saves -------------------------------------------------------------------------------------------------

export function entryFacts(planned: PlannedEntry, context: FactsContext): Facts {
  const { relativePath: path, index, prepared } = planned;
  const uid = uidOf(prepared.identity);
  if (uid === null) {
    return refusal(
      "collaboration-ineligible",
      `${path}: the Entry has no valid object_uid, so it cannot be a revision target; identity is never minted by a save`,
      index,
    );
  }
  const place = { kind: "entry", type: prepared.type, id: prepared.id } as const;
  return saveFacts(planned, context, objectTarget(place, uid), prepared.currentBytes, (text) =>
    objectContent(place, text),
  );
}

export async function oneFileFacts(planned: PlannedOneFile, context: FactsContext): Promise<Facts> {
  const { relativePath: path, index, currentByteHash, proposedBytes } = planned;
  const { address } = planned.prepared;
  let current: string | null = null;
  if (currentByteHash !== ABSENT) {
    const read = await textStillAt(context.root, path, currentByteHash, index);
    if (typeof read !== "string") return read;
    const loss = lossInSaving(read, address.kind);
    if (loss !== null) return refusal("content-not-representable", `${path}: ${loss}`, index);
    current = read;
  }
  const uid = objectContent(address, current ?? proposedBytes).frontmatter[OBJECT_UID_FIELD];
  if (!isValidObjectUid(uid)) {
    return refusal(
      "collaboration-ineligible",
      `${path}: the object has no valid object_uid, so it cannot be a revision target`,
      index,
    );
  }
  return saveFacts(planned, context, objectTarget(address, uid), current, (text) =>
    objectContent(address, text),
  );
}

export function singletonFacts(planned: PlannedSingleton, context: FactsContext): Facts {
  const { singleton: family, priorRaw } = planned;
  return saveFacts(planned, context, trackedSingletonTarget(family), priorRaw, (text) =>
    singletonContent(family, text),
  );
}

function saveFacts(
  planned: PlannedEntry | PlannedOneFile | PlannedSingleton,
  { state, base }: FactsContext,
  target: RevisionTarget,
  currentText: string | null,
  contentOf: (text: string) => RevisionContent,
): Facts {
  const { relativePath: path, index, currentByteHash, proposedBytes, proposedByteHash } = planned;
  const before = currentText === null ? null : contentOf(currentText);
  const after = contentOf(proposedBytes);
  const known = getEntityRevision(state, target);
  if (!before && known?.tombstone && target.target_class === "object") {
    return refusal(
      "identity-occupied",
      `${path}: revision state already tracks object ${target.object_uid} at revision ${known.counter}, so a create cannot start its lineage. Nothing was written`,
    );
  }
  const outside = before && changedOutside(known, target, path, currentByteHash, index, () => before);
  if (outside) return outside;

  // What another program removed goes on from the revision it had.
  const parent = known?.counter ?? (before ? 0 : ABSENT);
  const replaced = known?.byteHash ?? currentByteHash;
  if (base !== undefined && base !== parent) {
    const detail = `${path} is at revision ${parent}, not the revision ${base} this intent was based on. Matching bytes do not make an old base current; the WHOLE intent is refused and nothing was written`;
    return staleBase(detail, index, base, parent);
  }
  return {
    drafts: [contentDraft(target, parent, replaced, proposedByteHash, after, [path])],
    entityRevision: parent === ABSENT ? 1 : parent + 1,
    ...(before && !known && { enrolment: baselineOf(target, currentByteHash, before) }),
    ...(target.target_class === "object" && {
      occupancy: occupancyOf(target, path, before ? "update" : "create"),
    }),
  };
}

/** The operation that creates a target, or supersedes its revision `parent`. */
export function contentDraft(
  target: RevisionTarget,
  parent: number | Absent,
  beforeByteHash: ByteToken,
  afterByteHash: ByteToken,
  { frontmatter, body, canonicalHash }: RevisionContent,
  paths: readonly string[],
) {
  return {
    type: parent === ABSENT ? "create" : "update",
    target,
    payload: { payload_class: "after-state", frontmatter, body },
    parentEntityRevision: parent,
    beforeByteHash,
    afterByteHash,
    canonicalHash,
    paths,
  } satisfies OperationDraft;
}

// ---- A new file name, a new identity -----------------------------------------------------------------------

/** The same object under another name: one update, judged against the old file. */
export async function trackRename(
  planned: PlannedEntryRename,
  { type, toId }: MemberOf<"entry-rename">,
  context: FactsContext,
): Promise<Facts> {
  const { index, fromPath, fromByteHash, relativePath, proposedBytes, proposedByteHash } = planned;
  const uid = uidOf(planned.identity);
  if (uid === null) {
    return refusal(
      "collaboration-ineligible",
      `${fromPath}: the Entry has no valid object_uid, so it cannot be a revision target; identity is never minted by a rename`,
      index,
    );
  }
  const place = { kind: "entry", type, id: toId } as const;
  const target = objectTarget(place, uid);
  const after = objectContent(place, proposedBytes);
  const live = await liveParent(context, target, place, fromPath, fromByteHash, index);
  if ("status" in live) return live;

  const { counter, ...enrolment } = live;
  return (
    baseRefusal(context, counter, fromPath, index) ?? {
      drafts: [
        contentDraft(target, counter, fromByteHash, proposedByteHash, after, [fromPath, relativePath]),
      ],
      entityRevision: counter + 1,
      ...enrolment,
      occupancy: occupancyOf(target, fromPath, "update"),
    }
  );
}

/** A copy enters history under its new identity, as it was found. The identity that it shared is not touched. */
export async function relabelFacts(
  planned: PlannedReidentify,
  { toUid }: MemberOf<"reidentify">,
  { root, state, base }: FactsContext,
  folderToType: FolderMap,
): Promise<Facts> {
  const { relativePath: path, index, currentByteHash, proposedBytes, proposedByteHash } = planned;
  const place = planned.oneFileObject ?? entryPlaceOf(path, folderToType);
  if (!place) return refusal("invalid-intent", `${path} is not a one-file object`, index);
  const current = await textStillAt(root, path, currentByteHash, index);
  if (typeof current !== "string") return current;
  // No set could say what a file holds that is not UTF-8 text. With its own identity it is as new to history as before.
  if (planned.writes.some((write) => write.proposedByteHash !== proposedByteHash)) {
    return { drafts: [], entityRevision: null };
  }

  // No writer of its family touches the file, so it may be one that none could write.
  const before = objectContent(place, current);
  const after = objectContent(place, proposedBytes);
  if (before.canonicalHash !== after.canonicalHash) {
    return refusal(
      "invalid-intent",
      `${path}: giving the file its own identity would change more than its identity. Nothing was written`,
      index,
    );
  }
  const target = objectTarget(place, toUid);
  if (getEntityRevision(state, target)) {
    return refusal(
      "identity-occupied",
      `${path}: the new identity already has recorded history, so it cannot be given to this file. Nothing was written`,
    );
  }
  if (base !== undefined && base !== 0) {
    return staleBase(
      `${path} enters history at revision 0, not ${base}. Nothing was written`,
      index,
      base,
      0,
    );
  }
  return {
    drafts: [contentDraft(target, 0, currentByteHash, proposedByteHash, after, [path])],
    entityRevision: 1,
    enrolment: baselineOf(target, currentByteHash, before),
    occupancy: occupancyOf(target, path, "create"),
  };
}

function entryPlaceOf(path: string, folderToType: FolderMap): ObjectPlace | null {
  const split = splitRelativePath(path);
  if (!split || !Object.hasOwn(folderToType, split.folder)) return null;
  return { kind: "entry", type: folderToType[split.folder]!, id: split.id };
}

// ---- To the Bin and back -----------------------------------------------------------------------------------

export async function trackLifecycle(
  plan: LifecyclePlan,
  index: number,
  context: FactsContext,
): Promise<Facts> {
  const { action, activePath: path, tombstoneUid, objectUid, contentHash } = plan;
  // History can say nothing of what has no identity, such as a file whose head is damaged, nor of what is no text. Such a
  // file comes and goes beside it, and so does what an older version removed without a record. Once it is back and has an
  // identity, history learns of it.
  if (!isText(plan)) return { drafts: [], entityRevision: null };
  const place = plan.address ?? { kind: "entry" as const, type: plan.entryType, id: plan.entryId };
  if (tombstoneUid === null || !isValidObjectUid(objectUid)) {
    return { drafts: [], entityRevision: null, ...(action === "restore" && { returned: { place, path } }) };
  }
  const target = objectTarget(place, objectUid);
  const gone = getEntityRevision(context.state, target)?.tombstone;
  // Another computer's removal of it was deleted for good already, and history has no more to say.
  if (action === "purge" && gone !== undefined && gone !== "trash")
    return { drafts: [], entityRevision: null };
  const found =
    action === "trash" || action === "delete"
      ? await liveParent(context, target, place, path, plan.activeBefore, index)
      : await trashedParent(context, target, place, plan, tombstoneUid, index);
  if ("status" in found) return found;
  const { counter, ...enrolment } = found;
  const stale = baseRefusal(context, counter, path, index);
  if (stale) return stale;

  const keptPath = () => tombstonePayloadPath(tombstoneUid, path);
  const facts = { entityRevision: counter + 1, ...enrolment };
  if (action === "restore") {
    const restored = objectContent(place, plan.activeAfterBytes);
    const draft = contentDraft(target, counter, ABSENT, contentHash, restored, [path, keptPath()]);
    const occupancy = { ...occupancyOf(target, path, "restore"), tombstoneUid };
    return { ...facts, drafts: [{ ...draft, type: action }], occupancy };
  }
  const removed = action === "purge" ? contentHash : plan.activeBefore;
  const paths = action === "delete" ? [path] : action === "trash" ? [path, keptPath()] : [keptPath()];
  return { ...facts, drafts: [removalDraft(action, target, counter, removed, paths)] };
}

/** Only then do the raw bytes, by which the Bin moves a file, have the token of its text. */
function isText({ writes, contentHash }: LifecyclePlan): boolean {
  const hashes = writes.flatMap(({ rawBytes, opaqueSource, currentByteHash, proposedByteHash }) =>
    rawBytes || opaqueSource !== undefined ? [currentByteHash, proposedByteHash] : [],
  );
  return hashes.every((hash) => hash === ABSENT || hash === contentHash);
}

function removalDraft(
  type: "trash" | "delete" | "purge",
  target: ObjectRef,
  parent: number,
  beforeByteHash: ByteToken,
  paths: readonly string[],
): OperationDraft {
  return {
    type,
    target,
    payload: { payload_class: "tombstone" },
    parentEntityRevision: parent,
    beforeByteHash,
    afterByteHash: ABSENT,
    paths,
  };
}

type Parent = { counter: number; enrolment?: Baseline } | TrackedSaveRefusal;

/** The revision of a file that is about to leave its path. */
async function liveParent(
  { root, state }: FactsContext,
  target: ObjectRef,
  place: ObjectPlace,
  path: string,
  token: ByteToken,
  index: number,
): Promise<Parent> {
  const known = getEntityRevision(state, target);
  if (known && !known.tombstone && known.byteHash === token) return { counter: known.counter };
  const text = await textStillAt(root, path, token, index);
  if (typeof text !== "string") return text;
  const content = () => objectContent(place, text);
  return (
    changedOutside(known, target, path, token, index, content) ?? {
      counter: 0,
      enrolment: baselineOf(target, token, content()),
    }
  );
}

async function trashedParent(
  { root, state }: FactsContext,
  target: ObjectRef,
  place: ObjectPlace,
  { action, activePath: path, contentHash }: LifecyclePlan,
  tombstoneUid: string,
  index: number,
): Promise<Parent> {
  const known = getEntityRevision(state, target);
  if (known?.tombstone === "trash" && known.byteHash === contentHash) return { counter: known.counter };
  const refused = known
    ? refusalOfOutsideChange(
        path,
        `${path}: the tracked revision is ${known.tombstone ?? "live"} over ${known.byteHash}, not the trashed content this ${action} preserves; nothing was written`,
        index,
      )
    : refusal(
        "tracking-not-available-for-intent",
        `${path}: this removal was not recorded by lineage, so there is no tracked tombstone for a ${action} to supersede`,
        index,
      );
  const keptPath = tombstonePayloadPath(tombstoneUid, path);
  const isGoneForGood = known?.tombstone !== undefined && known.tombstone !== "trash";
  const kept = isGoneForGood ? null : await readEntryFile(root, keptPath);
  if (kept === null || entryByteHash(kept) !== contentHash) return refused;

  // Removed before the history began, or in a part of it that was lost.
  const content = objectContent(place, kept);
  if (known?.tombstone) {
    return { ...refused, outside: [{ draft: returnDraft(target, known, contentHash, content, keptPath) }] };
  }
  if (known && known.byteHash !== contentHash) {
    const draft = contentDraft(target, known.counter, known.byteHash, contentHash, content, [keptPath]);
    return { ...refused, outside: [{ draft }] };
  }
  const draft = removalDraft("trash", target, known?.counter ?? 0, contentHash, [keptPath]);
  return {
    ...refused,
    outside: [{ draft, ...(!known && { enrolment: baselineOf(target, contentHash, content) }) }],
  };
}

// ---- Shared ------------------------------------------------------------------------------------------------

/** For a file that is on disk with this token. */
function changedOutside(
  known: EntityRevision | null,
  target: RevisionTarget,
  path: string,
  token: ByteToken,
  index: number,
  contentNow: () => RevisionContent,
): TrackedSaveRefusal | null {
  if (!known || (!known.tombstone && known.byteHash === token)) return null;
  const refuse = (what: string) =>
    refusalOfOutsideChange(path, `${what}; nothing was written and nothing re-baselined`, index);
  if (known.tombstone) {
    const refused = refuse(
      `${path} is live on disk, but its tracked revision is ${PAST_PARTICIPLE[known.tombstone]}`,
    );
    if (known.tombstone !== "trash") {
      return target.target_class === "object"
        ? { ...refused, spent: { path, objectUid: target.object_uid } }
        : refused;
    }
    return { ...refused, outside: [{ draft: returnDraft(target, known, token, contentNow(), path) }] };
  }
  return {
    ...refuse(`${path}: the bytes on disk are not the bytes its tracked revision describes`),
    outside: [{ draft: contentDraft(target, known.counter, known.byteHash, token, contentNow(), [path]) }],
  };
}

function refusalOfOutsideChange(path: string, detail: string, index: number): TrackedSaveRefusal {
  return { ...refusal("external-disk-change", detail, index), cause: new ChangedOutside(path) };
}

/**
 * For an object that came back from the Bin in a part of the history that was lost. It came back as it had been removed;
 * what was written in it since is found next, as a change of its own.
 */
function returnDraft(
  target: RevisionTarget,
  { counter, byteHash, canonicalHash }: EntityRevision,
  token: ByteToken,
  now: RevisionContent,
  path: string,
): OperationDraft {
  const returned = byteHash === token ? now : { ...now, canonicalHash };
  return { ...contentDraft(target, counter, ABSENT, byteHash, returned, [path]), type: "restore" };
}

/** An object that was in the Bin before it had this identity: how it left, and how it came back. */
export function earlierReturn(
  { place, path }: ReturnedObject,
  text: string,
  state: RevisionState,
): [removal: OutsideChange, restore: OutsideChange] | null {
  const content = objectContent(place, text);
  const uid = content.frontmatter[OBJECT_UID_FIELD];
  const target = isValidObjectUid(uid) ? objectTarget(place, uid) : null;
  if (!target || getEntityRevision(state, target)) return null;
  const token = entryByteHash(text);
  const removed = { counter: 1, byteHash: token, canonicalHash: content.canonicalHash };
  return [
    { draft: removalDraft("trash", target, 0, token, [path]), enrolment: baselineOf(target, token, content) },
    { draft: returnDraft(target, removed, token, content, path) },
  ];
}

function baseRefusal({ base }: FactsContext, counter: number, path: string, index: number) {
  if (base === undefined || base === counter) return null;
  const detail = `${path} is at revision ${counter}, not the revision ${base} this intent was based on. The WHOLE intent is refused and nothing was written`;
  return staleBase(detail, index, base, counter);
}

function staleBase(
  detail: string,
  index: number,
  expected: MemberBase,
  actual: MemberBase,
): TrackedSaveRefusal {
  return { ...refusal("revision-stale", detail, index), expected, actual };
}

async function textStillAt(
  root: string,
  path: string,
  token: ByteToken,
  index: number,
): Promise<string | TrackedSaveRefusal> {
  let text: string | null;
  try {
    text = await readEntryFile(root, path);
  } catch (error) {
    return refusal("unreadable-target", `${path}: ${messageOf(error)}`, index);
  }
  if (text !== null && entryByteHash(text) === token) return text;
  return refusal(
    "editor-stale",
    `${path} changed on disk while this intent was being planned. Nothing was written`,
    index,
  );
}

/** What the family's writer would drop or alter in this file unasked; null when nothing. */
function lossInSaving(text: string, kind: OneFileObjectKind): string | null {
  const { roundTrip, domain, textKeys } = oneFileObjectFamily(kind);
  // A name that a person wrote without quotes only gains them, and that is no loss.
  const quoted = textKeys.size > 0 ? yamlCompat.dump(loadWithTexts(text, textKeys)) : text;
  const verdict = assessWriterRepresentability(quoted, kind, roundTrip, domain);
  return verdict.representable ? null : verdict.detail;
}

function uidOf(identity: PersistedIdentity): string | null {
  return identity.state === "present" && isValidObjectUid(identity.value) ? identity.value : null;
}

function baselineOf(
  target: RevisionTarget,
  byteHash: ByteToken,
  { canonicalHash }: RevisionContent,
): Baseline {
  return { target, byteHash, canonicalHash };
}

function occupancyOf(target: ObjectRef, relativePath: string, operation: OccupancyTarget["operation"]) {
  return { objectUid: target.object_uid, relativePath, kind: target.object_kind, operation };
}
