import { Facts } from "../../widgets/facts.tsx";
import { LinkToEntry } from "./field-value.tsx";
import type { RelationshipRow } from "./relationship-rows.ts";

export function ReadRelationships({ rows }: { rows: readonly RelationshipRow[] }) {
  if (rows.length === 0) return null;
  return (
    <section>
      <h2 className="hvk-eyebrow">Relationships</h2>
      <Facts
        facts={rows.map(({ glyph, label, targetId, targetName }) => [
          glyph ? `${glyph} ${label}` : label,
          targetId ? <LinkToEntry id={targetId} label={targetName} /> : <em>{targetName}</em>,
        ])}
      />
    </section>
  );
}
