/*
 * Reads what a page asks to save. Shape alone is checked here, and only known fields are carried on: what may come from the
 * core alone (the bytes of an earlier version, a file to copy) cannot arrive this way. Whether an intent makes sense is
 * judged afterwards, for every intent alike.
 */
import { isListItemList, type PageCrossFamilyMember } from "../../common/cross-family.ts";
import type { OneFileIntentMember, OneFileIntentRequest, OneFileObjectKind } from "../../common/one-file.ts";
import type { EntryIntentMember, EntryIntentRequest } from "../../common/persistence.ts";
import { hasText, isMapping, isText, shown } from "../../common/unknown-values.ts";
import {
  causeProblem,
  isRemoval,
  isReturn,
  trashItemHintProblem,
} from "../entries/cross-family/cross-family-validation.ts";
import type { CrossFamilyIntent } from "../saving/cross-family-types.ts";

// ---- Entries -----------------------------------------------------------------------------------------------

export function readEntryIntentRequest(raw: unknown): EntryIntentRequest | { error: string } {
  // Refusals are returned as an error value, not thrown, so callers must test for the error field
  // before using the intent.
  if (!isMapping(raw)) return { error: "no intent was described" };
  const { intent, subsystem, members } = raw;
  if (!hasText(intent)) return { error: "every intent states the user action it serves" };
  if (!hasText(subsystem)) return { error: "every intent names the subsystem acting" };
  if (!Array.isArray(members) || members.length === 0)
    return { error: "an intent carries at least one Entry" };

  const read: EntryIntentMember[] = [];
  // Reading stops at the first bad member, and the index in the message counts from 0.
  for (const [index, member] of (members as unknown[]).entries()) {
    const answer = readEntry(member);
    if (typeof answer === "string") return { error: `member ${index} ${answer}` };
    read.push(answer);
    // The member is pushed first because causeProblem finds it in the list by its index. The list
    // ends there, so a cause further on cannot be found: a first member with causedByIndex 1 is
    // refused even if a second one follows.
    const badCause = causeProblem(read, index);
    if (badCause) return { error: `member ${index}: ${badCause}` };
  }
  return { intent, subsystem, members: read };
}

/**
 * Gives back the member, or a text saying what is wrong. A sound member is never a string, so
 * typeof tells the two apart.
 */
function readEntry(raw: unknown): EntryIntentMember | string {
  if (!isMapping(raw)) return "is not an Entry";
  const { type, id, frontmatter, body, expectedByteHash, derivation, causedByIndex } = raw;
  if (typeof type !== "string" || typeof id !== "string") return "names no type and id";
  // A list is refused by a test of its own, so this does not depend on how isMapping treats
  // arrays.
  if (!isMapping(frontmatter) || Array.isArray(frontmatter)) return "carries no frontmatter";
  if (typeof body !== "string") return "carries no body";
  if (expectedByteHash !== undefined && typeof expectedByteHash !== "string") {
    return "carries an invalid expected-bytes token";
  }
  if (derivation !== "authored" && derivation !== "generated") return "states no derivation";
  // Refuses 1.5, NaN and "0". Whether the number points at a fitting member is left to
  // causeProblem.
  if (causedByIndex !== undefined && !Number.isInteger(causedByIndex)) return "names an invalid cause";
  // A new object is built from named fields, so anything else in the request is dropped. Optional
  // keys are left out rather than set to undefined.
  return {
    type,
    id,
    frontmatter,
    body,
    derivation,
    ...(expectedByteHash === undefined ? {} : { expectedByteHash }),
    ...(causedByIndex === undefined ? {} : { causedByIndex: causedByIndex as number }),
  };
}

// ---- Objects that have a file each -------------------------------------------------------------------------

export function readOneFileIntentRequest(raw: unknown): OneFileIntentRequest | { error: string } {
  if (!isMapping(raw)) return { error: "no intent was described" };
  const { intent, subsystem, members } = raw;
  // Only the type is tested here, so empty texts pass.
  if (typeof intent !== "string" || typeof subsystem !== "string") {
    return { error: "an intent states its action and subsystem" };
  }
  // An empty list is let through here, unlike in the other two readers, and gives an intent
  // without members.
  if (!Array.isArray(members)) return { error: "an intent carries its objects" };
  const read: OneFileIntentMember[] = [];
  for (const [index, member] of (members as unknown[]).entries()) {
    const answer = readOneFileObject(member);
    // No space follows the index because the sentences of readOneFileObject bring their own space
    // or colon. Causes are not compared with earlier members here.
    if (typeof answer === "string") return { error: `member ${index}${answer}` };
    read.push(answer);
  }
  return { intent, subsystem, members: read };
}

