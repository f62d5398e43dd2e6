/** The questions on an entry's way into the Bin. Afterwards the frame offers to undo it. Each answers whether it went. */
import { counted, withReason } from "../../common/display-words.ts";
import { bridge } from "../bridge/devadidov.ts";
import { assetCount } from "./asset-changes.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import type { SaveRefusal } from "../store/world-state.ts";
import { useWorldStore } from "../store/world-store.ts";
import { alertDialog, confirmDialog } from "../services/dialogs.tsx";

/**
 * The names listed in a question before the rest is only counted: ten entries give eight names and
 * “… and 2 more.”
 */
const MOST_NAMED = 8;

export async function moveEntryToBin(row: LoadedEntry): Promise<boolean> {
  const isSure = await confirmDialog(
    `Move "${row.entry.name || row.entry.id}" to the Bin?\n\nYou can restore it from the Bin.`,
    { title: "Move entry to the Bin", okLabel: "Move to Bin", cancelLabel: "Keep", danger: true },
  );
  // The move starts only after a yes. A no answers false without touching the store.
  return isSure && move([row], "Nothing was deleted");
}

/** Names what was chosen first, for much of it may be out of view by now. */
export async function moveSelectedToBin(rows: readonly LoadedEntry[]): Promise<boolean> {
  const [first] = rows;
  // With nothing chosen there is no question, and the answer is the same false as for a refusal.
  if (!first) return false;
  if (rows.length === 1) return moveEntryToBin(first);
  const isSure = await askAboutSeveral(rows, {
    what: counted(rows.length, "entry", "entries"),
    title: "Move selected entries to the Bin",
    after: "You can restore each one from the Bin.",
  });
  // One row of another type is enough to leave the intent undefined; only a choice made up wholly
  // of assets passes its own wording on to the store.
  const areFiles = rows.every((row) => row.type === "asset");
  const intent = areFiles ? `Move ${assetCount(rows.length)} to the Bin` : undefined;
  return isSure && move(rows, "Nothing was deleted", intent);
}

/**
 * Unlike moveSelectedToBin, this keeps the list form of the question even for a single asset,
 * because that form says what becomes of the files.
 */
export async function moveAssetsToBin(rows: readonly LoadedEntry[]): Promise<boolean> {
  if (rows.length === 0) return false;
  const what = assetCount(rows.length);
  // Has to be known before the question is put, since the state of the world's history decides
  // which sentence about the files it contains.
  const takesFiles = (await bridge().worldHistoryStatus()).state === "off";
  const files = takesFiles
    ? "Each asset's file goes to the Bin with it (unless another entry still uses that file)."
    : "Their files stay in the world's folder, because this world keeps a revision history.";
  const isSure = await askAboutSeveral(rows, {
    what,
    title: "Move selected assets to the Bin",
    after: `${files} You can restore them from the Bin.`,
  });
  return isSure && move(rows, "Nothing was moved to the Bin", `Move ${what} to the Bin`);
}

function askAboutSeveral(
  rows: readonly LoadedEntry[],
  { what, title, after }: { what: string; title: string; after: string },
): Promise<boolean> {
  // An entry without a name is listed by its id, so no line stays blank.
  const names = rows.slice(0, MOST_NAMED).map(({ entry }) => `• ${entry.name || entry.id}`);
  if (rows.length > MOST_NAMED) names.push(`… and ${rows.length - MOST_NAMED} more.`);
  return confirmDialog(`Move ${what} to the Bin?\n\n${names.join("\n")}\n\n${after}`, {
    title,
    okLabel: `Move ${rows.length} to the Bin`,
    cancelLabel: "Keep",
    danger: true,
  });
}

/**
 * Turns a failed removal into a dialog and a false, so callers need no catch for it. The failure
 * text opens the message and the error's reason follows; the intent goes to the store unchanged.
 */
async function move(rows: readonly LoadedEntry[], failure: string, intent?: string): Promise<boolean> {
  try {
    await useWorldStore.getState().trashEntries(rows, intent);
    return true;
  } catch (error) {
    const message = withReason(`${failure}:`, error);
    const title = "Still here";
    // An ordinary error has no status and so gets the alert. Only a lineage refusal offers to read
    // the world again.
    const { status } = error as Partial<SaveRefusal>;
    if (status !== "lineage-refused") await alertDialog(message, { title });
    else if (await confirmDialog(message, { title, okLabel: "Read the world again", cancelLabel: "Close" }))
      await useWorldStore.getState().reload();
    // Also the answer after a reload: the entries were not moved, and the person has to ask for it
    // again.
    return false;
  }
}
