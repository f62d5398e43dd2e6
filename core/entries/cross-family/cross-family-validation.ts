/*
 * What must hold for every intent before anything is read, whether a page sent it or the core composed it. Sentences
 * here count members from zero, as the answer does.
 */
import { isAbsolute } from "node:path";

import {
  isAddressableId,
  isListItemList,
  MAX_TOMBSTONE_EXTRA_BYTES,
  MAX_TRASH_KEY_LENGTH,
  MAX_TRASH_LABEL_LENGTH,
  WORLD_TRASH_KINDS,
} from "../../../common/cross-family.ts";
import { ABSENT, type PersistenceFamily } from "../../../common/persistence.ts";
import { isMapping, isText, isFilledText, hasText, shown } from "../../../common/unknown-values.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";
import { isSingletonFamily } from "../../formats/singleton-keys.ts";
import { isContentToken } from "../../disk/byte-token.ts";
import type {
  AuthoringScope,
  CrossFamilyIntent,
  CrossFamilyMember,
  MemberOf,
} from "../../saving/cross-family-types.ts";
import { REMOVAL_FAMILIES } from "../../saving/cross-family-types.ts";
import type { IntentProblem } from "../../saving/removal-planners.ts";

/**
 * Judges an intent in memory and answers the first problem it meets, or null.
 * crossFamilyIntentProblems goes from the intent's own texts to each member in list order, and
 * only then to the rules that span several members; these read fields which the member checks have
 * already looked at, so they must stay last. For a single member, the checks shared by all
 * families run before the SHAPE_RULES table, where a rule answers null for any member it is not
 * about. The rename, cause, pack and manifest checks are exported and can also be called alone.
 */
const FAMILIES: readonly PersistenceFamily[] = [
  "entry",
  "entry-rename",
  "reidentify",
  "one-file",
  "singleton",
  "opaque",
  "asset-manifest",
  ...REMOVAL_FAMILIES,
];

/** The first reason why the intent cannot be planned at all; null when it can. */
export function crossFamilyIntentProblems(intent: CrossFamilyIntent): IntentProblem | null {
  if (!hasText(intent.intent)) return { problem: "every intent states the user action it serves" };
  if (!hasText(intent.subsystem)) return { problem: "every intent names the subsystem acting" };
  const { members } = intent;
  // Checked at run time although the type promises an array, since the intent may have been built
  // from data that came from outside.
  if (!Array.isArray(members) || members.length === 0) {
    return { problem: "an intent carries at least one member" };
  }
  // Stops at the first faulty member: with faults in members 1 and 3, only member 1 is reported.
  for (const member of members.keys()) {
    const problem = memberProblem(members, member);
    if (problem !== null) return { problem, member };
  }
  if (!members.some(({ derivation }) => derivation === "authored")) {
    return { problem: "a user intent has at least one authored member" };
  }
  // The manifest rule is asked only when the pack rule finds nothing.
  return packDeletionProblem(members) ?? assetCoherenceProblem(members);
}

function memberProblem(members: readonly CrossFamilyMember[], index: number): string | null {
  const member = members[index]!;
  // Alone in its intent, or the sentence is about the intent.
  if (member.family === "reidentify" && member.expected && members.length > 1) {
    return "giving a file its own identity is an intent of its own";
  }
  // The order counts. commonProblem goes first, so the later checks meet a known family and a
  // token that is not empty, and the shape rules come last, after the derivation and cause are
  // settled. The number is put in front here, so the checks themselves answer bare sentences.
  const own =
    commonProblem(member) ??
    relabelProblem(member) ??
    causeProblem(members, index) ??
    historicalProblem(member) ??
    firstOf(SHAPE_RULES, member);
  return own === null ? null : `member ${index}: ${own}`;
}

function firstOf(rules: readonly ShapeRule[], member: CrossFamilyMember): string | null {
  for (const rule of rules) {
    const problem = rule(member);
    if (problem !== null) return problem;
  }
  return null;
}

function commonProblem({ family, expected }: CrossFamilyMember): string | null {
  if (!FAMILIES.includes(family)) {
    return `'${shown(family)}' is not a persistence family this coordinator composes`;
  }
  return isText(expected) && expected !== ""
    ? null
    : "every member of a cross-family intent must carry the token of the bytes it was built from";
}

/**
 * The one family whose derivation is fixed to authored and which may not say who produced its
 * content.
 */
