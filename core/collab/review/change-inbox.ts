// Builds the inbox from delivered proposals. A proposal supplies the collaborator's side only; the owner's side is
// asked of the caller. Nothing here throws: what cannot be understood is blocked with a reason, and the rest is built.

import type { AssetRecord } from "../../../common/assets.ts";
import {
  isInPlace,
  type ObjectChange,
  type ReviewableChangeSet,
  type SetCounts,
} from "../../../common/collab/change-review.ts";
import { UNRESOLVED_COLLABORATOR_NAME } from "../../../common/collab/membership.ts";
import type { ObjectState, ProposedChangeSet, ProposedObject } from "../../../common/collab/proposals.ts";
import { groupBy } from "../../../common/groups.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import { isFilledText, isMapping, isText, ownValue } from "../../../common/unknown-values.ts";
import { deriveCoupling, UNRESOLVED_COUPLING } from "./proposal-coupling.ts";
import { withFilesInPlace } from "./sent-files.ts";
import {
  blockedObject,
  compareObject,
  type ComparisonInput,
  type ComparisonOptions,
  DELETION_REASON,
  fieldsToApply,
  hasBlockedFields,
  namesOf,
} from "./three-way-comparison.ts";
import { holdsWordsOf } from "../../../common/collab/held-words.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

const ABSENT_BECAUSE = {
  namesake: {
    reason:
      "your entry of this name has another identity, so Tavro cannot confirm that the change is about it",
    heldBecause: "gone",
  },
  "never-had": {
    reason: "your world never had this entry: its author made it, and did not say so",
    heldBecause: "unmarked",
  },
} as const;

export type LocalRead =
  | {
      state: "absent";
      /** Another entry has its name, or the same one by another identity; or the world never had it. */
      because?: keyof typeof ABSENT_BECAUSE;
    }
  | { state: "present"; entry: ObjectState; byteHash?: ByteToken }
  /** Never the same as absent: a change applied over it could overwrite something real. */
  | { state: "unreadable"; reason: string };

export type ResolveLocal = (objectUid: string) => LocalRead;

/** What the proposals of one author brought to each entry. */
type Brought = ReadonlyMap<string, readonly { timestamp: string; values: readonly unknown[] }[]>;

interface InboxOptions extends ComparisonOptions {
  /** By the author of the proposal. */
  brought?: Brought;
}

type Reviewed = Omit<ObjectChange, "offeredFields">;

export function presentOrAbsent(entry: ObjectState | null | undefined, byteHash?: ByteToken): LocalRead {
  return entry
    ? { state: "present", entry, ...(byteHash !== undefined && { byteHash }) }
    : { state: "absent" };
}

/** Newest first, whatever order the service chose. A proposal that came twice is reviewed once. */
export function buildInbox(
  proposed: readonly ProposedChangeSet[],
  resolveLocal: ResolveLocal,
  /** `assets` are the files that the owner's world holds. */
  { assets = [], ...options }: ComparisonOptions & { assets?: readonly AssetRecord[] } = {},
): ReviewableChangeSet[] {
  const firsts = new Map<string, ProposedChangeSet>();
  for (const set of proposed) if (!firsts.has(set.changesetUid)) firsts.set(set.changesetUid, set);
  return [...groupBy([...firsts.values()], ({ author }) => author).values()]
    .flatMap((ofAuthor) => {
      const sets = withFilesInPlace(ofAuthor, resolveLocal, assets);
      const brought = broughtBy(sets);
      return sets.map((set) => buildReviewableChangeSet(set, resolveLocal, { ...options, brought }));
    })
    .sort((a, b) => byCodeUnits(b.timestamp, a.timestamp) || byCodeUnits(a.changeset_uid, b.changeset_uid));
}

/** What it only left as it was is not its author's. */
function broughtValues(object: ProposedObject): unknown[] {
  if (describeMalformed(object) !== null) return [];
  const { base, proposed } = object;
  const valuesOf = (state: ObjectState | null) =>
    state ? [state.body, ...Object.values(state.frontmatter)] : [];
  const before = new Set(valuesOf(base));
  return valuesOf(proposed).filter((value) => !before.has(value));
}

