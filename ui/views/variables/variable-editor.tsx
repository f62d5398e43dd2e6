/*
 * Edits one variable declaration in a local draft and saves it through the variables store. Field
 * changes are merged into the draft, which is validated again, and the outcome decides both the
 * messages shown and whether a save goes ahead. Beside the draft stand the state it started from,
 * which tells whether anything is unsaved, and the stored version it is based on, which goes along
 * with a save. A save can succeed and close the form, find that the variable changed elsewhere, or
 * fail with a message; the last two leave the draft as it was.
 */
import { useMemo, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import {
  VARIABLE_ELEMENT_TYPES,
  VARIABLE_SCOPES,
  VARIABLE_TYPES,
  type Variable,
  type VariableElementType,
  type VariableScope,
  type VariableType,
} from "../../../common/world-settings.ts";
import { useKeptForm } from "../../store/kept-form.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { VariableDefaultField } from "./variable-default-field.tsx";
import {
  validateVariableDraft,
  variableRecordFromDraft,
  withoutRepeats,
  type VariableDraft,
  type VariableProblems,
} from "./variable-draft.ts";

const labelled = (values: readonly string[]) =>
  values.map((value) => ({ value, label: humanizeLabel(value) }));
/**
 * Built once on loading, since these options do not depend on the draft.
 */
const TYPES = labelled(VARIABLE_TYPES);
const SCOPES = labelled(VARIABLE_SCOPES);
const ELEMENT_TYPES = labelled(VARIABLE_ELEMENT_TYPES);

/**
 * The key under which a form's unsaved work is kept, and also the query that opens it again.
 * Encoding keeps any character in the name from breaking the query. A new variable gives
 * "/variables?variable=", with nothing after the sign.
 */
export const addressOf = ({ name }: VariableDraft): string =>
  `/variables?variable=${encodeURIComponent(name)}`;

/** One variable's declaration. Closes when it is saved. */
export function VariableEditor({ opened, onClose }: { opened: VariableDraft; onClose: () => void }) {
  // Start and draft begin as the same object. Any change makes a new draft, so comparing the two
  // by identity tells whether there is unsaved work; typing a letter and deleting it again still
  // counts as a change.
  const [start, setStart] = useState(opened);
  const [draft, setDraft] = useState(start);
  const [isBusy, setBusy] = useState(false);
  // Set by the first attempt to save; from then on all problems are shown and not just the early
  // ones.
  const [wasTried, setTried] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const [isChangedElsewhere, setChangedElsewhere] = useState(false);
  const variables = useVariablesStore((state) => state.variables);
  // Looked up afresh on each render, so it follows the store, while the basis stays put until
  // somebody chooses to move it.
  const saved = variables.find(({ name }) => name === draft.name);
  /** The version that the next save may replace. */
  const [basis, setBasis] = useState(opened.isNew ? undefined : saved);
  const problems = useMemo(
    () => validateVariableDraft(draft, new Set(variables.map(({ name }) => name))),
    [draft, variables],
  );
  // Merges into the latest draft and not the one last rendered, so two changes in quick succession
  // do not undo each other.
  const change = (part: Partial<VariableDraft>) => setDraft((before) => ({ ...before, ...part }));

  // Serves both the submit button and the kept form, which is why it answers with true or false
  // and does not throw when saving fails.
  const save = async (): Promise<boolean> => {
    // Comes before the check below, so that an attempt stopped by problems makes them visible.
    setTried(true);
    // A save already under way is not started twice, and a draft with problems never reaches the
    // store.
    if (isBusy || Object.keys(problems).length > 0) return false;
    setBusy(true);
    setRefusal(null);
    try {
      // The basis is undefined for a new variable; otherwise it is the version the draft was made
      // from, or the one last accepted. An answer of false leaves the form open with everything
      // typed still in it.
      const isSaved = await useVariablesStore.getState().save(savedRecord(draft), basis);
      // A new one's name is taken by now, and the form says so beside it.
      setChangedElsewhere(!isSaved && !draft.isNew);
      if (isSaved) onClose();
      return isSaved;
    } catch (error) {
      // An error thrown by the save is shown as a message at the foot of the form, apart from the
      // notice about changes made elsewhere.
      setRefusal(messageOf(error));
      return false;
    } finally {
      // Runs after success, refusal and error alike; without it the fields would stay inert after
      // a failed save.
      setBusy(false);
    }
  };
  // The address comes from the opened variable and not the draft, so it holds still while a new
  // name is being typed. Unsaved work is handed over as null when there is none.
  useKeptForm({
    address: addressOf(opened),
    unsaved: draft === start ? null : { start, draft, basis },
    // All three are restored together. With the draft alone, the form could not tell what was
    // changed, and the next save would be measured against a version the draft was not made from.
    bringBack(kept) {
      setStart(kept.start);
      setDraft(kept.draft);
      setBasis(kept.basis);
    },
    canSave: true,
    isSaving: isBusy,
    save,
    discard: onClose,
  });
  // Drops what was typed in favour of the stored version.
  const showSaved = (variable: Variable) => {
    const next = { ...variable, isNew: false };
    // The same object goes into both states, so the form counts as unchanged again.
    setStart(next);
    setDraft(next);
    keepMine();
  };
  // Leaves the draft alone and takes the current stored version as the new basis, so that the next
  // save may replace it.
  const keepMine = () => {
    setBasis(saved);
    setChangedElsewhere(false);
  };

  // Before the first attempt only some problems are shown, but the save checks the full set.
  const shown = wasTried ? problems : earlyProblems(draft, problems);
  return (
    <form
      className="variables-editor"
      aria-label={draft.isNew ? "New variable" : `Variable ${draft.name}`}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself and loading a page.
        event.preventDefault();
        void save();
      }}
    >
      <div className="hvk-fields" inert={isBusy}>
        <TextField
          label="Name"
          voice={false}
          placeholder="gold_in_purse"
          value={draft.name}
          readOnly={!draft.isNew}
          autoFocus={draft.isNew}
          hint={draft.isNew ? undefined : "Quests and dialogues refer to it by this name."}
          error={shown.name}
          onChange={(name) => change({ name })}
          data-testid="variable-name"
        />
        <TextField
          optional
          label="Category"
          value={draft.category ?? ""}
          onChange={(category) => change({ category })}
        />
        <SelectField
          label="Type"
          allowEmpty={false}
          value={draft.type}
          options={TYPES}
          onChange={(type) => change(withType(draft, type as VariableType))}
          data-testid="variable-type"
        />
        <SelectField
          label="Scope"
          allowEmpty={false}
          value={draft.scope}
          options={SCOPES}
          onChange={(scope) => change({ scope: scope as VariableScope })}
          data-testid="variable-scope"
        />
        <TypeSettings draft={draft} problems={shown} onChange={change} />
        <VariableDefaultField
          draft={draft}
          error={shown.default}
          onChange={(value) => change({ default: value })}
        />
      </div>
      {shown.default && (
        <div>
          <Button size="small" onClick={() => change({ default: undefined })}>
            Clear the default
          </Button>
        </div>
      )}
      {isChangedElsewhere && (
        <ChangedElsewhere
          what="This variable"
          onShowSaved={saved && (() => showSaved(saved))}
          onKeepMine={keepMine}
        />
      )}
      {refusal && (
        <SeverityNotice severity="danger" live>
          {withReason("Nothing was saved:", refusal)}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button type="submit" look="primary" busy={isBusy} busyLabel="Saving…" data-testid="variable-save">
          Save
        </Button>
        <Button look="quiet" onClick={onClose}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

/**
 * Sets lose their repeats here too, because a save can come without focus leaving a row first, for
 * instance with the Enter key. The result is a copy, so the draft keeps its rows if the save
 * fails.
 */
function savedRecord(draft: VariableDraft): Variable {
  const record = variableRecordFromDraft(draft);
  return record.type === "set" && Array.isArray(record.default)
    ? { ...record, default: withoutRepeats(record.default) }
    : record;
}

/** What the new type needs to begin with. A default that does not fit it stays, and is told of. */
function withType(draft: VariableDraft, type: VariableType): Partial<VariableDraft> {
  // An enum without choices gets one blank row to write in. Choices from an earlier spell as an
  // enum are still in the draft and are used again.
  if (type === "enum" && !draft.values?.length) return { type, values: [""] };
  return { type };
}

/** A form that has just been opened need not reproach anybody for what is still empty. */
function earlyProblems({ name }: VariableDraft, problems: VariableProblems): VariableProblems {
  // A name is complained of once something stands in it, so "Gold" is reported at once and an
  // empty one waits for a save. Spreading false or undefined adds no key.
  return {
    ...(problems.name && name !== "" && { name: problems.name }),
    ...(problems.default && { default: problems.default }),
  };
}

/**
 * The change is a partial draft, so that one choice can alter several fields at once.
 */
interface TypeSettingsProps {
  draft: VariableDraft;
  problems: VariableProblems;
  onChange: (part: Partial<VariableDraft>) => void;
}

/** What only some types ask for. */
function TypeSettings({ draft, problems, onChange }: TypeSettingsProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Stores the id of an entry type and shows its name.
  const entryTypes = schemas.map(({ id, name }) => ({ value: id, label: name }));
  const { type } = draft;
  if (type === "enum") {
    return (
      <Choices
        values={draft.values ?? []}
        error={problems.values}
        onChange={(values) => onChange({ values })}
      />
    );
  }
  if (type === "entry-reference") {
    return (
      <SelectField
        label="Target entry type"
        value={draft.target_type}
        options={entryTypes}
        error={problems.target_type}
        onChange={(target_type) => onChange({ target_type })}
        data-testid="variable-target-type"
      />
    );
  }
  // Past this point the type is a list or a set, which share the same settings.
  if (type !== "list" && type !== "set") return null;
  // Another element type makes the old elements and their target type meaningless, so all three
  // fields change in one step: the default becomes an empty list and the target is cleared.
  return (
    <>
      <SelectField
        label="Element type"
        allowEmpty={false}
        value={draft.element_type}
        options={ELEMENT_TYPES}
        error={problems.element_type}
        onChange={(chosen = "string") =>
          onChange({
            element_type: chosen as VariableElementType,
            element_target_type: undefined,
            default: [],
          })
        }
        data-testid="variable-element-type"
      />
      {draft.element_type === "entry-reference" && (
        <SelectField
          label="Element entry type"
          value={draft.element_target_type}
          options={entryTypes}
          error={problems.element_target_type}
          onChange={(element_target_type) => onChange({ element_target_type })}
        />
      )}
    </>
  );
}

/**
 * The rows of an enum's choices. Blank and repeated ones are allowed while editing; a blank one
 * blocks the save through validation.
 */
function Choices(props: {
  values: readonly string[];
  error: string | undefined;
  onChange: (values: string[]) => void;
}) {
  const { values, error, onChange } = props;
  // Changes go out as new arrays, made with with(), toSpliced() or a spread. The last remaining
  // row cannot be removed, so there is always one to write in once there has been one.
  return (
    <fieldset className="variables-rows">
      <legend className="hvk-field__label">Choices</legend>
      {values.map((value, place) => (
        <div key={place} className="variables-row">
          <TextInput
            aria-label={`Choice ${place + 1}`}
            placeholder="value"
            value={value}
            onChange={(text) => onChange(values.with(place, text))}
          />
          <Button
            size="small"
            look="quiet"
            disabled={values.length <= 1}
            onClick={() => onChange(values.toSpliced(place, 1))}
          >
            Remove
          </Button>
        </div>
      ))}
      {error && <p className="hvk-field__warning hvk-field__warning--error">{error}</p>}
      <div>
        <Button size="small" look="quiet" onClick={() => onChange([...values, ""])}>
          + Add value
        </Button>
      </div>
    </fieldset>
  );
}
