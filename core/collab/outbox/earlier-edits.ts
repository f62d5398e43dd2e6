/** What earlier proposals changed, for those that go on from them and for their author to read. Pure. */
import type {
  ComparedObject,
  DispositionFile,
  DispositionRecord,
} from "../../../common/collab/change-review.ts";
import { isObjectState } from "../../../common/collab/proposals.ts";
import { withDaysRestored } from "../../../common/collab/proposed-dates.ts";
import type { EarlierEdit } from "../../../common/collab/submission.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { compareObject } from "../review/three-way-comparison.ts";
import type { SentProposal } from "./sent-proposals.ts";
import type { StoredEnvelope } from "./stored-envelope.ts";

/** Beside the copy that it was written over. */
export function sentObjectsOf({ objects }: Pick<StoredEnvelope, "objects">): ComparedObject[] {
  return objects.flatMap((object) => {
    if (!isMapping(object)) return [];
    const { objectUid, label, base, proposed } = object;
    if (!isFilledText(objectUid) || !isObjectState(proposed) || !(base === null || isObjectState(base)))
      return [];
    const name = isFilledText(label) ? label : objectUid;
    return compareObject({ objectUid, label: name, objectKind: "entry", base, local: base, proposed });
  });
}

/**
 * Of entries that were there before: what the owner has taken or may still take. A copy that was made after a decision brings
 * that along, and holds whatever became of the change since.
 */
export function earlierEditsIn(
  decidedInCopy: DispositionFile | null,
  { changeSet, rulings }: Pick<SentProposal, "changeSet" | "rulings">,
): EarlierEdit[] {
  const known = Object.values(decidedInCopy?.objects ?? {}).filter(
    (record) => record.changesetUid === changeSet.changesetUid,
  );
  return sentObjectsOf(changeSet).flatMap(({ objectUid, changeKind, fields }) => {
    if (changeKind === "new") return [];
    const isAboutIt = (ruling: DispositionRecord | ObjectVerdict) => ruling.objectUid === objectUid;
    const ruling = rulings.find(isAboutIt);
    return fields.flatMap(({ field, base: before, proposed }) => {
      const inCopy = known.find((record) => isAboutIt(record) && isDecided(record, field));
      const decision = inCopy ?? ruling;
      const isTaken = decision?.acceptedFields.includes(field) ?? false;
      if (decision && !isTaken && isDecided(decision, field)) return [];
      const edit = { objectUid, field, before, after: withDaysRestored(proposed), isTaken };
      return inCopy ? { ...edit, isInCopy: true } : edit;
    });
  });
}

function isDecided(
  {
    acceptedFields,
    rejectedFields,
    wholeRejected,
  }: Pick<ObjectVerdict, "acceptedFields" | "rejectedFields" | "wholeRejected">,
  field: string,
): boolean {
  return wholeRejected || [...acceptedFields, ...rejectedFields].includes(field);
}
