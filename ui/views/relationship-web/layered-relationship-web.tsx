/*
 * Turns the layers that are switched on into the edges of the drawn web. The hook gathers entries,
 * relationships and their types from the stores into one context, which the layer toggles and the
 * screen use as well. The component makes that context for its own nodes, lets each active layer
 * compute its edges, and flattens them into the form that RelationshipWeb takes. Opening an entry
 * in the web leads to its address.
 */
import { useMemo } from "react";
import { useNavigate } from "react-router";

import { entryAddress } from "../../store/entry-address.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import { useEntriesOfChosenWorld, useShownEntries } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import {
  GRAPH_LAYERS,
  NEUTRAL_STROKE,
  type GraphLayer,
  type GraphLayerContext,
  type GraphLayerId,
  type LayerEdge,
} from "./graph-layers.ts";
import { RelationshipWeb } from "./relationship-web.tsx";
import type { WebProjection } from "./web-camera.ts";
import type { WebEdge, WebNode } from "./web-content.ts";

/** What the layers read: the open world, and which of its entries are shown. */
export function useGraphLayerContext(nodeIds: ReadonlySet<string>): GraphLayerContext {
  useLoaded(useRelationshipEdgesStore);
  useLoaded(useRelationshipTypesStore);
  const entries = useEntriesOfChosenWorld(useShownEntries());
  const relationshipEdges = useRelationshipEdgesStore((state) => state.edges);
  const relationshipTypes = useRelationshipTypesStore((state) => state.types);
  // The same object is given back until one of the four changes. The edges, their counts and the
  // choice of nodes all hang on its identity, so callers should pass a set of ids that they keep
  // between renders.
  return useMemo(
    () => ({ entries, relationshipEdges, relationshipTypes, nodeIds }),
    [entries, relationshipEdges, relationshipTypes, nodeIds],
  );
}

export interface LayeredRelationshipWebProps {
  nodes: readonly WebNode[];
  activeLayers: ReadonlySet<GraphLayerId>;
  layers?: readonly GraphLayer[] | undefined;
  projection?: WebProjection | undefined;
  selectedId: string | null;
  onSelect: (id: string | null) => void;
  memoryKey?: string | undefined;
}

/** The web with the connections of those layers that are switched on. */
export function LayeredRelationshipWeb(props: LayeredRelationshipWebProps) {
  // What is not named here, namely the selection, its handler and the memory key, goes on to
  // RelationshipWeb untouched.
  const { nodes, activeLayers, layers = GRAPH_LAYERS, projection = "3d", ...web } = props;
  const nodeIds = useMemo(() => new Set(nodes.map(({ id }) => id)), [nodes]);
  const context = useGraphLayerContext(nodeIds);
  // Layers that are off are never computed here. The edges follow the order of the layers, which
  // is the order of drawing.
  const edges = useMemo(
    () =>
      layers
        .filter(({ id }) => activeLayers.has(id))
        .flatMap((layer) => layer.computeEdges(context).map(toWebEdge)),
    [layers, activeLayers, context],
  );
  const navigate = useNavigate();
  return (
    <RelationshipWeb
      {...web}
      nodes={nodes}
      edges={edges}
      projection={projection}
      onOpen={(id) => void navigate(entryAddress(id))}
    />
  );
}

/**
 * Lifts the label, layer and style out of their nesting. Only typed relationships get a color of
 * their own, with the neutral one in place of an empty stroke. The score is compared with
 * undefined so that a score of 0 is kept; without a score the key is left out altogether.
 */
function toWebEdge({ id, source, target, data, style }: LayerEdge): WebEdge {
  const { layerId, label, payload } = data;
  return {
    id,
    source,
    target,
    layerId,
    label,
    ...style,
    ...(layerId === "typed-edges" && { color: style.stroke || NEUTRAL_STROKE }),
    ...(payload?.score !== undefined && { score: payload.score }),
  };
}
