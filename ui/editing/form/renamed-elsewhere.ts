/** What was typed and not saved follows its entry when another computer or program gave the file another name. */
import { isSameThing } from "../../../common/identity.ts";
import {
  loadKeptDraft,
  type RecoveryDraft,
  recoveryDraftKey,
  replaceKeptDraft,
} from "../../store/kept-drafts.ts";
import { isRowOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import { keptChanges } from "./entry-edit.ts";

/** The entry that was typed into, when `row` is not it; undefined also when it is gone. */
export function renamedElsewhere(
  { entry: { object_uid: uid } }: RecoveryDraft,
  row: LoadedEntry | undefined,
  ofItsType: readonly LoadedEntry[] = [],
): LoadedEntry | undefined {
  if (uid === undefined || isSameThing(uid, row?.entry["object_uid"])) return undefined;
  return ofItsType.find(({ entry }) => isSameThing(uid, entry["object_uid"]));
}

/**
 * What was typed into an entry that is gone makes room for the one that has its name now. By its identity it is found again
 * when the entry comes back, as from the Bin. False when it is no such draft.
 */
export async function keepForItsReturn(
  { world, key }: { world: string; key: string },
  draft: RecoveryDraft,
  row: LoadedEntry,
): Promise<boolean> {
  const { object_uid: uid } = draft.entry;
  if (!isFilledText(uid) || isRowOf(draft.entry, row)) return false;
  await replaceKeptDraft(key, draft, recoveryDraftKey(world, row.type, uid));
  return true;
}

/** Whether the draft lies under the new name now. What was typed there is not replaced. */
export async function takeToNewName(
  { world, key }: { world: string; key: string },
  draft: RecoveryDraft,
  renamed: LoadedEntry,
): Promise<boolean> {
  const nextKey = recoveryDraftKey(world, renamed.type, renamed.entry.id);
  if (!keptChanges(draft, renamed) || (await loadKeptDraft(nextKey))) return false;
  await replaceKeptDraft(key, draft, nextKey);
  return true;
}
