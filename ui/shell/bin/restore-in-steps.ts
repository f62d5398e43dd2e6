import type { TrashItem } from "../../../common/bin.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { RestoreAnswer } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Few enough to land in a moment, so that a person sees it go on and can stop it. */
export const ROWS_IN_A_STEP = 100;

/** Restores rows of the Bin, some at a time and in their order. Whoever stops asking leaves the rest in the Bin. */
export async function* restoreInSteps<Row extends Pick<TrashItem, "id" | "scope" | "token">>(
  rows: readonly Row[],
): AsyncGenerator<{ row: Row; answer: RestoreAnswer }[]> {
  for (let first = 0; first < rows.length; first += ROWS_IN_A_STEP) {
    const step = rows.slice(first, first + ROWS_IN_A_STEP);
    const answers = await useWorldStore.getState().restoreTrashItems(step).catch(refusalOf);
    yield step.map((row, index) => ({ row, answer: Array.isArray(answers) ? answers[index]! : answers }));
  }
}

function refusalOf(error: unknown): RestoreAnswer {
  console.warn("[devadidov] a restore from the Bin failed:", error);
  return { outcome: "refused", reattached: [], reattachSkipped: [], detail: messageOf(error) };
}
