/** Changes of many asset entries at once, each saved as one version. */
import { counted, withReason } from "../../common/display-words.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { useWorldStore } from "../store/world-store.ts";
import { alertDialog } from "../services/dialogs.tsx";

const assetsIn = (rows: readonly LoadedEntry[]): LoadedEntry[] => rows.filter((row) => row.type === "asset");

export const assetCount = (count: number): string => counted(count, "asset");

export async function addTagsToSelectedAssets(
  rows: readonly LoadedEntry[],
  tags: readonly string[],
): Promise<void> {
  const assets = assetsIn(rows);
  if (assets.length === 0 || tags.length === 0) return;
  const intent = `Add tags [${tags.join(", ")}] to ${assetCount(assets.length)}`;
  await change(assets, intent, (entry) => {
    const before: unknown[] = Array.isArray(entry["tags"]) ? entry["tags"] : [];
    const added = tags.filter((tag) => !before.includes(tag));
    return added.length > 0 ? { tags: [...before, ...added] } : null;
  });
}

export async function setLicenceOfAssets(rows: readonly LoadedEntry[], licence: string): Promise<void> {
  const assets = assetsIn(rows);
  await change(assets, `Set license to ${licence} on ${assetCount(assets.length)}`, () => ({
    license: licence,
  }));
}

async function change(
  assets: readonly LoadedEntry[],
  intent: string,
  patch: (entry: LoadedEntry["entry"]) => Record<string, unknown> | null,
): Promise<void> {
  try {
    await useWorldStore.getState().bulkUpdateEntries(assets, patch, intent);
  } catch (error) {
    await alertDialog(withReason("Nothing was changed:", error), { title: "Change assets" });
  }
}
