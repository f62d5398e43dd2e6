/** Changes of many asset entries at once, each saved as one version. */
import { counted, withReason } from "../../common/display-words.ts";
import { itemsOf } from "../../common/unknown-values.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { changeNewest, type NamedField } from "../store/newest-rows.ts";
import { asText } from "../store/rules/stored-values.ts";
import { alertDialog } from "../services/dialogs.tsx";

/**
 * Callers may pass a mixed selection; entries of other types are dropped here.
 */
const assetsIn = (rows: readonly LoadedEntry[]): LoadedEntry[] => rows.filter((row) => row.type === "asset");

export const assetCount = (count: number): string => counted(count, "asset");

export async function addTagsToSelectedAssets(
  rows: readonly LoadedEntry[],
  tags: readonly string[],
): Promise<void> {
  const assets = assetsIn(rows);
  // With nothing to add, no change is started and no version is saved.
  if (assets.length === 0 || tags.length === 0) return;
  const intent = `Add tags [${tags.join(", ")}] to ${assetCount(assets.length)}`;
  await change(assets, intent, (entry) => {
    const before = itemsOf(entry["tags"]);
    // Tags are compared as text, but the old ones are put back as they stood. Adding "leafy" and
    // "old" to "leafy" appends only "old"; null leaves the entry alone.
    const known = new Set(before.map(asText));
    const added = tags.filter((tag) => !known.has(tag));
    return added.length > 0 ? { tags: [...before, ...added] } : null;
  });
}

export async function setLicenceOfAssets(rows: readonly LoadedEntry[], licence: string): Promise<void> {
  const assets = assetsIn(rows);
  const intent = `Set license to ${licence} on ${assetCount(assets.length)}`;
  // Names the field for the message about a conflicting change. Tags pass none, as they are merged
  // with what is there.
  const field = { fieldId: "license", fieldLabel: "License" };
  await change(assets, intent, () => ({ license: licence }), field);
}

async function change(
  assets: readonly LoadedEntry[],
  intent: string,
  patch: (entry: LoadedEntry["entry"]) => Record<string, unknown> | null,
  field?: NamedField,
): Promise<void> {
  // A failure ends in a dialog, so the returned promise resolves and callers can't tell from it
  // whether anything was saved.
  try {
    await changeNewest(assets, patch, intent, field);
  } catch (error) {
    await alertDialog(withReason("Nothing was changed:", error), { title: "Change assets" });
  }
}
