import { EntryBody } from "../../entries/entry-body.tsx";
import { HiddenBySpoilerFilter } from "./field-value.tsx";
import type { LongTextRow } from "./read-fields.ts";

/** The texts of an entry's fields, each under the name of its field. */
export function ReadLongTexts({ rows }: { rows: readonly LongTextRow[] }) {
  return rows.map(({ field, text, hidden, flagged }) => (
    <section key={field.id} className="read-section">
      <h2 className="read-heading">{field.name}</h2>
      {hidden ? (
        <HiddenBySpoilerFilter />
      ) : (
        <>
          <EntryBody text={text} />
          {flagged && <p className="hvk-note">Hidden from players</p>}
        </>
      )}
    </section>
  ));
}
