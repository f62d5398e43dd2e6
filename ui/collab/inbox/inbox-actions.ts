/**
 * The owner's decisions. The screen only names a change and the ticked fields. What is written, the core works out, and
 * it grants that once.
 */
import {
  type AuthorizationAnswer,
  type CoupledSaveResult,
  isInPlace,
  type ObjectChange,
  pairKey,
  type ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import { counted } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { markOpenWorld } from "../../store/open-world.ts";
import { asSentence } from "../as-sentence.ts";
import { refreshCollaborationStatus } from "../collaboration-store.ts";
import {
  decisionNotRecordedWarning,
  type EntrySaveOutcome,
  fieldsOfTheirs,
  interpretCoupledSaveResult,
  interpretSaveResult,
  linkedGroupOf,
  type Resolution,
  tickedSetsSummary,
} from "./entry-decisions.ts";
import { type SetRow, setRowsOf } from "./inbox-rows.ts";
import { loadInbox, readUnreported, recordBeforeNextLoad, useInboxStore } from "./inbox-store.ts";
import { showLandedEntries } from "./landed-entries.ts";
import { parkConflict, unparkConflict } from "./parked-conflicts.ts";
import { type Decision, withAccepted, withKeptMine } from "./review-session.ts";
import type { ChangeReader } from "./shown-changes.ts";

/**
 * `inbox()` reads the state afresh at each call. Code that resumes after an `await` must call it
 * again, because an object taken earlier does not show what has changed since.
 */
const { getState: inbox, setState: setInbox } = useInboxStore;

/** Without `ticked`, everything that is offered. */
type Choice = { readonly takesTheirs: true } | { readonly ticked?: readonly string[] | undefined };

interface Acceptance {
  /**
   * The entries that the save wrote, linked ones included. Empty when the save failed or the inbox
   * moved on meanwhile.
   */
  readonly landed: readonly ObjectChange[];
  /** The core would not act on this listing, as after a renewed sign-in. A fresh one mends that. */
  readonly wasTurnedAway: boolean;
}

export async function acceptEntry(
  set: ReviewableChangeSet,
  entry: ObjectChange,
  choice: Choice,
): Promise<void> {
  // One decision at a time. A call that arrives while another is running is dropped, not queued.
  if (inbox().busyKey !== null) return;
  // Cleared here and not in `accept`, so that in a bulk run the problem of one entry outlives the
  // next entry that has nothing to report.
  setInbox({ notice: null });
  await afterAccepting([await accept(set, entry, choice)]);
}

/**
 * Asks the core for a grant, spends it on the save, shows what landed, then records a result for
 * each member. Errors thrown on the way become failed results, so a bulk run can go on. It does
 * not reload the inbox itself but returns what `afterAccepting` needs, which lets a bulk run
 * reload once at its end. `busyKey` is set here without being tested; callers have to run
 * acceptances one after another.
 */
async function accept(set: ReviewableChangeSet, entry: ObjectChange, choice: Choice): Promise<Acceptance> {
  // Remembered before the first `await`. If the number differs later, the inbox has moved on, and
  // results of this call no longer belong in it.
  const { generation } = inbox();
  const isSuperseded = () => inbox().generation !== generation;
  // Taken before anything is awaited, so the mark belongs to the world that was open when the
  // owner decided, not to one opened during the save.
  const world = { isStillOpen: markOpenWorld() };
  // Their version is taken for one entry alone, in keeping with `takeTheirsObstacle`, which
  // refuses linked ones.
  const members = "takesTheirs" in choice ? [entry] : writtenTogether(set, entry);
  const key = keyOf(set, entry);
  const nothing = { landed: [], wasTurnedAway: false };
  // For answers where the core refused to act at all. It marks each member, raises the notice and
  // reports `wasTurnedAway`, which makes `afterAccepting` fetch a new listing.
  const turnAway = (message: string, status: "failed" | "not-owner" = "failed") => {
    for (const member of members) showResult(set, member, { status, message });
    setInbox({ notice: { text: asSentence(message), isProblem: true } });
    return { landed: [], wasTurnedAway: true };
  };

  setInbox({ busyKey: key });
  try {
    const granted = await authorize(set, entry, choice);
    if (isSuperseded()) return nothing;
    if (!granted.ok) return turnAway(granted.reason);
    // `memberCount` includes the entry itself, so a count of 3 reads as "and 2 linked update(s)".
    const linked = granted.memberCount - 1;
    const intent = `Accept ${entry.label}${linked > 0 ? ` and ${linked} linked update(s)` : ""}`;
    const answer = await bridge().saveCoupledEntries(intent, granted.authorization, undefined);
    // Whatever became of the listing, the world has changed.
    const refreshProblem = answer.ok ? await showLandedEntries(answer, world, intent) : null;
    // Checked again after the save and the refresh. The written entries have been shown by then;
    // what is skipped is the bookkeeping of an inbox that has since changed.
    if (isSuperseded()) return nothing;
    // These two refusals concern the grant or the role and so lead to a reload. Other failures go
    // on to `recordSave` and stay with the entry.
    if (!answer.ok && answer.status === "unauthorized-cluster") return turnAway(answer.error);
    if (!answer.ok && answer.status === "not-owner") return turnAway(answer.error, "not-owner");

    const offerOf = (member: ObjectChange) =>
      "takesTheirs" in choice ? fieldsOfTheirs(member) : member.offeredFields;
    // `recordSave` runs while this list is built and updates session and results. The three texts
    // are optional, and the filter below drops the missing ones before they are joined.
    const problems = [
      recordSave(set, members, offerOf, answer),
      decisionNotRecordedWarning(answer),
      refreshProblem,
    ];
    const text = problems.filter(Boolean).join(" ");
    if (text) setInbox({ notice: { text, isProblem: true } });
    return { ...nothing, landed: answer.ok ? members : [] };
  } catch (error) {
    const failure = { status: "failed", message: messageOf(error) } as const;
    if (!isSuperseded()) for (const member of members) showResult(set, member, failure);
    return nothing;
  } finally {
    // Released only if the key is still this call's own, so that the lock of another decision is
    // not lifted.
    if (inbox().busyKey === key) setInbox({ busyKey: null });
  }
}

function authorize(
  set: ReviewableChangeSet,
  entry: ObjectChange,
  choice: Choice,
): Promise<AuthorizationAnswer> {
  const named = [set.changeset_uid, entry.objectUid] as const;
  if ("takesTheirs" in choice) return bridge().authorizeTakeTheirs(...named);
  // Only a cause with followers asks for a group. The chosen function is called detached from
  // `bridge()`, so neither may depend on `this`.
  const ask = entry.causes?.length ? bridge().authorizeCluster : bridge().authorizeSingle;
  return ask(...named, choice.ticked);
}

/** The entry, and what follows from it as far as that is not in place already. */
function writtenTogether(set: ReviewableChangeSet, entry: ObjectChange): ObjectChange[] {
  const group = linkedGroupOf(entry.objectUid, set.objects) ?? [entry];
  // The entry itself stays in even when it is in place, because the owner chose it. If A causes B
  // and C, and B is already in place, accepting A yields [A, C].
  return group.filter((member) => member === entry || !isInPlace(member));
}

/** Answers what the owner must be told beside the entries' own results. */
function recordSave(
  set: ReviewableChangeSet,
  members: readonly ObjectChange[],
  offerOf: (member: ObjectChange) => readonly string[],
  answer: CoupledSaveResult,
): string | undefined {
  const outcome = interpretCoupledSaveResult(answer);
  for (const member of members) {
    if (outcome.status !== "applied") {
      // A single entry gets the wording made for one. `unresolved` is exempt, because
      // `interpretSaveResult` does not know that status and would turn it into a plain failure.
      const standsAlone = members.length === 1 && outcome.status !== "unresolved";
      showResult(set, member, standsAlone ? interpretSaveResult([], answer) : outcome);
      continue;
    }
    // The answer's own account comes first. The offer fills in when the answer does not list this
    // entry.
    const appliedFields = outcome.appliedByObject.get(member.objectUid) ?? offerOf(member);
    decide(keyOf(set, member), (before) => withAccepted(before, offerOf(member), appliedFields));
    const isMineInBin = answer.ok && answer.isOwnersInBin === true;
    showResult(set, member, { status: "applied", appliedFields, isMineInBin });
  }
  if (outcome.status === "applied") return outcome.notice;
  // An interruption is also told above the list, since it concerns the world as a whole. Other
  // failures are left to the entries' own results.
  return outcome.status === "unresolved" ? outcome.message : undefined;
}

/** What is still open about an entry that was just written has been compared with bytes that are gone. */
async function afterAccepting(acceptances: readonly Acceptance[]): Promise<void> {
  // Compares by object uid alone, across sets. If entry E was accepted from one set and is still
  // undecided in another, that second row was built on the old E, so the inbox has to be loaded
  // again. Without such a row, and with nothing turned away, reading the undelivered decisions is
  // enough.
  const written = new Set(acceptances.flatMap(({ landed }) => landed.map(({ objectUid }) => objectUid)));
  const isOutdated = setRowsOf(inbox()).some(({ entries }) =>
    entries.some(({ change, isRuled }) => !isRuled && written.has(change.objectUid)),
  );
  if (isOutdated || acceptances.some(({ wasTurnedAway }) => wasTurnedAway))
    await loadInbox({ keepsResults: true });
  else await readUnreported();
}

/** Shown as done once it is recorded. A linked group is refused as one. */
export async function keepMine(set: ReviewableChangeSet, entry: ObjectChange): Promise<void> {
  const { generation, busyKey } = inbox();
  if (busyKey !== null) return;
  // The cause stands first in a group, and its uid is the one sent for rejection. Pressing the
  // button on a follower thus declines the whole group, and each member gets the result.
  const members = linkedGroupOf(entry.objectUid, set.objects) ?? [entry];
  const key = keyOf(set, entry);
  setInbox({ busyKey: key });
  const answer = await recordBeforeNextLoad(
    bridge().rejectReviewedObject(set.changeset_uid, (members[0] ?? entry).objectUid),
  ).catch((error: unknown) => ({ ok: false, status: "failed", error: messageOf(error) }) as const);
  // Must come before the generation check, or a call that was superseded would return with the
  // inbox still locked.
  if (inbox().busyKey === key) setInbox({ busyKey: null });
  if (inbox().generation !== generation) return;
  if (answer.ok) {
    for (const member of members) {
      // Read before `decide` replaces the session entry. A member with fields accepted earlier
      // gets the sentence about the rest, because for it "Nothing was written" would be untrue.
      const taken = inbox().session.get(keyOf(set, member))?.acceptedFields ?? [];
      const message =
        taken.length > 0
          ? "Kept your version of the rest. Nothing further was written."
          : "Kept your version. Nothing was written.";
      decide(keyOf(set, member), (before) => withKeptMine(before, member.offeredFields));
      showResult(set, member, { status: "kept", message });
    }
    return readUnreported();
  }
  const status = answer.status === "not-owner" ? "not-owner" : "failed";
  for (const member of members) showResult(set, member, { status, message: answer.error });
  // The role may have changed, so the status is asked for again. Nothing waits for that answer.
  if (status === "not-owner") {
    setInbox({ notice: { text: asSentence(answer.error), isProblem: true } });
    void refreshCollaborationStatus();
  }
  // As with an acceptance, the listing itself may be what the core turned away.
  await loadInbox({ keepsResults: true });
}

/** `label` is the entry's name as it is shown. */
export async function confirmResolution(
  set: ReviewableChangeSet,
  entry: ObjectChange,
  { resolution, label }: { resolution: Resolution; label: string },
): Promise<void> {
  const { changeset_uid: changesetUid } = set;
  const { objectUid } = entry;
  // Parking stays on this computer and does not go through the bridge. The returned list is put in
  // the store either way; `stored` decides which sentence is shown.
  if (resolution === "park") {
    const { parked, stored } = parkConflict({ changesetUid, objectUid, parkedAt: new Date().toISOString() });
    const text = stored
      ? `Parked “${label}”. Nothing was written and nothing was sent. It stays in the Change Inbox for you to decide later.`
      : `Tavro could not keep the parked mark on this computer, so “${label}” is not marked as parked. Nothing was written.`;
    return setInbox({ parked, notice: { text, isProblem: !stored } });
  }
  await (resolution === "mine" ? keepMine(set, entry) : acceptEntry(set, entry, { takesTheirs: true }));
  setInbox({ parked: unparkConflict(changesetUid, objectUid) });
}

/** The open entries of a set that have controls of their own: a knock-on change goes with its cause. */
function leadingEntries({ set, entries }: SetRow) {
  // Compares by identity, which works because `linkedGroupOf` returns the very objects of
  // `set.objects`. With A causing B, B leads to A and is left out, while A leads to itself.
  // Working through B too would decide the same group twice.
  return entries.filter(({ change, isRuled }) => {
    const cause = linkedGroupOf(change.objectUid, set.objects)?.[0] ?? change;
    return !isRuled && cause === change;
  });
}

export interface BulkProgress {
  /**
   * `done` and `total` count decisions to be made, not entries: a cause with its followers is one
   * step.
   */
  readonly onProgress: (done: number, total: number) => void;
  readonly signal: AbortSignal;
}

/** False when something of them is left to decide. */
export async function keepMineForTickedSets(
  rows: readonly SetRow[],
  { onProgress, signal }: BulkProgress,
): Promise<boolean> {
  // Taken before the dialog opens, so a change of the inbox while the question stands also stops
  // the work.
  const { generation } = inbox();
  const open = rows.filter(({ isDecided }) => !isDecided);
  // Counts followers too, unlike the progress total. A cause with two followers is 3 entries in
  // the question and 1 step of the work.
  const count = open.flatMap(({ entries }) => entries.filter(({ isRuled }) => !isRuled)).length;
  if (count === 0) return false;
  const isWanted = await confirmDialog(
    `This turns down what is still undecided in ${counted(open.length, "change set")}. Nothing in your world is written, and these changes are not offered again.`,
    {
      title: `Keep your version of ${counted(count, "entry", "entries")}?`,
      okLabel: "Keep my version",
      cancelLabel: "Cancel",
      danger: true,
      defaultFocus: "cancel",
    },
  );
  if (!isWanted) return false;
  const work = open.flatMap((row) => leadingEntries(row).map(({ change }) => ({ set: row.set, change })));
  for (const [done, { set, change }] of work.entries()) {
    // Looked at between entries. Those already declined stay declined, and a decision under way is
    // not cut off.
    if (signal.aborted || inbox().generation !== generation) return false;
    onProgress(done, work.length);
    // One after another, because `keepMine` returns without doing anything while `busyKey` is set.
    await keepMine(set, change);
  }
  return true;
}

/** A set with a conflict, a held part, a hidden one or declined words is left alone as a whole. */
export async function acceptTickedSets(
  rows: readonly SetRow[],
  { hidesPartOf }: ChangeReader,
  { onProgress, signal }: BulkProgress,
): Promise<void> {
  const { generation } = inbox();
  // Each filter narrows the one before, and the differences feed the notice. From 6 ticked rows
  // with 5 in sight, 4 fresh and 2 in `safe`, the owner reads of 1 hidden set, 1 declined before
  // and 2 to look at first. A fresh set with nothing to offer counts among those 2.
  const inSight = rows.filter(({ set }) => !hidesPartOf(set));
  const fresh = inSight.filter(({ withDeclinedWords }) => withDeclinedWords.length === 0);
  const offersOf = (row: SetRow) => leadingEntries(row).filter(({ offerable }) => offerable.length > 0);
  const safe = fresh.filter((row) => !row.hasConflict && !row.hasHeld && offersOf(row).length > 0);
  const work = safe.flatMap((row) => offersOf(row).map(({ change }) => ({ set: row.set, change })));
  setInbox({ notice: null });
  const acceptances: Acceptance[] = [];
  let attempted = 0;
  for (const { set, change } of work) {
    // `break` and not `return`, so a cancelled run still sums up what it has done and refreshes
    // the list.
    if (signal.aborted || inbox().generation !== generation) break;
    onProgress(acceptances.length, work.length);
    // The empty choice means everything offered. `accept` is used instead of `acceptEntry` to
    // avoid a reload after each entry.
    acceptances.push(await accept(set, change, {}));
    // Ends the run before this entry counts as attempted. The refusal still shows, through the
    // notice that `turnAway` left behind.
    if (inbox().results.get(keyOf(set, change))?.status === "not-owner") break;
    // Counts the same members that `accept` reports as landed. With each save successful the two
    // totals are equal and the summary has no remainder.
    attempted += writtenTogether(set, change).length;
  }
  if (inbox().generation !== generation) return;
  const accepted = acceptances.flatMap(({ landed }) => landed).length;
  const summary = tickedSetsSummary({ accepted, attempted, leftAlone: fresh.length - safe.length });
  const hidden = rows.length - inSight.length;
  const unseen =
    hidden > 0 &&
    `${counted(hidden, "ticked set was", "ticked sets were")} left alone because of your spoiler filter. Show everything first.`;
  const declined = inSight.length - fresh.length;
  const refused =
    declined > 0 &&
    `${counted(declined, "ticked set was", "ticked sets were")} left alone because you have turned some of it down before.`;
  // Reads the notice left by the entries before the summary replaces it, so the last problem told
  // is carried over.
  const problem = [unseen, refused, inbox().notice?.text].filter(Boolean).join(" ");
  setInbox({
    notice: {
      text: problem ? `${summary} ${problem}` : summary,
      isProblem: accepted < attempted || !!problem,
    },
  });
  await afterAccepting(acceptances);
}

/**
 * Set and entry together, because one entry can be proposed in several sets and each proposal is
 * decided by itself.
 */
function keyOf(set: ReviewableChangeSet, entry: ObjectChange): string {
  return pairKey(set.changeset_uid, entry.objectUid);
}

function decide(key: string, change: (before: Decision | undefined) => Decision | undefined): void {
  // Works on a copy, since a map changed in place would keep its reference and look unchanged to
  // whoever compares it.
  const session = new Map(inbox().session);
  const decision = change(session.get(key));
  if (decision) session.set(key, decision);
  else session.delete(key);
  setInbox({ session });
}

/**
 * Also enters the set in `actedOn`, for failures as well as successes.
 */
function showResult(set: ReviewableChangeSet, entry: ObjectChange, result: EntrySaveOutcome): void {
  setInbox(({ results, actedOn }) => ({
    results: new Map(results).set(keyOf(set, entry), result),
    actedOn: new Set(actedOn).add(set.changeset_uid),
  }));
}
