/*
 * Asks for confirmation before the classes field is removed from the Character type and the class
 * data from its entries. It changes nothing itself: both buttons, and closing the dialog, call
 * back into the editing state it is given. Closing counts as keeping the classes.
 */
import { counted } from "../../../common/display-words.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import type { EntryTypeEditing, PendingClassesRemoval } from "./use-entry-type-editor.ts";

const NAMES_SHOWN = 8;

export function ClassesRemovalDialog({
  editing,
  removal,
}: {
  editing: EntryTypeEditing;
  removal: PendingClassesRemoval;
}) {
  const { fieldName, characters } = removal;
  const count = counted(characters.length, "character has", "characters have");
  const threshold = useSpoilerThreshold();
  // Hidden entries keep their place in the list under a neutral label, so no spoiler is named and
  // the count below still adds up.
  const names = characters
    .slice(0, NAMES_SHOWN)
    .map((row) => (isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name));
  // With 11 characters, 8 are listed and "and 3 more" follows; with 8 or fewer this is 0 and
  // nothing is added.
  const others = characters.length - names.length;
  return (
    <AppDialog
      alert
      title={`Remove ${fieldName} from Character?`}
      onClose={editing.keepClasses}
      actions={
        <>
          <Button data-autofocus disabled={editing.isBusy} onClick={editing.keepClasses}>
            Keep the classes
          </Button>
          <Button
            look="danger-primary"
            busy={editing.isBusy}
            busyLabel="Removing…"
            onClick={() => void editing.removeClasses()}
          >
            Remove classes
          </Button>
        </>
      }
    >
      <DialogText>
        {`${count} classes, levels or class stats. They are taken out of those entries together with the field, at once. The classes themselves stay.`}
      </DialogText>
      <p className="hvk-note">
        {names.join(", ")}
        {others > 0 && ` and ${others} more`}
      </p>
    </AppDialog>
  );
}
