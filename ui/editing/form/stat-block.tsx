/*
 * Draws the statistics of an entry: ability scores with their modifiers, a small grid of further
 * stats, and a separate section for the longer texts. Values are read from the draft by field id,
 * and edits go back through patchKey under that same id. Inherited stats are shown as placeholders
 * and used for the modifier, but are not written into the draft. That is why clearing an optional
 * score brings the inherited one back.
 */
import { memo, useId } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { NumberField as NumberFieldDef, SchemaFieldDef } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { Field, fieldAttributes } from "../../widgets/field.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { readNumber } from "../../widgets/typed-number.ts";
import { scrollPastNumber } from "../../widgets/typing-target.ts";
import { FieldSlot, type PatchKey } from "./field-slot.tsx";
import type { StatBlock } from "./field-layout.ts";
import type { InheritedStats } from "./inherited-stats.ts";
import { isBlank, textOf } from "../../store/rules/stored-shapes.ts";

export interface StatBlockSectionProps {
  statBlock: StatBlock;
  draft: FrontMatter;
  patchKey: PatchKey;
  /** Of the game system that the world uses. */
  templateName: string | undefined;
  /**
   * Null when there is nothing to inherit from; the note about blank stats is then left out.
   */
  inherited: InheritedStats | null;
  entryId: string;
}

/**
 * One array shared by all draws, because a fresh one each time would look like a change to a
 * memoised child.
 */
const none: readonly string[] = [];

export function StatBlockSection(props: StatBlockSectionProps) {
  const { statBlock, draft, patchKey, templateName, inherited, entryId } = props;
  return (
    <CollapsibleSection
      title="Statistics"
      description={templateName ? `From the ${templateName} template` : undefined}
    >
      {inherited && (
        <p className="hvk-note">
          {`Blank stats come from ${inherited.fromName}. Type a value to raise or lower it; clear it to go back.`}
        </p>
      )}
      <div className="editing-abilities">
        {statBlock.abilities.map((field) => (
          <AbilityField
            key={field.id}
            field={field}
            value={ownValue(draft, field.id)}
            inherited={inherited?.values.get(field.id)}
            patchKey={patchKey}
          />
        ))}
      </div>
      {statBlock.trio.length > 0 && (
        <div className="editing-stat-grid">
          {statBlock.trio.map((field) => (
            <FieldSlot
              key={field.id}
              field={field}
              value={ownValue(draft, field.id)}
              placeholder={textOf(inherited?.values.get(field.id)) || undefined}
              patchKey={patchKey}
              entryId={entryId}
              allEntryTypes={none}
            />
          ))}
        </div>
      )}
    </CollapsibleSection>
  );
}

interface AbilityFieldProps {
  field: NumberFieldDef;
  value: unknown;
  inherited: unknown;
  patchKey: PatchKey;
}

const AbilityField = memo(function AbilityField({ field, value, inherited, patchKey }: AbilityFieldProps) {
  const id = useId();
  const own = numberOf(value);
  // Compared with null so that a score of 0 counts as the entry's own and is not covered by the
  // inherited one.
  const isInherited = own === null && !isBlank(inherited);
  // With no score of its own and 14 inherited, the box shows 14 as placeholder and the note says
  // +2. Typing 12 makes it +1.
  const counts = own ?? numberOf(inherited);
  const words = { label: field.short_label || field.name, fieldKey: field.id };
  return (
    <Field {...words} htmlFor={id}>
      <input
        {...fieldAttributes(id, words)}
        className="hvk-input editing-ability"
        type="number"
        title={field.name}
        min={field.min}
        max={field.max}
        step={field.integer_only ? 1 : "any"}
        data-inherited={isInherited || undefined}
        placeholder={isInherited ? (textOf(inherited) ?? undefined) : undefined}
        value={own ?? ""}
        onWheel={scrollPastNumber}
        onChange={(event) => {
          // What is no number leaves the score as it is.
          if (event.target.validity.badInput) return;
          // An emptied box yields no number. A required score then becomes 0, while an optional
          // one is removed from the draft.
          patchKey(field.id, readNumber(event.target.value) ?? (field.required ? 0 : undefined));
        }}
      />
      <span className="hvk-note">{counts === null ? "–" : abilityModifier(counts)}</span>
    </Field>
  );
});

function numberOf(value: unknown): number | null {
  // Blanks go first because Number("") and Number(null) are 0, which would pass for a real score.
  // Objects go too, since Number([5]) is 5.
  if (isBlank(value) || typeof value === "object") return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** What an ability adds to a roll: nothing at 10, one more for every two above. */
function abilityModifier(score: number): string {
  // Rounds down, not towards zero: 15 gives 2.5 and so +2, while 9 gives -0.5 and so −1.
  const modifier = Math.floor((score - 10) / 2);
  // The number is negated again because the minus sign is written by hand; 10 and 11 read as +0.
  return modifier < 0 ? `−${-modifier}` : `+${modifier}`;
}

/**
 * The section is titled with the names of its fields. A long text without a placeholder gets one
 * made from its name; for the rest undefined is passed, which leaves the field's own in force.
 */
export function StatTexts(props: {
  fields: readonly SchemaFieldDef[];
  draft: FrontMatter;
  patchKey: PatchKey;
  entryId: string;
}) {
  const { fields, draft, patchKey, entryId } = props;
  return (
    <CollapsibleSection title={fields.map((field) => field.name).join(", ")}>
      <div className="hvk-fields">
        {fields.map((field) => (
          <FieldSlot
            key={field.id}
            field={field}
            value={ownValue(draft, field.id)}
            placeholder={
              field.type === "long_text" && !field.placeholder
                ? `Write the ${field.name.toLowerCase()} here`
                : undefined
            }
            patchKey={patchKey}
            entryId={entryId}
            allEntryTypes={none}
          />
        ))}
      </div>
      <p className="hvk-note">You can use **bold**, *italics* and [[links]] to other entries.</p>
    </CollapsibleSection>
  );
}
