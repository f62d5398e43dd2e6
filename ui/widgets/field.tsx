import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { useFieldFrame } from "./field-frame.ts";
import { HelpIcon, type HelpIconProps } from "./help-icon.tsx";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon-button.tsx";

/** What every labelled field takes beside its value. */
export interface FieldWords {
  label: string;
  optional?: boolean | undefined;
  hint?: ReactNode;
  /** Takes the hint's place. The value can still be saved. */
  warning?: ReactNode;
  /** Takes the place of hint and warning, and marks the control: the value cannot be saved. */
  error?: ReactNode;
  help?: HelpIconProps | undefined;
  /** The front matter key; inside an entry's form the field then offers to hide itself from readers. */
  fieldKey?: string | undefined;
  /** Takes both columns of `hvk-fields`. */
  wide?: boolean | undefined;
}

export interface FieldProps extends FieldWords {
  /** The id of the control. The note under it gets that id followed by "-note". */
  htmlFor: string;
  /** Small tools at the right end of the label's line. */
  tools?: ReactNode;
  children: ReactNode;
}

/** What a control needs to be read out together with its hint, warning or error. */
export function fieldAttributes(id: string, { hint, warning, error }: FieldWords) {
  return {
    id,
    "aria-describedby": (error ?? warning ?? hint) ? `${id}-note` : undefined,
    "aria-invalid": error ? true : undefined,
  };
}

export function Field(props: FieldProps) {
  const { label, htmlFor, optional, hint, warning, error, help, fieldKey, wide, tools, children } = props;
  return (
    <div className={classNames("hvk-field", wide && "hvk-wide")} data-field={fieldKey}>
      <div className="hvk-field__head">
        <label className="hvk-field__label" htmlFor={htmlFor}>
          {label}
          {optional && <small>optional</small>}
        </label>
        {help && <HelpIcon {...help} />}
        {tools}
        {fieldKey !== undefined && <HideFieldButton fieldKey={fieldKey} label={label} />}
      </div>
      {children}
      <FieldNote id={`${htmlFor}-note`} hint={hint} warning={warning} error={error} />
    </div>
  );
}

/** Nothing outside an entry's form, or for a field that always shows. */
export function HideFieldButton({ fieldKey, label }: { fieldKey: string; label: string }) {
  const { isFieldHidden, toggleFieldHidden } = useFieldFrame();
  const hidden = isFieldHidden?.(fieldKey);
  if (hidden === undefined || !toggleFieldHidden) return null;
  return (
    <IconButton
      small
      className="hvk-field__spoiler"
      icon={hidden ? "eye-off" : "eye"}
      label={hidden ? `Show “${label}” to readers` : `Hide “${label}” from readers`}
      pressed={hidden}
      onClick={() => toggleFieldHidden(fieldKey)}
    />
  );
}

function FieldNote({
  id,
  hint,
  warning,
  error,
}: { id: string } & Pick<FieldWords, "hint" | "warning" | "error">) {
  if (error || warning) {
    return (
      <p id={id} className={classNames("hvk-field__warning", error ? "hvk-field__warning--error" : false)}>
        <Icon name={error ? "octagon-alert" : "triangle-alert"} />
        <span>{error ?? warning}</span>
      </p>
    );
  }
  return hint ? (
    <p id={id} className="hvk-note">
      {hint}
    </p>
  ) : null;
}
