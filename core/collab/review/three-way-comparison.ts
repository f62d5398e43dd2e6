// What the owner is asked to accept: an entry as the collaborator found it, as the owner has it, and as it is proposed.
// The comparison never guesses. It merges no text, takes no two spellings for one value (line ends apart), and lets no
// proposal rename, move, delete or re-identify an entry. What the screen offers and what a save writes both come from here.

import {
  BODY_FIELD,
  type ComparedObject,
  type FieldChange,
  fieldKeyOf,
  fieldNameOf,
  type HoldCause,
  type Overlap,
} from "../../../common/collab/change-review.ts";
import type { ObjectState } from "../../../common/collab/proposals.ts";
import { counted } from "../../../common/display-words.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { normaliseLineEndings } from "../../formats/canonical-hash.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { DEFAULT_MERGE_POLICY, type MergePolicy } from "./merge-policy.ts";

export interface ComparisonInput {
  objectUid: string;
  label: string;
  objectKind: string;
  /** Null claims that the entry did not exist. */
  base: ObjectState | null;
  /** From the owner's own files; null when they have none. */
  local: ObjectState | null;
  /** Null asks for a deletion. */
  proposed: ObjectState | null;
  /** The type under which the owner's copy was loaded. Its `type` key may be an ordinary field. */
  localEntryType?: string;
  /** The name of the file that holds the owner's copy. */
  localEntryId?: string;
}

export interface ComparisonOptions {
  policy?: MergePolicy;
  /** Answers why the object cannot be taken at all, or null. */
  blocked?: (input: ComparisonInput) => string | null;
  /** Whether the entry's own type has an ordinary field of that name. Otherwise `type` says in which folder it lies. */
  hasTypeField?: (objectUid: string) => boolean;
  /** For two values that differ as they are written. */
  meansTheSame?: (local: unknown, proposed: unknown) => boolean;
}

const STRUCTURALLY_COUPLED_FIELDS = [
  "relationships",
  "members",
  "parents",
  "children",
  "images",
  OBJECT_UID_FIELD,
  "id",
];

export const DELETION_REASON = "this change deletes an entry, which Tavro cannot review yet";

const CONFLICT_REASONS: Record<FieldChange["kind"], string> = {
  body: "you both rewrote this text, and V1 never merges overlapping prose",
  structural: "you both changed this, and its meaning depends on other entries",
  scalar: "you both changed this field to different values",
};

// ---- Fields ------------------------------------------------------------------------------------------------

export function fieldKindOf(field: string): FieldChange["kind"] {
  if (field === BODY_FIELD) return "body";
  return STRUCTURALLY_COUPLED_FIELDS.includes(field) ? "structural" : "scalar";
}

export function classifyOverlap(base: unknown, local: unknown, proposed: unknown): Overlap {
  const theirsMoved = !isSame(proposed, base);
  const localMoved = !isSame(local, base);
  if (!theirsMoved && !localMoved) return "untouched";
  if (isSame(proposed, local)) return "same-value";
  if (theirsMoved && localMoved) return "both-changed";
  return theirsMoved ? "only-theirs" : "only-local";
}

function isSame(a: unknown, b: unknown): boolean {
  // Prose can be long, and need not be written out to be compared.
  if (typeof a === "string" && typeof b === "string") return a === b;
  return JSON.stringify(a) === JSON.stringify(b);
}

