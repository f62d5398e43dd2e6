/*
 * Shows a tick box for each layer with the number of its connections among the given nodes. Which
 * layers are on is decided by the parent, which gets the changed set on each tick. The counts come
 * from the same computeEdges functions that give the web its edges.
 */
import { useMemo } from "react";

import { TickBox } from "../../widgets/tick.tsx";
import { toggled } from "../../widgets/toggled.ts";
import { GRAPH_LAYERS, type GraphLayer, type GraphLayerId } from "./graph-layers.ts";
import { useGraphLayerContext } from "./layered-relationship-web.tsx";

export interface GraphLayerTogglesProps {
  activeLayers: ReadonlySet<GraphLayerId>;
  onChange: (activeLayers: ReadonlySet<GraphLayerId>) => void;
  /**
   * Left out, it stands for all layers with every type of relationship.
   */
  layers?: readonly GraphLayer[] | undefined;
  /**
   * Should stay the same set while its content does, as a new one has all edges worked out again.
   */
  nodeIds: ReadonlySet<string>;
}

/** Which kinds of connection are drawn, and how many there are of each, drawn or not. */
export function GraphLayerToggles(props: GraphLayerTogglesProps) {
  const { activeLayers, onChange, layers = GRAPH_LAYERS, nodeIds } = props;
  const context = useGraphLayerContext(nodeIds);
  // Layers that are switched off are counted too, so a reader sees what a tick would add. The
  // numbers stand in the order of the layers, and the rows below find theirs by index.
  const counts = useMemo(() => layers.map((layer) => layer.computeEdges(context).length), [layers, context]);
  const toggle = (id: GraphLayerId) => onChange(toggled(activeLayers, id));
  return (
    <section className="web-layers">
      <h2 className="hvk-eyebrow">Layers</h2>
      {layers.map(({ id, label, swatch }, index) => (
        <div key={id} className="web-layers__row" data-off={activeLayers.has(id) ? undefined : ""}>
          <TickBox
            checked={activeLayers.has(id)}
            onChange={() => toggle(id)}
            aria-label={`Toggle ${label} layer`}
          >
            <i className="web-layers__swatch" style={{ background: swatch }} />
            {label}
          </TickBox>
          <span className="hvk-count">{counts[index]?.toLocaleString("en-GB")}</span>
        </div>
      ))}
    </section>
  );
}
