/** The conflicts that the owner has put off. The marks belong to this computer and are never sent. */
import { isTextUpTo, MAX_UID_CHARS } from "../../../common/collab/proposals.ts";
import { textsOf } from "../../../common/unknown-values.ts";
import { readStored, store } from "../../services/window-storage.ts";

const STORAGE_KEY = "halvek.collab.parkedConflicts.v1";
/**
 * Beyond this the oldest marks are dropped, for new ones are added at the end.
 */
const MOST_MARKS = 500;

export interface ParkedConflict {
  readonly changesetUid: string;
  readonly objectUid: string;
  readonly parkedAt: string;
}

export function readParkedConflicts(): ParkedConflict[] {
  const stored = readStored(STORAGE_KEY);
  // Unreadable marks go before the cut, so that they take no place from good ones.
  return (Array.isArray(stored) ? stored : [])
    .map((mark) => textsOf(mark, "changesetUid", "objectUid", "parkedAt"))
    .filter(
      (mark) => isTextUpTo(MAX_UID_CHARS, mark.changesetUid) && isTextUpTo(MAX_UID_CHARS, mark.objectUid),
    )
    .slice(-MOST_MARKS);
}

export function parkConflict(mark: ParkedConflict): { parked: ParkedConflict[]; stored: boolean } {
  // Parking the same conflict again replaces its mark and moves it to the end, where it outlasts
  // the others.
  const stored = store(STORAGE_KEY, [...allBut(mark.changesetUid, mark.objectUid), mark].slice(-MOST_MARKS));
  // Read back from storage, so a mark that could not be stored is not shown as parked.
  return { parked: readParkedConflicts(), stored };
}

export function unparkConflict(changesetUid: string, objectUid: string): ParkedConflict[] {
  const parked = allBut(changesetUid, objectUid);
  store(STORAGE_KEY, parked);
  return parked;
}

function allBut(changesetUid: string, objectUid: string): ParkedConflict[] {
  // A mark goes only when both uids match; other entries of the same change stay parked.
  return readParkedConflicts().filter(
    (mark) => mark.changesetUid !== changesetUid || mark.objectUid !== objectUid,
  );
}
