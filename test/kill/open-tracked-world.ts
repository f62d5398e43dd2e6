import { recoverInterruptedLineageActivation } from "../../core/history/activation/turn-on-history.ts";
import { readJournal } from "../../core/history/journal/change-journal.ts";
import { recoverTrackedWorldForLoad } from "../../core/saving/persistence-dispatcher.ts";
import { recoverWorldForLoad, setInterruptedSavesAside } from "../../core/world/recovery-before-load.ts";

/** As the application opens a world with a history, whose owner goes on when it says that the end of that is damaged. */
export async function openTrackedWorld(folder: string, worldUid: string): Promise<void> {
  const { corrupt_tail: damage } = await readJournal(folder, worldUid);
  if (damage) await setInterruptedSavesAside(folder, () => folder);
  const outcome = await recoverWorldForLoad(folder, {
    currentRoot: () => folder,
    issueLease: () => ({ root: folder, epoch: 0 }),
    trackedRecovery: recoverTrackedWorldForLoad,
    activationResume: recoverInterruptedLineageActivation,
  });
  if ("detail" in outcome) throw new Error(`the world did not open: ${outcome.detail}`);
}
