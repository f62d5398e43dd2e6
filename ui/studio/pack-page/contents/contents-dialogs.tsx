/*
 * Asks for a category, or for a whole new entry, and passes the answer on. Both dialogs share the
 * same category fields and the same settling step, which stores a newly typed category before its
 * name is used. The category dialog leaves the actual move to its caller, while the entry dialog
 * creates the entry itself and then opens it.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { withReason } from "../../../../common/display-words.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { hasText } from "../../../../common/unknown-values.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { FormDialog } from "../../../widgets/form-dialog.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { typesOfPack } from "../../shared/studio-entries.ts";
import { typeChoices } from "../../shared/studio-parts.tsx";
import { failureOf } from "../../shared/use-work.tsx";
import { studioEntryRoute } from "../../studio-routes.ts";
import { addCategory, addEntry } from "./contents-actions.ts";

const NOT_ADDED = "The category was not added.";

/**
 * At most one of the two holds text, because CategoryFields empties one whenever the other
 * changes.
 */
interface CategoryChoice {
  chosen: string;
  typed: string;
}

const NO_CATEGORY: CategoryChoice = { chosen: "", typed: "" };

/**
 * Typed text wins and is stored first, and the stored spelling comes back. With neither filled in,
 * the result is an empty string, meaning no category.
 */
const settleCategory = async (packId: string, { chosen, typed }: CategoryChoice): Promise<string> =>
  hasText(typed) ? addCategory(packId, typed) : chosen;

/**
 * Holds no state of its own. With no categories yet, the list is left out and only the text field
 * shows.
 */
function CategoryFields(props: {
  categories: readonly string[];
  value: CategoryChoice;
  onChange: (value: CategoryChoice) => void;
}) {
  const { categories, value, onChange } = props;
  return (
    <>
      {categories.length > 0 && (
        <SelectField
          label="Category"
          allowEmpty
          emptyLabel="No category"
          value={value.chosen}
          options={categories}
          onChange={(chosen = "") => onChange({ chosen, typed: "" })}
        />
      )}
      <TextField
        label="New category"
        optional
        value={value.typed}
        onChange={(typed) => onChange({ chosen: "", typed })}
      />
    </>
  );
}

/**
 * Turns the empty string into null, which tells the caller to clear the category. onChoose runs
 * only once a new category is stored; if storing fails, it is not called.
 */
export function CategoryDialog(props: {
  packId: string;
  categories: readonly string[];
  onChoose: (category: string | null) => void;
  onClose: () => void;
}) {
  const [choice, setChoice] = useState(NO_CATEGORY);
  return (
    <FormDialog
      title="Move to a category"
      actLabel="Move"
      busyLabel="Moving…"
      failure={NOT_ADDED}
      onAct={async () => props.onChoose((await settleCategory(props.packId, choice)) || null)}
      onDismiss={props.onClose}
      testId="cs-category"
    >
      <CategoryFields categories={props.categories} value={choice} onChange={setChoice} />
    </FormDialog>
  );
}

export function AddEntryDialog({
  pack,
  categories,
  onClose,
}: {
  pack: PackSummary;
  categories: readonly string[];
  onClose: () => void;
}) {
  const navigate = useNavigate();
  const types = typesOfPack(
    pack,
    useSchemasStore((state) => state.schemas),
  );
  const [name, setName] = useState("");
  // Preselects the pack's first type. If the pack has none this is undefined, and the dialog
  // cannot be submitted.
  const [type, setType] = useState(types[0]?.id);
  const [choice, setChoice] = useState(NO_CATEGORY);
  // The two steps catch their errors separately, so the message names the one that failed. A
  // failed category stops the entry from being created.
  async function add(): Promise<void> {
    const category = await settleCategory(pack.pack_id, choice).catch((error: unknown) => {
      throw new Error(withReason(NOT_ADDED, error));
    });
    const added = await addEntry(pack.pack_id, type ?? "", name.trim(), category).catch((error: unknown) => {
      throw new Error(failureOf(error, "The entry was not added. Nothing was saved. Try again.").text);
    });
    // Reached only after the entry exists, since both catches throw again.
    await navigate(studioEntryRoute(pack.pack_id, added));
  }
  return (
    <FormDialog
      title="Add an entry"
      actLabel="Add entry"
      busyLabel="Adding…"
      canAct={hasText(name) && type !== undefined}
      onAct={add}
      onDismiss={onClose}
      testId="cs-add-entry"
    >
      <TextField label="Name" autoFocus value={name} onChange={setName} />
      <SelectField
        label="Entry type"
        allowEmpty={false}
        value={type}
        onChange={setType}
        options={typeChoices(types)}
      />
      <CategoryFields categories={categories} value={choice} onChange={setChoice} />
    </FormDialog>
  );
}
