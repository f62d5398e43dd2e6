/*
 * Has the core mend one entry's file, tells where earlier versions were kept, and then reads the
 * world again so that the page shows the mended text. A refusal ends in a dialog and skips the
 * reload; whatever is thrown on the way ends in the same dialog.
 */
import { messageOf } from "../../common/unknown-values.ts";
import { alertDialog } from "../services/dialogs.tsx";
import { useNotificationStore } from "../services/notifications.ts";
import { saveInWorld } from "../store/world-commits.ts";
import { useWorldStore } from "../store/world-store.ts";

const REFUSED = { title: "The file was not mended" };

/** Makes an entry's file one that can be written in again, and shows what it says then. */
export async function mendFile(relativePath: string): Promise<void> {
  try {
    const answer = await saveInWorld([relativePath], `Mend ${relativePath}`, (core) =>
      core.mendEntryFile(relativePath),
    );
    if (!answer.ok) return await alertDialog(answer.reason, REFUSED);
    // With no kept files there is no notice at all; otherwise each file gets its own.
    for (const file of answer.keptFiles) {
      const message = `The file was mended. As it was before, it is kept in ${file}.`;
      useNotificationStore.getState().push({ kind: "problem", message });
    }
    await useWorldStore.getState().reload();
  } catch (error) {
    await alertDialog(messageOf(error), REFUSED);
  }
}
