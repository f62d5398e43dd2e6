import {
  applyNodeChanges,
  getViewportForBounds,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useStore,
  type Connection,
  type Edge,
  type EdgeTypes,
  type Node,
  type NodeChange,
  type NodeTypes,
  type Viewport,
} from "@xyflow/react";
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  type RefObject,
} from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { classNames } from "../../widgets/class-names.ts";
import { wantsStillness } from "../../widgets/wants-stillness.ts";
import { CanvasTools, handleCanvasKey } from "../timeline/canvas-tools.tsx";
import { neighbourOf } from "./node-order.ts";
import { DIVIDER_TYPE, ENTRY_NODE } from "./nudge.ts";

/** Every node says how large it is, so that nothing has to be measured before it can be drawn. */
export type TreeNode = Node & { width: number; height: number };

export interface TreeCanvasHandle {
  fit: () => void;
  /** Chooses a node, brings it into view and gives it the focus. */
  goTo: (id: string) => void;
}

export interface TreeCanvasProps {
  label: string;
  nodes: readonly TreeNode[];
  edges: readonly Edge[];
  nodeTypes: NodeTypes;
  edgeTypes?: EdgeTypes;
  selectedId: string | null;
  onSelect: (id: string | null) => void;
  /** A node was dropped, or moved with the keys. */
  onMove: (node: TreeNode, position: TreePosition, nodes: readonly TreeNode[]) => void;
  onConnect?: (from: string, to: string) => void;
  onEdgeDoubleClick?: (edge: Edge, at: TreePosition) => void;
  /** What is drawn; another context has its own view of the canvas. */
  context: string;
  bar: ReactNode;
  legend?: ReactNode;
  /** What stands at the right. */
  inspector?: ReactNode;
  ref?: Ref<TreeCanvasHandle>;
}

/** Above this, only the nodes in sight are drawn. */
const DRAWN_AT_ONCE = 100;
const [NEAREST, FARTHEST] = [1.6, 0.04];
/** So far away, a card can only be read by its name. */
const FAR = 0.5;
/** A tree that would have to be smaller than this to be seen whole is first shown from its top. */
const READABLE = 0.2;
const TOOLS_HEIGHT = 92;
const KEY_STEP = 20;
const LEAST_ROOM = 120;

/** A screen reader would read out ids. Whom an entry is tied to stands in words beside the canvas. */
const SILENT: Partial<Edge> = { domAttributes: { "aria-hidden": true } };

/** The canvas of all trees: it pans, zooms and fits, and every node can be reached and moved with the keys. */
export function TreeCanvas(props: TreeCanvasProps) {
  return (
    <ReactFlowProvider>
      <Canvas {...props} />
    </ReactFlowProvider>
  );
}

