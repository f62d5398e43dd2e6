import { MarkerType, type Edge } from "@xyflow/react";
import { useCallback, useMemo, useRef, useState } from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { BranchEdge, PartnerEdge } from "./branch-edge.tsx";
import {
  DEFAULT_GENERATIONS,
  TreeCanvasBar,
  TreeEdgeLegend,
  TreeRange,
  type LegendRow,
} from "./canvas-bar.tsx";
import { dividerNode, entryNode, EntryNode, UnconnectedDivider } from "./entry-node.tsx";
import { EntryInspector } from "./entry-inspector.tsx";
import { familyAround, layOutFamily, placeFamilyTreeCharacters, UNION_NODE } from "./family-layout.ts";
import { JunctionInspector, JunctionNode, junctionNode, UnionNode } from "./family-nodes.tsx";
import { kinEdgesOf, type KinEdge } from "./kin.ts";
import { KinList, NewKinDialog } from "./kin-list.tsx";
import { COUPLE, edgeLabel, kinLook } from "./kin-words.ts";
import { ENTRY_NODE, nudgeOutOfOverlap } from "./nudge.ts";
import { placeInRoute, RoutedEdge, type RoutedEdgeData } from "./routed-edge.tsx";
import { TreeCanvas, type TreeCanvasHandle, type TreeNode } from "./tree-canvas.tsx";
import { useTreeEntries } from "./tree-entries.ts";
import { useTreeRoute } from "./tree-route.ts";
import { TreeSwitcher, TreeTools } from "./tree-tools.tsx";
import { useLayoutFocus, useTreeLayout } from "./use-tree-layout.ts";
import { entriesForThreshold } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";

const PATH = "/family-tree";

const nodeTypes = {
  character: EntryNode,
  union: UnionNode,
  junction: JunctionNode,
  unconnectedDivider: UnconnectedDivider,
};
const NO_PINS: readonly string[] = [];
const edgeTypes = { routed: RoutedEdge, branch: BranchEdge, partner: PartnerEdge };