function readOneFileObject(raw: unknown): OneFileIntentMember | string {
  if (!isMapping(raw)) return " is not an object";
  const { writer, address, data, expected, derivation, causedByIndex, producedBy } = raw;
  if (typeof writer !== "string" || !isMapping(address)) return " names no writer and address";
  // Other fields of the address are dropped in silence, whereas addressOf, used for lifecycle
  // changes, refuses them.
  const { kind, id, scope } = address;
  if (typeof kind !== "string" || typeof id !== "string") return " names no writer and address";
  if (scope !== undefined && typeof scope !== "string") return " has an invalid scope";
  if (derivation !== "authored" && derivation !== "generated") return " states no user derivation";
  if (expected !== undefined && typeof expected !== "string") return " carries an invalid token";
  if (causedByIndex !== undefined && typeof causedByIndex !== "number") return " names an invalid cause";
  if (producedBy !== undefined && producedBy !== "human" && producedBy !== "ai") {
    // A value that is no string is written as JSON, so an object shows its content instead of
    // [object Object].
    return `: content is produced by 'human' or 'ai', never '${typeof producedBy === "string" ? producedBy : JSON.stringify(producedBy)}'`;
  }
  return {
    // Whether such a writer and kind exist is judged with the rest of the intent.
    writer: writer as OneFileIntentMember["writer"],
    address: { kind: kind as OneFileObjectKind, id, ...(scope !== undefined && { scope }) },
    data,
    derivation,
    ...(expected !== undefined && { expected }),
    ...(causedByIndex !== undefined && { causedByIndex }),
    ...(producedBy !== undefined && { producedBy }),
  };
}

// ---- Changes of several kinds ------------------------------------------------------------------------------

type Fields = Readonly<Record<string, unknown>>;

/** A member's own fields, or what is wrong with them. */
type Reading = Fields | string;