function Canvas(props: TreeCanvasProps) {
  const { label, nodeTypes, edgeTypes, selectedId, context, bar, legend, inspector, ref } = props;
  const { onSelect, onMove, onConnect, onEdgeDoubleClick } = props;
  const frame = useRef<HTMLDivElement>(null);
  const flow = useReactFlow();
  const isFar = useStore((state) => state.transform[2] < FAR);
  const [nodes, setNodes] = useHeldNodes(props.nodes, selectedId);
  const silentEdges = useMemo(() => props.edges.map((edge) => ({ ...edge, ...SILENT })), [props.edges]);
  const edges = useMemo(() => withActive(silentEdges, selectedId), [silentEdges, selectedId]);

  const { fit, remember } = useRememberedView(context, nodes, frame);
  const still = wantsStillness();

  /** The node that has the focus or is about to get it, so that quick presses of an arrow all count. */
  const heading = useRef<string | undefined>(undefined);
  const arriving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const goTo = useCallback(
    (id: string, choose: boolean) => {
      const node = flow.getNode(id);
      if (!node) return;
      const { x, y } = node.position;
      const zoom = Math.max(flow.getZoom(), FAR);
      const middle = { x: x + (node.width ?? 0) / 2, y: y + (node.height ?? 0) / 2 };
      if (choose) onSelect(id);
      heading.current = id;
      clearTimeout(arriving.current);
      const focus = () => elementOf(frame.current, id)?.focus({ preventScroll: true });
      if (isNodeInSight(frame.current, id)) return focus();
      void flow.setCenter(middle.x, middle.y, { zoom, duration: still ? 0 : 160 });
      // A node out of sight may not be drawn before the canvas has moved.
      arriving.current = setTimeout(focus, 200);
    },
    [flow, onSelect, still],
  );
  useImperativeHandle(ref, () => ({ fit: () => fit(), goTo: (id) => goTo(id, true) }), [fit, goTo]);

  // The inspector never covers what it is about.
  useEffect(() => {
    const chosen = selectedId === null ? null : elementOf(frame.current, selectedId);
    const panel = frame.current?.querySelector(".tree-inspector");
    if (!chosen || !panel) return;
    const covered = chosen.getBoundingClientRect().right + 20 - panel.getBoundingClientRect().left;
    const view = flow.getViewport();
    if (covered > 0) void flow.setViewport({ ...view, x: view.x - covered }, { duration: still ? 0 : 160 });
  }, [selectedId, flow, still]);

  /** By node, so that moving the next one never drops the place of the one before. */
  const saving = useRef(new Map<string, ReturnType<typeof setTimeout>>());
  const moveByKey = (id: string, x: number, y: number) => {
    const node = nodes.find((one) => one.id === id);
    if (!node || node.draggable === false) return;
    const position = { x: node.position.x + x, y: node.position.y + y };
    setNodes((now) => now.map((one) => (one.id === id ? { ...one, position } : one)));
    clearTimeout(saving.current.get(id));
    saving.current.set(
      id,
      setTimeout(() => onMove(node, position, nodes), 300),
    );
  };

  const handleKey = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const id = nodeAt(event.target) && heading.current;
    const arrow = ARROWS[event.key];
    if (id !== undefined && arrow && event.shiftKey) moveByKey(id, arrow.x * KEY_STEP, arrow.y * KEY_STEP);
    else if (id !== undefined && arrow) {
      const next = neighbourOf(id, nodes, arrow);
      if (next !== null) goTo(next, false);
    } else if (id !== undefined && (event.key === "Enter" || event.key === " ")) onSelect(id);
    else if (event.key === "Escape" && selectedId !== null) onSelect(null);
    else if (!handleCanvasKey(event.key, tools)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  const tools = {
    onZoom: (factor: number) => void flow.zoomTo(flow.getZoom() * factor, { duration: still ? 0 : 160 }),
    onFit: () => fit(),
  };

  return (
    <div className="canvas-screen" ref={frame}>
      <h1 className="hvk-hidden">{label}</h1>
      {bar}
      <ReactFlow
        className="hvk-canvas tree-canvas"
        data-far={isFar || undefined}
        data-testid="tree-canvas"
        aria-label={label}
        nodes={nodes}
        edges={edges}
        nodeTypes={nodeTypes}
        {...(edgeTypes && { edgeTypes })}
        onNodesChange={(changes) =>
          setNodes((now) => applyNodeChanges(changes.filter(isOwnChange), now) as TreeNode[])
        }
        onNodeClick={(_, node) => node.type !== DIVIDER_TYPE && onSelect(node.id)}
        onPaneClick={() => onSelect(null)}
        onNodeDragStop={(_, node) => onMove(node as TreeNode, node.position, nodes)}
        onConnect={({ source, target }: Connection) => source !== target && onConnect?.(source, target)}
        // Without it the lines let every press through.
        onEdgeClick={() => onSelect(null)}
        onEdgeDoubleClick={(event, edge) =>
          onEdgeDoubleClick?.(edge, flow.screenToFlowPosition({ x: event.clientX, y: event.clientY }))
        }
        onMoveEnd={(_, viewport) => remember(viewport)}
        onKeyDown={handleKey}
        onFocus={({ target }) => void (heading.current = nodeAt(target))}
        nodesConnectable={Boolean(onConnect)}
        onlyRenderVisibleElements={nodes.length > DRAWN_AT_ONCE}
        elementsSelectable={false}
        edgesFocusable={false}
        disableKeyboardA11y
        deleteKeyCode={null}
        selectionKeyCode={null}
        multiSelectionKeyCode={null}
        zoomOnDoubleClick={false}
        minZoom={FARTHEST}
        maxZoom={NEAREST}
        proOptions={{ hideAttribution: true }}
      />
      {legend}
      <CanvasTools {...tools} />
      {inspector && (
        <aside
          className="hvk-canvas__panel canvas-inspector tree-inspector"
          aria-label="About the chosen entry"
          data-testid="tree-inspector"
        >
          {inspector}
        </aside>
      )}
    </div>
  );
}

const ARROWS: Readonly<Record<string, TreePosition>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** The canvas moves and measures nodes; which one is chosen, and which there are, the screen decides. */
const isOwnChange = ({ type }: NodeChange) => type === "position" || type === "dimensions";

/**
 * The nodes as the canvas moves them. A node that did not change stays the same object, so that a drag or a save
 * draws one card again and not three hundred.
 */
function useHeldNodes(given: readonly TreeNode[], selectedId: string | null) {
  const [held, setHeld] = useState<HeldNodes>(NOTHING_HELD);
  let { nodes } = held;
  if (held.given !== given || held.selectedId !== selectedId) {
    nodes = takeOver(held.nodes, given, selectedId);
    setHeld({ given, selectedId, nodes });
  }
  const setNodes = useCallback(
    (change: (nodes: TreeNode[]) => TreeNode[]) => setHeld((now) => ({ ...now, nodes: change(now.nodes) })),
    [],
  );
  return [nodes, setNodes] as const;
}

interface HeldNodes {
  given: readonly TreeNode[];
  selectedId: string | null;
  nodes: TreeNode[];
}
const NOTHING_HELD: HeldNodes = { given: [], selectedId: null, nodes: [] };

function takeOver(
  current: readonly TreeNode[],
  given: readonly TreeNode[],
  selectedId: string | null,
): TreeNode[] {
  const reachable = given.filter(({ type }) => type !== DIVIDER_TYPE && type !== "union");
  // One of them is where Tab enters the canvas; the arrows lead to the others.
  const entrance = reachable.find(({ id }) => id === selectedId) ?? reachable[0];
  const before = new Map(current.map((node) => [node.id, node]));
  return given.map((node) => {
    const held = before.get(node.id);
    const selected = node.id === selectedId;
    const tabIndex = node === entrance ? 0 : -1;
    // A save that ends meanwhile does not pull a card out of the person's hand.
    const position = held?.dragging ? held.position : node.position;
    const isSame =
      held?.data === node.data &&
      held.type === node.type &&
      held.position.x === position.x &&
      held.position.y === position.y &&
      held.draggable === node.draggable &&
      held.className === node.className &&
      held.selected === selected &&
      held.domAttributes?.tabIndex === tabIndex;
    if (isSame) return held;
    return {
      ...node,
      position,
      selected,
      domAttributes: { tabIndex },
      ...(held?.dragging && { dragging: true }),
      ...(held?.measured && { measured: held.measured }),
    };
  });
}

function withActive(edges: readonly Edge[], selectedId: string | null): Edge[] {
  if (selectedId === null) return edges as Edge[];
  return edges.map((edge) =>
    edge.source === selectedId || edge.target === selectedId
      ? { ...edge, className: classNames(edge.className, "tree-edge--active") }
      : edge,
  );
}

/** Each context comes back as somebody left it; one that nobody moved is fitted into the canvas, however large that is now. */
function useRememberedView(
  context: string,
  nodes: readonly TreeNode[],
  frame: RefObject<HTMLDivElement | null>,
) {
  const flow = useReactFlow();
  const width = useStore((state) => state.width);
  const height = useStore((state) => state.height);
  const key = `tree-view:${context}`;
  const shownKey = useRef<string | null>(null);
  /** Our own choice, which is made anew the next time. */
  const fitted = useRef<Viewport | null>(null);
  const show = useCallback(
    (view: Viewport) => {
      fitted.current = view;
      void flow.setViewport(view);
    },
    [flow],
  );

  const fit = useCallback(() => {
    const shown = flow.getNodes();
    if (shown.length === 0) return 1;
    const bounds = flow.getNodesBounds(shown);
    const covered = coveredIn(frame.current);
    const room = {
      width: Math.max(LEAST_ROOM, width - covered.right),
      height: Math.max(LEAST_ROOM, height - covered.top - TOOLS_HEIGHT),
    };
    const view = getViewportForBounds(
      { ...bounds, width: Math.max(bounds.width, 248), height: Math.max(bounds.height, 232) },
      room.width,
      room.height,
      FARTHEST,
      1,
      0.08,
    );
    show({ ...view, y: view.y + covered.top });
    return view.zoom;
  }, [flow, width, height, frame, show]);

  const isReady = width > 0 && height > 0 && nodes.length > 0;
  useEffect(() => {
    if (!isReady || shownKey.current === key) return;
    const next = requestAnimationFrame(() => {
      shownKey.current = key;
      const remembered = recallView<Viewport>(key);
      if (remembered) void flow.setViewport(remembered);
      else if (fit() < READABLE) show(beginning(nodes, width, coveredIn(frame.current).top));
    });
    return () => cancelAnimationFrame(next);
  }, [isReady, key, flow, fit, show, nodes, width, frame]);

  const remember = useCallback(
    (viewport: Viewport) => {
      if (shownKey.current === key)
        rememberView(key, isSameView(viewport, fitted.current) ? undefined : viewport);
    },
    [key],
  );
  return { fit, remember };
}

const isSameView = (one: Viewport, other: Viewport | null): boolean =>
  one.x === other?.x && one.y === other.y && one.zoom === other.zoom;

/** What floats at the edges grows with the size of text, and the bar takes more lines in a narrow window. */
function coveredIn(frame: HTMLElement | null): { top: number; right: number } {
  const around = frame?.getBoundingClientRect();
  const boxOf = (part: string) => frame?.querySelector(part)?.getBoundingClientRect();
  const [bar, inspector] = [boxOf(".tree-offer") ?? boxOf(".tree-bar"), boxOf(".tree-inspector")];
  return {
    top: around && bar ? bar.bottom - around.top + 8 : 0,
    right: around && inspector ? around.right - inspector.left : 0,
  };
}

/** The first of the topmost cards, large enough to be read. */
function beginning(nodes: readonly TreeNode[], width: number, barHeight: number): Viewport {
  const top = nodes.reduce(
    (first, { position }) => (position.y < first.y ? position : first),
    nodes[0]!.position,
  );
  const left = nodes.reduce((least, { position }) => Math.min(least, position.x), Infinity);
  const zoom = 0.6;
  // In the middle, unless that leaves nothing at its left.
  const x = Math.min(width / 2 - (top.x + ENTRY_NODE.width / 2) * zoom, 24 - left * zoom);
  return { x, y: barHeight + 24 - top.y * zoom, zoom };
}

function nodeAt(target: EventTarget): string | undefined {
  return (target as Element).closest<HTMLElement>(".react-flow__node")?.dataset["id"];
}

function elementOf(frame: HTMLElement | null, id: string): HTMLElement | null | undefined {
  return frame?.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(id)}"]`);
}

function isNodeInSight(frame: HTMLElement | null, id: string): boolean {
  const element = elementOf(frame, id);
  if (!frame || !element) return false;
  const [around, box] = [frame.getBoundingClientRect(), element.getBoundingClientRect()];
  return (
    box.left >= around.left &&
    box.right <= around.right &&
    box.top >= around.top + coveredIn(frame).top &&
    box.bottom <= around.bottom
  );
}
