/*
 * Lists relationships as pairs of label and target, and is left out when there are none. The label
 * is worked out for the current reader, and a target without an id appears as plain text instead
 * of a link.
 */
import { leadsToHidden, withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { Facts } from "../../widgets/facts.tsx";
import { LinkToEntry } from "./field-value.tsx";
import type { RelationshipRow } from "./relationship-rows.ts";

export function ReadRelationships({ rows }: { rows: readonly RelationshipRow[] }) {
  const reader = useReader();
  if (rows.length === 0) return null;
  const labelOf = ({ glyph, label, plainLabel, targetId, targetTypes }: RelationshipRow): string => {
    // The person's own wording could give away a hidden target, so the plain label takes its
    // place.
    const isHidden = leadsToHidden(reader)(targetId, targetTypes);
    const shown = isHidden ? plainLabel : withHiddenUnnamed(label, reader);
    return glyph ? `${glyph} ${shown}` : shown;
  };
  return (
    <section>
      <h2 className="hvk-eyebrow">Relationships</h2>
      <Facts
        facts={rows.map((row) => [
          labelOf(row),
          row.targetId ? (
            <LinkToEntry id={row.targetId} types={row.targetTypes} label={row.targetName} />
          ) : (
            <em>{row.targetName}</em>
          ),
        ])}
      />
    </section>
  );
}
