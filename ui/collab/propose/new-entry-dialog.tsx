/*
 * Collects a name and a type, and hands the caller a finished draft entry before asking to be
 * dismissed. Nothing is stored here: closing the dialog without adding leaves no trace.
 */
import { useState } from "react";

import { useSchemasStore } from "../../store/schemas-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import type { DraftEntry } from "./proposal-draft.ts";

interface Props {
  onAdd: (entry: DraftEntry) => void;
  onDismiss: () => void;
}

/** Begins an entry that exists only in the proposal. */
export function NewEntryDialog({ onAdd, onDismiss }: Props) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Undefined when there are no schemas, which keeps the action disabled and makes `add` return
  // early.
  const [entryType, setEntryType] = useState(schemas[0]?.id);
  const [name, setName] = useState("");

  function add(): void {
    if (!entryType) return;
    // It is called after its name when it is sent.
    const entryId = `entry-${crypto.randomUUID().slice(0, 8)}`;
    // `create` marks it as having no counterpart on disk. The id is provisional, since
    // `withNewFilesNamed` gives a file name made from the name, so two new entries of one name may
    // be added.
    onAdd({ entryType, entryId, fields: { name: name.trim() }, attachments: [], create: true });
    onDismiss();
  }

  return (
    <FormDialog
      title="Propose a new entry"
      text="It is made in the owner’s world if they accept it. Nothing is added to your own copy."
      actLabel="Add to the proposal"
      busyLabel="Adding…"
      canAct={entryType !== undefined && name.trim() !== ""}
      onAct={add}
      onDismiss={onDismiss}
      testId="propose-new-entry"
    >
      <TextField label="Name" value={name} onChange={setName} autoFocus />
      <SelectField
        label="Type"
        value={entryType}
        onChange={setEntryType}
        allowEmpty={false}
        options={schemas.map((schema) => ({ value: schema.id, label: schema.name }))}
      />
    </FormDialog>
  );
}
