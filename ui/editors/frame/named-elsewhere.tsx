/*
 * Builds components that list the entries linking to the one being edited through given fields.
 * `namedElsewhere` closes over the namings, gathers the ids for each and draws those that found
 * something as facts, with `EntryLinks` for the values. Nothing here writes to the draft.
 */
import { Fragment, useMemo, useState, type ComponentType } from "react";

import { linkedId } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";

export interface Naming {
  label: string;
  /** The entries of this type whose field of this id links to the one being edited. */
  type: string;
  field: string;
}

const MOST_SHOWN = 12;

/** What other entries say about this one. It is changed where it is written, so here it only leads there. */
export function namedElsewhere(...namings: Naming[]): ComponentType {
  return function NamedElsewhere() {
    const { id } = useEditController();
    const entries = useShownEntries();
    // Without backlinks the entries are not searched at all. The backlinks themselves do not say
    // which field holds a link, so the ids still come from the entries.
    const backlinks = useWorldStore((world) => world.backlinks.get(id));
    const facts = useMemo(
      () =>
        namings
          .map((naming) => ({ label: naming.label, ids: backlinks ? idsNaming(entries, naming, id) : [] }))
          .filter(({ ids }) => ids.length > 0),
      [entries, backlinks, id],
    );
    // Stands after the hooks, which must run in every render. Namings without a match are already
    // gone, so an empty list means that there is nothing to say.
    if (facts.length === 0) return null;
    return <Facts facts={facts.map(({ label, ids }) => [label, <EntryLinks key={label} ids={ids} />])} />;
  };
}

function idsNaming(entries: readonly ShownEntry[], { type, field }: Naming, id: string): string[] {
  // A row is kept once however often its field links here, so the ids can serve as React keys. The
  // sort goes by the entry's name, not by its id.
  return entries
    .filter((row) => row.type === type && wordsIn(row.entry[field]).some((link) => linkedId(link) === id))
    .toSorted((one, other) => one.entry.name.localeCompare(other.entry.name))
    .map((row) => row.entry.id);
}

export function EntryLinks({ ids }: { ids: readonly string[] }) {
  const [showsAll, setShowsAll] = useState(false);
  // Up to 12 ids stand in full and without a button. With 15, the first 12 are shown and the
  // button says "and 3 more"; after a click all stay shown until the component is mounted anew.
  const shown = showsAll ? ids : ids.slice(0, MOST_SHOWN);
  return (
    <>
      {shown.map((id, position) => (
        <Fragment key={id}>
          {position > 0 && ", "}
          <LinkToEntry id={id} />
        </Fragment>
      ))}{" "}
      {shown.length < ids.length && (
        <Button look="link" onClick={() => setShowsAll(true)}>
          and {ids.length - shown.length} more
        </Button>
      )}
    </>
  );
}