function relabelProblem(member: CrossFamilyMember): string | null {
  if (member.family !== "reidentify") return null;
  const { derivation, producedBy, fromUid, toUid, expected } = member;
  if (derivation !== "authored" || producedBy !== undefined) {
    return "a re-label is authored, by Tavro or the person who chose the original";
  }
  if (!isValidObjectUid(fromUid) || !isValidObjectUid(toUid) || fromUid === toUid) {
    return "a re-label names two different valid identities";
  }
  // commonProblem accepted any filled text; here "absent" or a free-form token would not do,
  // because there must be a file to re-label.
  return isContentToken(expected) ? null : "a re-label carries the token of the file's bytes";
}

/** Whatever follows from another change of its intent names one that somebody made, and that stands before it. */
export function causeProblem(
  members: readonly Pick<CrossFamilyMember, "derivation" | "causedByIndex">[],
  index: number,
): string | null {
  // Only these two fields are needed of each member, so the check also serves lists that are not
  // full cross-family members. The index must lie within the list.
  const { derivation, causedByIndex: cause } = members[index]!;
  switch (derivation) {
    case "authored":
      return cause === undefined ? null : "only a generated member names a cause";
    case "generated":
      // The cause must itself be authored, so causes never form chains. With members authored,
      // generated (cause 0), generated (cause 1), the last is refused because member 1 is
      // generated. A negative cause finds no member and is refused too.
      return Number.isInteger(cause) && cause! < index && members[cause!]?.derivation === "authored"
        ? null
        : "a generated member must name an EARLIER authored member of this intent as its cause";
    // The compiler sees no value left for this branch, but data from outside can reach it with any
    // other text.
    default:
      return `'${shown(derivation satisfies never)}' is not a derivation a user intent may carry`;
  }
}

function historicalProblem(member: CrossFamilyMember): string | null {
  // Any family other than entry counts as carrying no earlier bytes, so marking such a member
  // "historical" is refused below.
  const restoreBytes = member.family === "entry" ? member.restoreBytes : undefined;
  const isRestore = restoreBytes !== undefined;
  // The two facts must agree both ways. Bytes with producedBy "human" give true against false and
  // are refused; "historical" without bytes gives false against true and is refused as well.
  if (isRestore !== (member.producedBy === "historical")) {
    return "only a historical restore of an Entry carries historical content, and it always says so";
  }
  if (!isRestore) return null;
  // An expected ABSENT would make this a create, with no live Entry to bring back to an earlier
  // state.
  return member.derivation === "authored" && member.expected !== ABSENT && isText(restoreBytes)
    ? null
    : "a historical restore is an authored update of a live Entry";
}

// ---- The shape of each family ------------------------------------------------------------------------------

type ShapeRule = (member: CrossFamilyMember) => string | null;

/**
 * Binds a rule to one family and narrows the member for it. The cast holds because the family was
 * compared just before.
 */
function ruleOf<Family extends PersistenceFamily>(
  family: Family,
  rule: (member: MemberOf<Family>) => string | null,
): ShapeRule {
  return (member) => (member.family === family ? rule(member as MemberOf<Family>) : null);
}

/**
 * Rules run from top to bottom and the first problem wins. One rule stands without ruleOf because
 * a Bin item may hang on several families; the companion rule comes after it, so the hint it looks
 * at has already been checked. Entry and one-file members have no rule of their own here and pass
 * unless they carry a trashItem.
 */
