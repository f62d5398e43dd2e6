/*
 * Moves library entries to the Bin and answers with a boolean that is true only once the store's
 * call has come through. Two of the ways in ask first, then hand over to the third, which calls
 * the store and turns a thrown error into a dialog and `false`. To the caller a "Keep" and a
 * failed move therefore look the same.
 */
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { messageOf } from "../../store/world-data.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { alertDialog, confirmDialog } from "../dialogs.tsx";
import { assetCount } from "./asset-changes.ts";

/**
 * With 10 rows, eight are named and the last line reads "… and 2 more."; with exactly 8 there is
 * no such line.
 */
const MOST_NAMED = 8;

/** Answers whether the entry has gone. */
export async function moveEntryToBin(row: LoadedEntry): Promise<boolean> {
  const isSure = await confirmDialog(
    `Move "${row.entry.name || row.entry.id}" to the Bin?\n\nYou can restore it from the Bin.`,
    { title: "Move entry to the Bin", okLabel: "Move to Bin", cancelLabel: "Keep", danger: true },
  );
  return isSure && moveToBinAtOnce([row]);
}

/** Names what was chosen first, for much of it may be out of view by now. */
export async function moveSelectedToBin(rows: readonly LoadedEntry[]): Promise<boolean> {
  const [first] = rows;
  if (!first) return false;
  if (rows.length === 1) return moveEntryToBin(first);
  const names = rows.slice(0, MOST_NAMED).map(({ entry }) => `• ${entry.name || entry.id}`);
  if (rows.length > MOST_NAMED) names.push(`… and ${rows.length - MOST_NAMED} more.`);
  const isSure = await confirmDialog(
    `Move ${rows.length} entries to the Bin?\n\n${names.join("\n")}\n\nYou can restore each one from the Bin.`,
    {
      title: "Move selected entries to the Bin",
      okLabel: `Move ${rows.length} to the Bin`,
      cancelLabel: "Keep",
      danger: true,
    },
  );
  if (!isSure) return false;
  // One row of another type is enough to leave the intent undefined, since its wording counts
  // assets.
  const areFiles = rows.every((row) => row.type === "asset");
  return moveToBinAtOnce(rows, areFiles ? `Move ${assetCount(rows.length)} to the Bin` : undefined);
}

/** Without a question: the frame offers to undo whatever goes to the Bin. */
export async function moveToBinAtOnce(rows: readonly LoadedEntry[], intent?: string): Promise<boolean> {
  try {
    await useDoverodizStore.getState().trashEntries(rows, intent);
    return true;
  } catch (error) {
    await alertDialog(`Nothing was deleted: ${messageOf(error)}`, { title: "Still here" });
    return false;
  }
}
