import type { EnumList } from "../../../common/one-file.ts";
import { newDraft } from "../../store/edit-drafts.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { deriveEnumListId, mergeEnumValues } from "../../store/rules/pick-lists.ts";

export type ImportTarget =
  | { listId: string }
  /** An empty name takes that of the file. */
  | { newName: string; fileName: string };

/** Adds the texts that the list lacks, and answers its id; null when there is nothing to add. Throws refusals. */
export async function importValues(texts: readonly string[], target: ImportTarget): Promise<string | null> {
  const { lists, openDraft, upsert } = useEnumListsStore.getState();
  const now = new Date().toISOString();
  if ("listId" in target) {
    const opened = openDraft(target.listId);
    if (!opened) throw new Error(`"${target.listId}" is no longer in this world. Nothing was written.`);
    const { list, added } = mergeEnumValues(opened.list, texts);
    if (added.length === 0) return null;
    await upsert({ ...list, updated_at: now }, opened.draft);
    return list.id;
  }
  const name = target.newName.trim() || target.fileName.replace(/\.[A-Za-z0-9]+$/, "") || "Imported list";
  const empty: EnumList = {
    id: deriveEnumListId(name, lists),
    name,
    source: "custom",
    values: [],
    created_at: now,
    updated_at: now,
  };
  const { list, added } = mergeEnumValues(empty, texts);
  if (added.length === 0) return null;
  await upsert(list, newDraft());
  return list.id;
}
