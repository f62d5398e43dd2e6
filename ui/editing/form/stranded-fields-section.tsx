/*
 * Lists the fields an entry holds that its type does not know, followed by those just cleared,
 * which can be brought back. It changes no draft itself: onClear and onUndo report to the parent,
 * which supplies both lists. Whether a row is asking for confirmation is the one thing kept here.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import type { StrandedField } from "./stranded-fields.ts";

export interface StrandedFieldsSectionProps {
  stranded: readonly StrandedField[];
  /** Taken out of the draft, and in the file until the entry is saved. */
  cleared: readonly StrandedField[];
  onClear: (field: StrandedField) => void;
  onUndo: (field: StrandedField) => void;
}

export function StrandedFieldsSection({ stranded, cleared, onClear, onUndo }: StrandedFieldsSectionProps) {
  // Both lists must be empty. After the last stranded field is cleared the section has to stay, or
  // its Undo would vanish with it; the count then speaks of 0 fields.
  if (stranded.length + cleared.length === 0) return null;
  return (
    <CollapsibleSection
      title="Not in this world's version of this entry type"
      aside={<span className="hvk-note editing-count">{counted(stranded.length, "field")}</span>}
    >
      <ul className="editing-stranded">
        {stranded.map((field) => (
          <StrandedRow key={field.key} field={field} onClear={() => onClear(field)} />
        ))}
        {cleared.map((field) => (
          <li key={field.key}>
            <span role="status">{`“${humanizeLabel(field.key)}” cleared. Save to remove it from the file.`}</span>{" "}
            <Button look="link" onClick={() => onUndo(field)}>
              Undo
            </Button>
          </li>
        ))}
      </ul>
    </CollapsibleSection>
  );
}

function StrandedRow({ field, onClear }: { field: StrandedField; onClear: () => void }) {
  // Clearing takes two clicks. The focus moves to Keep when the question appears, so pressing
  // Enter again keeps the value. The state belongs to the row, so a field that was cleared and
  // brought back starts with the plain Clear button again.
  const [isAsking, setAsking] = useState(false);
  return (
    <li>
      <div className="editing-stranded__value">
        <span aria-hidden>◆</span>
        <b>{humanizeLabel(field.key)}</b>
        <span>{field.display}</span>
        <span className="hvk-actions hvk-end">
          {isAsking ? (
            <>
              <Button look="quiet" size="small" autoFocus onClick={() => setAsking(false)}>
                Keep
              </Button>
              <Button look="danger" size="small" onClick={onClear}>
                Clear it
              </Button>
            </>
          ) : (
            <Button look="quiet" size="small" onClick={() => setAsking(true)}>
              Clear
            </Button>
          )}
        </span>
      </div>
      <p className="hvk-note">
        This world's version of this entry type does not list <code className="hvk-code">{field.key}</code>.
        Kept here so nothing is lost; it is only removed if you clear it and save.
      </p>
    </li>
  );
}
