/** An update's plan as a person reads it: what waits for their word, what happens without it, and why it was refused. */
import type {
  EntryDisposition,
  EntryUpdateClass,
  PackUpdateDispositions,
  PackUpdateEntryItem,
  PackUpdatePlan,
} from "../../../common/packs/update.ts";
import type { UpdateReviewCounts } from "../model/marketplace-model.ts";
import { ownValue } from "../../../common/unknown-values.ts";

/**
 * One row of the review. The id is the key an answer is stored under in UpdateAnswers: an entry's
 * own key, or the prefixed file name for an image.
 */
export interface UpdateDecisionItem {
  id: string;
  entryName: string;
  explanation: string;
  options: { value: EntryDisposition; label: string }[];
  /** What happens without an answer; absent where the update waits for one. */
  usual?: EntryDisposition;
}

/** By the item's id. */
export type UpdateAnswers = ReadonlyMap<string, EntryDisposition>;

/**
 * The values are what goes back in the dispositions. The labels are only defaults, which
 * optionalItems replaces with wording that fits each kind of change.
 */
const KEEP_MINE = { value: "keep-mine", label: "Keep mine" } as const;
const TAKE_UPDATE = { value: "take-update", label: "Take update" } as const;
const KEEP_BOTH = { value: "keep-both", label: "Keep both" } as const;

/**
 * Entries and images share one answers map, and the prefix keeps an image from taking the answer
 * of an entry with the same key. The file "map.png" is answered under "image:map.png", and
 * dispositionsOf has to look it up by the same id.
 */
const imageId = (file: string) => `image:${file}`;
/**
 * Passes over null and undefined only, and ends at the key, which is the plan's own handle for the
 * entry.
 */
const nameOf = (item: PackUpdateEntryItem) =>
  item.name ?? item.entry_id ?? item.incoming_entry_id ?? item.key;

/**
 * Takes just the blocking items, entries before images, and leaves `usual` unset because the
 * update waits for these answers.
 */
export function decisionItems({ entries, images }: PackUpdatePlan): UpdateDecisionItem[] {
  // Keep both is offered for "conflict" alone. In a removal conflict the update has no version of
  // its own to put beside the edited one.
  const ofEntries = entries
    .filter(({ blocking }) => blocking)
    .map((item) => ({
      id: item.key,
      entryName: nameOf(item),
      explanation:
        item.classification === "removal-conflict"
          ? "The update removes this entry, but you have edited it since installing. Take update moves it to the Bin."
          : "You have edited this entry, and the update changes it too.",
      options: [KEEP_MINE, TAKE_UPDATE, ...(item.classification === "conflict" ? [KEEP_BOTH] : [])],
    }));
  // Images get two choices, and dispositionsOf drops a "keep-both" given for one.
  const ofImages = images
    .filter(({ blocking }) => blocking)
    .map(({ file, classification }) => ({
      id: imageId(file),
      entryName: file,
      explanation:
        classification === "image-conflict"
          ? "You replaced this image, and the update changes it too."
          : "This image differs from the update's copy, and nothing recorded can say who changed it.",
      options: [KEEP_MINE, TAKE_UPDATE],
    }));
  return [...ofEntries, ...ofImages];
}

/**
 * The last two places are the button labels for "keep-mine" and "take-update", in that order.
 */
type OtherChange = [explanation: string, usual: EntryDisposition, keep: string, take: string];

/**
 * Partial on purpose: a class without a row, such as "unchanged" or "conflict", gives undefined,
 * and optionalItems then leaves the entry out.
 */
const OTHER_CHANGES: Partial<Record<EntryUpdateClass, OtherChange>> = {
  "safe-update": ["This version changes it, and you have not.", "take-update", "Keep mine", "Take update"],
  "new-upstream": ["This version adds it.", "take-update", "Leave out", "Add"],
  "removed-upstream": ["This version does not have it.", "take-update", "Keep", "Move to Bin"],
  "local-only-change": [
    "You have edited it, and this version has not.",
    "keep-mine",
    "Keep mine",
    "Use the pack’s",
  ],
  "locally-deleted": ["You have deleted it.", "keep-mine", "Leave deleted", "Bring back"],
};

/**
 * `usual` has to agree with dispositionsOf, which sends "keep-mine" for a known entry that nobody
 * answered. If they differed, the person would be shown one outcome and get another.
 */
const KNOWN_ADDITIONS: Record<NonNullable<PackUpdateEntryItem["known_as"]>, OtherChange> = {
  deleted: ["You have deleted it before.", "keep-mine", "Leave deleted", "Bring back"],
  "still-here": [
    "Your world has it already, apart from the pack.",
    "keep-mine",
    "Keep mine",
    "Add beside it",
  ],
};

const ADDITION_BESIDE: OtherChange = [
  "This version adds it. Your world has another entry under its file name, so it gets a new one.",
  "take-update",
  "Leave out",
  "Add",
];