export function readCrossFamilyIntentRequest(raw: unknown): CrossFamilyIntent | { error: string } {
  if (!isMapping(raw)) return { error: "no intent was described" };
  // These fields are refused, not dropped, and the in operator finds a key even when its value is
  // undefined.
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
  // The shared fields are judged before the family, so a member of an unknown family that also
  // lacks a token is told about the token.
  const { family, derivation, expected, causedByIndex, producedBy } = raw;
  if (derivation !== "authored" && derivation !== "generated") return " states no user derivation";
  // The token is required here, while the two readers above let it be missing. An empty one still
  // passes as text and is refused when the intent is planned.
  if (typeof expected !== "string") return " carries no expected token";
  if (causedByIndex !== undefined && !Number.isInteger(causedByIndex)) return " names an invalid cause";
  if (producedBy !== undefined && producedBy !== "human" && producedBy !== "ai") {
    return `: content is produced by 'human' or 'ai', never '${shown(producedBy)}'`;
  }
  // Without Object.hasOwn, a family called "constructor" would find the function every object
  // inherits and call it as a reader.
  const read = typeof family === "string" && Object.hasOwn(READERS, family) ? READERS[family] : undefined;
  if (!read) return `: '${shown(family)}' is not a persistence family`;
  const own = read(raw);
  if (typeof own === "string") return own;
  // The shared fields come after the reader's own, so a reader cannot override them. The cast is
  // needed because the type of each family is not proven to the compiler.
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
 * Each reader gets the raw member and returns only its own fields, or the end of an error
 * sentence. Entry, one-file and singleton drop unknown fields in silence; the others name the
 * first one and refuse. Adding a key here opens that family to pages.
 */
const READERS: Readonly<Record<string, (raw: Fields) => Reading>> = {
  entry: ({ type, id, frontmatter, body }) =>
    isText(type) && isText(id) && isMapping(frontmatter) && isText(body)
      ? { type, id, frontmatter, body }
      : " is not an Entry",

  "entry-rename": (raw) => {
    // Runs before the shape is tested, so a rename that also carries sourcePath is refused by that
    // name, even if the rest is sound.
    const foreign = foreignField(raw, ["type", "fromId", "toId", "frontmatter", "body"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for an Entry rename`;
    const { type, fromId, toId, frontmatter, body } = raw;
    return isText(type) && isText(fromId) && isText(toId) && isMapping(frontmatter) && isText(body)
      ? { type, fromId, toId, frontmatter, body }
      : " is not an Entry rename";
  },

  "one-file": ({ writer, address, data }) =>
    isText(writer) && isMapping(address) ? { writer, address, data } : " is not a one-file object",

  // The action is carried on whole; nothing inside it is looked at in this place.
  singleton: ({ action }) => (isMapping(action) ? { action } : " carries no singleton action"),

  "entry-lifecycle": (raw) => {
    // The fields of both directions are allowed together, because the action is not known yet.
    // What belongs to the other direction is dropped later: a restore sent with type, id and
    // tombstoneUid "x" keeps only the action and the tombstoneUid.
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
    if (isRemoval(action)) {
      if (!isText(type) || !isText(id)) return " does not name the Entry it removes";
      // Null means no problem, so a missing hint and a sound one take the same path.
      const problem = trashItem === undefined ? null : trashItemHintProblem(trashItem);
      if (problem !== null) return `: ${problem}`;
      // Absent or true are the only choices; false is refused rather than read as absent.
      if (companion !== undefined && companion !== true) return ": a companion is asked for with true";
      return given({ action, type, id, trashItem, companion });
    }
    if (!isReturn(action)) return `: '${shown(action)}' is not an Entry lifecycle action`;
    // Both names may be missing or both present at this point. That exactly one is given is a rule
    // of planning, not of reading.
    const named = [tombstoneUid, legacyPath].every((value) => value === undefined || isText(value));
    return named ? given({ action, tombstoneUid, legacyPath }) : " names an invalid trash item";
  },

  "one-file-lifecycle": (raw) => {
    const foreign = foreignField(raw, ["action", "address", "tombstoneUid", "trashItem"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for a lifecycle change`;
    const { action, address, tombstoneUid, trashItem } = raw;
    if (isRemoval(action)) {
      // Null stands both for an address that is no mapping and for one that addressOf turns down,
      // so the two share one message.
      const named = isMapping(address) ? addressOf(address) : null;
      if (!named) return " does not name the object it removes";
      const problem = trashItem === undefined ? null : trashItemHintProblem(trashItem);
      return problem === null ? given({ action, address: named, trashItem }) : `: ${problem}`;
    }
    if (!isReturn(action)) return `: '${shown(action)}' is not a lifecycle action`;
    // Unlike the return of an Entry, this one has no legacyPath to fall back on, so tombstoneUid
    // is required. A trashItem sent with it is dropped unread.
    return isText(tombstoneUid) ? { action, tombstoneUid } : " names no removal";
  },

  "list-item-lifecycle": (raw) => {
    // Neither type nor trashItem is allowed, so a member shaped like an Entry removal fails here
    // before its action is examined.
    const foreign = foreignField(raw, ["action", "list", "id"]);
    if (foreign !== undefined) return `: '${foreign}' cannot be supplied for a move to the Bin`;
    const { action, list, id } = raw;
    // Its way back leads through the Bin, which writes the list too.
    if (action !== "trash") return ": an item of a list is only moved to the Bin this way";
    // The empty id needs a test of its own because isText accepts empty text, as it must for an
    // Entry with an empty body.
    return isListItemList(list) && isText(id) && id !== ""
      ? { action, list, id }
      : " does not name the list item it moves";
  },
};

function addressOf(address: Fields): Fields | null {
  // Whatever is not one of the three known fields gathers in others, and a single such key makes
  // the address invalid: kind, id and path together give null.
  const { kind, id, scope, ...others } = address;
  if (!isText(kind) || !isText(id) || Object.keys(others).length > 0) return null;
  return scope === undefined || isText(scope) ? given({ kind, id, scope }) : null;
}

/**
 * Gives the first key, in the order of the object, that is neither shared nor the family's own.
 * The shared ones are skipped because readMember has already judged them.
 */
function foreignField(raw: Fields, own: readonly string[]): string | undefined {
  return Object.keys(raw).find((field) => !COMMON_FIELDS.includes(field) && !own.includes(field));
}

/**
 * Removes only undefined, and only at the top level; null, false and empty text stay. Optional
 * fields that were not sent thus leave no key behind.
 */
function given(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}
