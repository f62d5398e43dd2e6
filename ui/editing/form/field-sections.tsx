/*
 * Draws the fields of an entry type as sections: stat grids first, then the stat block, the
 * remaining fields, and last the block's long texts. The layout function decides where a field
 * stands. The draft belongs to the caller: values are read from it by field id, and changes go
 * back through `patchKey`. Grids and remaining fields share one way of drawing a field, while the
 * stat block has components of its own.
 */
import { useMemo, type KeyboardEvent, type ReactNode } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef, SchemaStatGrid } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { layOutFields } from "./field-layout.ts";
import { FieldSlot, type PatchKey } from "./field-slot.tsx";
import type { InheritedStats } from "./inherited-stats.ts";
import { StatBlockSection, StatTexts } from "./stat-block.tsx";
import { useGameSystemName } from "./use-game-system-name.ts";

export interface SchemaFieldSectionsProps {
  fields: readonly SchemaFieldDef[];
  statGrids?: readonly SchemaStatGrid[] | undefined;
  draft: FrontMatter;
  patchKey: PatchKey;
  entryId: string;
  /** Names the fields that stand in no grid or block. */
  restTitle: string;
  restDescription?: string | undefined;
  /** One message a field, by field id. */
  warnings?: ReadonlyMap<string, string> | undefined;
  allEntryTypes: readonly string[];
  inherited?: InheritedStats | null | undefined;
}

/** The fields of an entry type, laid out for editing. */
export function SchemaFieldSections(props: SchemaFieldSectionsProps) {
  const {
    fields,
    statGrids,
    draft,
    patchKey,
    warnings,
    inherited = null,
    restTitle,
    restDescription,
  } = props;
  const { entryId, allEntryTypes } = props;
  // Recomputed only when either array is a new object, so typing, which changes only the draft,
  // does not sort the fields again.
  const { grids, statBlock, rest } = useMemo(() => layOutFields(fields, statGrids), [fields, statGrids]);
  // Called even without a stat block, because hooks cannot be conditional; the argument says
  // whether there is one.
  const templateName = useGameSystemName(statBlock !== null);

  // Hands on `patchKey` itself, not a new function for each field, since a new one would make
  // every memoized `FieldSlot` draw again at each letter.
  const slot = (field: SchemaFieldDef) => (
    <FieldSlot
      key={field.id}
      field={field}
      value={ownValue(draft, field.id)}
      warning={warnings?.get(field.id)}
      patchKey={patchKey}
      entryId={entryId}
      allEntryTypes={allEntryTypes}
    />
  );
  // A description alone makes this false, so that it has a visible heading to stand under.
  const isOnlySection = grids.length === 0 && statBlock === null && restDescription === undefined;
  return (
    <>
      {grids.map((grid) => (
        <CollapsibleSection key={grid.id} title={grid.title}>
          <div className="editing-stat-grid" onKeyDown={goToNextInput}>
            {grid.fields.map(slot)}
          </div>
        </CollapsibleSection>
      ))}
      {statBlock && (
        <StatBlockSection
          statBlock={statBlock}
          draft={draft}
          patchKey={patchKey}
          templateName={templateName}
          inherited={inherited}
          entryId={entryId}
        />
      )}
      {rest.length > 0 && (
        <RestSection title={restTitle} description={restDescription} isPlain={isOnlySection}>
          <div className="hvk-fields">{rest.map(slot)}</div>
        </RestSection>
      )}
      {statBlock && statBlock.texts.length > 0 && (
        <StatTexts fields={statBlock.texts} draft={draft} patchKey={patchKey} entryId={entryId} />
      )}
    </>
  );
}

/** Where there is nothing to tell the fields from, their heading is only spoken. */
function RestSection(props: {
  title: string;
  description: string | undefined;
  isPlain: boolean;
  children: ReactNode;
}) {
  const { title, description, isPlain, children } = props;
  if (isPlain) return <section aria-label={title}>{children}</section>;
  return (
    <CollapsibleSection title={title} description={description}>
      {children}
    </CollapsibleSection>
  );
}

/** In a grid of numbers, Tab goes from one to the next, past the small buttons between them. */
function goToNextInput(event: KeyboardEvent<HTMLElement>): void {
  const { key, shiftKey, altKey, ctrlKey, metaKey, target, currentTarget } = event;
  // With Shift or another modifier the browser acts as usual, so going backwards still stops at
  // the small buttons.
  if (key !== "Tab" || shiftKey || altKey || ctrlKey || metaKey) return;
  const inputs = [...currentTarget.querySelectorAll<HTMLElement>("input, select, textarea")];
  const next = inputs[inputs.indexOf(target as HTMLElement) + 1];
  // For a target that is no input, such as a button, `indexOf` gives -1 and `next` would be the
  // first input; the second check prevents that jump. After the last input `next` is undefined,
  // and Tab leaves the grid normally.
  if (!next || !inputs.includes(target as HTMLElement)) return;
  event.preventDefault();
  next.focus();
  // Selects the old value so that typing replaces it. Checkboxes have no text to select, and
  // select boxes and text areas only get the focus.
  if (next instanceof HTMLInputElement && next.type !== "checkbox") next.select();
}
