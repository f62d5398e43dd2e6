/** The change sets as the screen lists them: what is still open in each, and what may be done about it. */
import {
  isInPlace,
  type ObjectChange,
  pairKey,
  type ReconciliationVerdict,
  type ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { declinedWordsIn } from "./declined-words.ts";
import { cameUnchanged, type EntrySaveOutcome } from "./entry-decisions.ts";
import type { InboxState } from "./inbox-store.ts";
import { type Decision, isObjectRuled, undecidedFields } from "./review-session.ts";
import { type ChangeReader, inOneLine } from "./shown-changes.ts";
import { changeDecisionLine, type EntryDecision, wholeChangeVerdict } from "./whole-change-verdict.ts";

export interface EntryRow {
  readonly key: string;
  readonly change: ObjectChange;
  readonly decision: Decision | undefined;
  readonly result: EntrySaveOutcome | undefined;
  readonly isRuled: boolean;
  /** What Accept would write. */
  readonly offerable: readonly string[];
  readonly isParked: boolean;
  /** By whatever was decided last, here or elsewhere. */
  readonly taken: readonly string[];
  /** As long as nothing is decided here. */
  readonly ruledElsewhere: ReconciliationVerdict["ruledElsewhere"];
}

export interface SetRow {
  readonly set: ReviewableChangeSet;
  readonly authorName: string;
  readonly entries: readonly EntryRow[];
  readonly isDecided: boolean;
  /** These three count only what is still open. */
  readonly hasConflict: boolean;
  readonly hasHeld: boolean;
  readonly hasParked: boolean;
  /** Open entries with words that the owner has declined before. */
  readonly withDeclinedWords: readonly EntryRow[];
  /** Only where it holds for every entry. */
  readonly ruledElsewhere: EntryRow["ruledElsewhere"];
  readonly decisionLine: string | null;
}

export type InboxFacts = Pick<InboxState, "listing" | "verdicts" | "session" | "results" | "parked">;

export function setRowsOf(facts: InboxFacts): SetRow[] {
  const parked = new Set(facts.parked.map((mark) => pairKey(mark.changesetUid, mark.objectUid)));
  const isHosted = facts.listing?.proposalSource === "vodeziz-eviz";
  const reviewed = (facts.listing?.sets ?? []).map((set) => ({
    set,
    entries: set.objects.map((change) => entryRowOf(set, change, facts, parked)),
  }));
  const hasDeclinedWords = declinedWordsIn(reviewed);
  return reviewed.map(({ set, entries }) => {
    const open = entries.filter(({ isRuled }) => !isRuled);
    const verdict = wholeChangeVerdict(set.changeset_uid, entries.map(decisionOf));
    return {
      set,
      authorName: set.authorErased ? "A removed account" : inOneLine(set.authorName),
      entries,
      isDecided: open.length === 0,
      hasConflict: open.some(({ change }) => change.disposition === "conflicted"),
      hasHeld: open.some(({ change }) => isHeldInPart(change)),
      hasParked: open.some(({ isParked }) => isParked),
      withDeclinedWords: open.filter((entry) => hasDeclinedWords(set, entry)),
      ruledElsewhere: entries.every((entry) => entry.ruledElsewhere === entries[0]?.ruledElsewhere)
        ? entries[0]?.ruledElsewhere
        : undefined,
      decisionLine: changeDecisionLine(verdict, { isHosted }),
    };
  });
}

function entryRowOf(
  set: ReviewableChangeSet,
  change: ObjectChange,
  facts: InboxFacts,
  parked: Set<string>,
): EntryRow {
  const key = pairKey(set.changeset_uid, change.objectUid);
  const decision = facts.session.get(key);
  const verdict = facts.verdicts.get(key);
  // Once a new entry exists, what was left out of it cannot be added by creating it again.
  const isCreated = change.changeKind === "new" && Boolean(decision?.acceptedFields.length);
  // Taken on another computer, or written by hand. A refusal would tell the collaborator that it was turned down.
  const isInWorld =
    isInPlace(change) &&
    !cameUnchanged(change) &&
    set.objects.every((other) => other.causedByObjectUid !== change.objectUid || isInPlace(other));
  const isRuled = isObjectRuled(decision) || isCreated || isInWorld || verdict?.withheld === true;
  return {
    key,
    change,
    decision,
    result: facts.results.get(key),
    isRuled,
    offerable:
      isRuled || change.disposition === "conflicted"
        ? []
        : undecidedFields(decision, verdict?.offerable ?? change.offeredFields),
    isParked: !isRuled && parked.has(key),
    taken: decision?.acceptedFields ?? (isRuled ? (verdict?.takenElsewhere ?? []) : []),
    ruledElsewhere: decision ? undefined : verdict?.ruledElsewhere,
  };
}

function isHeldInPart(change: ObjectChange): boolean {
  return [change, ...change.fields].some(({ disposition }) => disposition === "blocked");
}

function decisionOf({ decision, result, isRuled, change }: EntryRow): EntryDecision {
  if (!isRuled && (result?.status === "stale" || result?.status === "failed"))
    return { state: result.status };
  if (!isRuled || !decision) return { state: "undecided" };
  const { acceptedFields, originalOffer } = decision;
  if (acceptedFields.length === 0) return { state: "rejected" };
  // What is held was never on offer, and has not been taken either.
  const isWhole = !isHeldInPart(change) && originalOffer.every((field) => acceptedFields.includes(field));
  return { state: "applied", isWhole, reviewedByteHash: change.reviewedByteHash };
}

export const INBOX_FILTERS = {
  all: "All",
  conflicts: "Conflicts",
  parked: "Parked",
  decided: "Decided",
} as const;
export type InboxFilter = keyof typeof INBOX_FILTERS;

export function rowsUnder(
  filter: InboxFilter,
  rows: readonly SetRow[],
  actedOn: ReadonlySet<string>,
): SetRow[] {
  return rows.filter((row) => {
    if (filter === "all") return !row.isDecided || actedOn.has(row.set.changeset_uid);
    return { conflicts: row.hasConflict, parked: row.hasParked, decided: row.isDecided }[filter];
  });
}

/** Searches titles and names as they are shown, so that it gives away no hidden one. */
export function rowsMatching(search: string, rows: SetRow[], { labelOf, titleOf }: ChangeReader): SetRow[] {
  const wanted = foldForSearch(search.trim());
  if (wanted === "") return rows;
  return rows.filter(({ set, authorName }) =>
    [titleOf(set), authorName, ...set.objects.map(labelOf)].some((text) =>
      foldForSearch(text).includes(wanted),
    ),
  );
}
