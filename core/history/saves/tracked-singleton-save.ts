/*
 * The recorded save of one settings file: one change set with one operation, in the steps of tracked-save.ts. One rename
 * is whole by itself, so there is no recovery record; the open set is all that a crash leaves to settle.
 *
 * The caller holds the world's lock.
 */
import type { SingletonFamily } from "../../../common/one-file.ts";
import { ABSENT, type ByteToken, type IntentDerivation } from "../../../common/persistence.ts";
import { isFilledText, messageOf } from "../../../common/unknown-values.ts";
import { diskProblemOf } from "../../base/disk-problem.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { CREATE_CLAIMED_CODE, discardStaged, finaliseStagedWrites, stageWrites } from "../../disk/landing.ts";
import type { StagedWrite } from "../../disk/persistence-types.ts";
import { readEntryFileStrictly } from "../../disk/world-file-access.ts";
import type { SingletonPreparation } from "../../saving/singleton-save.ts";
import {
  type Absent,
  type ChangeSetHeader,
  type EntityRevision,
  mintOperationUid,
  type ObjectContentOperation,
  producedByFor,
} from "../change-set-contract.ts";
import {
  abandonChangeSet,
  commitChangeSet,
  openSetsOf,
  provingFramesOnce,
  readJournal,
} from "../journal/change-journal.ts";
import { applyNextCommittedChangeSet, type Baseline } from "../journal/revision-catch-up.ts";
import { getEntityRevision, type RevisionState } from "../journal/revision-state.ts";
import { enrol, newHeader, openWithOperations } from "./change-set-steps.ts";
import { currentHashOf, UNREADABLE } from "./disk-judges.ts";
import { contentDraft } from "./object-facts.ts";
import { attestRecordedOperations, claimOf } from "./recorded-operations-check.ts";
import { type RevisionContent, singletonContent, trackedSingletonTarget } from "./revision-targets.ts";
import {
  INTERRUPTED_CHANGE,
  notAsSaved,
  type OutsideChange,
  refusal,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";
import { currentTrackedState, settledHistory, worldLineage } from "./tracked-state.ts";

/** Both must still hold: a file that went from A to B and back has its old bytes, but not its old revision. */
export interface SingletonBase {
  /**
   * Hash of the file's bytes, or ABSENT when there is no file. planChange compares it with a fresh
   * read before it looks at anything else.
   */
  byteHash: ByteToken;
  /**
   * ABSENT when neither the disk nor history has the file, 0 when the file exists but history has
   * not met it, otherwise the counter that history holds.
   */
  entityRevision: number | Absent;
}

export interface TrackedSingletonIntent {
  family: SingletonFamily;
  base: SingletonBase;
  /**
   * Gets the very text that planChange read, or null when there is no file. Answering null or the
   * same text ends the save as "unchanged"; a throw ends it as "unpreparable".
   */
  prepare: SingletonPreparation;
  derivation: IntentDerivation;
  intent: string;
  subsystem: string;
}

/**
 * "saved" and "unchanged" carry a base from which the next save can start. "saved-sidecar-lagging"
 * is a save that did land and was committed. "interrupted-write" leaves the set open, and later
 * saves are refused until that set is settled.
 */
export type TrackedSingletonResult =
  | ({
      status: "saved";
      changesetUid: string;
      canonicalRevision: number;
      relativePath: string;
    } & SingletonBase)
  | ({ status: "unchanged"; relativePath: string } & SingletonBase)
  | { status: "saved-sidecar-lagging"; changesetUid: string; relativePath: string; detail: string }
  | { status: "interrupted-write"; changesetUid: string; relativePath: string; detail: string }
  | { status: "automatic-writer-not-routable"; detail: string }
  | TrackedSaveRefusal;

// ---- The base ----------------------------------------------------------------------------------------------

export function readTrackedSingletonBase(
  root: string,
  family: SingletonFamily,
): Promise<{ ok: true; bytes: string | null; base: SingletonBase } | ({ ok: false } & TrackedSaveRefusal)> {
  const refused = (...why: Parameters<typeof refusal>) => ({ ok: false as const, ...refusal(...why) });
  return provingFramesOnce(root, async () => {
    const target = trackedSingletonTarget(family);
    const lineage = await worldLineage(root);
    if (!lineage.ok) return refused("collaboration-ineligible", lineage.detail);
    let state: RevisionState;
    try {
      const journal = await readJournal(root, lineage.worldUid);
      // With a set still open the file may hold the old or the new bytes of that save, so no base
      // can be told yet.
      if (openSetsOf(journal).length > 0) {
        return refused("interrupted-change", INTERRUPTED_CHANGE);
      }
      // Handing over the journal spares a second reading for the check on whether the world has a
      // history. Without one, a fresh state comes back and nothing is written, so asking for a
      // base does not begin a history.
      state = await currentTrackedState(root, lineage.worldUid, journal);
    } catch (error) {
      return refused("lineage-unhealthy", messageOf(error));
    }

    const bytes = await readEntryFileStrictly(root, target.location);
    const byteHash = bytes === null ? ABSENT : entryByteHash(bytes);
    const known = getEntityRevision(state, target);
    // A file unknown to history has no record to disagree with, and a missing file is let through
    // with its old counter. If history knows revision 4 and the file is gone, the base is ABSENT
    // at revision 4, from which a save can create it again.
    if (known && bytes !== null && known.byteHash !== byteHash) {
      const outside = outsideChange(family, known, byteHash, bytes);
      return {
        ...refused(
          "external-disk-change",
          `${target.location} is not the bytes its tracked revision ${known.counter} describes; it changed outside the tracked lineage`,
        ),
        ...(outside && { outside: [outside] }),
      };
    }
    return {
      ok: true,
      bytes,
      base: { byteHash, entityRevision: revisionOf(known, bytes) },
    };
  });
}

/** A file that another program removed goes on from the revision it had. */
function revisionOf(known: EntityRevision | null, text: string | null): number | Absent {
  // A known counter wins even when the file is gone, and `??` keeps a counter of 0. So known at 4
  // gives 4, an unknown file on disk gives 0, and an unknown file that is not there gives ABSENT.
  return known?.counter ?? (text === null ? ABSENT : 0);
}

/** Null for a text that is no such settings file: the person must mend it first. */
function outsideChange(
  family: SingletonFamily,
  { counter, byteHash: before }: EntityRevision,
  after: ByteToken,
  text: string,
): OutsideChange | null {
  const target = trackedSingletonTarget(family);
  try {
    const content = singletonContent(family, text);
    // The draft goes from the revision and hash that history knows to the bytes now on disk, so it
    // describes the outside change as a step that history could take.
    return { draft: contentDraft(target, counter, before, after, content, [target.location]) };
  } catch {
    return null;
  }
}

// ---- The save ----------------------------------------------------------------------------------------------

export function persistTrackedSingletonLocked(
  root: string,
  save: TrackedSingletonIntent,
): Promise<TrackedSingletonResult> {
  return provingFramesOnce(root, async () => {
    // Each step answers either its value or a result with a `status`, which ends the save. The
    // intent is judged first because that needs no disk, and no change set is opened before land.
    const inadmissible = inadmissibleSave(save);
    if (inadmissible) return inadmissible;
    const state = await settledState(root);
    if ("status" in state) return state;
    const change = await planChange(root, save, state);
    // This covers "unchanged" as well as the refusals, so a save without effect leaves no set in
    // the journal.
    if ("status" in change) return change;
    const source = { class: "user", subsystem: save.subsystem } as const;
    return land(root, change, newHeader(state, { intent: save.intent, source }));
  });
}

function inadmissibleSave({ derivation, intent, subsystem, family }: TrackedSingletonIntent) {
  if (derivation === "automatic-system") {
    return {
      status: "automatic-writer-not-routable",
      detail:
        "an automatic system write has no author, so it has no truthful authored revision. The one automatic writer of these files (the active-calendar read-time self-repair) is governed by WP3: disabled once lineage is active, never recorded here",
    } as const;
  }
  if (derivation !== "authored") {
    return refusal(
      "invalid-intent",
      "`generated` needs `caused_by` to name an EARLIER AUTHORED operation in the SAME ChangeSet (WR-1a); a one-operation set has no such root",
    );
  }
  if (!isFilledText(intent) || !isFilledText(subsystem)) {
    return refusal("invalid-intent", "every tracked save states its intent and subsystem");
  }
  // Called for its throw alone: a family without a target is refused here, before planChange asks
  // for the same target outside any try.
  try {
    trackedSingletonTarget(family);
    return null;
  } catch (error) {
    return refusal("invalid-intent", messageOf(error));
  }
}

/** The state that a save begins from, once nothing is left of an earlier one. */
export async function settledState(root: string): Promise<RevisionState | TrackedSaveRefusal> {
  const lineage = await worldLineage(root);
  if (!lineage.ok) return refusal("collaboration-ineligible", lineage.detail);
  const history = await settledHistory(root, lineage.worldUid);
  // SettledHistory has no `status` member, so its presence marks a refusal.
  return "status" in history ? history : history.state;
}

interface Change {
  relativePath: string;
  /** What the file holds until then. History may know it by older bytes, if another program removed it. */
  token: ByteToken;
  text: string;
  /**
   * Its before-hash is the one history knows, which differs from `token` when the file was removed
   * outside history.
   */
  operation: ObjectContentOperation;
  /** The file as it is, when history meets it for the first time. */
  baselines: Baseline[];
}

/** The file is read once: that one text is compared, prepared from and replaced. */
async function planChange(
  root: string,
  { family, base, prepare }: TrackedSingletonIntent,
  state: RevisionState,
): Promise<Change | TrackedSingletonResult> {
  const target = trackedSingletonTarget(family);
  const path = target.location;
  let prior: string | null;
  try {
    prior = await readEntryFileStrictly(root, path);
  } catch (error) {
    const detail = `${path} could not be read (${messageOf(error)}), so what this save would replace cannot be proved`;
    return refusal("unreadable-target", detail);
  }
  const token = prior === null ? ABSENT : entryByteHash(prior);
  // Compared before the text is parsed, so a stale base is told as "editor-stale" even when the
  // new bytes are no valid settings file.
  if (token !== base.byteHash) {
    return refusal(
      "editor-stale",
      `${path} is not the file this save was based on: it changed on disk, or a file expected to be absent exists. Nothing was written and no ChangeSet was opened`,
    );
  }

  const known = getEntityRevision(state, target);
  let before: RevisionContent | null;
  try {
    // The current text must be readable as this family too, since a first meeting enrols its
    // canonical hash as the baseline.
    before = prior === null ? null : singletonContent(family, prior);
  } catch (error) {
    const detail = `${path}: no truthful revision can be derived from the current bytes: ${messageOf(error)}`;
    return refusal("unreadable-target", detail);
  }
  // The base can match the disk and history still disagree, when another program wrote the file. A
  // missing file has no `before` and passes, to be created again from its known revision.
  if (known && before && known.byteHash !== token) {
    return refusal(
      "external-disk-change",
      `${path}: the bytes on disk are not the bytes its tracked revision describes; the file moved outside the tracked lineage. Nothing was written and the file was NOT re-baselined`,
    );
  }
  const parent = revisionOf(known, prior);
  // Catches what the hash cannot. A base taken at revision 3 with bytes A still matches after the
  // file went to B and back to A, but the counter is now 5, so the save is refused.
  if (parent !== base.entityRevision) {
    const detail = `${path} is at revision ${parent}, not the revision ${base.entityRevision} this save was based on. Matching bytes do not make an old base current. Nothing was written and no ChangeSet was opened`;
    return { ...refusal("revision-stale", detail), expected: base.entityRevision, actual: parent };
  }

  let text: string | null;
  try {
    text = await prepare(prior);
  } catch (cause) {
    return { ...refusal("unpreparable", `${path}: ${messageOf(cause)}. Nothing was written`), cause };
  }
  // Handing back the caller's base is right here, because both its hash and its revision have just
  // been found current.
  if (text === null || text === prior) return { status: "unchanged", relativePath: path, ...base };
  let after: RevisionContent;
  try {
    // The new text passes the same reading as the old one, before anything is staged, so history
    // does not record bytes that it could not derive content from.
    after = singletonContent(family, text);
  } catch (error) {
    const detail = `${path}: the prepared bytes are not a lossless ${family} record: ${messageOf(error)}`;
    return refusal("invalid-intent", detail);
  }
  // A file that history knows keeps that hash as its parent, even if the file is gone. One met for
  // the first time has its disk hash as parent and brings a baseline for it. A wholly new file has
  // ABSENT as parent and no baseline, as there are no bytes to enrol.
  return {
    relativePath: path,
    token,
    text,
    operation: {
      operation_uid: mintOperationUid(),
      derivation: "authored",
      produced_by: producedByFor("authored", "user"),
      ...contentDraft(target, parent, known?.byteHash ?? token, entryByteHash(text), after, [path]),
    },
    baselines: before && !known ? [{ target, byteHash: token, canonicalHash: before.canonicalHash }] : [],
  };
}

async function land(root: string, change: Change, header: ChangeSetHeader): Promise<TrackedSingletonResult> {
  const { relativePath, token, text, operation, baselines } = change;
  const { world_uid: worldUid, changeset_uid: changesetUid } = header;
  const { parentEntityRevision: parent, afterByteHash: byteHash } = operation;

  const notEnrolled = await enrol(root, worldUid, baselines);
  if (notEnrolled) return refusal("lineage-unhealthy", `${relativePath}: ${notEnrolled.problem}`);
  let staged: StagedWrite[];
  try {
    // A create is staged as exclusive, so a file that another program makes in the meantime is a
    // lost race and is not overwritten.
    staged = await stageWrites(root, [{ relativePath, bytes: text, exclusiveCreate: token === ABSENT }]);
  } catch (error) {
    const detail = `${relativePath}: ${diskProblemOf(error)}. No file was replaced and no ChangeSet was opened`;
    return refusal("write-failed", detail);
  }
  // publish runs only if the opening answered null, so no file is replaced without an open set
  // that records it. Either refusal ends below, where the staged file is discarded.
  const stopped =
    (await openWithOperations(root, header, [operation])) ?? (await publish(root, change, header, staged));
  if (stopped) {
    await discardStaged(staged);
    return stopped;
  }

  // The disk is proved against the recorded operation before the commit. If it does not match, the
  // set stays open rather than making history claim bytes that are not there.
  if ((await attestRecordedOperations(root, [claimOf(operation)])).status !== "attested") {
    const detail = notAsSaved(relativePath);
    return { status: "interrupted-write", changesetUid, relativePath, detail };
  }
  await commitChangeSet(root, worldUid, changesetUid);
  // From here the save stands, so a failure to advance the state is told as lagging and not as a
  // failed write.
  try {
    const { canonicalRevision } = await applyNextCommittedChangeSet(root, worldUid, changesetUid);
    // A first revision is 1 whether the file is new (ABSENT) or was enrolled at 0; a parent of 4
    // gives 5.
    const entityRevision = parent === ABSENT ? 1 : parent + 1;
    return { status: "saved", changesetUid, canonicalRevision, relativePath, entityRevision, byteHash };
  } catch (error) {
    const detail = `the set is committed and the bytes are on disk, but the revision sidecar could not be advanced: ${messageOf(error)}`;
    return { status: "saved-sidecar-lagging", changesetUid, relativePath, detail };
  }
}

/** Null once the file is replaced. The set is abandoned only when nothing of this save can be on disk. */
async function publish(
  root: string,
  { relativePath, token, operation: { afterByteHash } }: Change,
  { world_uid: worldUid, changeset_uid: changesetUid }: ChangeSetHeader,
  staged: StagedWrite[],
): Promise<TrackedSingletonResult | null> {
  // The disk decides this, not history: a file known at revision 4 but removed since is created,
  // and lands as revision 5.
  const isCreate = token === ABSENT;
  const abandon = (reason: string) => abandonChangeSet(root, worldUid, changesetUid, reason);

  // Several flushes lie between the reading and here, and unlike a create a rename cannot notice another writer.
  if (!isCreate && (await currentHashOf(root, relativePath)) !== token) {
    await abandon("the file changed before this update could publish; nothing of this save landed");
    const detail = `${relativePath} changed on disk while this change was being prepared. Nothing of this save landed and the ChangeSet was abandoned`;
    return refusal("editor-stale", detail);
  }
  // An update carries the hash it expects to replace, down to the rename itself; a create already
  // relies on its exclusive staging.
  const watched = isCreate ? staged : staged.map((file) => ({ ...file, replaceExpected: token }));
  const published = await finaliseStagedWrites(watched);
  if (published.ok) return null;

  const why = diskProblemOf(published.error);
  const found = await currentHashOf(root, relativePath);
  const isLostRace = isCreate && published.error.code === CREATE_CLAIMED_CODE;
  // Only other bytes than ours prove that another program won. If the file holds this save's bytes
  // or cannot be read, this save may have landed, and abandoning the set would be untrue.
  if (isLostRace && found !== afterByteHash && found !== UNREADABLE) {
    await abandon(
      "the target was created by something else before this create could publish; nothing of this save landed",
    );
    const detail = `${relativePath} appeared before this create could publish. Nothing of this save landed and the ChangeSet was abandoned`;
    return refusal("target-exists", detail);
  }
  // `token` serves both cases: an update finds its old bytes still there, and a create finds the
  // file still absent.
  if (found === token) {
    await abandon(`the replacement failed before publishing (${why}); the file is attested unchanged`);
    const detail = `${relativePath}: ${why}. The file is attested unchanged and the ChangeSet was abandoned; lineage did not advance`;
    return refusal("write-failed", detail);
  }
  // The disk proves neither outcome, so the set is neither committed nor abandoned. It stays open,
  // and settledHistory refuses further saves while it does.
  return { status: "interrupted-write", changesetUid, relativePath, detail: why };
}
