import { Button } from "../../../widgets/button.tsx";
import { fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { Menu, type MenuLine } from "../../../widgets/menu.tsx";

interface ChooseMenuProps {
  /** Of the control that the field's label names. */
  id: string;
  words: FieldWords;
  lines: readonly MenuLine[];
  disabled: boolean;
}

/** The button at the end of a list of chosen values, with what else can be chosen. */
export function ChooseMenu({ id, words, lines, disabled }: ChooseMenuProps) {
  return (
    <Menu
      trigger={
        <Button
          {...fieldAttributes(id, words)}
          look="quiet"
          size="small"
          icon="plus"
          className="editing-choose"
          aria-label={`Choose for ${words.label}`}
          disabled={disabled}
        >
          Choose
        </Button>
      }
      lines={lines}
    />
  );
}