function broughtBy(sets: readonly ProposedChangeSet[]): Brought {
  const all = sets.flatMap(({ timestamp, objects }) =>
    objects.map((object) => ({ object, timestamp, values: broughtValues(object) })),
  );
  return groupBy(all, ({ object }) => object.objectUid);
}

/**
 * Whoever proposes again before the owner has decided goes on from their own text. So an owner who took the earlier one can
 * take the later one over it, and who took the later one has both: the earlier one would only take the later words away.
 */
function relationToOwn({ timestamp }: ProposedChangeSet, object: ProposedObject, ofAuthor: Brought) {
  const toEntry = ofAuthor.get(object.objectUid) ?? [];
  const earlier = new Set(toEntry.flatMap((one) => (one.timestamp < timestamp ? one.values : [])));
  const later = new Set(toEntry.flatMap((one) => (one.timestamp > timestamp ? one.values : [])));
  const brought = new Set(broughtValues(object));
  const holds = (text: unknown, part: unknown) => isText(text) && isText(part) && holdsWordsOf(text, part);
  return {
    goesOnFrom: (local: unknown, proposed: unknown) =>
      earlier.has(local) && brought.has(proposed) && holds(proposed, local),
    isHeldBy: (local: unknown, proposed: unknown) => later.has(local) && holds(local, proposed),
  };
}

/** What the proposal started from, with what the owner has taken of the same author since. */
function withTaken(
  base: ObjectState,
  local: ObjectState,
  proposed: ObjectState,
  goesOnFrom: (local: unknown, proposed: unknown) => boolean,
): ObjectState {
  const taken = Object.entries(local.frontmatter).filter(([key, value]) =>
    goesOnFrom(value, ownValue(proposed.frontmatter, key)),
  );
  return {
    frontmatter: { ...base.frontmatter, ...Object.fromEntries(taken) },
    body: goesOnFrom(local.body, proposed.body) ? local.body : base.body,
  };
}

export function buildReviewableChangeSet(
  proposed: ProposedChangeSet,
  resolveLocal: ResolveLocal,
  options: InboxOptions = {},
): ReviewableChangeSet {
  const compared = proposed.objects.map((object) => {
    const { goesOnFrom, isHeldBy } = relationToOwn(proposed, object, options.brought ?? new Map());
    const rules: ComparisonOptions = {
      blocked: defaultBlockedCheck,
      meansTheSame: isHeldBy,
      ...options,
    };
    return reviewObject(object, resolveLocal, rules, goesOnFrom);
  });
  const reviewed = withCauses(heldWithTheirCauses(heldWithoutFiles(compared, proposed)));
  const objects = reviewed.map((object) => ({
    ...object,
    offeredFields: namesOf(fieldsToApply(object)),
  }));
  const counts = computeSetCounts(objects);
  const { note, authorRole, authorErased, binaries, aiAssisted } = proposed;
  // Member by member, so that nothing else of a proposal reaches the page.
  return {
    changeset_uid: proposed.changesetUid,
    schema_version: 1,
    world_uid: "",
    intent: proposed.intent,
    source: { class: "user", subsystem: "vodeziz-eviz" },
    author: proposed.author,
    authorName: (!authorErased && proposed.authorName) || UNRESOLVED_COLLABORATOR_NAME,
    timestamp: proposed.timestamp,
    objects,
    ...counts,
    hasConflict: counts.conflictCount > 0,
    ...(note !== undefined && { note }),
    ...(authorRole !== undefined && { authorRole }),
    ...(authorErased === true && { authorErased }),
    ...(binaries !== undefined && binaries.length > 0 && { binaries: binaries.map((file) => ({ ...file })) }),
    ...(aiAssisted !== undefined && { aiAssisted }),
  };
}