export function compareObjectFields(
  input: ComparisonInput,
  { hasTypeField = () => false, meansTheSame = () => false }: ComparisonOptions = {},
): FieldChange[] {
  const sides = [input.base, input.local, input.proposed];
  const keys = new Set(sides.flatMap((side) => Object.keys(side?.frontmatter ?? {}).map(fieldNameOf)));
  if (input.base !== null) {
    // It says where a new entry goes and is never stored: in an edit it would be offered again after every acceptance.
    keys.delete("entry_type");
    // Nobody writes it. An entry that the owner merely saved again would be a conflict.
    keys.delete("updated");
  }

  /** The entry's file name and its folder. */
  const locationFields = hasTypeField(input.objectUid) ? ["id"] : ["id", "type"];
  return [BODY_FIELD, ...[...keys].sort()].flatMap((field) => {
    const [base, local, proposed] = sides.map((side) => valueOf(side, field, input.local));
    const written = classifyOverlap(base, local, proposed);
    if (written === "untouched") return [];
    const overlap = written === "both-changed" && meansTheSame(local, proposed) ? "same-value" : written;
    const kind = fieldKindOf(field);
    const isRelocation = locationFields.includes(field) && (base !== undefined || local !== undefined);
    return {
      field,
      kind,
      ...(base !== undefined && { base }),
      ...(local !== undefined && { local }),
      ...(proposed !== undefined && { proposed }),
      overlap,
      ...judgeField(overlap, kind, { isRelocation }),
    };
  });
}

function valueOf(state: ObjectState | null, field: string, owners: ObjectState | null): unknown {
  if (state === null) return undefined;
  if (field === BODY_FIELD) return owners ? withLineEndsOf(owners.body, state.body) : state.body;
  return ownValue(state.frontmatter, fieldKeyOf(field));
}

/** A copy that has been through Windows or git may have others, and nobody sees or means the difference. */
function withLineEndsOf(model: string, text: string): string {
  const plain = normaliseLineEndings(text);
  return model.includes("\r\n") ? plain.replaceAll("\n", "\r\n") : plain;
}

function judgeField(
  overlap: FieldChange["overlap"],
  kind: FieldChange["kind"],
  { isRelocation }: { isRelocation: boolean },
): Pick<FieldChange, "disposition" | "reason" | "heldBecause"> {
  if (overlap === "same-value") return { disposition: "accepted" };
  // The proposal merely carries the old value, and taking it would undo the owner's own edit.
  if (overlap === "only-local") {
    return {
      disposition: "rejected",
      reason: "the collaborator did not change this field; your version stands",
    };
  }
  if (isRelocation) {
    return {
      disposition: "blocked",
      reason: "renaming or moving an entry is not something Tavro can accept yet",
      heldBecause: "relocation",
    };
  }
  return overlap === "only-theirs"
    ? { disposition: "pending" }
    : { disposition: "conflicted", reason: CONFLICT_REASONS[kind] };
}

// ---- One object --------------------------------------------------------------------------------------------

export function blockedObject(
  { objectUid, label, objectKind }: Pick<ComparedObject, "objectUid" | "label" | "objectKind">,
  reason: string,
  heldBecause?: HoldCause,
): ComparedObject {
  const object = { objectUid, label, objectKind, ...(heldBecause && { heldBecause }) };
  return { ...object, changeKind: "blocked", fields: [], disposition: "blocked", reason };
}

/** Blocked comes before conflicted, and that before what the policy says. */
export function compareObject(input: ComparisonInput, options: ComparisonOptions = {}): ComparedObject {
  const refusal = options.blocked?.(input) ?? wholeRefusal(input);
  if (refusal !== null) {
    return blockedObject(input, refusal, input.proposed === null ? "deletion" : undefined);
  }

  const isNew = input.base === null;
  // Every field that it had would seem to be a change of the owner's.
  if (!isNew && input.local === null) {
    return blockedObject(input, "this entry is no longer in your world", "gone");
  }
  const fields = compareObjectFields(input, options).map((field) =>
    isNew ? withoutChosenIdentity(field) : field,
  );
  const identity = fields.find(({ field }) => field === OBJECT_UID_FIELD);
  if (!isNew && identity && identity.overlap !== "same-value") {
    // Its other fields may belong to another entry, so none of them is offered.
    const reason =
      identity.local === undefined
        ? "this entry has no identity of its own yet, and a collaborator may not assign one"
        : "this change carries a different entry identity, so Tavro cannot confirm it is about this entry";
    return { ...blockedObject(input, reason), fields };
  }

  const { objectUid, label, objectKind } = input;
  const compared = { objectUid, label, objectKind, changeKind: isNew ? "new" : "edited", fields } as const;
  const conflicts = fields.filter(({ disposition }) => disposition === "conflicted").length;
  if (conflicts > 0) {
    const reason = `${counted(conflicts, "field")} you both changed`;
    return { ...compared, disposition: "conflicted", reason };
  }
  const moved = new Set(fields.map(({ overlap }) => overlap));
  const isDisjoint = moved.has("only-theirs") && moved.has("only-local");
  const { policy = DEFAULT_MERGE_POLICY } = options;
  const reason = fields.find(({ disposition }) => disposition === "blocked")?.reason;
  return {
    ...compared,
    disposition: isDisjoint ? policy.disjointObjectDisposition(fields) : "pending",
    ...(reason !== undefined && { reason }),
  };
}