const SHAPE_RULES: readonly ShapeRule[] = [
  ruleOf("entry-rename", entryRenameProblem),
  ruleOf("opaque", ({ expected, sourcePath, sourceBytes, contentHash, media, size }) => {
    // ABSENT is let through first, since a create has no file whose hash it could state.
    if (expected !== ABSENT && !isContentToken(expected)) {
      return "an opaque member expects 'absent' (a create) or the raw-bytes hash of the file it replaces";
    }
    // When bytes are given, a path beside them is one source too many. Without bytes, the path
    // must be absolute, so that it does not depend on the working directory.
    const hasOneSource =
      sourceBytes === undefined
        ? isText(sourcePath) && isAbsolute(sourcePath)
        : sourceBytes instanceof Uint8Array && sourcePath === undefined;
    // A size of 0 is allowed, so an empty file can be carried. Size and hash are checked for form
    // only and not compared with the source.
    const isSound = isContentToken(contentHash) && isFilledText(media) && Number.isInteger(size) && size >= 0;
    return hasOneSource && isSound
      ? null
      : "an opaque member names exactly one source (a file or bytes), its content hash, its size and its media class";
  }),
  ruleOf("entry-lifecycle", ({ action, type, id, tombstoneUid, legacyPath, expected }) => {
    // ABSENT is refused because there must be a live file to remove.
    if (isRemoval(action)) {
      return isFilledText(type) && isFilledText(id) && expected !== ABSENT
        ? null
        : `a ${action} names a live Entry and the token of its bytes`;
    }
    if (!isReturn(action)) return `'${shown(action)}' is not an Entry lifecycle action`;
    // True when just one of the two is undefined. Neither given compares true with true, both
    // given compares false with false, and each of those is refused.
    const namesOne = (tombstoneUid === undefined) !== (legacyPath === undefined);
    return namesOne && expected !== ABSENT
      ? null
      : `a ${action} names exactly one trash item and carries its token`;
  }),
  ruleOf("one-file-lifecycle", (member) => {
    const { action, address, expected } = member;
    if (isRemoval(action)) {
      return isMapping(address) && expected !== ABSENT
        ? null
        : `a ${action} names the object and the token of its bytes`;
    }
    // Here the address plays no part: a return finds its object through the removal it names.
    return isReturn(action) ? returnProblem(member) : `'${shown(action)}' is not a lifecycle action`;
  }),
  (member) => {
    // Not every family declares the field, hence the `in` test. A key that is present with the
    // value undefined counts as no hint.
    if (!("trashItem" in member) || member.trashItem === undefined) return null;
    // The action matters as much as the family: a "delete" or a "restore" that carries a trashItem
    // is refused.
    const goesToBin =
      (member.family === "entry-lifecycle" ||
        member.family === "one-file-lifecycle" ||
        member.family === "file-lifecycle") &&
      member.action === "trash";
    // A malformed hint is reported before a misplaced one.
    return (
      trashItemHintProblem(member.trashItem) ??
      (goesToBin ? null : "only a removal to the Bin joins a Bin item")
    );
  },
  ruleOf("entry-lifecycle", ({ companion, action, type, trashItem }) =>
    companion === undefined ||
    (companion === true && action === "trash" && type === "asset" && trashItem !== undefined)
      ? null
      : "only an asset Entry moved to the Bin (as a Bin item) takes its file with it",
  ),
  ruleOf("file-lifecycle", (member) => {
    const { action, scope, expected } = member;
    if (action === "trash") {
      return isMapping(scope) && expected !== ABSENT
        ? null
        : "a file Bin names what it takes and the digest of its bytes";
    }
    return isReturn(action) ? returnProblem(member) : `'${shown(action)}' is not a file lifecycle action`;
  }),
  ruleOf("interim-trash", ({ action, itemId, expected }) =>
    isReturn(action) && isText(itemId) && expected !== ABSENT
      ? null
      : "an interim Bin item is restored or purged by its id and token",
  ),
  ruleOf("list-item-lifecycle", (member) => {
    const { action, list, id } = member;
    if (action === "trash") {
      return isListItemList(list) && isFilledText(id)
        ? null
        : "a move to the Bin names the list and the item it moves";
    }
    return isReturn(action)
      ? returnProblem(member)
      : `'${shown(action)}' is not a list-item lifecycle action`;
  }),
  ruleOf("asset-manifest", ({ changes }) =>
    Array.isArray(changes) && changes.length > 0 ? null : "a manifest member carries at least one change",
  ),
  ruleOf("singleton", ({ action }) =>
    isSingletonFamily(action?.family) ? null : `'${shown(action?.family)}' is not a singleton family`,
  ),
];

/**
 * Shared by the one-file, file and list-item families, whose returns name a tombstoneUid. Entry
 * and interim-trash returns have rules of their own, as they can name their item in another way.
 */
function returnProblem(member: { action: string; tombstoneUid?: string; expected: string }): string | null {
  const { action, tombstoneUid, expected } = member;
  return isText(tombstoneUid) && expected !== ABSENT
    ? null
    : `a ${action} names one removal and carries its token`;
}

