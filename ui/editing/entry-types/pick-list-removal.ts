/*
 * Moves one pick list to the Bin and reports whether it is gone. It opens the list, counts the
 * fields and classes that draw on it, asks if there are any, and then writes the removal with the
 * token of the opened draft as the expected state. Whether the write succeeds or fails, the store
 * is refreshed before the answer is given.
 */
import { withReason } from "../../../common/display-words.ts";
import { UNREAD } from "../../../common/persistence.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { enumListUsages } from "../../store/rules/classes/classes.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Asks only where something still offers the list's values: the Bin gives it back. Answers whether it is gone. */
export async function movePickListToBin(id: string): Promise<boolean> {
  const { openDraft, tokens } = useEnumListsStore.getState();
  const opened = openDraft(id);
  const title = "Move pick list to the Bin";
  if (!opened) {
    // A list that cannot be opened is already gone, which is the wanted result, unless its token
    // says it could not be read. Then it may still exist, and true would be wrong.
    if (tokens[id] !== UNREAD) return true;
    const problem =
      "Nothing was moved to the Bin: Tavro cannot read this list at the moment. Try again later.";
    await alertDialog(problem, { title });
    return false;
  }
  const { list, draft } = opened;
  const { entries, persistCrossFamily } = useWorldStore.getState();
  const uses = enumListUsages(entries, useSchemasStore.getState().schemas, id).length;
  const users = uses === 1 ? "One field or class draws" : `${uses} fields and classes draw`;
  const message = `${users} on “${list.name}” and will have nothing to offer. Entries keep the values they hold.`;
  const words = {
    title,
    okLabel: "Move to Bin",
    cancelLabel: "Keep it",
    danger: true,
  };
  // With no uses the question is skipped; declining it leaves everything untouched.
  if (uses > 0 && !(await confirmDialog(message, words))) return false;
  try {
    await persistCrossFamily({
      intent: `Move pick list ${list.name} to the Bin`,
      subsystem: "ui:pick-list-delete",
      authored: [
        {
          family: "one-file-lifecycle",
          action: "trash",
          address: { kind: "enum_list", id },
          expected: draft.token,
          derivation: "authored",
          trashItem: { key: `enum_list:${id}`, kind: "enum-list", label: list.name },
        },
      ],
      entryEdits: [],
    });
  } catch (error) {
    // Another program may have changed the list. The next try is about what it says now.
    await useEnumListsStore.getState().refresh();
    await alertDialog(withReason("Nothing was moved to the Bin:", error), { title });
    return false;
  }
  await useEnumListsStore.getState().refresh();
  return true;
}
