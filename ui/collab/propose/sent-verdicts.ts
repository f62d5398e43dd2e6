/** What the owner decided on a sent change, entry by entry. */
import type { OutboxItemView } from "../../../common/collab/submission.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import type { SentChange } from "./sent-changes.ts";

export type EntryDecision = "accepted" | "rejected" | "partial" | "undecided";

/** Newest first: what this window sent in this world, and what the outbox delivered without the window's knowing. */
export function sentChangesOf(
  world: string,
  remembered: readonly SentChange[],
  outbox: readonly OutboxItemView[],
): SentChange[] {
  // Remembered changes can still be waiting in the outbox, so these uids are taken out of the
  // final list. A remembered change with no outbox row at all stays in.
  const unsent = new Set(
    outbox.filter(({ standing }) => standing !== "delivered").map((row) => row.changesetUid),
  );
  const known = new Set(remembered.map(({ changesetUid }) => changesetUid));
  // Delivered rows that were not remembered become minimal changes. They are given the world asked
  // for, and have neither changedFields nor new entries, so no open fields can be worked out for
  // them.
  const others = outbox
    .filter(({ changesetUid, isFromElsewhere }) => !known.has(changesetUid) && !isFromElsewhere)
    .map(({ changesetUid, intent, queuedAt: sentAt, entryCount }) => ({
      changesetUid,
      intent,
      world,
      sentAt,
      entryCount,
      newEntries: [],
    }));
  // The dates are compared as text, so newest first depends on stamps that sort alphabetically in
  // order of time.
  return [...remembered, ...others]
    .filter((change) => change.world === world && !unsent.has(change.changesetUid))
    .toSorted((a, b) => b.sentAt.localeCompare(a.sentAt));
}

/** What the owner has left for later. */
export function openFieldsOf(
  verdict: ObjectVerdict,
  { changedFields }: Pick<SentChange, "changedFields">,
): string[] {
  const { objectUid, acceptedFields, rejectedFields, wholeRejected } = verdict;
  // An entry refused whole has nothing open, and neither has one whose changed fields were not
  // recorded. With title, body and tags changed, title accepted and body rejected, the result is
  // tags.
  const changed = (!wholeRejected && changedFields?.[objectUid]) || [];
  return changed.filter((field) => ![...acceptedFields, ...rejectedFields].includes(field));
}

export function decisionOf(
  { acceptedFields, rejectedFields, wholeRejected }: ObjectVerdict,
  openFields: readonly string[] = [],
): EntryDecision {
  // One field taken and nothing else gives accepted; one taken and one refused or open gives
  // partial. With nothing taken, any refusal gives rejected, even if fields are still open, and no
  // refusal gives undecided.
  const refusedAnything = wholeRejected || rejectedFields.length > 0;
  if (acceptedFields.length > 0) return refusedAnything || openFields.length > 0 ? "partial" : "accepted";
  return refusedAnything ? "rejected" : "undecided";
}

export function entryDecisionSentence(
  verdict: ObjectVerdict,
  openFields: readonly string[],
  nameOf: (field: string) => string,
): string {
  const taken = `Taken: ${verdict.acceptedFields.map(nameOf).join(", ")}`;
  // The fallback words serve an entry refused whole although some of its fields were taken: there
  // are no single refused fields to list then.
  const notTaken = `Not taken: ${verdict.rejectedFields.map(nameOf).join(", ") || "the rest of this entry"}`;
  const sentences: Record<EntryDecision, string> = {
    accepted: taken,
    rejected: verdict.wholeRejected ? "The owner kept their own version of this entry." : notTaken,
    partial: `${taken} · ${notTaken}`,
    undecided: "The decision names this entry but records nothing taken or refused in it.",
  };
  // Called without the open fields on purpose of wording: title taken and body open reads "Taken:
  // title · Still open: body". Passing them in would choose the partial text and claim that the
  // rest was not taken.
  const decided = sentences[decisionOf(verdict)];
  return openFields.length === 0 ? decided : `${decided} · Still open: ${openFields.map(nameOf).join(", ")}`;
}