function wholeRefusal({ base, local, proposed }: ComparisonInput): string | null {
  if (proposed === null) return DELETION_REASON;
  return base === null && local !== null
    ? "this proposes creating an entry that already exists in your world"
    : null;
}

function withoutChosenIdentity(field: FieldChange): FieldChange {
  if (field.field !== OBJECT_UID_FIELD) return field;
  const reason = "a collaborator may not choose a new entry’s identity; Tavro assigns one when you accept";
  return { ...field, disposition: "blocked", reason };
}

// ---- What a decision writes --------------------------------------------------------------------------------

export function hasBlockedFields(change: ComparedObject): boolean {
  return change.fields.some(({ disposition }) => disposition === "blocked");
}

/** Says what is allowed and not what is refused, so that a disposition added later is not written by default. */
export function fieldsToApply(change: ComparedObject): FieldChange[] {
  if (change.disposition === "blocked" || change.disposition === "conflicted") return [];
  return change.fields.filter(isTheirsAlone);
}

/** All that the collaborator changed of a conflicted entry. What only the owner changed stays the owner's. */
export function fieldsToTakeTheirs(change: ComparedObject): FieldChange[] {
  if (change.disposition !== "conflicted") return [];
  return change.fields.filter(
    (field) =>
      isTheirsAlone(field) || (field.overlap === "both-changed" && field.disposition === "conflicted"),
  );
}

function isTheirsAlone({ overlap, disposition }: FieldChange): boolean {
  return overlap === "only-theirs" && disposition === "pending";
}

/** All that the collaborator changed and the owner's copy does not have. */
export function fieldsMissing({ fields }: ComparedObject): FieldChange[] {
  return fields.filter(({ overlap }) => overlap === "only-theirs" || overlap === "both-changed");
}

/** What the collaborator changed and the owner's copy says as well. */
export function fieldsInPlace({ fields }: ComparedObject): FieldChange[] {
  return fields.filter(({ overlap }) => overlap === "same-value");
}

export function namesOf(fields: readonly FieldChange[]): string[] {
  return fields.map(({ field }) => field);
}

/** A key that the collaborator removed is removed, never written as null. */
export function projectFields(from: ObjectState, fields: readonly FieldChange[]): ObjectState {
  const frontmatter = new Map(Object.entries(from.frontmatter));
  let { body } = from;
  for (const { field, proposed } of fields) {
    if (field === BODY_FIELD) body = typeof proposed === "string" ? proposed : "";
    else if (proposed === undefined) frontmatter.delete(fieldKeyOf(field));
    else frontmatter.set(fieldKeyOf(field), proposed);
  }
  return { frontmatter: Object.fromEntries(frontmatter), body };
}

/** What an accept would write; null when that is nothing. */
export function projectAcceptedState(
  input: ComparisonInput,
  change: ComparedObject,
  selectedFields?: readonly string[],
): ObjectState | null {
  const fields = fieldsToApply(change).filter(({ field }) => selectedFields?.includes(field) ?? true);
  const start =
    input.local ?? input.proposed ?? (change.changeKind === "new" ? { frontmatter: {}, body: "" } : null);
  return fields.length === 0 || start === null ? null : projectFields(start, fields);
}
