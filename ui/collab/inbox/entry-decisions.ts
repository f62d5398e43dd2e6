/** What can be decided about one proposed entry, and what the answer of a save means for it. */
import {
  type CoupledSaveResult,
  type HoldCause,
  isInPlace,
  type ObjectChange,
} from "../../../common/collab/change-review.ts";
import { counted } from "../../../common/display-words.ts";
import { isFilledText } from "../../../common/unknown-values.ts";

/**
 * What one entry shows after a decision, where `CoupledSaveOutcome` speaks for a whole save.
 * `isMineInBin` is optional because `interpretSaveResult` leaves it out, while `recordSave` fills
 * it from the answer.
 */
export type EntrySaveOutcome =
  | { readonly status: "applied"; readonly appliedFields: readonly string[]; readonly isMineInBin?: boolean }
  /** `kept` wrote nothing either, but that was the owner's wish. After `not-owner` it is another's to decide. */
  | {
      readonly status: "stale" | "failed" | "unresolved" | "kept" | "not-owner";
      readonly message: string;
    };

export type CoupledSaveOutcome =
  | {
      readonly status: "applied";
      /**
       * Keyed by object uid. An entry may be absent, and `recordSave` then takes its offered
       * fields as the applied ones.
       */
      readonly appliedByObject: ReadonlyMap<string, string[]>;
      readonly notice?: string;
    }
  | { readonly status: "stale" | "failed" | "unresolved"; readonly message: string };

/**
 * `as const` keeps the status a literal, so the same object fits both outcome types.
 */
const NO_RESULT = { status: "failed", message: "the save did not report a result" } as const;

/** The cause first, then the changes that follow from it. Null for an entry that stands alone. */
export function linkedGroupOf(objectUid: string, objects: readonly ObjectChange[]): ObjectChange[] | null {
  const named = (uid: string | undefined) => objects.find((object) => object.objectUid === uid);
  const entry = named(objectUid);
  // A follower is first traced to its cause, so any member of a group yields the same list in the
  // same order. If A causes B and C, asking for B or for A gives [A, B, C]. Callers rely on the
  // cause standing first.
  const cause = entry?.causedByObjectUid === undefined ? entry : named(entry.causedByObjectUid);
  // Covers three cases at once: the uid or its cause is not in `objects`, the cause has no list,
  // or the list is empty.
  if (!cause?.causes?.length) return null;
  const followers = cause.causes.map(named);
  // One follower that is not among `objects` voids the whole group. Callers then fall back to the
  // entry by itself.
  return followers.every((follower) => follower !== undefined) ? [cause, ...followers] : null;
}

/**
 * It came without a change, and yet the owner's entry is another: its author wrote in the entry itself and then proposed
 * it, or the owner has gone on. Nobody can tell which, and the author waits for an answer. A knock-on change gets it with
 * its cause.
 */
export function cameUnchanged(entry: ObjectChange): boolean {
  const { causedByObjectUid, fields } = entry;
  // The length test is needed because `every` is true for an empty list, which would make an entry
  // without fields count as changed.
  const isAnother = fields.length > 0 && fields.every(({ overlap }) => overlap === "only-local");
  return isAnother && causedByObjectUid === undefined && isInPlace(entry);
}

export function fieldsOfTheirs({ fields }: ObjectChange): string[] {
  // A field only they changed counts while it is pending, and one both changed counts while it is
  // conflicted. With a title both changed, a text only they changed and a note only you changed,
  // the result is title and text. Blocked fields match neither pair and drop out. `accept` uses
  // this list as the offer when their version is taken.
  return fields
    .filter(
      ({ overlap, disposition }) =>
        (overlap === "both-changed" && disposition === "conflicted") ||
        (overlap === "only-theirs" && disposition === "pending"),
    )
    .map(({ field }) => field);
}

/** Why their version cannot be taken; null when it can. */
export function takeTheirsObstacle(entry: ObjectChange): string | null {
  // The checks run from the general to the particular, and the first that applies gives the reason
  // shown. An entry that is both linked and partly held is therefore explained as linked.
  if (entry.disposition !== "conflicted") return "Only an entry you both changed is resolved here.";
  if (entry.causedByObjectUid !== undefined || entry.causes?.length) {
    return "This entry is part of linked changes that are decided together, so their version cannot be taken on its own. Keep yours, or park it.";
  }
  if (entry.fields.some(({ disposition }) => disposition === "blocked")) {
    return "Part of this change is held, so Tavro will not write their version. Keep yours, or park it.";
  }
  if (entry.changeKind === "new") return "There is no copy of yours to resolve against.";
  // Asked last, when the entry is known to be conflicted, unlinked, free of blocked fields and not
  // new. An empty list would leave a save with no field to write.
  return fieldsOfTheirs(entry).length === 0 ? "There is nothing of theirs to take." : null;
}

export type Resolution = "mine" | "theirs" | "park";

export function conflictChoices(
  name: string,
): readonly { value: Resolution; title: string; detail: string }[] {
  return [
    {
      value: "mine",
      title: "Keep mine",
      detail: `Your copy stays as it is. ${name}’s change is marked as not taken.`,
    },
    {
      value: "theirs",
      title: "Take theirs",
      detail: `${name}’s version replaces yours for the fields you both changed, and for the ones only they changed. Anything only you changed stays yours.`,
    },
    {
      value: "park",
      title: "Park it",
      detail:
        "Decide later. Nothing is written and nothing is sent. The entry stays here, marked as parked on this computer.",
    },
  ];
}

