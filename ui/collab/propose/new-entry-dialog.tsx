import { useState } from "react";

import { slugify } from "../../../common/new-ids.ts";
import { freeEntryId } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import type { DraftEntry } from "./proposal-draft.ts";

interface Props {
  inDraft: readonly DraftEntry[];
  onAdd: (entry: DraftEntry) => void;
  onDismiss: () => void;
}

/** Begins an entry that exists only in the proposal. */
export function NewEntryDialog({ inDraft, onAdd, onDismiss }: Props) {
  const schemas = useSchemasStore((state) => state.schemas);
  const [entryType, setEntryType] = useState(schemas[0]?.id);
  const [name, setName] = useState("");

  function add(): void {
    if (!entryType) return;
    // A name in another script leaves no letters for a file name.
    const stem = slugify(name) || `entry-${crypto.randomUUID().slice(0, 8)}`;
    const drafted = inDraft.map((entry) => entry.entryId);
    const entryId = freeEntryId(useWorldStore.getState().entries, stem, drafted);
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
