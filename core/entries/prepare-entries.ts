/*
 * Reads every entry of an intent, compares it with what the editor saw and gives it its identity from disk. Writes nothing;
 * any refusal refuses the whole intent. The caller holds the world's lock.
 */
import type { CrossFamilyRefusal } from "../../common/cross-family.ts";
import { ABSENT, type PersistenceStatus, UNREAD } from "../../common/persistence.ts";
import { breaksOffEarly, type MarkdownParse, parseMarkdownUncached } from "../../common/markdown-text.ts";
import { ownValue, shown } from "../../common/unknown-values.ts";
import { isNothingThere } from "../base/file-presence.ts";
import { inPortions } from "../base/in-portions.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { entryByteHash, persistedIdentityOf } from "../disk/byte-token.ts";
import { isValidObjectUid, OBJECT_UID_FIELD, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { readEntryFileStrictly } from "../disk/world-file-access.ts";
import { keepComments } from "../formats/commented-front-matter.ts";
import { type FolderMap, serializeMarkdown } from "../formats/entry-file-format.ts";
import type { CoreEntryMember, PlannedEntry } from "../saving/cross-family-types.ts";
import {
  type EntryMutation,
  EntryMutationPlanError,
  finaliseBytes,
  planEntryMutations,
} from "./entry-mutation-plan.ts";

type PreparedEntry = Omit<PlannedEntry, "index">;

type EntryPreparation =
  | { kind: "prepared"; entry: PreparedEntry }
  /** Unseen: the editor could not read it either. */
  | { kind: "stale" | "unseen" | "unreadable" | "not-text"; relativePath: string }
  | { kind: "restore-refused"; reason: string };

/** Looks at every entry, so that a refusal can name all that are at fault. Its `member` is the first that changed. */
export async function prepareEntries(
  root: string,
  members: readonly CoreEntryMember[],
  typeToFolder: FolderMap,
): Promise<{ ok: true; planned: PreparedEntry[] } | CrossFamilyRefusal> {
  let mutations: EntryMutation[];
  try {
    mutations = planEntryMutations(members, typeToFolder);
  } catch (error) {
    // A fault in the intent itself is found here, before any file is read, and becomes a refusal;
    // any other error is passed on as it is.
    if (!(error instanceof EntryMutationPlanError)) throw error;
    return refuse("invalid-intent", error.message);
  }
  const preparations = await inPortions(mutations, (mutation) => prepareEntry(root, mutation));
  // `flatMap` drops the preparations whose kind differs, since an empty array adds nothing; the
  // test for `relativePath` narrows the union to the kinds that carry one.
  const pathsOf = (kind: EntryPreparation["kind"]) =>
    preparations.flatMap((one) => ("relativePath" in one && one.kind === kind ? one.relativePath : []));

  const unreadable = pathsOf("unreadable");
  const notText = pathsOf("not-text");
  if (unreadable.length > 0) {
    return refuse(
      "unreadable-target",
      `${unreadable.length + notText.length} target(s) on disk could not be parsed, so their identity cannot be established. Nothing was written. Repairing the YAML by hand is safer than a save that guesses.`,
    );
  }
  if (notText.length > 0) {
    return refuse(
      "unreadable-target",
      `${notText.join(", ")}: the file on disk holds characters that are not UTF-8 text, and saving would destroy them. Nothing was written. Store the file as UTF-8 in a text editor, then save again.`,
    );
  }
  const refusedRestores = preparations.flatMap((one) => (one.kind === "restore-refused" ? one.reason : []));
  if (refusedRestores.length > 0) {
    return refuse("target-conflict", `${refusedRestores.join("; ")}. Nothing was written.`);
  }
  // `member` is a place among all preparations, not among the changed ones. For prepared, stale,
  // unseen it is 1, the stale entry, although the sentence then speaks of the unseen one, whose
  // advice is to read the world again.
  const changed = preparations.findIndex(({ kind }) => kind === "stale" || kind === "unseen");
  if (changed >= 0) {
    const unseen = pathsOf("unseen");
    const sentence =
      unseen.length > 0
        ? `Tavro could not read ${unseen.join(", ")} before, so nothing was written over what it says. Read the world again, then make your change once more.`
        : changedSinceOpened(pathsOf("stale"));
    return { ...refuse("editor-stale", sentence), member: changed };
  }
  return { ok: true, planned: preparations.flatMap((one) => (one.kind === "prepared" ? one.entry : [])) };
}

export function changedSinceOpened(relativePaths: readonly string[]): string {
  return `This entry changed on disk since you opened it (${relativePaths.join(", ")}). Your edit has not been lost. Reload to see the current version, then reapply it.`;
}

function refuse(status: PersistenceStatus, error: string): CrossFamilyRefusal {
  return { ok: false, status, error };
}

/**
 * Settles absence and change before parsing, then takes one of two ways to the final bytes: a
 * checked restore, or `finaliseBytes` with a uid resolved from what is on disk.
 */
async function prepareEntry(root: string, mutation: EntryMutation): Promise<EntryPreparation> {
  const { relativePath, expected } = mutation;
  let currentBytes: string | null;
  try {
    currentBytes = await readEntryFileStrictly(root, relativePath);
  } catch (error) {
    if (error instanceof UndecodableTextError) return { kind: "not-text", relativePath };
    if (!isNothingThere(error)) throw error;
    currentBytes = null;
  }
  const currentByteHash = currentBytes === null ? ABSENT : entryByteHash(currentBytes);
  // `UNREAD` gets its own kind because telling a person that the entry changed since they opened
  // it would be untrue where it could not be read before. A file that is gone by now ends here
  // too, as `ABSENT` is not the `UNREAD` that was expected.
  if (currentByteHash !== expected) return { kind: expected === UNREAD ? "unseen" : "stale", relativePath };

  // Never from a cached parse: one that came back clean and empty would cost the file its identity.
  const current = currentBytes === null ? null : parseMarkdownUncached(currentBytes);
  // Broken YAML may hide a uid, and writing without knowing it could give the object a new
  // identity.
  if (current && current.parseErrors.length > 0) return { kind: "unreadable", relativePath };

  let final: { frontmatter: Record<string, unknown>; bytes: string };
  if (mutation.restoreBytes !== undefined && current) {
    const restored = restoreFinalised(mutation.restoreBytes, mutation, current);
    if ("reason" in restored)
      return { kind: "restore-refused", reason: `${relativePath}: ${restored.reason}` };
    final = restored;
  } else {
    // The uid on disk wins. Only when it is missing or null is the mutation's own front matter
    // asked, through `formerUid`; without this, a file emptied by another program would count as
    // one that has no identity.
    const onDisk = current
      ? { present: true as const, value: current.data[OBJECT_UID_FIELD] ?? formerUid(mutation, currentBytes) }
      : { present: false as const };
    final = finaliseBytes(mutation, resolveObjectUidForWrite(onDisk, mutation.newUid), currentBytes);
  }
  // `currentByteHash` equals the mutation's `expected` here, and `proposedByteHash` is taken after
  // the uid was settled, so the pair describes what the landing should find and what it is to
  // leave behind.
  return {
    kind: "prepared",
    entry: {
      family: "entry",
      relativePath,
      currentByteHash,
      proposedBytes: final.bytes,
      proposedByteHash: entryByteHash(final.bytes),
      prepared: {
        type: mutation.type,
        id: mutation.id,
        currentBytes,
        frontmatter: final.frontmatter,
        identity: persistedIdentityOf(final.frontmatter),
      },
    },
  };
}

/** Whoever writes back what stood in a file that another program emptied knows best whose it was. */
function formerUid({ frontmatter }: EntryMutation, currentBytes: string | null): unknown {
  // Two conditions guard this: the text on disk must break off early, and the proposed uid must be
  // valid. Were the first dropped, a mutation could give its uid to any file that merely lacks
  // one. The empty-string fallback serves the type alone, as the caller asks only about a file
  // that exists.
  const uid = ownValue(frontmatter, OBJECT_UID_FIELD);
  return breaksOffEarly(currentBytes ?? "") && isValidObjectUid(uid) ? uid : undefined;
}

/**
 * An earlier version comes back only over the same living object: it can neither cut that object off from its
 * history nor bring another one into its place.
 */
function restoreFinalised(
  versionText: string,
  mutation: EntryMutation,
  live: MarkdownParse,
): { frontmatter: Record<string, unknown>; bytes: string } | { reason: string } {
  const version = parseMarkdownUncached(versionText);
  if (version.parseErrors.length > 0) {
    return { reason: `that version's YAML cannot be read (${version.parseErrors.join("; ")})` };
  }
  const versionId = version.data["id"];
  const liveId = namedEntry(live.data, mutation.id);
  // `namedEntry` falls back for anything that is not a string, so the type is tested first;
  // otherwise an id of 12 would pass under the mutation's id.
  if (
    versionId !== undefined &&
    (typeof versionId !== "string" || namedEntry(version.data, mutation.id) !== liveId)
  ) {
    return { reason: `that version is the Entry "${shown(versionId)}", not "${liveId}"` };
  }
  // Missing and null are folded together, which leaves four cases: a version without a uid takes
  // the living one, a uid only in the version is refused, two different ones are refused, and
  // equal ones, or none on either side, restore the text as it is.
  const versionUid = version.data[OBJECT_UID_FIELD] ?? null;
  const liveUid = live.data[OBJECT_UID_FIELD] ?? null;
  if (versionUid === null && liveUid !== null) {
    const frontmatter = { ...version.data, [OBJECT_UID_FIELD]: liveUid };
    const written = serializeMarkdown(frontmatter, version.content);
    return { frontmatter, bytes: keepComments(versionText, written) };
  }
  // The unequal test below would catch this as well; it comes first to give the more exact reason.
  if (liveUid === null && versionUid !== null) {
    return {
      reason:
        "that version carries an object identity this Entry does not have, so it is never restored into it",
    };
  }
  if (versionUid !== liveUid) {
    return { reason: "that version belongs to a different object (its object_uid is not this Entry's)" };
  }
  return { frontmatter: version.data, bytes: versionText };
}

/**
 * Trimming only tests for blankness; the id is returned with its spaces, so two ids that differ in
 * a leading space are different names.
 */
function namedEntry(frontmatter: Record<string, unknown>, fallback: string): string {
  const id = frontmatter["id"];
  return typeof id === "string" && id.trim() !== "" ? id : fallback;
}
