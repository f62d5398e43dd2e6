/*
 * Lists in the rail how an entry stands to others, from two sources. General relationships come
 * from the store of edges, sorted into outgoing, incoming and mutual groups; family comes from the
 * relationships in the entry's own draft and is only shown here, with a link to the family tree
 * for editing. When the panel is masked, both pass through the same test, which leaves out
 * whatever leads to an entry the reader chose not to see. Without masking everything is listed.
 */
import { useCallback, useMemo } from "react";

import type { RelationshipEdge } from "../../../common/relationships.ts";
import { isFilledText, isMapping, listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { CONNECTED_TYPES, connectionLabel, connectionVisual } from "../../store/rules/connection-types.ts";
import { leadsToHidden, withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader, useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { HideFieldButton } from "../../widgets/field.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { LinkToEntry } from "../read-view/field-value.tsx";
import { AddRelationshipPopover } from "../relationships/add-relationship-popover.tsx";
import { EditRelationshipPopover } from "../relationships/edit-relationship-popover.tsx";
import { groupEntryEdges } from "./edge-groups.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";

/**
 * Used behind a # in the link of each family row, so following it changes only the hash of the
 * address.
 */
const FAMILY_TREE_ROUTE = "/family-tree";

export interface RelationshipsPanelProps {
  entryId: string;
  /** As the draft holds them. */
  relationships: unknown;
  isReadOnly: boolean;
  /** Outside the entry's form: leaves out how it stands to entries that the reader chose not to see. */
  isMasked?: boolean | undefined;
}

/** How the entry stands to others, in the rail. Family is part of the entry; all else is saved by itself, at once. */
export function RelationshipsPanel({
  entryId,
  relationships,
  isReadOnly,
  isMasked,
}: RelationshipsPanelProps) {
  useLoaded(useRelationshipEdgesStore);
  const edges = useRelationshipEdgesStore((state) => state.edges);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // Unmasked, the answer is yes for every id, without a look at the entries. The optional types
  // narrow what the id may refer to; family rows pass CONNECTED_TYPES, edges pass none. It is
  // memoized because the grouping below depends on its identity.
  const isShown = useCallback(
    (id: string, types?: readonly string[]) => !isMasked || !leadsToHidden({ entries, threshold })(id, types),
    [isMasked, entries, threshold],
  );
  // Both ends of an edge are tested, since the other entry may stand at either of them. The filter
  // comes before the grouping, so the counts in the headings do not give away that something was
  // left out.
  const groups = useMemo(
    () =>
      groupEntryEdges(
        edges.filter((edge) => isShown(edge.from_entry_id) && isShown(edge.to_entry_id)),
        entryId,
      ),
    [edges, entryId, isShown],
  );
  const shared = { entryId, isReadOnly };
  // The draft may hold anything under this key: what is no list counts as an empty one, and items
  // that are no mappings are skipped. Only rows whose type is drawn as "family" remain, and the
  // section with its count disappears when none do.
  const kin = listOrNone(relationships)
    .filter(isMapping)
    .filter(
      ({ type, person }) =>
        connectionVisual(type) === "family" && isShown(linkedId(textOrEmpty(person)), CONNECTED_TYPES),
    );
  return (
    <>
      <section>
        <h2 className="hvk-eyebrow">Relationships</h2>
        <EdgeGroup title="To others" edges={groups.outgoing} {...shared} />
        <EdgeGroup title="Of others" edges={groups.incoming} {...shared} />
        <EdgeGroup title="Mutual" edges={groups.symmetric.map(({ edge }) => edge)} {...shared} />
        <div className="editing-rail-button">
          <AddRelationshipPopover sourceId={entryId} disabled={isReadOnly} />
        </div>
      </section>
      {kin.length > 0 && (
        <section data-field="relationships">
          <h2 className="hvk-eyebrow editing-rail-heading">
            Family <span className="hvk-count">{kin.length}</span>
            {!isReadOnly && <HideFieldButton fieldKey="relationships" label="Family" />}
          </h2>
          <ul>
            {kin.map((row, index) => (
              <KinRow key={index} row={row} />
            ))}
          </ul>
        </section>
      )}
    </>
  );
}

interface EdgeGroupProps {
  title: string;
  edges: readonly RelationshipEdge[];
  /**
   * Tells which end of an edge is the entry itself, so that the row can name the other.
   */
  entryId: string;
  isReadOnly: boolean;
}

function EdgeGroup({ title, edges, entryId, isReadOnly }: EdgeGroupProps) {
  useLoaded(useRelationshipTypesStore);
  const types = useRelationshipTypesStore((state) => state.types);
  const targets = useLinkTargets();
  const reader = useReader();
  // Has to stay below the hooks: a group can go from empty to filled between renders, and React
  // needs the same hooks in the same order each time.
  if (edges.length === 0) return null;
  return (
    <>
      <h3 className="hvk-note editing-rail-heading">
        {title} <span className="hvk-count">{edges.length}</span>
      </h3>
      <ul>
        {edges.map((edge) => {
          // For an edge from mill to anna, the panel of mill shows anna and the panel of anna
          // shows mill. An edge from an entry to itself shows that entry.
          const other = edge.from_entry_id === entryId ? edge.to_entry_id : edge.from_entry_id;
          // A type that is not in the list, or whose types are not there yet, still gets a
          // readable word made from its id.
          const kind = types.find(({ id }) => id === edge.type)?.label ?? humanizeLabel(edge.type);
          return (
            <li
              key={edge.id}
              className="editing-relation"
              title={edge.notes && withHiddenUnnamed(edge.notes, reader)}
            >
              <span>{kind}</span>
              <LinkToEntry id={other} />
              <EditRelationshipPopover
                edgeId={edge.id}
                label={`${kind}: ${targets.get(other)?.name || other}`}
                disabled={isReadOnly}
              />
            </li>
          );
        })}
      </ul>
    </>
  );
}

/**
 * The row is raw front matter, so each value is checked before use. Unlike an edge it has no
 * popover, because family is changed in the family tree.
 */
function KinRow({ row }: { row: Record<string, unknown> }) {
  // Anything but filled text gives "", which is shown as "unknown" in place of a link.
  const person = isFilledText(row["person"]) ? linkedId(row["person"]) : "";
  // Null tells connectionLabel that the row has no wording of its own, also when the label is
  // blank or not a text.
  const customLabel = isFilledText(row["label"]) ? row["label"] : null;
  return (
    <li className="editing-relation">
      <span>
        <span className="hvk-chip">Kin</span> {connectionLabel(String(row["type"]), customLabel)}
      </span>
      <span>
        {person === "" ? "unknown" : <LinkToEntry id={person} types={CONNECTED_TYPES} />}
        <Tooltip text="Edit kinship in the family tree">
          <a className="hvk-note editing-kin-link" href={`#${FAMILY_TREE_ROUTE}`}>
            Edit in family tree →
          </a>
        </Tooltip>
      </span>
    </li>
  );
}
