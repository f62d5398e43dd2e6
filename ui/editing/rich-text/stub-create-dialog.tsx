import { useState, type FormEvent } from "react";
import { findEntryById } from "../../store/entry-index.ts";
import { entryPathFor, slugify } from "../../store/entry-paths.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { messageOf } from "../../store/world-data.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";

export interface StubCreateDialogProps {
  initialName: string;
  /** The file name that links already use; without it, it follows the name. */
  pinnedSlug?: string | undefined;
  defaultType?: string | undefined;
  onDismiss: () => void;
  onCreated: (id: string) => void;
}

/** Makes the entry that a link has been waiting for. */
export function StubCreateDialog(props: StubCreateDialogProps) {
  const { initialName, pinnedSlug, defaultType = "character", onDismiss, onCreated } = props;
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useDoverodizStore((world) => world.entries);
  const [name, setName] = useState(initialName);
  const [type, setType] = useState(defaultType);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const id = pinnedSlug ?? slugify(name);
  const isTaken = id !== "" && findEntryById(entries, id, type) !== undefined;
  const isReady = name.trim() !== "" && id !== "" && !isTaken;

  async function create(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!isReady || isBusy) return;
    setBusy(true);
    setProblem(null);
    try {
      // Saving over an entry that came meanwhile would replace its text.
      if (findEntryById(useDoverodizStore.getState().entries, id, type)) throw new Error(taken);
      const fields = { id, name: name.trim(), needs_followup: true };
      await useDoverodizStore.getState().createEntry(type, fields);
      onCreated(id);
    } catch (error) {
      setProblem(`No entry was made. ${messageOf(error)}`);
      setBusy(false);
    }
  }

  return (
    <AppDialog
      title="Make the linked entry"
      onClose={isBusy ? undefined : onDismiss}
      data-testid="stub-create-dialog"
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={onDismiss}>
            Not now
          </Button>
          <Button
            look="primary"
            type="submit"
            form="stub-create"
            disabled={!isReady}
            busy={isBusy}
            busyLabel="Making it…"
          >
            Make the entry
          </Button>
        </>
      }
    >
      <DialogText>It starts empty and is marked for follow-up, so that you find it again.</DialogText>
      <form id="stub-create" className="hvk-dialog__form hvk-fields" onSubmit={(event) => void create(event)}>
        <TextField label="Name" value={name} onChange={setName} data-autofocus autoComplete="off" />
        <SelectField
          label="Type"
          value={type}
          onChange={(chosen) => setType(chosen ?? defaultType)}
          allowEmpty={false}
          options={schemas
            .filter((schema) => schema.id !== "asset")
            .map((schema) => ({ value: schema.id, label: schema.name }))}
        />
        <p className="hvk-note hvk-wide">
          {isTaken
            ? taken
            : id === ""
              ? "The file name follows the name."
              : `Saved as ${entryPathFor(type, id)}`}
        </p>
        {problem && (
          <SeverityNotice severity="danger" live className="hvk-wide">
            {problem}
          </SeverityNotice>
        )}
      </form>
    </AppDialog>
  );
}

const taken = "An entry of this type has this file name already.";
