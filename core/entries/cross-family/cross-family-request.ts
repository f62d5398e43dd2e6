/*
 * Reads an intent that a page sent. Shape alone is checked here, and only known fields are carried on: what may come
 * from the core alone (the bytes of an earlier version, a file to copy) cannot arrive this way. Whether the intent makes
 * sense is judged afterwards, for every intent alike.
 */
import {
  isListItemList,
  MAX_TOMBSTONE_EXTRA_BYTES,
  MAX_TRASH_KEY_LENGTH,
  MAX_TRASH_LABEL_LENGTH,
  WORLD_TRASH_KINDS,
  type OneFileMember,
  type PageCrossFamilyMember,
} from "../../../common/cross-family.ts";
import type { OneFileIntentRequest } from "../../../common/one-file.ts";
import { isMapping, isText, shown } from "../../../common/unknown-values.ts";
import type { CrossFamilyIntent } from "../../saving/cross-family-types.ts";

/**
 * Turns untyped data into a CrossFamilyIntent, or answers the first thing that is wrong with it.
 * readCrossFamilyIntentRequest checks the outer fields and hands each member to readMember, which
 * checks what all families share and then lets the family's entry in READERS pick out its own
 * fields. A reader answers either a fresh object or a string, and that string travels back up as
 * the error, so one bad member refuses the whole intent. A request of the one-file kind, already
 * typed, reaches the same form by its own conversion at the end.
 */
type Fields = Readonly<Record<string, unknown>>;

/** A member's own fields, or what is wrong with them. */
type Reading = Fields | string;

export function readCrossFamilyIntentRequest(raw: unknown): CrossFamilyIntent | { error: string } {
  if (!isMapping(raw)) return { error: "no intent was described" };
  // Presence alone refuses, whatever the value: `{ origin: null }` fails too. Other unknown fields
  // at this level are not refused but left behind, because the answer is built from intent,
  // subsystem and members alone.
  for (const field of ["origin", "source", "author"]) {
    if (field in raw) {
      return { error: `'${field}' cannot be supplied: an intent is always the local user's action` };
    }
  }
  const { intent, subsystem, members } = raw;
  if (typeof intent !== "string" || typeof subsystem !== "string") {
    return { error: "every intent states its action and subsystem" };
  }
  if (!Array.isArray(members) || members.length === 0) {
    return { error: "an intent carries at least one member" };
  }
  const read: PageCrossFamilyMember[] = [];
  for (const [index, member] of (members as unknown[]).entries()) {
    const answer = readMember(member);
    if (typeof answer === "string") return { error: `member ${index}${answer}` };
    read.push(answer);
  }
  return { intent, subsystem, members: read };
}

/** What is wrong follows the member's number directly, with a colon of its own where the sentence needs one. */
function readMember(raw: unknown): PageCrossFamilyMember | string {
  if (!isMapping(raw)) return " is not a member";
  const { family, derivation, expected, causedByIndex, producedBy } = raw;
  if (derivation !== "authored" && derivation !== "generated") return " states no user derivation";
  // An empty string still passes here; commonProblem in cross-family-validation.ts is what refuses
  // it.
  if (typeof expected !== "string") return " carries no expected token";
  // Any integer passes, even -1 or a later member's index. Whether it points at an earlier
  // authored member needs the whole list, and causeProblem judges that.
  if (causedByIndex !== undefined && !Number.isInteger(causedByIndex)) return " names an invalid cause";
  if (producedBy !== undefined && producedBy !== "human" && producedBy !== "ai") {
    return `: content is produced by 'human' or 'ai', never '${shown(producedBy)}'`;
  }
  // hasOwn keeps inherited names out: with a plain lookup, a family called "constructor" would
  // find a function of Object's prototype and be read as if it had a reader.
  const read = typeof family === "string" && Object.hasOwn(READERS, family) ? READERS[family] : undefined;
  if (!read) return `: '${shown(family)}' is not a persistence family`;
  const own = read(raw);
  if (typeof own === "string") return own;
  // Built afresh from checked fields, never by spreading `raw`, so a field that no reader picks
  // cannot slip through. The two optional fields are added only when given, which keeps keys with
  // the value undefined off the member.
  return {
    family,
    ...own,
    expected,
    derivation,
    ...(causedByIndex !== undefined && { causedByIndex }),
    ...(producedBy !== undefined && { producedBy }),
  } as PageCrossFamilyMember;
}