function reviewObject(
  object: ProposedObject,
  resolveLocal: ResolveLocal,
  rules: ComparisonOptions,
  goesOnFrom: (local: unknown, proposed: unknown) => boolean,
): Reviewed {
  const malformed = describeMalformed(object);
  if (malformed !== null) return blockedObject(object, malformed);
  const read = resolveLocal(object.objectUid);
  if (read.state === "unreadable") {
    return blockedObject(
      object,
      `your copy of this entry could not be read, so Tavro will not change it (${read.reason})`,
      "unreadable",
    );
  }
  const { objectUid, label, objectKind, proposed, causedByObjectUid, descendants } = object;
  const local = read.state === "present" ? read.entry : null;
  const base =
    object.base && local && proposed ? withTaken(object.base, local, proposed, goesOnFrom) : object.base;
  // What is proposed as new is expected to be absent.
  if (base !== null && read.state === "absent" && read.because) {
    const { reason, heldBecause } = ABSENT_BECAUSE[read.because];
    return blockedObject(object, reason, heldBecause);
  }
  return {
    ...compareObject({ objectUid, label, objectKind, base, local, proposed }, rules),
    ...(read.state === "present" && read.byteHash !== undefined && { reviewedByteHash: read.byteHash }),
    ...(causedByObjectUid !== undefined && { causedByObjectUid }),
    ...(descendants !== undefined && { descendants }),
  };
}

/** The delivery boundary refuses these already; this is for every other source. */
export function describeMalformed({ objectUid, base, proposed }: ProposedObject): string | null {
  if (!isFilledText(objectUid)) return "this change does not say which entry it is about";
  if (!isNullOrState(base)) return "this change carries an unreadable description of the original entry";
  if (!isNullOrState(proposed)) return "this change carries an unreadable description of the proposed entry";
  return null;
}

function isNullOrState(value: unknown): boolean {
  return value === null || (isMapping(value) && isText(value["body"]) && isMapping(value["frontmatter"]));
}

export function defaultBlockedCheck({ proposed, objectKind }: ComparisonInput): string | null {
  if (proposed === null) return DELETION_REASON;
  if (objectKind === "schema") return "entry type changes during collaboration are not settled yet";
  if (objectKind === "asset" || objectKind === "image") {
    return "shared files are not part of this first Vodeziz’ Eviz slice";
  }
  return null;
}

/** They can be read, but nothing is accepted together with files that nobody has seen. */
function heldWithoutFiles(objects: Reviewed[], { filesProblem }: ProposedChangeSet): Reviewed[] {
  if (filesProblem === undefined) return objects;
  const reason = `the files of this change could not be fetched: ${filesProblem}`;
  return objects.map((object) => ({ ...object, disposition: "blocked", reason, heldBecause: "files" }));
}

function heldWithTheirCauses(objects: Reviewed[]): Reviewed[] {
  const undecided = new Set<string | undefined>(
    objects
      .filter(({ disposition }) => disposition === "conflicted" || disposition === "blocked")
      .map(({ objectUid }) => objectUid),
  );
  undecided.delete(undefined);
  const reason = "this follows from another change in this set that still needs a decision";
  return objects.map((object) =>
    object.disposition === "pending" && !isInPlace(object) && undecided.has(object.causedByObjectUid)
      ? { ...object, disposition: "blocked", reason }
      : object,
  );
}

function withCauses(objects: Reviewed[]): Reviewed[] {
  const coupling = deriveCoupling(objects);
  return objects.map((object) => {
    if (!coupling.ok) return { ...object, disposition: "blocked", reason: UNRESOLVED_COUPLING };
    const causes = coupling.dependantsOf.get(object.objectUid);
    return causes ? { ...object, causes: [...causes] } : object;
  });
}

/** An object with a held field counts as blocked, so that taking all that is safe never leaves part of one behind. */
export function computeSetCounts(objects: readonly Reviewed[]): SetCounts {
  const counts = { safeCount: 0, conflictCount: 0, blockedCount: 0 };
  for (const object of objects) {
    const isPending = object.disposition === "pending";
    if (object.disposition === "conflicted") counts.conflictCount += 1;
    else if (object.disposition === "blocked" || (isPending && hasBlockedFields(object)))
      counts.blockedCount += 1;
    else if (isPending && fieldsToApply(object).length > 0) counts.safeCount += 1;
  }
  return counts;
}
