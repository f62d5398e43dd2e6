/*
 * Lands a planned entry intent in a world without revision history. Every entry is read, compared with what the
 * editor saw and given its identity from disk before one byte is staged; any refusal refuses the whole intent.
 */
import { ABSENT, AT_NEXT_OPENING } from "../../common/persistence.ts";
import { shown } from "../../common/unknown-values.ts";
import { ordinaryPersistenceAllowed } from "../disk/lineage-fence.ts";
import { OBJECT_UID_FIELD, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { entryByteHash, persistedIdentityOf } from "../disk/byte-token.ts";
import { keepComments } from "../formats/commented-front-matter.ts";
import { serializeMarkdown } from "../formats/entry-file-format.ts";
import { type MarkdownParse, parseMarkdownUncached } from "../../common/markdown-text.ts";
import { finaliseBytes } from "./entry-mutation-plan.ts";
import { commitPreparedWrites } from "../disk/landing.ts";
import { refusalOfLanding, type RefusalWords, savedStatusOf } from "../saving/landing-answer.ts";
import type {
  EntryMutation,
  EntryMutationPlan,
  EntryPersistenceOutcome,
  EntryTransaction,
  LandingOutcome,
  PreparedEntry,
  StaleEntry,
  UnreadableEntry,
} from "../disk/persistence-types.ts";
import { unfinishedLandingProblem } from "../disk/recovery-records.ts";
import { isNothingThere } from "../base/file-presence.ts";
import { inPortions } from "../base/in-portions.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { readEntryFileStrictly } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";

/**
 * Reading, comparing and landing all happen in one transaction of the world, so the hashes that
 * preparation compares belong to the same turn as the writes built on them. Code that already
 * holds the transaction calls `persistEntryMutationLocked` itself.
 */
export function persistEntryMutation(
  root: string,
  plan: EntryMutationPlan,
): Promise<EntryPersistenceOutcome> {
  return withWorldTransaction(root, () => persistEntryMutationLocked(root, plan));
}

/** For a caller inside the world's transaction. */
export async function persistEntryMutationLocked(
  root: string,
  plan: EntryMutationPlan,
): Promise<EntryPersistenceOutcome> {
  const fence = await ordinaryPersistenceAllowed(root);
  if (!fence.allowed) return { status: fence.status, detail: fence.message };

  // A write over a recorded destination would make the interrupted save impossible to finish.
  const detail = await unfinishedLandingProblem(root, "entries");
  if (detail !== null) return { status: "recovery-pending", detail };

  const preparation = await prepareTransaction(root, plan);
  if (!preparation.ok) return preparation.result;
  const { prepared } = preparation.transaction;
  // The hash found on disk goes along with the new bytes, because time passes between reading and
  // replacing: a file that changed in between comes back as `target-changed`, which `outcomeOf`
  // turns into a stale entry.
  const landing = await commitPreparedWrites(
    root,
    prepared.map(({ relativePath, currentByteHash, proposedBytes, proposedByteHash }) => ({
      relativePath,
      currentByteHash,
      proposedBytes,
      proposedByteHash,
    })),
  );
  return outcomeOf(landing, prepared);
}

const REFUSAL_WORDS: RefusalWords = {
  notBegun:
    "No file was replaced: the save failed while preparing the new bytes, so every entry still holds exactly what it held before.",
  notRecorded:
    "No file was replaced: Tavro could not record what it was about to do, and it will not start a change it could not finish safely.",
  changed: (message) => `${message}. Nothing was written.`,
  taken: (relativePath) =>
    `${relativePath}: something else created this file just before the save could, so saving now would overwrite it. Nothing was written.`,
  interrupted: (replaced) =>
    `${replaced}; nothing was rolled back. Tavro recorded what this save was doing and will finish it ${AT_NEXT_OPENING}.`,
};
const RECORD_LEFT =
  "Your entries were written and verified; only Tavro's own note about the save could not be removed, and it will be cleared when the interrupted save is resolved.";

function outcomeOf(landing: LandingOutcome, prepared: PreparedEntry[]): EntryPersistenceOutcome {
  if (landing.outcome === "landed") {
    const { touchedPaths } = landing;
    return { ...savedStatusOf(landing, RECORD_LEFT), touchedPaths, results: prepared.map(savedEntryOf) };
  }
  // Past this point nothing counts as a finished save. The sentence is made once for every failed
  // outcome, and the switch only picks the status and the extra fields. It has no default, so with
  // strict null checks the compiler reports an outcome that is added without a case.
  const { error: detail } = refusalOfLanding(landing, prepared.length, REFUSAL_WORDS);
  switch (landing.outcome) {
    case "target-changed": {
      // The landing names a single path, so with three prepared entries and the second one
      // changed, `stale` holds just that second one. Its `expected` is the hash read during
      // preparation, which equals what the editor saw, as a difference would have been refused
      // there. The new hash is not known here, hence the word in `actual`.
      const changed = prepared.filter(({ relativePath }) => relativePath === landing.relativePath);
      const stale = changed.map(({ mutation: { type, id }, relativePath, currentByteHash: expected }) => {
        return { type, id, relativePath, expected, actual: "changed" };
      });
      return { status: "editor-stale", stale, detail };
    }
    case "create-claimed":
      return { status: "target-conflict", detail };
    // Of the refusals only this one returns touched paths, since some files may already hold their
    // new bytes.
    case "interrupted":
      return { status: "interrupted-recoverable", touchedPaths: landing.touchedPaths, detail };
    case "stage-failed":
    case "record-failed":
    case "landed-bytes-differ":
      return { status: "write-failed", detail };
  }
}

/**
 * `byteHash` is made by the same `entryByteHash` that `prepareEntry` compares with, so a caller
 * can return it as `expectedByteHash` with its next save of the entry.
 */
function savedEntryOf({ mutation, relativePath, proposedByteHash, identity, operation }: PreparedEntry) {
  const { type, id } = mutation;
  return { type, id, relativePath, byteHash: proposedByteHash, identity, created: operation === "create" };
}

// ---- Preparation -------------------------------------------------------------------------------------------

export type TransactionPreparation =
  | { ok: true; transaction: EntryTransaction }
  | { ok: false; result: EntryPersistenceOutcome };

type EntryPreparation =
  | { kind: "prepared"; entry: PreparedEntry }
  | { kind: "stale"; stale: StaleEntry }
  | { kind: "unreadable"; unreadable: UnreadableEntry }
  | { kind: "not-text"; unreadable: UnreadableEntry }
  | { kind: "restore-refused"; reason: string };

/** Reads only. Looks at every entry, so that a refusal can name all that are at fault. */
export async function prepareTransaction(
  root: string,
  plan: EntryMutationPlan,
): Promise<TransactionPreparation> {
  const prepared: PreparedEntry[] = [];
  const stale: StaleEntry[] = [];
  const unparsed: UnreadableEntry[] = [];
  const notText: UnreadableEntry[] = [];
  const refusedRestores: string[] = [];
  // Refusals come back as values and are gathered, so one bad entry does not hide the others. An
  // error that `prepareEntry` throws is no refusal and leaves this function as an error.
  for (const preparation of await inPortions(plan.mutations, (mutation) => prepareEntry(root, mutation))) {
    switch (preparation.kind) {
      case "prepared":
        prepared.push(preparation.entry);
        break;
      case "stale":
        stale.push(preparation.stale);
        break;
      case "unreadable":
        unparsed.push(preparation.unreadable);
        break;
      case "not-text":
        notText.push(preparation.unreadable);
        break;
      case "restore-refused":
        refusedRestores.push(preparation.reason);
        break;
    }
  }

  // The checks from here down are a ranking, and the first that applies gives the whole answer.
  // With one unparsed file, two that are not text and one stale entry, the message counts 1 + 2 =
  // 3 targets and the stale one goes unmentioned until the others are mended.
  if (unparsed.length > 0) {
    return refuse({
      status: "unreadable-target",
      unreadable: [...unparsed, ...notText],
      detail: `${unparsed.length + notText.length} target(s) on disk could not be parsed, so their identity cannot be established. Nothing was written. Repairing the YAML by hand is safer than a save that guesses.`,
    });
  }
  if (notText.length > 0) {
    const paths = notText.map(({ relativePath }) => relativePath).join(", ");
    return refuse({
      status: "unreadable-target",
      unreadable: notText,
      detail: `${paths}: the file on disk holds characters that are not UTF-8 text, and saving would destroy them. Nothing was written. Store the file as UTF-8 in a text editor, then save again.`,
    });
  }
  if (refusedRestores.length > 0) {
    return refuse({
      status: "target-conflict",
      detail: `${refusedRestores.join("; ")}. Nothing was written.`,
    });
  }
  if (stale.length > 0) {
    return refuse({
      status: "editor-stale",
      stale,
      detail: `${stale.length} target(s) changed on disk since the editor loaded them. Nothing was written and the proposed content is untouched.`,
    });
  }
  return { ok: true, transaction: { plan, prepared } };
}

function refuse(result: EntryPersistenceOutcome): TransactionPreparation {
  return { ok: false, result };
}

/**
 * Reads the file, compares its hash, parses it and only then builds the new bytes. A changed file
 * is thus reported as stale even if its YAML is broken as well, because the hash decides before
 * the parser runs.
 */
async function prepareEntry(root: string, mutation: EntryMutation): Promise<EntryPreparation> {
  const { type, id, relativePath, expectedByteHash: expected } = mutation;
  let currentBytes: string | null;
  try {
    currentBytes = await readEntryFileStrictly(root, relativePath);
  } catch (error) {
    if (error instanceof UndecodableTextError)
      return { kind: "not-text", unreadable: { relativePath, detail: error.message } };
    // Only absence may count as no file. Were another failure treated so, an existing entry could
    // pass for a new one and lose its identity.
    if (!isNothingThere(error)) throw error;
    currentBytes = null;
  }
  // An empty file is not an absent one: it is hashed like any other text, so a creation that
  // expects `ABSENT` is stale over it. The other way round, an edit of a file deleted meanwhile
  // finds `ABSENT` where it expected a hash.
  const currentByteHash = currentBytes === null ? ABSENT : entryByteHash(currentBytes);
  if (currentByteHash !== expected) {
    return { kind: "stale", stale: { type, id, relativePath, expected, actual: currentByteHash } };
  }

  // Never from a cached parse: one that came back clean and empty would cost the file its identity.
  const current = currentBytes === null ? null : parseMarkdownUncached(currentBytes);
  if (current && current.parseErrors.length > 0) {
    return { kind: "unreadable", unreadable: { relativePath, detail: current.parseErrors.join("; ") } };
  }

  let final: { frontmatter: Record<string, unknown>; bytes: string };
  // A restore with no file on disk has no living object to be checked against, so it takes the
  // branch below like a creation.
  if (mutation.restoreBytes !== undefined && current) {
    const restored = restoreFinalised(mutation.restoreBytes, mutation, current);
    if ("reason" in restored)
      return { kind: "restore-refused", reason: `${relativePath}: ${restored.reason}` };
    final = restored;
  } else {
    // A file without a uid and no file at all are different cases: the first gives `present: true`
    // with an undefined value, and the resolver is told which one it has.
    const onDisk = current
      ? { present: true as const, value: current.data[OBJECT_UID_FIELD] }
      : { present: false as const };
    final = finaliseBytes(mutation, resolveObjectUidForWrite(onDisk, mutation.newUid), currentBytes);
  }
  return {
    kind: "prepared",
    entry: {
      mutation,
      relativePath,
      exists: current !== null,
      currentBytes,
      currentByteHash,
      identity: persistedIdentityOf(final.frontmatter),
      currentFrontmatter: current?.data ?? null,
      currentBody: current?.content ?? null,
      proposedBytes: final.bytes,
      proposedByteHash: entryByteHash(final.bytes),
      frontmatter: final.frontmatter,
      operation: current ? "update" : "create",
    },
  };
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
  // A version without an id is let through; one with an id must lead to the same name. With `oak`
  // live, `elm` is refused, a blank id falls back to the mutation's id, and a number is refused
  // even where its digits would match.
  const versionId = version.data["id"];
  const liveId = namedEntry(live.data, mutation.id);
  if (
    versionId !== undefined &&
    (typeof versionId !== "string" || namedEntry(version.data, mutation.id) !== liveId)
  ) {
    return { reason: `that version is the Entry "${shown(versionId)}", not "${liveId}"` };
  }
  const versionUid = version.data[OBJECT_UID_FIELD] ?? null;
  const liveUid = live.data[OBJECT_UID_FIELD] ?? null;
  if (versionUid === null && liveUid !== null) {
    // Only this branch writes the version anew, since the living uid has to be added; the comments
    // of the old text are carried over into the result.
    const frontmatter = { ...version.data, [OBJECT_UID_FIELD]: liveUid };
    const written = serializeMarkdown(frontmatter, version.content);
    return { frontmatter, bytes: keepComments(versionText, written) };
  }
  if (liveUid === null && versionUid !== null) {
    return {
      reason:
        "that version carries an object identity this Entry does not have, so it is never restored into it",
    };
  }
  // Two nulls count as equal here, so a version without a uid can be restored over an object that
  // has none either.
  if (versionUid !== liveUid) {
    return { reason: "that version belongs to a different object (its object_uid is not this Entry's)" };
  }
  // The version already carries the right identity, so its text goes back unchanged, without a
  // pass through the serializer.
  return { frontmatter: version.data, bytes: versionText };
}

function namedEntry(frontmatter: Record<string, unknown>, fallback: string): string {
  const id = frontmatter["id"];
  return typeof id === "string" && id.trim() !== "" ? id : fallback;
}
