/*
 * Shows the chosen values as tags, next to a menu in which every choice can be switched on or off.
 * The menu and the input for other values both ask `isChosen`, so they agree on what is already
 * there. All changes go out through `onChange` as a new array, and the values come back in as
 * props.
 */
import { useId, useState } from "react";

import { sameEnumValue } from "../../../store/rules/pick-lists.ts";
import { Field, type FieldWords } from "../../../widgets/field.tsx";
import type { MenuLine } from "../../../widgets/menu.tsx";
import { Tag } from "../../../widgets/tag.tsx";
import { ChooseMenu } from "./choose-menu.tsx";
import { OtherValueInput } from "./enum-field.tsx";

export interface SeveralChoicesFieldProps extends FieldWords {
  /** Values outside the choices stay until they are removed. */
  values: readonly string[];
  onChange: (values: string[]) => void;
  choices: readonly string[];
  labelOf?: ((choice: string) => string) | undefined;
  allowOther?: boolean | undefined;
}

/** Several values out of a list, in the order in which they were chosen. */
export function SeveralChoicesField(props: SeveralChoicesFieldProps) {
  const { values, onChange, choices, labelOf = String, allowOther, ...words } = props;
  const id = useId();
  // Serves as the key of the input for other values: each commit raises it, and React then
  // replaces the input with a new one that has fresh state.
  const [typedCount, setTypedCount] = useState(0);
  const isChosen = (choice: string) => values.some((value) => sameEnumValue(value, choice));
  // Takes out every value that equals the choice, whereas the button on a tag removes just the one
  // at its position.
  const without = (choice: string) => values.filter((value) => !sameEnumValue(value, choice));
  // With "red" chosen, selecting "blue" gives red, blue; selecting "red" after that leaves blue.
  const lines = choices.map((choice): MenuLine => {
    const checked = isChosen(choice);
    return {
      label: labelOf(choice),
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
            {labelOf(value)}
          </Tag>
        ))}
        <ChooseMenu id={id} words={words} lines={lines} disabled={choices.length === 0} />
      </div>
      {allowOther && (
        <OtherValueInput
          key={typedCount}
          label={words.label}
          onCommit={(text) => {
            // A value that is already there is not added again, but the input is renewed all the
            // same.
            if (!isChosen(text)) onChange([...values, text]);
            setTypedCount(typedCount + 1);
          }}
        />
      )}
    </Field>
  );
}
