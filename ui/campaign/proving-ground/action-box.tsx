/*
 * Renders a labelled text box whose text lives with the caller: each keystroke goes out through
 * `onChange` and comes back as `text`. `onSend` is taken out of the props by name, so `rest` puts
 * only `disabled` and `maxLength` on the textarea.
 */
import { useId } from "react";

interface Props {
  prompt: string;
  text: string;
  onChange: (text: string) => void;
  disabled: boolean;
  maxLength?: number;
  /** For Ctrl+Enter or Cmd+Enter; absent while nothing can be sent. */
  onSend: (() => void) | undefined;
}

export function ActionBox({ prompt, text, onChange, onSend, ...rest }: Props) {
  const id = useId();
  return (
    <>
      <label htmlFor={id} className="hvk-subtitle">
        {prompt}
      </label>
      <textarea
        {...rest}
        id={id}
        rows={2}
        className="hvk-input hvk-input--prose"
        placeholder="Speak, act, or hold your tongue…"
        value={text}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          // Plain Enter falls through and makes a new line.
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          onSend?.();
        }}
      />
    </>
  );
}
