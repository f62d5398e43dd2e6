import { useMemo } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import { isBuilt } from "../../shell/routes.tsx";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { connectionLabel, connectionVisual } from "../../store/rules/connection-types.ts";
import { isPlainRecord } from "../../store/rules/plain-record.ts";
import { isNonEmptyText, listOrNone } from "../../store/rules/stored-values.ts";
import { useLoaded } from "../../store/world-data.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { groupEntryEdges } from "./edge-groups.ts";
import { entryRoute } from "./entry-route.ts";
import { linkedId } from "./stored-shapes.ts";

const FAMILY_TREE_ROUTE = "/family-tree";

/** How the entry stands to others, in the rail. Relationships are changed on the screens made for them. */
export function RelationshipsPanel({ entryId, draft }: { entryId: string; draft: FrontMatter }) {
  useLoaded(useRelationshipEdgesStore);
  const edges = useRelationshipEdgesStore((state) => state.edges);
  const groups = useMemo(() => groupEntryEdges(edges, entryId), [edges, entryId]);
  const kin = listOrNone(draft["relationships"])
    .filter(isPlainRecord)
    .filter(({ type }) => connectionVisual(type) === "family");
  return (
    <>
      <EdgeGroup title="Relationships to others" edges={groups.outgoing} entryId={entryId} />
      <EdgeGroup title="Relationships of others" edges={groups.incoming} entryId={entryId} />
      <EdgeGroup title="Mutual" edges={groups.symmetric.map(({ edge }) => edge)} entryId={entryId} />
      {kin.length > 0 && (
        <section>
          <GroupHeading title="Family" count={kin.length} />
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

function GroupHeading({ title, count }: { title: string; count: number }) {
  return (
    <h2 className="hvk-eyebrow editing-rail-heading">
      {title} <span className="hvk-count">{count}</span>
    </h2>
  );
}

function EdgeGroup(props: { title: string; edges: readonly RelationshipEdge[]; entryId: string }) {
  const { title, edges, entryId } = props;
  useLoaded(useRelationshipTypesStore);
  const types = useRelationshipTypesStore((state) => state.types);
  if (edges.length === 0) return null;
  return (
    <section>
      <GroupHeading title={title} count={edges.length} />
      <ul>
        {edges.map((edge) => {
          const other = edge.from_entry_id === entryId ? edge.to_entry_id : edge.from_entry_id;
          return (
            <li key={edge.id} className="editing-relation">
              <span>{types.find(({ id }) => id === edge.type)?.label ?? humanizeLabel(edge.type)}</span>
              <EntryLink id={other} />
            </li>
          );
        })}
      </ul>
    </section>
  );
}

function KinRow({ row }: { row: Record<string, unknown> }) {
  const person = isNonEmptyText(row["person"]) ? linkedId(row["person"]) : "";
  const customLabel = isNonEmptyText(row["label"]) ? row["label"] : null;
  return (
    <li className="editing-relation">
      <span>
        <span className="hvk-chip">Kin</span> {connectionLabel(String(row["type"]), customLabel)}
      </span>
      <span>
        {person === "" ? "unknown" : <EntryLink id={person} />}
        {isBuilt(FAMILY_TREE_ROUTE) && (
          <Tooltip text="Edit kinship in the family tree">
            <a className="hvk-note editing-kin-link" href={`#${FAMILY_TREE_ROUTE}`}>
              Edit in family tree →
            </a>
          </Tooltip>
        )}
      </span>
    </li>
  );
}

function EntryLink({ id }: { id: string }) {
  const entry = useLinkTargets().get(id);
  return (
    <a
      className="hvk-entry-link"
      data-entry-type={entry?.type ?? ""}
      href={`#${entry ? entryRoute(id, entry.type) : `/entries/${encodeURIComponent(id)}`}`}
    >
      {entry?.name || id}
    </a>
  );
}
