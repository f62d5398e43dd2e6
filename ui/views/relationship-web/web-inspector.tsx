/*
 * Shows the details of one entry of the web: its type and name, ways to go on, its relationships,
 * and a list of entries linked with it in either direction. `WebInspector` gets the entry as a
 * prop and hands every choice back through callbacks, while schema, editing lock and backlinks are
 * read from stores. `LinkedEntries` joins outgoing links and backlinks into one list, whose
 * buttons pass an id to `onSelect`.
 */
import { useMemo } from "react";

import { RelationshipsPanel } from "../../editing/form/relationships-panel.tsx";
import { useEditingLockStore } from "../../store/editing-stores.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { CanvasInspector } from "../timeline/canvas-inspector.tsx";
import { linkedIdsOf } from "./graph-layers.ts";

export interface WebInspectorProps {
  row: AnyEntry;
  isFocus: boolean;
  onFocus: () => void;
  onSelect: (id: string) => void;
  onClose: () => void;
}

/** The chosen entry, how it stands to others, and where one can go on from it. */
export function WebInspector({ row, isFocus, onFocus, onSelect, onClose }: WebInspectorProps) {
  const { id, name } = row.entry;
  // May find nothing for the type; the head then shows a label made from the type itself.
  const schema = useSchemasStore((state) => schemaOf(state.schemas, row.type));
  const isLocked = useEditingLockStore((state) => state.locked);
  return (
    <CanvasInspector
      label={name}
      onClose={onClose}
      head={<EntryTypeLabel type={row.type} label={schema?.name ?? humanizeLabel(row.type)} />}
    >
      <h2 className="hvk-heading">{name}</h2>
      <div className="hvk-actions">
        <LinkButton size="small" href={`#${entryRoute(id, row.type)}`}>
          Open entry
        </LinkButton>
        {!isFocus && (
          <Button size="small" look="quiet" onClick={onFocus}>
            Show what is around it
          </Button>
        )}
      </div>
      <RelationshipsPanel
        entryId={id}
        relationships={row.entry["relationships"]}
        isReadOnly={isLocked}
        isMasked
      />
      <LinkedEntries row={row} onSelect={onSelect} />
    </CanvasInspector>
  );
}

/**
 * Kept apart from the inspector so that the store reads and the joined list belong to this section
 * alone.
 */
function LinkedEntries({ row, onSelect }: { row: AnyEntry; onSelect: (id: string) => void }) {
  const entries = useShownEntries();
  const backlinks = useWorldStore((world) => world.backlinksFor(row.entry.id));
  // Recomputed only when the row, its backlinks or the shown entries change, as it reads the links
  // of each source again.
  const linked = useMemo(() => {
    // A link that stands in a hidden passage of the other entry is hidden here too.
    const sources = backlinks
      .flatMap(({ sourceId, sourceType }) => findEntryById(entries, sourceId, sourceType) ?? [])
      .filter((source) => [...linkedIdsOf(source)].includes(row.entry.id));
    // An id that finds no shown entry gives an empty list, which `flatMap` drops, so a link to a
    // hidden or absent entry leaves no button.
    const targets = [...linkedIdsOf(row)].flatMap((id) => findEntryById(entries, id) ?? []);
    // The set compares rows by identity: if A links to B and B links back, B is in both lists but
    // gets one button. The filter after it takes out the entry itself, should it link to itself.
    return [...new Set([...targets, ...sources])]
      .filter(({ entry }) => entry.id !== row.entry.id)
      .map(({ type, entry: { id, name } }) => ({ id, type, name }))
      .toSorted((a, b) => a.name.localeCompare(b.name));
  }, [row, backlinks, entries]);
  // Must stay below the hooks, which React needs to run in the same order at every render.
  if (linked.length === 0) return null;
  return (
    <section>
      <h2 className="hvk-eyebrow">
        Links <span className="hvk-count">{linked.length}</span>
      </h2>
      <div className="canvas-list">
        {linked.map(({ id, type, name }) => (
          <button key={`${type}|${id}`} type="button" data-entry-type={type} onClick={() => onSelect(id)}>
            <span className="hvk-clip">{name || id}</span>
            <i className="hvk-dot" />
          </button>
        ))}
      </div>
    </section>
  );
}
