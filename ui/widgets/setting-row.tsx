import type { ReactNode } from "react";

export interface SettingRowProps {
  title: ReactNode;
  /** A sentence on what it changes. */
  note?: ReactNode;
  /** The id of the control, when it has one: a press on the title then goes to it. */
  htmlFor?: string | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** One setting: what it is on the left, its control on the right. */
export function SettingRow({ title, note, htmlFor, children, "data-testid": testId }: SettingRowProps) {
  return (
    <div className="hvk-setting" data-testid={testId}>
      <div>
        {htmlFor ? <label htmlFor={htmlFor}>{title}</label> : title}
        {note && <p className="hvk-note">{note}</p>}
      </div>
      {children}
    </div>
  );
}