export function FamilyTreeScreen() {
  const rows = useTreeEntries("character");
  const route = useTreeRoute();
  const focusId = route.mode === "focused" ? route.focusedId : null;
  const [generations, setGenerations] = useState(DEFAULT_GENERATIONS);
  const arrangement = useTreeLayout("family", useLayoutFocus(focusId));
  const { layout, isReady, change, moveNode, resetNodes } = arrangement;
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [joined, setJoined] = useState<{ from: string; to: string } | null>(null);
  const canvas = useRef<TreeCanvasHandle>(null);

  const byId = useMemo(() => new Map(rows.map((row) => [row.entry.id, row])), [rows]);
  const threshold = useSpoilerThreshold();
  const kin = useMemo(() => kinEdgesOf(entriesForThreshold(rows, threshold)), [rows, threshold]);
  // Pins mean nothing where everything is shown; a new list of them must not lay the whole tree out again.
  const pins = focusId === null ? NO_PINS : layout.pinnedCharacters;
  const family = useMemo(() => {
    let shown = [...byId.keys()];
    let edges = kin;
    if (focusId !== null && byId.has(focusId)) {
      const around = familyAround(focusId, kin, (generations - 1) / 2);
      for (const pin of pins) around.add(pin);
      shown = shown.filter((id) => around.has(id));
      edges = kin.filter(({ source, target }) => around.has(source) && around.has(target));
    }
    return layOutFamily(shown, edges);
  }, [byId, kin, focusId, generations, pins]);
  const placed = useMemo(
    () => placeFamilyTreeCharacters(family, layout.nodePositions),
    [family, layout.nodePositions],
  );

  const nodes = useMemo(() => {
    if (!isReady) return [];
    const unconnected = new Set(family.unconnectedIds);
    const cards = [...placed.positions].flatMap(([id, position]): TreeNode[] => {
      const row = byId.get(id);
      if (!row) return [];
      const card = entryNode(row, position, id === focusId);
      // They always stand in their grid.
      return [unconnected.has(id) ? { ...card, draggable: false } : card];
    });
    const unions = placed.unions.map(({ id, position }): TreeNode => ({
      id,
      type: "union",
      position,
      data: NO_DATA,
      ...UNION_NODE,
      draggable: false,
      focusable: false,
    }));
    const divider = placed.divider ? [dividerNode(placed.divider, unconnected.size, 968)] : [];
    return [...cards, ...unions, ...layout.junctions.map(junctionNode), ...divider];
  }, [isReady, family, placed, byId, focusId, layout.junctions]);

  const edges = useMemo(() => {
    const junctions = new Map(layout.junctions.map(({ id, position }) => [id, position]));
    const fromUnions = family.unionEdges.map(({ id, source, target }): Edge => ({
      id,
      source,
      target,
      type: target.startsWith("union:") ? "partner" : "branch",
      sourceHandle: "bottom",
      targetHandle: "top",
      className: `tree-edge ${COUPLE.className}`,
    }));
    const plain = family.plainEdges.map((edge): Edge => {
      const via = routeOf(layout.connections, edge);
      const waypoints = via.flatMap((id) => junctions.get(id) ?? []).map(middleOfJunction);
      const isStep = edge.category === "parent-child" && waypoints.length === 0;
      const data: RoutedEdgeData = { waypoints, label: edgeLabel(edge), kin: edge };
      const isDirected = edge.category === "mentor-student" || edge.category === "liege-vassal";
      return {
        id: edge.id,
        source: edge.source,
        target: edge.target,
        data,
        ...(isStep ? { type: "branch", sourceHandle: "bottom", targetHandle: "top" } : { type: "routed" }),
        ...(isDirected && { markerEnd: { type: MarkerType.ArrowClosed, color: "var(--canvas-link)" } }),
        className: `tree-edge ${kinLook(edge).className}`,
      };
    });
    return [...fromUnions, ...plain];
  }, [family, layout.junctions, layout.connections]);

  /** A double click on a line bends it there. */
  const bend = ({ data }: Edge, at: TreePosition) => {
    const edge = data?.["kin"] as KinEdge | undefined;
    if (!edge) return;
    const { visual } = kinLook(edge);
    const junction = {
      id: crypto.randomUUID(),
      type: visual === "custom" ? `custom-${edge.label ?? ""}` : visual,
      position: { x: at.x - 8, y: at.y - 8 },
    };
    const via = routeOf(layout.connections, edge);
    const middle = (id: string) => {
      const { x, y } = placed.positions.get(id) ?? at;
      return { x: x + ENTRY_NODE.width / 2, y: y + ENTRY_NODE.height / 2 };
    };
    const bends = via.map((id) => layout.junctions.find((one) => one.id === id)?.position ?? at);
    const place = placeInRoute([middle(edge.source), ...bends, middle(edge.target)], at);
    const viaJunctions = via.toSpliced(place, 0, junction.id);
    const { source, target } = edge;
    change(
      ({ junctions, connections }) => ({
        junctions: [...junctions, junction],
        connections: [
          ...connections.filter((route) => !joins(route, edge)),
          { source, target, viaJunctions },
        ],
      }),
      async (core, ...tree) => {
        await core.treeLayoutAddJunction(...tree, junction);
        return core.treeLayoutSetConnectionRoute(...tree, source, target, viaJunctions);
      },
    );
    setSelectedId(junction.id);
  };

  const move = (node: TreeNode, position: TreePosition, all: readonly TreeNode[]) => {
    const resting = nudgeOutOfOverlap(
      { ...node, position },
      all.filter(({ type }) => type !== "union"),
    );
    if (node.type !== "junction") return moveNode(node.id, resting);
    change(
      ({ junctions }) => ({
        junctions: junctions.map((one) => (one.id === node.id ? { ...one, position: resting } : one)),
      }),
      (core, ...tree) => core.treeLayoutUpdateJunctionPosition(...tree, node.id, resting),
    );
  };

  const find = useCallback(
    (id: string) => {
      if (placed.positions.has(id)) canvas.current?.goTo(id);
      else {
        setSelectedId(id);
        route.setFocusLink(wikiLink(id));
      }
    },
    [placed, route],
  );
  const isWorldReady = useDoverodizStore((world) => world.status === "ready");
  if (rows.length === 0) {
    return (
      <div className="canvas-screen hvk-canvas tree-nothing">
        <TreeCanvasBar start={<TreeSwitcher type="family" />} />
        {isWorldReady && (
          <EmptyState
            icon="users-round"
            title="No characters yet"
            body="Here you will see who is whose parent, partner or rival."
            action={{
              label: "New character",
              onClick: () => useUiStore.getState().startNewEntry({ type: "character" }),
            }}
          />
        )}
      </div>
    );
  }

  const selected = selectedId === null ? undefined : byId.get(selectedId);
  const junction = layout.junctions.find(({ id }) => id === selectedId);
  const isEverythingShown = focusId === null;
  return (
    <>
      <TreeCanvas
        ref={canvas}
        label="Family tree"
        nodes={nodes}
        edges={edges}
        nodeTypes={nodeTypes}
        edgeTypes={edgeTypes}
        selectedId={selectedId}
        onSelect={setSelectedId}
        onMove={move}
        onConnect={(from, to) => setJoined({ from, to })}
        onEdgeDoubleClick={bend}
        context={`family:${focusId ?? "all"}:${isEverythingShown ? 0 : generations}`}
        bar={
          <TreeCanvasBar
            start={<TreeSwitcher type="family" />}
            end={
              <TreeTools
                entryType="character"
                selectedId={selected ? selectedId : null}
                onFind={find}
                onReset={resetNodes}
              />
            }
          >
            <TreeRange {...{ route, generations, isEverythingShown }} onGenerations={setGenerations} />
          </TreeCanvasBar>
        }
        legend={edges.length > 0 && <TreeEdgeLegend rows={legendRows(family)} />}
        inspector={
          selected ? (
            <EntryInspector
              row={selected}
              treePath={PATH}
              isFocus={selectedId === focusId}
              canPin={!isEverythingShown}
              arrangement={arrangement}
              onClose={() => setSelectedId(null)}
            >
              <KinList key={selected.entry.id} row={selected} edges={kin} byId={byId} onGoTo={find} />
            </EntryInspector>
          ) : (
            junction && (
              <JunctionInspector
                junction={junction}
                edges={family.plainEdges}
                nameOf={(id) => byId.get(id)?.entry.name ?? id}
                arrangement={arrangement}
                onClose={() => setSelectedId(null)}
              />
            )
          )
        }
      />
      {joined && (
        <NewKinDialog from={byId.get(joined.from)} to={byId.get(joined.to)} onClose={() => setJoined(null)} />
      )}
    </>
  );
}

const NO_DATA = {};

const middleOfJunction = ({ x, y }: TreePosition) => ({ x: x + 8, y: y + 8 });

type Ends = { source: string; target: string };

const joins = (route: Ends, edge: Ends) =>
  (route.source === edge.source && route.target === edge.target) ||
  (route.source === edge.target && route.target === edge.source);

/** The junctions between two characters, from the edge's source on. */
function routeOf(connections: readonly (Ends & { viaJunctions: readonly string[] })[], edge: Ends): string[] {
  const route = connections.find((one) => joins(one, edge));
  if (!route) return [];
  return route.source === edge.source ? [...route.viaJunctions] : route.viaJunctions.toReversed();
}

/** Only what is drawn. */
function legendRows({ unionEdges, plainEdges }: ReturnType<typeof layOutFamily>): LegendRow[] {
  const looks: LegendRow[] = [...(unionEdges.length > 0 ? [COUPLE] : []), ...plainEdges.map(kinLook)];
  return [...new Map(looks.map((look) => [look.label, look])).values()];
}
