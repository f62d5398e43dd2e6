/** What was typed and not saved follows its entry when another computer or program gave the file another name. */
import {
  loadKeptDraft,
  type RecoveryDraft,
  recoveryDraftKey,
  replaceKeptDraft,
} from "../../store/kept-drafts.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { keptChanges } from "./entry-edit.ts";

/** The entry that was typed into, when `row` is not it; undefined also when it is gone. */
export function renamedElsewhere(
  { entry: { object_uid: uid } }: RecoveryDraft,
  row: LoadedEntry | undefined,
  ofItsType: readonly LoadedEntry[] = [],
): LoadedEntry | undefined {
  if (uid === undefined || row?.entry["object_uid"] === uid) return undefined;
  return ofItsType.find(({ entry }) => entry["object_uid"] === uid);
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
