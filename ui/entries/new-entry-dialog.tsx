import { useRef, useState } from "react";

import { slugify } from "../../common/new-ids.ts";
import { LONGEST_NAME } from "../../common/markdown-text.ts";
import { freeEntryId, isFreeEntryId } from "../store/entry-index.ts";
import { entryPathFor } from "../store/entry-paths.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { FormDialog } from "../widgets/form-dialog.tsx";
import { humanizeLabel } from "../widgets/labels.ts";
import { SelectField } from "../widgets/select-field.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { GETS_OLD_WORDS, useNewEntryId } from "./new-entry-id.ts";

export interface NamedEntry {
  type: string;
  /** Free in its type; it becomes the file's name. */
  id: string;
  name: string;
}

export interface NewEntryDialogProps {
  /** Asked for when it is not given. */
  type?: string | undefined;
  initialName?: string | undefined;
  /** Stays when the name changes. */
  initialId?: string | undefined;
  title?: string | undefined;
  onDismiss: () => void;
  /** What it throws is shown, and the dialog stays. */
  onConfirm: (entry: NamedEntry) => Promise<void> | void;
}

/** Long names make long file names, and those fail on some disks. */
const LONGEST_ID = 80;

/** Asks what a new entry is called, and under which name its file is to lie in the world's folder. */
export function NewEntryDialog({
  type: givenType,
  initialName = "",
  initialId,
  title,
  onDismiss,
  onConfirm,
}: NewEntryDialogProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useWorldStore((world) => world.entries);
  const [type, setType] = useState(givenType ?? "");
  const [name, setName] = useState(initialName);
  /** Follows the name until the person writes one. */
  const [ownId, setOwnId] = useState<string | null>(initialId ?? null);
  const nameField = useRef<HTMLInputElement>(null);
  const chooseType = (chosen = "") => {
    setType(chosen);
    // Next comes the name. Out of its open list, the browser leads back to the type first.
    if (document.activeElement?.matches("option")) setTimeout(() => nameField.current?.focus());
  };

  const suggested = slugify(name).slice(0, LONGEST_ID).replace(/-+$/, "") || (name.trim() ? type : "");
  const { id, getsOldWords } = useNewEntryId(
    type,
    (taken) => ownId ?? (suggested && freeEntryId(entries, suggested, taken)),
  );
  const idProblem = problemOfId(id, isFreeEntryId(entries, type, id));
  const isReady = type !== "" && name.trim() !== "" && id !== "" && idProblem === undefined;
  const typeName = (schemaOf(schemas, type)?.name ?? humanizeLabel(type)).toLowerCase();

  return (
    <FormDialog
      title={title ?? (type ? `New ${typeName}` : "New entry")}
      actLabel={type ? `Make the ${typeName}` : "Make the entry"}
      busyLabel="Making it…"
      canAct={isReady}
      onAct={() => onConfirm({ type, id, name: name.trim() })}
      onDismiss={onDismiss}
      testId="new-entry"
    >
      <TextField
        ref={nameField}
        label="Name"
        value={name}
        onChange={setName}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.nativeEvent.isComposing || type !== "") return;
          // Nothing can be made yet, and this is what is missing.
          event.preventDefault();
          event.currentTarget.form?.querySelector("select")?.focus();
        }}
        maxLength={LONGEST_NAME}
        data-autofocus={givenType !== undefined || undefined}
        autoComplete="off"
        data-testid="new-entry-name"
      />
      {givenType === undefined && (
        <SelectField
          label="Type"
          value={type || undefined}
          onChange={chooseType}
          options={schemas
            .filter((schema) => schema.id !== "asset")
            .map((schema) => ({ value: schema.id, label: schema.name }))}
          emptyLabel="Choose what it is"
          data-autofocus={initialName !== "" || undefined}
          data-testid="new-entry-type"
        />
      )}
      <TextField
        label="File name"
        value={id}
        onChange={(text) => setOwnId(text === "" ? null : text)}
        hint={
          getsOldWords
            ? GETS_OLD_WORDS
            : type && id
              ? `Saved as ${entryPathFor(type, id)}`
              : ownId === null && "Follows the name."
        }
        error={idProblem}
        voice={false}
        autoComplete="off"
        data-testid="new-entry-file-name"
      />
    </FormDialog>
  );
}

function problemOfId(id: string, isFree: boolean): string | undefined {
  if (id === "") return undefined;
  if (slugify(id) !== id) return "Use small letters, digits and single hyphens, for example “old-harbour”.";
  if (id.length > LONGEST_ID) return `Use at most ${LONGEST_ID} characters.`;
  return isFree ? undefined : "Another entry of this type has this file name.";
}
