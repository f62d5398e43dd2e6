import { useId, useState } from "react";

import { sameEnumValue } from "../../../store/rules/pick-lists.ts";
import { Button } from "../../../widgets/button.tsx";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { Menu, type MenuLine } from "../../../widgets/menu.tsx";
import { Tag } from "../../../widgets/tag.tsx";
import { OtherValueInput } from "./enum-field.tsx";

export interface SeveralChoicesFieldProps extends FieldWords {
  /** Values outside the choices stay until they are removed. */
  values: readonly string[];
  onChange: (values: string[]) => void;
  choices: readonly string[];
  allowOther?: boolean | undefined;
}

/** Several values out of a list, in the order in which they were chosen. */
export function SeveralChoicesField(props: SeveralChoicesFieldProps) {
  const { values, onChange, choices, allowOther, ...words } = props;
  const id = useId();
  const [typedCount, setTypedCount] = useState(0);
  const isChosen = (choice: string) => values.some((value) => sameEnumValue(value, choice));
  const without = (choice: string) => values.filter((value) => !sameEnumValue(value, choice));
  const lines = choices.map((choice): MenuLine => {
    const checked = isChosen(choice);
    return {
      label: choice,
      checked,
      onSelect: () => onChange(checked ? without(choice) : [...values, choice]),
    };
  });
  return (
    <Field {...words} htmlFor={id}>
      <div className="hvk-input hvk-input--group">
        {values.map((value, position) => (
          <Tag
            key={`${position} ${value}`}
            onRemove={() => onChange(values.filter((_, at) => at !== position))}
          >
            {value}
          </Tag>
        ))}
        <Menu
          trigger={
            <Button
              {...fieldAttributes(id, words)}
              look="quiet"
              size="small"
              icon="plus"
              className="editing-choose"
              aria-label={`Choose for ${words.label}`}
              disabled={choices.length === 0}
            >
              Choose
            </Button>
          }
          lines={lines}
        />
      </div>
      {allowOther && (
        <OtherValueInput
          key={typedCount}
          label={words.label}
          onCommit={(text) => {
            if (!isChosen(text)) onChange([...values, text]);
            setTypedCount(typedCount + 1);
          }}
        />
      )}
    </Field>
  );
}
