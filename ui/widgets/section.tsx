import { useId, useState, type ReactNode } from "react";
import { Icon } from "./icon.tsx";

export interface CollapsibleSectionProps {
  title: string;
  description?: ReactNode;
  defaultOpen?: boolean | undefined;
  /** Shown beside the title, also while closed: a count, a state. */
  aside?: ReactNode;
  children: ReactNode;
  /** The front matter keys that an entry's form edits in it, with spaces between them. */
  "data-field"?: string | undefined;
  "data-testid"?: string | undefined;
}

/** Closed sections keep their content mounted, so that half-typed fields survive. */
export function CollapsibleSection(props: CollapsibleSectionProps) {
  const { title, description, defaultOpen = true, aside, children, "data-testid": testId } = props;
  const [open, setOpen] = useState(defaultOpen);
  const id = useId();
  return (
    <section className="hvk-section" data-field={props["data-field"]} data-testid={testId}>
      <h2>
        <button type="button" aria-expanded={open} aria-controls={id} onClick={() => setOpen(!open)}>
          <Icon name="chevron-right" className="hvk-chevron" />
          <span className="hvk-heading">{title}</span>
          {aside}
        </button>
      </h2>
      <div id={id} hidden={!open}>
        {description && <p className="hvk-note">{description}</p>}
        {children}
      </div>
    </section>
  );
}