// ---- Each family's own fields ------------------------------------------------------------------------------

const COMMON_FIELDS = ["family", "expected", "derivation", "causedByIndex", "producedBy"];

/**
 * The keys are the families a page may send; "opaque" or "asset-manifest" has no reader and is
 * refused as unknown. Unknown fields are treated in two ways: entry, one-file and singleton drop
 * them silently, while the rename and lifecycle readers refuse the member and name the field. An
 * entry sent with `restoreBytes` is therefore read, but without them.
 */
const READERS: Readonly<Record<string, (raw: Fields) => Reading>> = {
  entry: ({ type, id, frontmatter, body }) =>
    isText(type) && isText(id) && isMapping(frontmatter) && isText(body)
      ? { type, id, frontmatter, body }
      : " is not an Entry",

  "entry-rename": (raw) => {
    const foreign = foreignField(raw, ["type", "fromId", "toId", "frontmatter", "body"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for an Entry rename`;
    const { type, fromId, toId, frontmatter, body } = raw;
    return isText(type) && isText(fromId) && isText(toId) && isMapping(frontmatter) && isText(body)
      ? { type, fromId, toId, frontmatter, body }
      : " is not an Entry rename";
  },

  "one-file": ({ writer, address, data }) =>
    isText(writer) && isMapping(address) ? { writer, address, data } : " is not a one-file object",

  singleton: ({ action }) => (isMapping(action) ? { action } : " carries no singleton action"),

  "entry-lifecycle": (raw) => {
    const foreign = foreignField(raw, [
      "action",
      "type",
      "id",
      "tombstoneUid",
      "legacyPath",
      "trashItem",
      "companion",
    ]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for an Entry lifecycle change`;
    const { action, type, id, tombstoneUid, legacyPath, trashItem, companion } = raw;
    // The foreign-field test covers both directions at once, so a removal may arrive with a
    // tombstoneUid. It is dropped here, since each branch carries on only the fields of its own
    // direction.
    if (isRemoval(action)) {
      if (!isText(type) || !isText(id)) return " does not name the Entry it removes";
      const problem = trashItem === undefined ? null : trashItemHintProblem(trashItem);
      if (problem !== null) return `: ${problem}`;
      // Leaving it out is the one way to say no; an explicit false is refused.
      if (companion !== undefined && companion !== true) return ": a companion is asked for with true";
      return given({ action, type, id, trashItem, companion });
    }
    if (!isReturn(action)) return `: '${shown(action)}' is not an Entry lifecycle action`;
    // Both may be missing, or both given, and still pass. That exactly one is named is a shape
    // rule in cross-family-validation.ts.
    const named = [tombstoneUid, legacyPath].every((value) => value === undefined || isText(value));
    return named ? given({ action, tombstoneUid, legacyPath }) : " names an invalid trash item";
  },

  "one-file-lifecycle": (raw) => {
    const foreign = foreignField(raw, ["action", "address", "tombstoneUid", "trashItem"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for a lifecycle change`;
    const { action, address, tombstoneUid, trashItem } = raw;
    if (isRemoval(action)) {
      // The address is rebuilt by addressOf, not passed on as it came.
      const named = isMapping(address) ? addressOf(address) : null;
      if (!named) return " does not name the object it removes";
      const problem = trashItem === undefined ? null : trashItemHintProblem(trashItem);
      return problem === null ? given({ action, address: named, trashItem }) : `: ${problem}`;
    }
    if (!isReturn(action)) return `: '${shown(action)}' is not a lifecycle action`;
    return isText(tombstoneUid) ? { action, tombstoneUid } : " names no removal";
  },

  "list-item-lifecycle": (raw) => {
    const foreign = foreignField(raw, ["action", "list", "id"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for a move to the Bin`;
    const { action, list, id } = raw;
    // Its way back leads through the Bin, which writes the list too.
    if (action !== "trash") return ": an item of a list is only moved to the Bin this way";
    return isListItemList(list) && isText(id) && id !== ""
      ? { action, list, id }
      : " does not name the list item it moves";
  },
};

/**
 * Null for an address with any further key: `{ kind, id, path }` is refused as a whole, not
 * trimmed to the known part. A scope that is undefined leaves no key behind.
 */
function addressOf(address: Fields): Fields | null {
  const { kind, id, scope, ...others } = address;
  if (!isText(kind) || !isText(id) || Object.keys(others).length > 0) return null;
  return scope === undefined || isText(scope) ? given({ kind, id, scope }) : null;
}

/**
 * Answers the first field, in the order of the object's keys, that is neither shared by all
 * families nor listed in `own`. For a list item, `{ family, action, list, id, label }` answers
 * "label".
 */
function foreignField(raw: Fields, own: readonly string[]): string | undefined {
  return Object.keys(raw).find((field) => !COMMON_FIELDS.includes(field) && !own.includes(field));
}

/**
 * Drops undefined values only; null, false and empty strings stay.
 */
function given(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

/**
 * cross-family-validation.ts holds the same test. A new action must be added in both, or a member
 * that is read here is refused there.
 */
export function isRemoval(action: unknown): action is "trash" | "delete" {
  return action === "trash" || action === "delete";
}

export function isReturn(action: unknown): action is "restore" | "purge" {
  return action === "restore" || action === "purge";
}

// ---- Bin items ---------------------------------------------------------------------------------------------

/** Why this names no item of the Bin, or null when it does. */
export function trashItemHintProblem(hint: unknown): string | null {
  if (!isMapping(hint)) return "a Bin item names its key, kind and label";
  // Whatever is not one of the four known keys lands in `others`, so a single extra key refuses
  // the hint.
  const { key, kind, label, extra, ...others } = hint;
  if (Object.keys(others).length > 0) return "a Bin item carries only its key, kind, label and extra";
  if (!isText(key) || key === "" || key.length > MAX_TRASH_KEY_LENGTH) return "a Bin item has a key";
  if (!(WORLD_TRASH_KINDS as readonly unknown[]).includes(kind)) {
    return `'${shown(kind)}' is not a Bin item kind`;
  }
  // The key must not be empty; the label has no such test, only its length limit.
  if (!isText(label) || label.length > MAX_TRASH_LABEL_LENGTH) return "a Bin item has a label";
  return extra === undefined ? null : extraProblem(extra);
}

function extraProblem(extra: unknown): string | null {
  if (!isMapping(extra)) return "a Bin item's extra is an object";
  let text: string;
  // stringify throws on a circular structure or a BigInt, which could not be written as JSON later
  // either.
  try {
    text = JSON.stringify(extra);
  } catch {
    return "a Bin item's extra is plain data";
  }
  return text.length > MAX_TOMBSTONE_EXTRA_BYTES ? "a Bin item's extra is too large" : null;
}

// ---- Requests of one family --------------------------------------------------------------------------------

/** The same changes as one intent across families, the form in which a world's history records them. */
export function crossFamilyIntentFromOneFileRequest(
  request: OneFileIntentRequest,
): CrossFamilyIntent | { error: string } {
  const { intent, subsystem, origin, members } = request;
  // A request without an origin counts as the user's. The origin itself is not carried into the
  // answer.
  if (origin && origin.kind !== "user") return { error: "a system one-file write has no user tracked form" };
  const converted: OneFileMember[] = [];
  for (const [index, member] of members.entries()) {
    const { expected, derivation, ...others } = member;
    // Missing and empty tokens are refused alike, so each converted member has a token to compare
    // with.
    if (!expected) {
      return { error: `member ${index} carries no byte token, so its tracked base cannot be proved` };
    }
    if (derivation === "automatic-system") return { error: `member ${index} is not a user derivation` };
    converted.push({ family: "one-file", ...others, expected, derivation });
  }
  return { intent, subsystem, members: converted };
}
