import { useLayoutEffect, useRef, useState } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { Button } from "../../widgets/button.tsx";
import { factsInSight } from "./field-layout.ts";
import { FieldSlot, type PatchKey } from "./field-slot.tsx";

export interface SchemaFactsProps {
  /** The entry type. How its fields were left holds for all its entries, until another world is opened. */
  type: string;
  /** Spoken: names the group. */
  title: string;
  fields: readonly SchemaFieldDef[];
  draft: FrontMatter;
  patchKey: PatchKey;
  entryId: string;
  warnings?: ReadonlyMap<string, string> | undefined;
  allEntryTypes: readonly string[];
}

/**
 * The short fields before an entry's text. Those that nobody has filled in fold away behind the first few, or the text,
 * which people write most, would begin below the window.
 */
export function SchemaFacts(props: SchemaFactsProps) {
  const { type, title, fields, draft, patchKey, entryId, warnings, allEntryTypes } = props;
  const isInUse = ({ id, required }: SchemaFieldDef) =>
    required === true || ownValue(draft, id) !== undefined || warnings?.has(id) === true;
  const [isOpen, setOpen] = useState(() => recallView<boolean>(`entry-fields:${type}`) === true);
  const [inSight, setInSight] = useState(() => factsInSight(fields, isInUse));
  // A field that came into use stays, also when it is emptied again: someone may be writing in it.
  const arrived = fields.filter((field) => !inSight.has(field.id) && isInUse(field));
  if (arrived.length > 0) setInSight(new Set([...inSight, ...arrived.map(({ id }) => id)]));

  const folded = fields.filter(({ id }) => !inSight.has(id));
  const grid = useRef<HTMLDivElement>(null);
  const unfolded = useRef<number | null>(null);
  useLayoutEffect(() => {
    if (unfolded.current === null) return;
    const first = grid.current?.children[unfolded.current];
    unfolded.current = null;
    const controls = [...(first?.querySelectorAll<HTMLElement>("input, select, button") ?? [])];
    controls.find((control) => !control.closest(".hvk-field__head"))?.focus();
  });
  const toggle = () => {
    if (!isOpen) unfolded.current = fields.findIndex(({ id }) => !inSight.has(id));
    rememberView(`entry-fields:${type}`, !isOpen);
    setOpen(!isOpen);
  };

  if (fields.length === 0) return null;
  return (
    <section aria-label={title}>
      <div ref={grid} className="hvk-fields">
        {(isOpen ? fields : fields.filter(({ id }) => inSight.has(id))).map((field) => (
          <FieldSlot
            key={field.id}
            field={field}
            value={ownValue(draft, field.id)}
            warning={warnings?.get(field.id)}
            patchKey={patchKey}
            entryId={entryId}
            allEntryTypes={allEntryTypes}
          />
        ))}
      </div>
      {folded.length > 0 && (
        <Button
          look="quiet"
          size="small"
          className="editing-more"
          icon={isOpen ? "chevron-up" : "chevron-down"}
          aria-expanded={isOpen}
          onClick={toggle}
          data-testid="entry-more-fields"
        >
          {isOpen ? "Fewer fields" : "More fields"}
          {!isOpen && (
            <span className="editing-more__names">{folded.map(({ name }) => name).join(", ")}</span>
          )}
        </Button>
      )}
    </section>
  );
}
