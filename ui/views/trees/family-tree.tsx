/*
 * Shows the family tree and handles what is done on it. Characters and their kin are narrowed to
 * the chosen view, sorted into unions and plain ties, laid out, corrected by the places saved by
 * hand, and then turned into nodes and edges. Each of these steps is memoized apart, so that
 * moving a card does not lay out the family again. One selected id serves both characters and
 * junctions and decides which panel opens. Bends and moved junctions go through the same change
 * function, with an update of the layout at hand and a call to the core.
 */
import type { Edge } from "@xyflow/react";
import { useCallback, useMemo, useRef, useState } from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Spinner } from "../../widgets/spinner.tsx";
import { BranchEdge, PartnerEdge } from "./branch-edge.tsx";
import { DEFAULT_GENERATIONS, TreeCanvasBar, TreeEdgeLegend, TreeRange } from "./canvas-bar.tsx";
import { EntryNode, UnconnectedDivider } from "./entry-node.tsx";
import { EntryInspector } from "./entry-inspector.tsx";
import { bendAt, familyEdges, familyLegend, familyNodes, joins } from "./family-drawing.ts";
import { familyAround, familyOf, placeFamilyTreeCharacters, type LaidOutFamily } from "./family-layout.ts";
import { JunctionInspector, JunctionNode, UnionNode } from "./family-nodes.tsx";
import { kinEdgesOf, type KinEdge } from "./kin.ts";
import { KinList, NewKinDialog } from "./kin-list.tsx";
import { nudgeOutOfOverlap } from "./nudge.ts";
import { RoutedEdge } from "./routed-edge.tsx";
import { TreeCanvas, type TreeCanvasHandle, type TreeNode } from "./tree-canvas.tsx";
import { useTreeEntries } from "./tree-entries.ts";
import { useTreeRoute } from "./tree-route.ts";
import { TreeSwitcher, TreeTools } from "./tree-tools.tsx";
import { useLaidOutFamily } from "./use-laid-out-family.ts";
import { useLayoutFocus, useTreeLayout } from "./use-tree-layout.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import { useEntriesOfChosenWorld, useShownEntries } from "../../store/use-visible-entries.ts";
import { NothingYet } from "../nothing-yet.tsx";

const PATH = "/family-tree";

/**
 * The keys are the type names that the nodes carry. The object stands outside the component
 * because React Flow expects the same one in each render.
 */
const nodeTypes = {
  character: EntryNode,
  union: UnionNode,
  junction: JunctionNode,
  unconnectedDivider: UnconnectedDivider,
};
const NO_PINS: readonly string[] = [];
/**
 * Drawn until the first layout arrives. With nobody in it, the steps below need no case for a
 * missing family.
 */