/**
 * Also narrows `action` for the compiler, so the branches after it see only the remaining actions.
 * cross-family-request.ts holds the same test and must keep accepting the same words.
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
  // Strict about extra keys, so a misspelt one is refused and not silently lost.
  const { key, kind, label, extra, ...others } = hint;
  if (Object.keys(others).length > 0) return "a Bin item carries only its key, kind, label and extra";
  if (!isText(key) || key === "" || key.length > MAX_TRASH_KEY_LENGTH) return "a Bin item has a key";
  if (!(WORLD_TRASH_KINDS as readonly unknown[]).includes(kind)) {
    return `'${shown(kind)}' is not a Bin item kind`;
  }
  if (!isText(label) || label.length > MAX_TRASH_LABEL_LENGTH) return "a Bin item has a label";
  // A hint without extra is complete.
  return extra === undefined ? null : extraProblem(extra);
}

function extraProblem(extra: unknown): string | null {
  if (!isMapping(extra)) return "a Bin item's extra is an object";
  let text: string;
  // A structure that refers to itself, or a BigInt, makes stringify throw; that becomes an answer
  // like the other refusals, so callers need no catch.
  try {
    text = JSON.stringify(extra);
  } catch {
    return "a Bin item's extra is plain data";
  }
  // A text exactly at the limit still passes. planRemovalsLocked measures the extra again, since
  // adding tokens for reattaching can make it longer.
  return text.length > MAX_TOMBSTONE_EXTRA_BYTES ? "a Bin item's extra is too large" : null;
}

// ---- Renames -----------------------------------------------------------------------------------------------

/** One or more groups of letters and digits, joined by single hyphens. */
export const RENAME_TO_ID_RE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
/**
 * Inclusive: a name of 128 characters passes, one of 129 does not.
 */
const MAX_NEW_ID_LENGTH = 128;
/** A language's words lie in a folder that is named by its id. */
export const RENAME_BLOCKED_TYPES: readonly string[] = ["language"];

/** Why this rename cannot be planned, or null. */
export function entryRenameProblem(member: MemberOf<"entry-rename">): string | null {
  const { derivation, expected, type, fromId, toId, frontmatter, producedBy } = member;
  if (derivation !== "authored") return "a rename is the user's own action, never a consequence";
  if (!isContentToken(expected)) return "a rename carries the token of the old file's bytes";
  if (!isFilledText(type)) return "a rename names the Entry type";
  // Comes before the checks of the names, so the user is told that the type is blocked and not to
  // correct a name that would be refused anyway.
  if (RENAME_BLOCKED_TYPES.includes(type)) {
    return `a ${type} cannot be renamed yet: its other files are named after its file name`;
  }
  if (!isAddressableId(fromId)) return "the old file name is not one Tavro can address";
  // Only the new name is held to the strict pattern; the old one merely has to be addressable.
  // "old-mill-2" passes, while "old--mill", "-mill" and "Old-Mill" do not.
  if (!isText(toId) || toId.length > MAX_NEW_ID_LENGTH || !RENAME_TO_ID_RE.test(toId)) {
    return "the new file name uses lowercase letters, numbers and single hyphens";
  }
  if (fromId === toId) return "the new file name is the same as the old one";
  // The frontmatter arrives already rewritten for the new name. Were its id another, the file's
  // name and the id it states would part in the very change meant to move them together.
  if (frontmatter["id"] !== toId) return "the renamed Entry carries its new file name";
  return producedBy === undefined || producedBy === "human" ? null : "a rename is typed by a person";
}

// ---- Rules over the whole list -----------------------------------------------------------------------------

/** A pack's row in the registry and its authoring files go together. */
export function packDeletionProblem(members: readonly CrossFamilyMember[]): IntentProblem | null {
  // Looked up over the whole list beforehand, because one pack deletion anywhere changes what is
  // allowed for a lone marker.
  const deletesSomePack = members.some((member) => deletedPack(member) !== null);
  for (const [index, member] of members.entries()) {
    const scope = packScope(member);
    if (!scope) continue;
    // The removal of a root author marker may stand on its own as the user's action, but only in
    // an intent that deletes no pack. Next to a deletion it must name that deletion as its cause,
    // like any other authoring removal.
    const isMarkerAlone =
      member.family === "file-lifecycle" &&
      member.derivation === "authored" &&
      scope.kind === "root-author-marker" &&
      !deletesSomePack;
    if (isMarkerAlone) continue;
    const cause = member.causedByIndex === undefined ? undefined : members[member.causedByIndex];
    // Take member 0 deleting pack "a" and member 1, generated with cause 0, removing the folder of
    // pack "a": the ids match and it passes. With the folder of pack "b" it is refused. The ids
    // are compared strictly, so a number never matches a text.
    if (member.derivation !== "generated" || !cause || deletedPack(cause)?.id !== scope.packId) {
      return {
        problem: `member ${index}: an authoring removal is only ever caused by deleting the same pack's registry row`,
        member: index,
      };
    }
  }
  for (const [index, member] of members.entries()) {
    const pack = deletedPack(member);
    if (!pack) continue;
    // The reverse direction: the loop above ties each removal to a deletion, this one ties each
    // deletion to a folder. Removing the marker alone is not enough, and the folder's removal must
    // name this very index as its cause.
    const removesFolder = members.some((other) => {
      const scope = packScope(other);
      return other.causedByIndex === index && scope?.kind === "pack-folder" && scope.packId === pack.id;
    });
    if (!removesFolder) {
      return {
        problem: `member ${index}: deleting pack "${shown(pack.id)}" must remove its authoring folder in the same change`,
        member: index,
      };
    }
  }
  return null;
}

