/*
 * Draws the small nodes between the cards, and the panel for a selected junction. A junction
 * travels whole in the data of its canvas node, where its component reads it back. The panel works
 * on the layout instead: it finds the saved route of each line that may pass the junction and adds
 * or removes the junction's id there. Each change is given twice, as an update of the layout at
 * hand and as a call to the core, and the two must say the same.
 */
import { Handle, Position, type NodeProps } from "@xyflow/react";

import { junctionAcceptsConnection, type TreeJunction } from "../../../common/tree-layouts.ts";
import { TextAsWritten } from "../../entries/entry-body.tsx";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import type { KinEdge } from "./kin.ts";
import { kinLook, roleOfOther } from "./kin-words.ts";
import { JUNCTION_NODE } from "./nudge.ts";
import type { TreeNode } from "./tree-canvas.tsx";
import type { ShownTreeLayout } from "./use-tree-layout.ts";

/** Where the lines of two parents meet and those of their children begin. */
export function UnionNode() {
  // The ids "top" and "bottom" are those that the family's edges name as their handles. If they
  // differ, the lines of couples and children find no end here.
  return (
    <div className="tree-union">
      <Handle type="target" id="top" position={Position.Top} isConnectable={false} />
      <Handle type="source" id="bottom" position={Position.Bottom} isConnectable={false} />
    </div>
  );
}

export function junctionNode(junction: TreeJunction): TreeNode {
  return {
    id: junction.id,
    type: "junction",
    position: junction.position,
    data: junction as unknown as Record<string, unknown>,
    ...JUNCTION_NODE,
    ariaRole: "button",
    ariaLabel: "Junction",
  };
}

export function JunctionNode({ data }: NodeProps) {
  // Undoes the cast in junctionNode, so this component fits only nodes whose data is a junction.
  const { type } = data as unknown as TreeJunction;
  // A custom type has the label of its line in it, and a label may name somebody hidden. The
  // tooltip therefore shows what withHiddenUnnamed returns for this reader, and the attribute
  // below says just "custom".
  const kind = withHiddenUnnamed(type, useReader());
  return (
    <Tooltip text={`Junction (${kind})`}>
      <span className="tree-junction" data-junction={type.startsWith("custom-") ? "custom" : type} />
    </Tooltip>
  );
}

export interface JunctionInspectorProps {
  junction: TreeJunction;
  edges: readonly KinEdge[];
  nameOf: (id: string) => string;
  arrangement: ShownTreeLayout;
  onClose: () => void;
}

/** Which lines pass a junction. */
export function JunctionInspector({ junction, edges, nameOf, arrangement, onClose }: JunctionInspectorProps) {
  const { layout, change } = arrangement;
  // The id has to leave the routes together with the junction, or they would go on naming a bend
  // that is gone.
  const remove = () => {
    change(
      ({ junctions, connections }) => ({
        junctions: junctions.filter(({ id }) => id !== junction.id),
        connections: connections.map((route) => ({
          ...route,
          viaJunctions: route.viaJunctions.filter((id) => id !== junction.id),
        })),
      }),
      (core, ...tree) => core.treeLayoutRemoveJunction(...tree, junction.id),
    );
    onClose();
  };
  // The junction's type decides which lines are offered, by their look and their label.
  const fitting = edges.filter((edge) =>
    junctionAcceptsConnection(junction.type, kinLook(edge).visual, edge.label),
  );
  return (
    <>
      <header className="canvas-inspector__head">
        <p className="hvk-eyebrow">Junction</p>
        <IconButton icon="x" label="Close" small onClick={onClose} />
      </header>
      <p className="hvk-note">Drag it to bend the lines that pass through it.</p>
      {fitting.map((edge) => {
        const { source, target } = edge;
        const route = layout.connections.find(
          (one) =>
            (one.source === source && one.target === target) ||
            (one.source === target && one.target === source),
        );
        const via = route?.viaJunctions ?? [];
        const passes = via.includes(junction.id);
        // A ticked line gets the junction as its last bend: j1 becomes j1, j2. Unlike a double
        // click on the line, this does not look for the fitting place along the way.
        const next = passes ? via.filter((id) => id !== junction.id) : [...via, junction.id];
        // The list of bends is ordered along the saved route, so the saved ends are kept even
        // where the edge runs the other way. Swapping them would lead the line through its bends
        // backwards.
        const [from, to] = route ? [route.source, route.target] : [source, target];
        return (
          <TickBox
            key={edge.id}
            checked={passes}
            onChange={() =>
              change(
                ({ connections }) => ({
                  connections: [
                    ...connections.filter((one) => one !== route),
                    { source: from, target: to, viaJunctions: next },
                  ],
                }),
                (core, ...tree) => core.treeLayoutSetConnectionRoute(...tree, from, to, next),
              )
            }
          >
            {nameOf(source)} – {nameOf(target)} (<TextAsWritten text={roleOfOther(edge, source)} />)
          </TickBox>
        );
      })}
      <Button size="small" look="quiet" onClick={remove}>
        Remove junction
      </Button>
    </>
  );
}
