import { withReason } from "../../common/display-words.ts";
import { alertDialog } from "../services/dialogs.tsx";

/** Removes one thing of a list, or tells the person why it is still there. `remove` answers false when it had changed. */
export async function removeOrExplain(
  done: "deleted" | "moved to the Bin",
  remove: () => Promise<boolean>,
): Promise<boolean> {
  let problem: unknown = "it was changed elsewhere meanwhile. The list shows what is saved now.";
  try {
    if (await remove()) return true;
  } catch (error) {
    problem = error;
  }
  await alertDialog(withReason(`Nothing was ${done}:`, problem), { title: "Still here" });
  return false;
}
