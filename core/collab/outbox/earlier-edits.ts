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
export function editsMissingIn(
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
      if (known.filter(isAboutIt).some((record) => isDecided(record, field))) return [];
      const isTaken = ruling?.acceptedFields.includes(field) ?? false;
      if (ruling && !isTaken && isDecided(ruling, field)) return [];
      return { objectUid, field, before, after: withDaysRestored(proposed), isTaken };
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
