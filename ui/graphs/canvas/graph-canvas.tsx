import {
  applyNodeChanges,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  type Connection,
  type Edge,
  type FinalConnectionState,
  type FitViewOptions,
  type Node,
  type NodeChange,
  type NodeTypes,
  type Rect,
} from "@xyflow/react";
import {
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from "react";

import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { lineToCard } from "../../widgets/line-to-card.ts";
import { LabeledPillEdge } from "./labeled-pill-edge.tsx";
import type { Point } from "./layered-layout.ts";

export interface GraphSelection {
  kind: "node" | "edge";
  id: string;
}

export interface GraphCanvasHandle {
  /** The place of the canvas that lies in the middle of what is seen. */
  centre(): Point;
  fit(): void;
  /** Moves the view to a node, unless it can be read where it is. */
  show(id: string): void;
}

export interface GraphCanvasProps {
  label: string;
  nodes: readonly Node[];
  edges: readonly Edge[];
  nodeTypes: NodeTypes;
  selection?: GraphSelection | null;
  onSelect?: (selection: GraphSelection | null) => void;
  /** A node was dropped, or moved with the arrow keys. */
  onMove?: (positions: Map<string, Point>) => void;
  onConnect?: (connection: Connection) => void;
  onDelete?: (selection: GraphSelection) => void;
  onNodeMenu?: (id: string, onScreen: Point) => void;
  readOnly?: boolean;
  /** The buttons at the top left. */
  tools?: ReactNode;
  ref?: Ref<GraphCanvasHandle>;
}

const EDGE_TYPES = { default: LabeledPillEdge, "labeled-pill": LabeledPillEdge };
/** How high the bars are that float at the top and the bottom of a canvas with tools. */
const TOOLS_HEIGHT = 56;
/** Smaller cards are mere dots. A graph that is whole only as dots opens on its beginning. */
const READABLE = 0.2;
/** How large a part of such a graph is shown. */
const CLOSE = 0.8;
const WITHOUT_BADGE = { hideAttribution: true };
/** Above this, only the nodes in sight are drawn. */
const DRAWN_AT_ONCE = 100;
const KEY_STEP = 20;
const ARROWS = new Map<string, Point>([
  ["ArrowLeft", { x: -KEY_STEP, y: 0 }],
  ["ArrowRight", { x: KEY_STEP, y: 0 }],
  ["ArrowUp", { x: 0, y: -KEY_STEP }],
  ["ArrowDown", { x: 0, y: KEY_STEP }],
]);

/** The canvas of the story graphs. It pans, zooms and drags; what there is and what is chosen, its screen decides. */
export function GraphCanvas(props: GraphCanvasProps) {
  return (
    <ReactFlowProvider>
      <Canvas {...props} />
    </ReactFlowProvider>
  );
}

function Canvas(props: GraphCanvasProps) {
  const { label, nodeTypes, selection, readOnly = false, tools, ref } = props;
  const frame = useRef<HTMLDivElement>(null);
  const flow = useReactFlow();
  const scale = useSettingsStore(({ accessibility }) => accessibility.textScale);
  const hasTools = Boolean(tools);
  const fitted = useMemo(
    (): FitViewOptions => ({
      maxZoom: 1,
      padding: hasTools ? { x: 0.16, y: `${TOOLS_HEIGHT * scale}px` } : 0.16,
    }),
    [hasTools, scale],
  );
  const grown = useMemo(() => props.nodes.map((node) => grownNode(node, scale)), [props.nodes, scale]);
  const [nodes, onNodesChange] = useHeldNodes(grown, selection?.kind === "node" ? selection.id : null);
  const edgeId = selection?.kind === "edge" ? selection.id : null;
  const edges = useMemo(
    () => props.edges.map((edge) => (edge.id === edgeId ? { ...edge, selected: true } : edge)),
    [props.edges, edgeId],
  );
  // Only a graph that opens with nodes is fitted: the first node of a new one stays where it was put.
  const [opensFitted] = useState(props.nodes.length > 0);

  // Every card gets these, so they stay the same functions: a drag then draws one card and not all.
  const latest = useRef({ ...props, scale });
  useLayoutEffect(() => void (latest.current = { ...props, scale }));
  const handlers = useMemo(
    () => ({
      onNodeClick: (_: MouseEvent, { id }: Node) => latest.current.onSelect?.({ kind: "node", id }),
      onEdgeClick: (_: MouseEvent, { id }: Edge) => latest.current.onSelect?.({ kind: "edge", id }),
      onPaneClick: () => latest.current.onSelect?.(null),
      onNodeDragStop: (_: unknown, { id, position }: Node) =>
        latest.current.onMove?.(new Map([[id, placeInFile(position, latest.current.scale)]])),
      onConnect: (connection: Connection) => latest.current.onConnect?.(connection),
      onConnectEnd(event: globalThis.MouseEvent | TouchEvent, end: FinalConnectionState) {
        const line = lineToCard(event, end);
        if (line) latest.current.onConnect?.(line);
      },
      onNodeContextMenu(event: MouseEvent, { id }: Node) {
        if (!latest.current.onNodeMenu) return;
        event.preventDefault();
        latest.current.onNodeMenu(id, { x: event.clientX, y: event.clientY });
      },
    }),
    [],
  );

  const view = useMemo(() => {
    const onCanvas = (across: number, down: number): Point => {
      const box = frame.current?.getBoundingClientRect();
      if (!box?.width) return { x: 0, y: 0 };
      return flow.screenToFlowPosition({ x: box.left + box.width * across, y: box.top + box.height * down });
    };
    return {
      onCanvas,
      show({ x, y, width, height }: Rect) {
        const [first, last] = [onCanvas(0, 0), onCanvas(1, 1)];
        const isInSight = x >= first.x && y >= first.y && x + width <= last.x && y + height <= last.y;
        const zoom = flow.getZoom() < READABLE ? CLOSE : flow.getZoom();
        if (isInSight && zoom === flow.getZoom()) return;
        void flow.setCenter(x + width / 2, y + height / 2, { zoom });
      },
    };
  }, [flow]);
  useImperativeHandle(
    ref,
    () => ({
      centre: () => placeInFile(view.onCanvas(0.5, 0.5), scale),
      fit: () => void requestAnimationFrame(() => void flow.fitView(fitted)),
      show: (id) => flow.getNode(id) && view.show(flow.getNodesBounds([id])),
    }),
    [flow, view, scale, fitted],
  );

  async function openOnBeginning(): Promise<void> {
    await flow.fitView(fitted);
    if (flow.getZoom() >= READABLE) return;
    const [first] = flow.getNodes().toSorted(({ position: one }, { position: other }) => {
      return one.y - other.y || one.x - other.x;
    });
    const { x, y, width } = flow.getNodesBounds(first ? [first.id] : []);
    const across = frame.current?.clientWidth ?? 0;
    const top = TOOLS_HEIGHT * scale;
    await flow.setViewport({ x: across / 2 - (x + width / 2) * CLOSE, y: top - y * CLOSE, zoom: CLOSE });
  }

  function handleKey(event: KeyboardEvent) {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const focused = selectionAt(event.target);
    const node = focused?.kind === "node" ? flow.getNode(focused.id) : undefined;
    const arrow = ARROWS.get(event.key);
    if (event.key === "Escape" && selection) props.onSelect?.(null);
    else if (!focused || !props.onSelect) return;
    else if (event.key === "Enter" || event.key === " ") props.onSelect(focused);
    else if (readOnly) return;
    else if (event.key === "Delete" || event.key === "Backspace") {
      props.onDelete?.(focused);
      frame.current?.focus();
    } else if (node && arrow) {
      const { x, y } = placeInFile(node.position, scale);
      const card = flow.getNodesBounds([node.id]);
      const middle = {
        x: card.x + card.width / 2 + arrow.x * scale,
        y: card.y + card.height / 2 + arrow.y * scale,
      };
      // Out of sight a card of a large graph is not drawn, and the keyboard would be gone with it.
      view.show({ ...middle, width: 0, height: 0 });
      props.onMove?.(new Map([[node.id, { x: x + arrow.x, y: y + arrow.y }]]));
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div className="hvk-room__work hvk-canvas hvk-graph" ref={frame} tabIndex={-1}>
      {tools && <div className="hvk-canvas__panel hvk-graph__tools">{tools}</div>}
      <ReactFlow
        {...handlers}
        aria-label={label}
        nodes={nodes}
        edges={edges}
        nodeTypes={nodeTypes}
        edgeTypes={EDGE_TYPES}
        onNodesChange={onNodesChange}
        onKeyDown={handleKey}
        nodesDraggable={!readOnly && Boolean(props.onMove)}
        nodesConnectable={!readOnly && Boolean(props.onConnect)}
        nodesFocusable={Boolean(props.onSelect)}
        edgesFocusable={Boolean(props.onSelect)}
        elementsSelectable={false}
        onlyRenderVisibleElements={nodes.length > DRAWN_AT_ONCE}
        // A canvas among fields leaves the wheel to the page.
        zoomOnScroll={Boolean(props.onSelect)}
        preventScrolling={Boolean(props.onSelect)}
        disableKeyboardA11y
        deleteKeyCode={null}
        selectionKeyCode={null}
        multiSelectionKeyCode={null}
        panActivationKeyCode={null}
        zoomOnDoubleClick={false}
        fitView={opensFitted}
        {...(opensFitted && { onInit: () => void openOnBeginning() })}
        fitViewOptions={fitted}
        minZoom={0.1}
        maxZoom={1.6}
        proOptions={WITHOUT_BADGE}
      />
      <div className="hvk-canvas__panel hvk-graph__tools hvk-graph__tools--view">
        <IconButton small icon="minus" label="Zoom out" onClick={() => void flow.zoomOut()} />
        <IconButton small icon="plus" label="Zoom in" onClick={() => void flow.zoomIn()} />
        <Button look="quiet" size="small" onClick={() => void flow.fitView(fitted)}>
          Fit
        </Button>
      </div>
    </div>
  );
}

const SIZES = ["width", "height", "initialWidth", "initialHeight"] as const;

/** A card grows with the size of text. Its place moves as far, or large cards would lie on each other. */
function grownNode(node: Node, scale: number): Node {
  if (scale === 1) return node;
  const sizes = SIZES.flatMap((size) => (node[size] === undefined ? [] : [[size, node[size] * scale]]));
  const position = { x: node.position.x * scale, y: node.position.y * scale };
  return { ...node, ...Object.fromEntries(sizes), position };
}

const placeInFile = ({ x, y }: Point, scale: number): Point => ({
  x: Math.round(x / scale),
  y: Math.round(y / scale),
});

function selectionAt(target: EventTarget): GraphSelection | null {
  if (!(target instanceof Element) || !target.matches(".react-flow__node, .react-flow__edge")) return null;
  const id = target.getAttribute("data-id");
  return id === null ? null : { kind: target.matches(".react-flow__node") ? "node" : "edge", id };
}

/** The nodes as the canvas moves and measures them. One that did not change stays the same object. */
function useHeldNodes(given: readonly Node[], selectedId: string | null) {
  const [held, setHeld] = useState(() => ({ given, selectedId, nodes: takeOver([], given, selectedId) }));
  let { nodes } = held;
  if (held.given !== given || held.selectedId !== selectedId) {
    nodes = takeOver(held.nodes, given, selectedId);
    setHeld({ given, selectedId, nodes });
  }
  const onChange = useCallback((changes: NodeChange[]) => {
    const own = changes.filter(({ type }) => type === "position" || type === "dimensions");
    setHeld((now) => ({ ...now, nodes: applyNodeChanges(own, now.nodes) }));
  }, []);
  return [nodes, onChange] as const;
}

function takeOver(current: readonly Node[], given: readonly Node[], selectedId: string | null): Node[] {
  const before = new Map(current.map((node) => [node.id, node]));
  return given.map((node) => {
    const held = before.get(node.id);
    const selected = node.id === selectedId;
    const position = held?.dragging ? held.position : node.position;
    const isSame =
      held?.data === node.data &&
      held.type === node.type &&
      held.className === node.className &&
      held.selected === selected &&
      held.position.x === position.x &&
      held.position.y === position.y;
    return isSame
      ? held
      : { ...node, position, selected, ...(held?.measured && { measured: held.measured }) };
  });
}