/**
 * Wording for an entry saved by itself. On success the caller's `appliedFields` are handed back
 * unchecked. `recordSave` comes here just for answers that did not succeed, so the empty list it
 * passes is not shown.
 */
export function interpretSaveResult(
  appliedFields: readonly string[],
  answer: CoupledSaveResult | undefined,
): EntrySaveOutcome {
  if (!answer) return NO_RESULT;
  if (answer.ok) return { status: "applied", appliedFields };
  if (answer.status === "editor-stale") {
    const message = "your copy of this entry changed after you reviewed it, so nothing was written";
    return { status: "stale", message };
  }
  // `||` and not `??`, so that an empty error text also gives way to the status, and an empty
  // status to the fixed sentence.
  return { status: "failed", message: answer.error || answer.status || "the entry could not be saved" };
}

/**
 * Reads the answer for all entries of one save, so its messages speak of several entries.
 * `recordSave` swaps in the wording of `interpretSaveResult` when just one entry was involved.
 */
export function interpretCoupledSaveResult(answer: CoupledSaveResult | undefined): CoupledSaveOutcome {
  if (!answer) return NO_RESULT;
  if (answer.ok) {
    const appliedByObject = new Map(Object.entries(answer.appliedByObject));
    // A pending cleanup still counts as applied, since the entries are written. It differs from a
    // plain success by the notice, which `recordSave` passes up to be shown above the list.
    if (answer.status !== "saved-cleanup-pending") return { status: "applied", appliedByObject };
    // The default stands in when the answer has no `notice`. A text that the answer does bring is
    // used as it is.
    const {
      notice = "Your entries were written. Tavro could not remove its own note about the save, so it will not accept new changes to this world until that is resolved. Reloading will try again.",
    } = answer;
    return { status: "applied", appliedByObject, notice };
  }
  if (answer.status === "editor-stale") {
    return {
      status: "stale",
      message: "one of these entries changed after you reviewed it, so nothing was written",
    };
  }
  // Kept apart from `failed` because the entries may be partly written. Reporting a failure would
  // invite a second decision on a change that is still to be completed.
  if (answer.status === "interrupted-recoverable") {
    return {
      status: "unresolved",
      message:
        "Tavro was interrupted part-way through writing these changes together. It recorded what it was doing and will finish it when this world is next opened, so reload before deciding anything else about this change. Until then it is neither accepted nor refused.",
    };
  }
  return { status: "failed", message: answer.error || answer.status || "these changes could not be saved" };
}

export function decisionNotRecordedWarning(answer: CoupledSaveResult | undefined): string | null {
  // Silent after a failed save as well, because then there is no acceptance that could have been
  // forgotten. The caller shows the returned sentence, while the technical reason goes to the
  // console.
  if (!answer?.ok || answer.dispositionRecorded) return null;
  const { dispositionNotice } = answer;
  if (isFilledText(dispositionNotice))
    console.warn("[change-inbox] decision not recorded:", dispositionNotice);
  return "Your entries were saved. Tavro could not remember this decision, so this change may be offered again.";
}

/**
 * The `Record` type makes the compiler ask for a text as soon as `HoldCause` gains a member.
 */
export const HELD_ADVICE: Record<HoldCause | "other", string> = {
  unreadable:
    "Your entry is untouched. Check that its file still opens (in a text editor, say), then press Check again, or press Keep mine to decline this change.",
  deletion:
    "Tavro cannot delete an entry for someone else yet. If you agree with it, delete the entry yourself and press Check again; otherwise press Keep mine to decline it.",
  relocation:
    "Tavro cannot rename or move an entry for someone else yet. If you agree, make the same change yourself and press Check again; otherwise press Keep mine to decline it.",
  gone: "If you want this change, bring the entry back from the Bin and press Check again; otherwise press Keep mine to decline it.",
  unmarked:
    "If you want this entry, ask its author to tick “I made this entry myself” and to send it again. Press Keep mine to decline this change.",
  files: "Nothing is decided yet. Press Check again in a while, or press Keep mine to decline this change.",
  other:
    "Tavro will not apply this change, and nothing in your entry has been touched. Press Keep mine to decline it, or sort out what is described above and press Check again.",
};

/**
 * Counts entries for the first two numbers and sets for `leftAlone`. With 3 accepted of 5
 * attempted and 1 left alone, the text reads "Accepted 3 of 5 entries", followed by the sentence
 * for a single set.
 */
export function tickedSetsSummary(counts: {
  accepted: number;
  attempted: number;
  leftAlone: number;
}): string {
  const { accepted, attempted, leftAlone } = counts;
  const taken =
    attempted === 0
      ? "Nothing was accepted."
      : accepted === attempted
        ? `Accepted ${counted(accepted, "entry", "entries")} from the sets you ticked.`
        : `Accepted ${accepted} of ${attempted} entries from the sets you ticked. The rest could not be applied, and each one says why below.`;
  if (leftAlone === 0) return taken;
  return leftAlone === 1
    ? `${taken} 1 ticked set needs you to look first: something in it collides with your copy or was held, so it was left alone.`
    : `${taken} ${leftAlone} ticked sets need you to look first: something in them collides with your copy or was held, so they were left alone.`;
}
