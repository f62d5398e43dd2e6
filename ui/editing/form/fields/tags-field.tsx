import { itemsOf } from "../../../../common/unknown-values.ts";
import { isBlank } from "../../../store/rules/stored-shapes.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import { Button } from "../../../widgets/button.tsx";
import { ChipListField } from "../../../widgets/chip-list-field.tsx";
import type { FieldWords } from "../../../widgets/field.tsx";

export interface TagsFieldProps extends FieldWords {
  /** As the entry holds it. */
  value: unknown;
  /** An absent value stands for an empty list. */
  onChange: (items: readonly unknown[] | undefined) => void;
  placeholder?: string | undefined;
  suggested?: readonly string[];
}

/** A list of texts. What was written in another form, such as a day, stands among them and stays as it was written. */
export function TagsField({ value, onChange, suggested = [], ...words }: TagsFieldProps) {
  const items = itemsOf(value).filter((item) => !isBlank(item));
  const texts = items.map(asText);
  const change = (next: readonly string[]) => {
    const left = [...items];
    const nextItems = next.map((text) => {
      const place = left.findIndex((item) => asText(item) === text);
      return place < 0 ? text : left.splice(place, 1)[0];
    });
    onChange(nextItems.length === 0 ? undefined : nextItems);
  };
  const missing = suggested.filter((tag) => !texts.includes(tag));
  const hint = missing.length > 0 && (
    <span className="hvk-actions editing-suggested">
      {missing.map((tag) => (
        <Button key={tag} look="link" onClick={() => change([...texts, tag])}>
          {tag}
        </Button>
      ))}
    </span>
  );
  return <ChipListField {...words} hint={hint || words.hint} values={texts} onChange={change} />;
}
