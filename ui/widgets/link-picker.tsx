import { Combobox } from "@base-ui/react/combobox";
import { useId, useMemo, useState } from "react";
import { Field, fieldAttributes, type FieldWords } from "./field.tsx";
import { Icon } from "./icon.tsx";
import { entryTypeName } from "./entry-types.ts";
import { useLinkTargets, type EntryReference } from "./link-targets.ts";

export interface LinkPickerProps extends FieldWords {
  /** The id of the linked entry. */
  value: string | null | undefined;
  /** Its type, where that is known: entries of two types can share an id. */
  valueType?: string | undefined;
  onChange: (entry: EntryReference | null) => void;
  /** Only entries of these types are offered. */
  types?: readonly string[] | undefined;
  excludedIds?: readonly string[] | undefined;
  placeholder?: string | undefined;
  /** What it is probably called: entries of that name are offered first, until something is typed. */
  likelyName?: string | undefined;
  /** Without the label's line, for rows of a list; the label is then only spoken. */
  inline?: boolean | undefined;
  disabled?: boolean | undefined;
  autoFocus?: boolean | undefined;
  "data-testid"?: string | undefined;
}

/** Chooses one entry of the open world by typing a part of its name. */
export function LinkPicker(props: LinkPickerProps) {
  const { label, optional, hint, error, help, fieldKey, wide, inline, valueType, ...control } = props;
  const targets = useLinkTargets();
  const id = useId();
  const linked = props.value
    ? targets.get(props.value, valueType === undefined ? props.types : [valueType])
    : undefined;
  const broken = Boolean(props.value) && !linked;
  const warning = props.warning ?? (broken ? `No entry is called “${props.value}” any more.` : undefined);
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };
  // A link whose entry has gone keeps showing what was written.
  const current = linked ?? (props.value ? { id: props.value, type: "", name: props.value } : null);
  const picker = (
    <EntryCombobox {...control} {...fieldAttributes(id, words)} label={label} current={current} />
  );
  return inline ? (
    picker
  ) : (
    <Field {...words} htmlFor={id}>
      {picker}
    </Field>
  );
}

type EntryComboboxProps = Omit<LinkPickerProps, "value" | "valueType" | "inline" | "hint" | "error"> & {
  id: string;
  current: EntryReference | null;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
};

function EntryCombobox(props: EntryComboboxProps) {
  const { id, label, current, onChange, types, excludedIds, disabled } = props;
  const { placeholder = "Find an entry", likelyName } = props;
  const targets = useLinkTargets();
  const [text, setText] = useState<string | null>(null);
  const [isOpen, setOpen] = useState(false);
  // Opening the list shows every choice, not only the one whose name stands in the field.
  const matches = useMemo(() => {
    // A form has many of these, and would go through a large world for each whenever that changes.
    if (!isOpen) return [];
    const limits = { types, excludedIds };
    const likely = text === null && likelyName?.trim() ? targets.find(likelyName, limits) : [];
    return [...new Set([...likely, ...targets.find(text ?? "", limits)])];
  }, [isOpen, targets, text, types, excludedIds, likelyName]);
  return (
    <Combobox.Root<EntryReference>
      items={matches}
      filter={null}
      value={current}
      disabled={disabled ?? false}
      autoHighlight
      itemToStringLabel={(entry) => entry.name || entry.id}
      isItemEqualToValue={(one, other) => one.id === other.id && one.type === other.type}
      onOpenChange={(opens) => opens && setOpen(true)}
      onOpenChangeComplete={setOpen}
      onValueChange={(entry) => onChange(entry)}
      onInputValueChange={(typed, { reason }) => setText(reason === "input-change" ? typed : null)}
    >
      <Combobox.InputGroup
        className="hvk-input hvk-input--group hvk-link-picker"
        data-entry-type={current?.type}
      >
        {current && <span className="hvk-dot" />}
        <Combobox.Input
          id={id}
          aria-label={label}
          aria-describedby={props["aria-describedby"]}
          aria-invalid={props["aria-invalid"]}
          data-testid={props["data-testid"]}
          placeholder={placeholder}
          autoFocus={props.autoFocus}
          onKeyDown={(event) => {
            // With its list closed, the library would take the chosen entry out.
            if (event.key === "Escape" && event.currentTarget.getAttribute("aria-expanded") !== "true")
              event.preventBaseUIHandler();
          }}
        />
        {current && (
          <Combobox.Clear className="hvk-link-picker__clear" aria-label={`Clear ${label}`}>
            <Icon name="x" size={12} />
          </Combobox.Clear>
        )}
      </Combobox.InputGroup>
      <Combobox.Portal>
        <Combobox.Positioner className="hvk-float" align="start" sideOffset={4} collisionPadding={8}>
          <Combobox.Popup className="hvk-menu hvk-link-picker__list">
            <Combobox.Empty>
              <p className="hvk-menu__head">No entry matches.</p>
            </Combobox.Empty>
            <Combobox.List>
              {(entry: EntryReference) => (
                <Combobox.Item
                  key={`${entry.type}/${entry.id}`}
                  value={entry}
                  className="hvk-menu__item"
                  data-entry-type={entry.type}
                >
                  <span className="hvk-dot hvk-dot--in-menu" />
                  <span className="hvk-clip">{entry.name || entry.id}</span>
                  <span className="hvk-note">{entryTypeName(entry.type)}</span>
                </Combobox.Item>
              )}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}
