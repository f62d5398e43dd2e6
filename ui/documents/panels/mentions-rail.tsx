/*
 * Counts the links in a text and lists the entries they lead to, grouped under their types. The
 * body gives a count per id, each id is looked up among the shown entries, and the rows found are
 * gathered by type. Two memos keep the steps apart, so a change of entries regroups without
 * counting the body again.
 */
import { useMemo } from "react";

import { entryAddress } from "../../store/entry-address.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { countMentions } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

/** The entries that a text links to, by their type. */
export function NarrativeMentionsRail({ body }: { body: string }) {
  const entries = useShownEntries();
  const schemas = useSchemasStore((state) => state.schemas);
  const mentions = useMemo(() => countMentions(body), [body]);
  const groups = useMemo(() => {
    const byType = new Map<string, { row: AnyEntry; count: number }[]>();
    for (const [id, count] of mentions) {
      // An id with no shown entry is dropped here, so it appears in no group and no heading counts
      // it.
      const row = findEntryById(entries, id);
      if (row) byType.set(row.type, [...(byType.get(row.type) ?? []), { row, count }]);
    }
    // Sorted by the type's key, not by the label in the heading. That label's number counts
    // entries, not links: one entry linked three times gives (1) and ×3.
    return [...byType].toSorted(([one], [other]) => one.localeCompare(other));
  }, [mentions, entries]);

  // Asks for links, not for groups, so a text whose links all lead to no shown entry does not get
  // this hint.
  if (mentions.size === 0) {
    return (
      <p className="hvk-note">
        No links yet. Type <code className="hvk-code">[[</code> in the body to link an entity.
      </p>
    );
  }
  return (
    <div className="hvk-stack hvk-stack--fields" data-testid="narrative-mentions-rail">
      {groups.map(([type, linked]) => (
        <section key={type}>
          <h2
            className="hvk-eyebrow"
            data-entry-type={type}
          >{`${schemaOf(schemas, type)?.name ?? humanizeLabel(type)} (${linked.length})`}</h2>
          <ul>
            {linked.map(({ row: { entry }, count }) => (
              <li key={entry.id}>
                <a className="hvk-outline" href={`#${entryAddress(entry.id)}`}>
                  <span className="hvk-clip">{entry.name || entry.id}</span>
                  <span className="hvk-count hvk-end">{`×${count}`}</span>
                </a>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}
