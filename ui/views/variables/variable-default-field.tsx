/*
 * Chooses the control for a variable's default by the variable's type and passes changes up
 * through onChange, keeping no state of its own. A default left over from another type is not
 * shown as if it fitted: a control gets its neutral value instead, while the draft keeps the old
 * one until something is entered. Lists and sets are handed on whole to the collection field.
 */
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { CollectionField } from "./collection-field.tsx";
import type { VariableDraft } from "./variable-draft.ts";

export interface VariableDefaultFieldProps {
  draft: VariableDraft;
  error: string | undefined;
  /** Gets nothing for no default. */
  onChange: (value: unknown) => void;
}

/** The value that a variable begins with, edited as its type wants it. */
export function VariableDefaultField({ draft, error, onChange }: VariableDefaultFieldProps) {
  const { type } = draft;
  // Shared by the string, enum and reference cases. A default that is no string, such as a 5 left
  // from an integer, shows as empty there.
  const text = typeof draft.default === "string" ? draft.default : "";
  switch (type) {
    // Anything but true is shown as false, a missing default included. Showing it does not write
    // false into the draft.
    case "boolean":
      return (
        <div className="hvk-field">
          <TickBox checked={draft.default === true} onChange={onChange} data-testid="variable-default">
            Default: {String(draft.default === true)}
          </TickBox>
          {error && <p className="hvk-field__warning hvk-field__warning--error">{error}</p>}
        </div>
      );
    // Both number types share a field, and integer_only tells them apart. A default of 0 is shown
    // as "0", since the test is for the kind of value and not for truthiness.
    case "integer":
    case "float":
      return (
        <NumberField
          label="Default"
          field={{ integer_only: type === "integer" }}
          error={error}
          value={typeof draft.default === "number" ? String(draft.default) : ""}
          placeholder="0"
          onChange={onChange}
          data-testid="variable-default"
        />
      );
    case "string":
      // Emptying the field means no default, so "" is turned into undefined before it reaches the
      // draft.
      return (
        <TextField
          optional
          label="Default"
          error={error}
          value={text}
          onChange={(typed) => onChange(typed === "" ? undefined : typed)}
          data-testid="variable-default"
        />
      );
    case "enum":
      // Choices still being written can be blank or repeated. Both are left out of the options:
      // "calm", " ", "calm" offers "calm" once.
      return (
        <SelectField
          optional
          label="Default"
          error={error}
          value={text}
          options={[...new Set(draft.values?.filter((value) => value.trim() !== ""))]}
          onChange={onChange}
          data-testid="variable-default"
        />
      );
    case "entry-reference":
      // The picker needs a type to limit its entries to, so a note stands in until one is chosen.
      // The draft stores a wiki link, while the picker works with the bare id.
      return draft.target_type ? (
        <LinkPicker
          optional
          label="Default"
          error={error}
          types={[draft.target_type]}
          value={text && linkedId(text)}
          onChange={(entry) => onChange(entry ? wikiLink(entry.id) : undefined)}
        />
      ) : (
        <p className="hvk-note">Pick a target entry type to set a default.</p>
      );
    case "list":
    case "set":
      return <CollectionField draft={draft} error={error} onChange={onChange} />;
    default:
      return type satisfies never;
  }
}
