/** The kinds of connection that the web of a world can show. */

import type { RelationshipEdge, RelationshipType } from "../../../common/relationships.ts";
import { isMapping, listOrNone } from "../../../common/unknown-values.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { connectionVisual } from "../../store/rules/connection-types.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { extractWikiLinks, frontmatterLinkIds, wikiLinkTarget } from "../../store/rules/wiki-links.ts";

export type GraphLayerId = "typed-edges" | "kinship" | "wiki-links";

/**
 * The entries are all those of the world on view, while nodeIds says which of them may be the end
 * of an edge.
 */
export interface GraphLayerContext {
  entries: readonly AnyEntry[];
  relationshipEdges: readonly RelationshipEdge[];
  relationshipTypes: readonly RelationshipType[];
  /** The entries that are shown; no edge leaves them. */
  nodeIds: ReadonlySet<string>;
}

/**
 * The id begins with a prefix of its layer, so edges of different layers between the same two
 * entries do not clash.
 */
export interface LayerEdge {
  id: string;
  source: string;
  target: string;
  data: { layerId: GraphLayerId; label: string; payload?: LayerPayload };
  style: { stroke: string; strokeWidth: number; strokeDasharray?: string };
}

/**
 * Typed relationships fill in typeId and score, family fills in kinType, and links have no payload
 * at all.
 */
export interface LayerPayload {
  typeId?: string;
  score?: number;
  kinType?: string;
}

export interface GraphLayer {
  id: GraphLayerId;
  label: string;
  /** A colour of the theme, as a style value. */
  swatch: string;
  /**
   * Works from the context alone, so callers can keep the result until the context changes.
   */
  computeEdges: (context: GraphLayerContext) => LayerEdge[];
}

export const NEUTRAL_STROKE = "var(--fg-3)";
const KIN_STROKE = "var(--canvas-kin)";
const LINK_STROKE = "var(--canvas-link)";

const typedEdges: GraphLayer = {
  id: "typed-edges",
  label: "Relationships",
  swatch: NEUTRAL_STROKE,
  // An edge needs two different ends that are both shown; others become an empty list, which
  // flatMap drops. A type without a known colour gets the neutral stroke.
  computeEdges({ relationshipEdges, relationshipTypes, nodeIds }) {
    const colours = new Map(relationshipTypes.map(({ id, colour }) => [id, colour]));
    return relationshipEdges.flatMap(({ id, from_entry_id: source, to_entry_id: target, type, score }) =>
      source === target || !nodeIds.has(source) || !nodeIds.has(target)
        ? []
        : {
            id: `typed:${id}`,
            source,
            target,
            data: { layerId: "typed-edges", label: type, payload: { typeId: type, score } },
            style: { stroke: colours.get(type) ?? NEUTRAL_STROKE, strokeWidth: 2 },
          },
    );
  },
};

const kinship: GraphLayer = {
  id: "kinship",
  label: "Family",
  swatch: KIN_STROKE,
  // Family is read from the characters' own fields, not from the stored edges. Each character's
  // rows give edges from that character, so two siblings who name each other are joined by two.
  computeEdges({ entries, nodeIds }) {
    const edges: LayerEdge[] = [];
    for (const { type: entryType, entry } of entries) {
      if (entryType !== "character" || !nodeIds.has(entry.id)) continue;
      for (const row of listOrNone(entry["relationships"])) {
        // The rows come as they were written, so anything that is no mapping, or not of the
        // family, is passed over.
        if (!isMapping(row) || connectionVisual(row["type"]) !== "family") continue;
        const target = wikiLinkTarget(row["person"]);
        if (target === null || target === entry.id || !nodeIds.has(target)) continue;
        // Part of the id, so that two kinds of kinship between the same pair stay apart. A sibling
        // row for Bo at Ann gives "kinship:ann->bo:sibling".
        const kinType = asText(row["type"]);
        edges.push({
          id: `kinship:${entry.id}->${target}:${kinType}`,
          source: entry.id,
          target,
          data: { layerId: "kinship", label: kinType, payload: { kinType } },
          style: { stroke: KIN_STROKE, strokeWidth: 1, strokeDasharray: "4 3" },
        });
      }
    }
    return edges;
  },
};

const wikiLinks: GraphLayer = {
  id: "wiki-links",
  label: "Links in texts",
  swatch: LINK_STROKE,
  computeEdges({ entries, nodeIds }) {
    // Keyed by edge id, which keeps one edge for each source and target, in the order of finding.
    const edges = new Map<string, LayerEdge>();
    for (const row of entries) {
      const source = row.entry.id;
      if (!nodeIds.has(source)) continue;
      for (const target of linkedIdsOf(row)) {
        const id = `wikilink:${source}->${target}`;
        // Two entries of different types may share an id.
        if (target === source || !nodeIds.has(target) || edges.has(id)) continue;
        edges.set(id, {
          id,
          source,
          target,
          data: { layerId: "wiki-links", label: "link" },
          style: { stroke: LINK_STROKE, strokeWidth: 1 },
        });
      }
    }
    return [...edges.values()];
  },
};

// Rows are never changed in place, and reading a whole world's texts takes its time.
const linkedIds = new WeakMap<AnyEntry, ReadonlySet<string>>();

/** Every entry that this one names, in its fields or its text. */
export function linkedIdsOf(row: AnyEntry): ReadonlySet<string> {
  // Each row is read once, and its set is handed to every later caller, so nobody may change it.
  // An edited entry has to arrive as a new row object, or its old links would be found. The weak
  // map lets go of rows that are no longer used.
  let ids = linkedIds.get(row);
  if (!ids) {
    const found = frontmatterLinkIds(row.entry);
    for (const { id } of extractWikiLinks(row.body)) found.add(id);
    linkedIds.set(row, (ids = found));
  }
  return ids;
}

/** In the order in which they are drawn. */
export const GRAPH_LAYERS: readonly GraphLayer[] = [typedEdges, kinship, wikiLinks];

/** The same layers, with only some types of typed relationships. */
export function graphLayersOfTypes(typeIds: ReadonlySet<string>): GraphLayer[] {
  // Only the typed layer is replaced; the other two are the same objects as before. An empty set
  // of ids leaves it without edges.
  return GRAPH_LAYERS.map((layer) =>
    layer.id === "typed-edges"
      ? {
          ...layer,
          // Filters the edges first and then lets the original layer do its work, so its checks
          // and colours hold here too.
          computeEdges: ({ relationshipEdges, ...context }) =>
            layer.computeEdges({
              ...context,
              relationshipEdges: relationshipEdges.filter(({ type }) => typeIds.has(type)),
            }),
        }
      : layer,
  );
}
