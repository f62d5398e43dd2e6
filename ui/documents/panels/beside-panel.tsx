/*
 * Shows one entry beside the text: its type, picture, name, excerpt, untitled facts and, folded
 * away, its whole body. What it shows is derived from the row on each render, with no state of its
 * own. The head offers two ways out: a route to the entry itself, and onClose, which is left to
 * the parent.
 */
import { useEffect, useRef } from "react";
import { useNavigate } from "react-router";

import { readFields } from "../../editing/read-view/read-fields.ts";
import { ReadInfobox } from "../../editing/read-view/read-infobox.tsx";
import { EntryBody } from "../../entries/entry-body.tsx";
import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";

/**
 * Kept outside the component so that the hook gets the same object on each render.
 */
const EXCERPT = { limit: 220, prefer: "summary" } as const;

/** An entry to look things up in without leaving the text. */
export function BesidePanel({ row, onClose }: { row: ShownEntry; onClose: () => void }) {
  const navigate = useNavigate();
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  const picture = useEntryPicture(row);
  // A short body can equal its own excerpt. The folded section is then left out, as it is for a
  // blank body and for documents.
  const excerpt = useEntryExcerpt(row, EXCERPT);
  const { entry, body } = row;
  // Facts under a title are passed over; without an untitled group there is no infobox.
  const facts = readFields(row, schema).facts.find(({ title }) => title === null);
  const panel = useRef<HTMLElement>(null);
  // Scrolls the parent element, not the section. The empty dependency list ties this to mounting,
  // so a new row in a mounted panel does not scroll.
  useEffect(() => {
    panel.current?.parentElement?.scrollTo({ top: 0 });
  }, []);
  return (
    <section
      ref={panel}
      className="hvk-stack hvk-beside"
      aria-label="Beside the page"
      data-entry-type={row.type}
    >
      <div className="hvk-pane__head">
        <EntryTypeLabel type={row.type} label={schema?.name ?? humanizeLabel(row.type)} />
        <IconButton
          small
          icon="arrow-up-right"
          label="Open the entry"
          onClick={() => void navigate(entryRoute(entry.id, row.type))}
        />
        <IconButton small icon="x" label="Close" onClick={onClose} />
      </div>
      {picture && <img src={picture} alt="" />}
      <h2 className="hvk-heading">{entry.name || entry.id}</h2>
      {excerpt && <p className="hvk-beside__text">{excerpt}</p>}
      {facts && <ReadInfobox rows={facts.rows} />}
      {body.trim() !== "" && body.trim() !== excerpt && row.type !== "document" && (
        <CollapsibleSection title="Its whole text" defaultOpen={false}>
          <EntryBody text={body} className="hvk-beside__text" />
        </CollapsibleSection>
      )}
    </section>
  );
}