/**
 * The order matters: what the world knows of the entry outweighs a taken file name, and both
 * outweigh the classification. A "new-upstream" entry known as "deleted" reads "You have deleted
 * it before.", even if its slot is taken.
 */
function changeOf({ classification, known_as, addition_slot_taken }: PackUpdateEntryItem) {
  if (known_as) return KNOWN_ADDITIONS[known_as];
  return addition_slot_taken ? ADDITION_BESIDE : OTHER_CHANGES[classification];
}

/** The entries that differ but need no answer. Each can be given one all the same. */
export function optionalItems({ entries }: PackUpdatePlan): UpdateDecisionItem[] {
  return entries.flatMap((item) => {
    // Blocking entries are listed by decisionItems, so no entry shows up in both lists.
    const change = item.blocking ? undefined : changeOf(item);
    // With no incoming entry, "Bring back" would have nothing to bring.
    const isGoneOnBothSides = item.classification === "locally-deleted" && item.incoming_entry_id === null;
    if (!change || isGoneOnBothSides) return [];
    const [explanation, usual, keep, take] = change;
    // Only the wording changes. "Leave out" for a new entry still answers "keep-mine", and "Add"
    // answers "take-update".
    const options = [
      { ...KEEP_MINE, label: keep },
      { ...TAKE_UPDATE, label: take },
    ];
    return { id: item.key, entryName: nameOf(item), explanation, options, usual };
  });
}

/**
 * Walks the plan and not the answers, so an answer whose id matches nothing in this plan is
 * ignored. Items without an answer are left out of the result, except known entries.
 */
export function dispositionsOf(
  { entries, images }: PackUpdatePlan,
  answers: UpdateAnswers,
): PackUpdateDispositions {
  const ofEntries = entries.flatMap(({ key, known_as }) => {
    // Left unanswered, it would come as any other new entry.
    const answer = answers.get(key) ?? (known_as && "keep-mine");
    return answer ? [[key, answer] as const] : [];
  });
  // The result is keyed by the bare file name, while the answer is found under the prefixed id.
  const ofImages = images.flatMap(({ file }) => {
    const answer = answers.get(imageId(file));
    return answer && answer !== "keep-both" ? [[file, answer] as const] : [];
  });
  return { entries: Object.fromEntries(ofEntries), images: Object.fromEntries(ofImages) };
}

/**
 * Entry and image classes are mixed in both sets, because reviewCounts runs over the two lists as
 * one.
 */
const UNCHANGED = new Set(["unchanged", "converged", "identical", "image-unchanged"]);
const SAFE = new Set(["safe-update", "new-upstream", "removed-upstream", "new", "safe-image-update"]);

/**
 * Each entry and image is counted once, so the four counts add up to the length of both lists
 * together.
 */
export function reviewCounts({ entries, images }: PackUpdatePlan): UpdateReviewCounts {
  const counts = { unchanged: 0, safelyUpdated: 0, userModified: 0, needsDecision: 0 };
  for (const { blocking, classification } of [...entries, ...images]) {
    // Tested first, so a blocking "conflict" counts as needing a decision and not as modified. A
    // class found in neither set, such as "local-only-change", ends up under userModified.
    if (blocking) counts.needsDecision += 1;
    else if (UNCHANGED.has(classification)) counts.unchanged += 1;
    else if (SAFE.has(classification)) counts.safelyUpdated += 1;
    else counts.userModified += 1;
  }
  return counts;
}

/**
 * Keyed by plain string, so a reason without a text here still compiles and gets the general
 * sentence from updateRefusal.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  "not-installed": "This pack is not installed in the current world.",
  "already-current": "The installed version is already the current one.",
  "downgrade-refused":
    "The installed version is newer than the catalogue version, and updates never downgrade.",
  "lineage-unsupported":
    "This pack was installed before update tracking existed, so its entries cannot be safely matched to the update.",
  "cache-invalid":
    "The update has not been downloaded to this machine yet, or its downloaded file failed verification.",
  "local-content-unreadable":
    "One of the entries this pack looks after is on disk in a form Tavro cannot read, so the update cannot tell what would change. No pack-update content was written. Fix or remove that file, then check again.",
  "destination-unavailable":
    "This update adds an entry, but every filename it could use is already taken by something else in your world. No pack-update content was written. Rename or move one of those entries, then check again.",
  "world-unavailable": "Open a world first. Updates apply to the current world.",
  "world-changed-since-preview":
    "Your world changed while this preview was open. No pack-update content was written. Re-check to build a fresh plan.",
  unreachable: "The application could not be asked. Nothing was written.",
  "update-failed":
    "The update could not be applied as one change, so nothing from it was written. Your world and the installed version are exactly as they were.",
  "update-interrupted":
    "The update was interrupted part-way. Tavro kept its recovery note and will finish the whole update, or refuse it whole, the next time this world opens. It will never leave it half applied.",
};

export function updateRefusal(reason: string): string {
  return (
    ownValue(REFUSALS, reason) ??
    "The update could not proceed. Nothing was written beyond what was restored."
  );
}
