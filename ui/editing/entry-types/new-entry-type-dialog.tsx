/*
 * Asks for a name and an optional type to copy, then makes a new entry type and opens its editor.
 * The id and folder are worked out only when the person confirms, against the world's types, the
 * built-in ones and those in the Bin. The steps run in order: save, refresh the store, close,
 * navigate. If one of the first two throws, the dialog is not closed and the address stays.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { ABSENT } from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { saveInWorld } from "../../store/world-commits.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { freeTypeId, newSchemaDraft } from "./new-entry-type.ts";
import { entryTypeRoute } from "./routes.ts";
import type { BuiltInTypes } from "./type-kinds.ts";

export interface NewEntryTypeDialogProps {
  schemas: readonly Schema[];
  /**
   * While this is null, no built-in types count as missing or as expected.
   */
  builtIn: BuiltInTypes | null;
  onClose: () => void;
}

export function NewEntryTypeDialog({ schemas, builtIn, onClose }: NewEntryTypeDialogProps) {
  const navigate = useNavigate();
  const [name, setName] = useState("");
  const [sourceId, setSourceId] = useState<string>();
  // Built-in types come with a world's game system; a type of that id would be taken for one.
  const shapes = builtIn?.shapes ?? {};
  // Built-in types whose id no schema of the world has; the dialog links to them.
  const missing = Object.values(shapes).filter(({ id }) => !schemas.some((schema) => schema.id === id));

  const make = async () => {
    // The Bin is read at this moment and not when the dialog opens, so that types removed in
    // between count too.
    const expected = [...Object.values(shapes), ...(await bridge().schemasInBin())];
    const taken = new Set([...schemas, ...expected].map((type) => type.id));
    // With nothing chosen this is null, and the draft begins without fields.
    const source = schemas.find((schema) => schema.id === sourceId) ?? null;
    const id = freeTypeId(name, taken);
    const schema = newSchemaDraft({ id, name, source, existing: schemas, expected });
    await saveInWorld([`_schemas/${schema.id}.yaml`], `New entry type ${schema.name}`, (core) =>
      core.schemasSave(schema, ABSENT),
    );
    // Comes before navigating, so that the store has been refreshed with the new type when its
    // page opens.
    await useSchemasStore.getState().refresh();
    onClose();
    void navigate(entryTypeRoute(schema.id));
  };

  return (
    <FormDialog
      title="New entry type"
      actLabel="Make it"
      busyLabel="Making it…"
      canAct={name.trim() !== ""}
      onAct={make}
      failure="The entry type was not made."
      onDismiss={onClose}
      testId="new-type"
    >
      <TextField
        label="What is one of them called?"
        placeholder="Ship"
        value={name}
        onChange={setName}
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
              <a href={`#${entryTypeRoute(id)}`}>{typeName}</a>
            </span>
          ))}
          .
        </p>
      )}
    </FormDialog>
  );
}
