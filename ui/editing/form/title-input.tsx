import { withoutLineBreaks } from "../../../common/display-words.ts";
import { LONGEST_NAME } from "../../../common/markdown-text.ts";

export interface TitleInputProps {
  value: string;
  onChange: (text: string) => void;
  placeholder: string;
}

/** An entry's name, where the reader sees its title. A long one goes on in the next line, as it does there. */
export function TitleInput({ value, onChange, placeholder }: TitleInputProps) {
  return (
    <textarea
      className="hvk-input hvk-input--title editing-title"
      aria-label="Name"
      rows={1}
      maxLength={LONGEST_NAME}
      placeholder={placeholder}
      value={value}
      spellCheck={false}
      onChange={(event) => onChange(withoutLineBreaks(event.target.value))}
      onKeyDown={(event) => {
        if (event.key === "Enter") event.preventDefault();
      }}
      data-testid="generic-entry-name"
    />
  );
}