function packScope(member: CrossFamilyMember): AuthoringScope | null {
  if (member.family === "authoring-removal") return member.scope;
  if (member.family !== "file-lifecycle" || member.action !== "trash") return null;
  const { scope } = member;
  // Files of any other scope have nothing to do with packs, and null keeps them out of both loops.
  return scope?.kind === "pack-folder" || scope?.kind === "root-author-marker" ? scope : null;
}

function deletedPack(member: CrossFamilyMember): { id: unknown } | null {
  // The shape rule for singletons reads the action more cautiously and has run before this when
  // the call comes through crossFamilyIntentProblems; a direct caller must pass singletons that
  // have an action.
  if (member.family !== "singleton" || member.action.family !== "pack-registry") return null;
  const action = member.action["action"];
  // The id stays unknown in type, as the registry's action is not checked further here. An action
  // of kind "delete" without a pack_id is no pack deletion for these rules.
  return isMapping(action) && action["kind"] === "delete" && "pack_id" in action
    ? { id: action["pack_id"] }
    : null;
}

/** The copied files of an intent and the rows that it records for them agree one to one. */
export function assetCoherenceProblem(members: readonly CrossFamilyMember[]): IntentProblem | null {
  // Collects indexes, not members, so that a problem can name the member it belongs to.
  const at = (family: PersistenceFamily) =>
    members.flatMap((member, index) => (member.family === family ? [index] : []));
  const [manifest, second] = at("asset-manifest");
  if (second !== undefined) {
    return { problem: "one intent has one final state for the asset manifest", member: second };
  }
  // Files may land without rows where the manifest cannot be read.
  if (manifest === undefined) return null;

  const copies = at("opaque").map((index) => ({ index, ...(members[index] as MemberOf<"opaque">) }));
  // Keyed by destination path, so each manifest change can be matched with the file landing there.
  const hashes = new Map(copies.map(({ relativePath, contentHash }) => [relativePath, contentHash]));
  const registered = new Set<string>();
  for (const change of (members[manifest] as MemberOf<"asset-manifest">).changes) {
    const { path, sha256 } = recordedBy(change);
    const landing = hashes.get(path);
    if (landing === undefined) {
      return {
        problem: `the manifest would record ${path}, but no file at that path lands in this intent; a manifest row must never point at a file this change does not write`,
        member: manifest,
      };
    }
    // A change that states no hash is matched by path alone. If the file landing at a path has
    // hash H1, a row with H1 or with none passes, and a row with H2 is refused.
    if (sha256 !== undefined && sha256 !== landing) {
      return {
        problem: `the manifest would record ${path} with a content hash that is not the hash of the file landing there`,
        member: manifest,
      };
    }
    // Removing a row does not register the file, so a file landing at that path still needs
    // another change that records it.
    if (change.op !== "remove") registered.add(path);
  }
  // The other direction, from files to rows. Only the first file without a row is reported.
  const unregistered = copies.find(({ relativePath }) => !registered.has(relativePath));
  if (!unregistered) return null;
  return {
    problem: `${unregistered.relativePath} lands in this intent but the asset manifest in the same intent does not register it`,
    member: unregistered.index,
  };
}

/**
 * Reduces each kind of change to the path its row concerns and the hash it claims, if it states
 * one.
 */
function recordedBy(change: MemberOf<"asset-manifest">["changes"][number]): {
  path: string;
  sha256?: string;
} {
  switch (change.op) {
    case "add":
      return { path: change.record.path, sha256: change.record.sha256 };
    case "relocate":
      // The destination counts, since that is where the row points afterwards. No hash is given,
      // so only the path is compared.
      return { path: change.toPath };
    case "update":
      return { path: change.path, sha256: change.sha256 };
    case "remove":
      return { path: change.path };
    default:
      // A further kind of change fails to compile here until it is given a case.
      return change satisfies never;
  }
}