const NOT_LAID_OUT: LaidOutFamily = { ...familyOf([], []), positions: new Map() };
/**
 * These keys are the three types that familyEdges gives its lines; a new type there needs an entry
 * here.
 */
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
  const shownRows = useEntriesOfChosenWorld(useShownEntries("character"));
  const kin = useMemo(() => kinEdgesOf(shownRows), [shownRows]);
  // Pins mean nothing where everything is shown; a new list of them must not lay the whole tree out again.
  const pins = focusId === null ? NO_PINS : layout.pinnedCharacters;
  // The ties in this result are compared by identity further down to tell whether the layout on
  // screen belongs to it. A needless new result would count as a family not yet laid out.
  const shownFamily = useMemo(() => {
    let shown = [...byId.keys()];
    let edges = kin;
    // A focus that is not among the rows narrows nothing: everybody is shown.
    if (focusId !== null && byId.has(focusId)) {
      // The count includes the focused character's own generation: 5 generations reach 2 up and 2
      // down.
      const around = familyAround(focusId, kin, (generations - 1) / 2);
      // Pinned characters join whether or not they are kin. One without a tie to anybody shown
      // ends up below the divider.
      for (const pin of pins) around.add(pin);
      shown = shown.filter((id) => around.has(id));
      // Both ends must be in view, or familyOf would make unions with partners who have no card.
      edges = kin.filter(({ source, target }) => around.has(source) && around.has(target));
    }
    return familyOf(shown, edges);
  }, [byId, kin, focusId, generations, pins]);
  const laidOut = useLaidOutFamily(shownFamily);
  const family = laidOut ?? NOT_LAID_OUT;
  const isEverythingShown = focusId === null;
  // While a large family still finds its places, the one before is drawn, and keeps its view.
  const isShown = laidOut?.ties === shownFamily.ties;
  // Names the view, such as "family:all:0" or, with a focus on x, "family:x:5". The count is 0
  // when everything is shown, because it changes nothing there.
  const wanted = `family:${focusId ?? "all"}:${isEverythingShown ? 0 : generations}`;
  // Null is passed while an older family is still drawn, so the name of the last view shown stays
  // in use until the new one has its places.
  const context = useLastKnown(isShown ? wanted : null) ?? wanted;
  // Saved places are laid over the computed ones here, after the layout, so a drag runs this step
  // and not the costly one before it.
  const placed = useMemo(
    () => placeFamilyTreeCharacters(family, layout.nodePositions),
    [family, layout.nodePositions],
  );

  // Nothing is drawn before the saved layout is ready; otherwise cards would first appear at their
  // computed places and then jump.
  const nodes = useMemo(
    () => (isReady ? familyNodes(family, placed, { byId, focusId, junctions: layout.junctions }) : []),
    [isReady, family, placed, byId, focusId, layout.junctions],
  );
  const edges = useMemo(
    () => familyEdges(family, placed.positions, layout.junctions, layout.connections),
    [family, placed, layout.junctions, layout.connections],
  );

  /** A double click on a line bends it there. */
  const bend = ({ data }: Edge, at: TreePosition) => {
    // The lines of unions carry no kin in their data, so a double click on them does nothing.
    const edge = data?.["kin"] as KinEdge | undefined;
    if (!edge) return;
    const { junction, viaJunctions } = bendAt(edge, at, layout, placed.positions);
    const { source, target } = edge;
    // Whatever route joined the two before, in either direction, is replaced. The new list of
    // bends runs from source to target, so it is stored with the ends in that order.
    change(
      ({ junctions, connections }) => ({
        junctions: [...junctions, junction],
        connections: [
          ...connections.filter((route) => !joins(route, edge)),
          { source, target, viaJunctions },
        ],
      }),
      async (core, ...tree) => {
        // The route names the new junction's id, so the junction goes first and is awaited. If
        // that call fails, the route is not sent.
        await core.treeLayoutAddJunction(...tree, junction);
        return core.treeLayoutSetConnectionRoute(...tree, source, target, viaJunctions);
      },
    );
    // Selecting the new junction opens its panel at once.
    setSelectedId(junction.id);
  };

  const move = (node: TreeNode, position: TreePosition, all: readonly TreeNode[]) => {
    // Unions do not count as obstacles, since they follow their partners and have no place of
    // their own to keep.
    const resting = nudgeOutOfOverlap(
      { ...node, position },
      all.filter(({ type }) => type !== "union"),
    );
    // Cards have their places in nodePositions, which moveNode looks after. A junction keeps its
    // position in its own record, so it is changed there.
    if (node.type !== "junction") return moveNode(node.id, resting);
    change(
      ({ junctions }) => ({
        junctions: junctions.map((one) => (one.id === node.id ? { ...one, position: resting } : one)),
      }),
      (core, ...tree) => core.treeLayoutUpdateJunctionPosition(...tree, node.id, resting),
    );
  };

  // Somebody already placed is brought into view. Anybody else is selected and made the focus,
  // which gives a tree with that character in it.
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
  const isWorldReady = useWorldStore((world) => world.status === "ready");
  // This return has to stay below all the hooks, since React needs the same ones in each render.
  // Until the world is ready just the bar appears, so that nobody reads "No characters yet" while
  // they are still loading.
  if (rows.length === 0) {
    return (
      <div className="canvas-screen hvk-canvas tree-nothing">
        <TreeCanvasBar start={<TreeSwitcher type="family" />} />
        {isWorldReady && (
          <NothingYet
            icon="users-round"
            title="No characters yet"
            body="Here you will see who is whose parent, partner or rival."
            action={{
              label: "New character",
              // The store is read at the click, so the screen does not render again whenever it
              // changes.
              onClick: () => useUiStore.getState().startNewEntry({ type: "character" }),
            }}
          />
        )}
      </div>
    );
  }

  const selected = selectedId === null ? undefined : byId.get(selectedId);
  // An id that matches neither a character nor a junction opens no panel, as after the selected
  // junction has been removed.
  const junction = layout.junctions.find(({ id }) => id === selectedId);
  // A selected character goes before a junction. The junction's panel gets the plain edges alone,
  // because lines through a union have no route to change. The key on KinList makes it start
  // afresh for each character, and the tools are given the selected id just when it is a
  // character's.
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
        context={context}
        focusId={focusId}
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
        legend={
          laidOut ? (
            edges.length > 0 && <TreeEdgeLegend rows={familyLegend(family)} />
          ) : (
            <div className="canvas-empty hvk-arrive" style={{ animationDelay: "200ms" }}>
              <Spinner>Finding a place for everybody…</Spinner>
            </div>
          )
        }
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
