/*
 * Shows a form that makes the entry a link points to, under a file name that is settled while the
 * user types. The pinned slug or the name gives the wanted file name, and `useNewEntryId` gives
 * the id that the note shows, the store saves under and `onCreated` hands back. A wanted name that
 * is taken or too long disables the button, and the note says why. The store is asked once more
 * when the button is pressed.
 */
import { useState } from "react";
import { cutToFileName, slugify } from "../../../common/new-ids.ts";
import type { Schema } from "../../../common/schemas.ts";
import { GETS_OLD_WORDS, useNewEntryId } from "../../entries/new-entry-id.ts";
import { findEntryById, freeEntryId } from "../../store/entry-index.ts";
import { entryPathFor } from "../../store/entry-paths.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";

export interface StubCreateDialogProps {
  initialName: string;
  /** The file name that links already use; without it, it follows the name. */
  pinnedSlug?: string | undefined;
  defaultType?: string | undefined;
  /** Which types can be chosen; without it, all. */
  isOffered?: (schema: Schema) => boolean;
  onDismiss: () => void;
  onCreated: (id: string) => void;
}

const TAKEN = "An entry of this type has this file name already.";
const TOO_LONG = "The link is too long for a file name. Shorten it in the text first.";

/** Makes the entry that a link has been waiting for. */
export function StubCreateDialog(props: StubCreateDialogProps) {
  const { initialName, pinnedSlug, defaultType = "character", isOffered, onDismiss, onCreated } = props;
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useWorldStore((world) => world.entries);
  const [name, setName] = useState(initialName);
  const [type, setType] = useState(defaultType);
  // A pinned slug wins over the name, so editing the name then changes only what the entry is
  // called. Otherwise “Low Tongue” wants `low-tongue`.
  const wanted = pinnedSlug ?? slugify(name);
  const isTaken = wanted !== "" && findEntryById(entries, wanted, type) !== undefined;
  const isTooLong = cutToFileName(wanted) !== wanted;
  // Only a file name that follows the name may give way to another. A pinned one stays, because
  // links already lead to it, and so does a taken one, so that the note can report it instead of a
  // number being added unasked.
  const { id, getsOldWords } = useNewEntryId(type, (taken) => {
    if (pinnedSlug !== undefined || isTaken || name.trim() === "") return wanted;
    // A name without Latin letters gives no file name.
    return freeEntryId(entries, wanted || type, taken);
  });

  async function create(): Promise<void> {
    // Read at the press and not taken from `entries` above, which is as old as the last render.
    const { entries: present, createEntry } = useWorldStore.getState();
    // Saving over an entry that came meanwhile would replace its text.
    if (findEntryById(present, id, type)) throw new Error(TAKEN);
    // `onCreated` waits for this: if saving fails, nobody is told of an id without an entry.
    await createEntry(type, { id, name: name.trim(), needs_followup: true });
    onCreated(id);
  }

  return (
    <FormDialog
      title="Make the linked entry"
      text="It starts empty and is marked for follow-up, so that you find it again."
      actLabel="Make the entry"
      busyLabel="Making it…"
      canAct={name.trim() !== "" && id !== "" && !isTaken && !isTooLong}
      onAct={create}
      failure="No entry was made."
      onDismiss={onDismiss}
      testId="stub-create"
    >
      <TextField label="Name" value={name} onChange={setName} data-autofocus autoComplete="off" />
      <SelectField
        label="Type"
        value={type}
        onChange={(chosen) => setType(chosen ?? defaultType)}
        allowEmpty={false}
        options={schemas
          .filter((schema) => schema.id !== "asset" && (isOffered?.(schema) ?? true))
          .map((schema) => ({ value: schema.id, label: schema.name }))}
      />
      <p className="hvk-note">
        {isTaken
          ? TAKEN
          : id === ""
            ? "The file name follows the name."
            : isTooLong
              ? TOO_LONG
              : getsOldWords
                ? GETS_OLD_WORDS
                : `Saved as ${entryPathFor(type, id)}`}
      </p>
    </FormDialog>
  );
}
