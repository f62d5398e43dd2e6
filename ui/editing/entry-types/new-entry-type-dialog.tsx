import { useState } from "react";
import { useNavigate } from "react-router";

import { ABSENT } from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { commitSavedFiles } from "../../store/world-commits.ts";
import { messageOf } from "../../store/world-data.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { freeTypeId, newSchemaDraft } from "./new-entry-type.ts";
import { entryTypeRoute } from "./routes.ts";
import type { BuiltInTypes } from "./type-kinds.ts";

export interface NewEntryTypeDialogProps {
  schemas: readonly Schema[];
  builtIn: BuiltInTypes | null;
  onClose: () => void;
}

export function NewEntryTypeDialog({ schemas, builtIn, onClose }: NewEntryTypeDialogProps) {
  const navigate = useNavigate();
  const [name, setName] = useState("");
  const [sourceId, setSourceId] = useState<string>();
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  // Built-in types come with a world's game system; a type of that id would be taken for one.
  const shapes = builtIn?.shapes ?? {};
  const missing = Object.values(shapes).filter(({ id }) => !schemas.some((schema) => schema.id === id));

  const make = async () => {
    if (isBusy || name.trim() === "") return;
    setBusy(true);
    const taken = new Set([...schemas.map(({ id }) => id), ...Object.keys(shapes)]);
    const source = schemas.find((schema) => schema.id === sourceId) ?? null;
    const id = freeTypeId(name, taken);
    const schema = newSchemaDraft({ id, name, source, existing: schemas, builtIn: Object.values(shapes) });
    try {
      await bridge().schemasSave(schema, ABSENT);
      commitSavedFiles([`_schemas/${schema.id}.yaml`], `New entry type ${schema.name}`);
      await useSchemasStore.getState().refresh();
      onClose();
      void navigate(entryTypeRoute(schema.id));
    } catch (failure) {
      setBusy(false);
      setError(`The entry type was not made: ${messageOf(failure)}`);
    }
  };

  return (
    <AppDialog
      title="New entry type"
      onClose={onClose}
      actions={
        <>
          <Button look="quiet" onClick={onClose}>
            Not now
          </Button>
          <Button
            look="primary"
            busy={isBusy}
            busyLabel="Making…"
            disabled={name.trim() === ""}
            onClick={() => void make()}
            data-testid="new-type-make"
          >
            Make it
          </Button>
        </>
      }
    >
      <div className="entry-types__dialog">
        <TextField
          label="What is one of them called?"
          placeholder="Ship"
          value={name}
          onChange={setName}
          onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && void make()}
          data-testid="new-type-name"
        />
        <SelectField
          label="Begin with"
          value={sourceId}
          onChange={setSourceId}
          emptyLabel="No fields"
          options={schemas.map((schema) => ({ value: schema.id, label: `The fields of ${schema.name}` }))}
        />
        {missing.length > 0 && (
          <p className="hvk-note">
            Tavro also brings types that this world does not have yet:{" "}
            {missing.map(({ id, name: typeName }, index) => (
              <span key={id}>
                {index > 0 && ", "}
                <a href={`#${entryTypeRoute(id)}`} onClick={onClose}>
                  {typeName}
                </a>
              </span>
            ))}
            .
          </p>
        )}
        {error && (
          <SeverityNotice severity="danger" live>
            {error}
          </SeverityNotice>
        )}
      </div>
    </AppDialog>
  );
}
