import {
  applyNodeChanges,
  getViewportForBounds,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useStore,
  useStoreApi,
  type Connection,
  type Edge,
  type EdgeTypes,
  type FinalConnectionState,
  type Node,
  type NodeChange,
  type NodeTypes,
  type Viewport,
} from "@xyflow/react";
import {
  useCallback,
  useDeferredValue,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  type RefObject,
} from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { classNames } from "../../widgets/class-names.ts";
import { lineToCard } from "../../widgets/line-to-card.ts";
import { wantsStillness } from "../../widgets/wants-stillness.ts";
import { CanvasTools, handleCanvasKey } from "../timeline/canvas-tools.tsx";
import { neighbourOf } from "./node-order.ts";
import { DIVIDER_TYPE, ENTRY_NODE } from "./nudge.ts";
import { speckAt, TreeSpecks } from "./tree-specks.tsx";

/** Every node says how large it is, so that nothing has to be measured before it can be drawn. */
export type TreeNode = Node & { width: number; height: number };

export interface TreeCanvasHandle {
  /** Shows all that is drawn. */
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
  /** The node that the tree was drawn around. Where the whole tree cannot be read, it is in sight at first. */
  focusId?: string | null;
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
/** Names keep this size on the screen, in pixels, until they fill their cards. */
const [NAME_SEEN, LARGEST_NAME] = [15, 34];
/**
 * Farther away, nothing of a card can be read: a large tree is painted as a whole, and one that would have to be so small
 * to be seen whole is first shown from its top, or around the card that it was drawn for.
 */
const READABLE = 0.2;
/** How large a part of such a tree is at first. */
const FIRST_SEEN = 0.6;
const TOOLS_HEIGHT = 92;
const KEY_STEP = 20;
const LEAST_ROOM = 120;
const NO_EDGES: Edge[] = [];
const WITHOUT_BADGE = { hideAttribution: true };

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
  const { label, nodeTypes, edgeTypes, selectedId, context, focusId, bar, legend, inspector, ref } = props;
  const { onSelect, onMove } = props;
  const frame = useRef<HTMLDivElement>(null);
  const flow = useReactFlow();
  const isFar = useStore((state) => state.transform[2] < FAR);
  const nameSize = useStore((state) => Math.min(LARGEST_NAME, Math.round(NAME_SEEN / state.transform[2])));
  const [nodes, setNodes] = useHeldNodes(props.nodes, selectedId);
  const silentEdges = useMemo(() => props.edges.map((edge) => ({ ...edge, ...SILENT })), [props.edges]);
  const edges = useMemo(() => withActive(silentEdges, selectedId), [silentEdges, selectedId]);
  const isLarge = nodes.length > DRAWN_AT_ONCE;
  const isSpecks = useStore((state) => state.transform[2] < READABLE) && isLarge;
  // The cards come a moment after they are asked for.
  const wasSpecks = useDeferredValue(isSpecks);
  const [focusedId, setFocusedId] = useState<string | undefined>();
  const drawn = useMemo(
    () => (isSpecks ? cardsForKeys(nodes, focusedId) : nodes),
    [isSpecks, nodes, focusedId],
  );

  const { fit, remember } = useRememberedView(context, nodes, frame, focusId);
  const still = wantsStillness();
  const latest = useRef({ ...props, nodes, edges, isSpecks, remember });
  useLayoutEffect(() => void (latest.current = { ...props, nodes, edges, isSpecks, remember }));

  /** The node that has the focus or is about to get it, so that quick presses of an arrow all count. */
  const heading = useRef<string | undefined>(undefined);

  // Seen from afar, the canvas would draw all its cards once before it hears that they are specks.
  const canvas = useStoreApi();
  useEffect(() => {
    if (!isLarge) return;
    return canvas.subscribe(({ transform, setNodes: draw, setEdges: join }, before) => {
      const isAfar = transform[2] < READABLE;
      if (isAfar === before.transform[2] < READABLE) return;
      if (isAfar) {
        draw(cardsForKeys(latest.current.nodes, heading.current));
        join([]);
      } else if (!latest.current.isSpecks) {
        // There and back between two drawings, of which the screen knows nothing.
        draw(latest.current.nodes);
        join(latest.current.edges);
      }
    });
  }, [canvas, isLarge]);

  const arriving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const goTo = useCallback(
    (id: string, choose: boolean) => {
      const node = latest.current.nodes.find((one) => one.id === id);
      if (!node) return;
      const { x, y } = node.position;
      const zoom = Math.max(flow.getZoom(), FAR);
      const middle = { x: x + node.width / 2, y: y + node.height / 2 };
      if (choose) onSelect(id);
      heading.current = id;
      clearTimeout(arriving.current);
      const focus = () => {
        const card = elementOf(frame.current, id);
        card?.focus({ preventScroll: true });
        const isToCome = !card && frame.current && latest.current.nodes.some((one) => one.id === id);
        if (isToCome) arriving.current = setTimeout(focus, 50);
      };
      if (isNodeInSight(frame.current, id)) return focus();
      void flow.setCenter(middle.x, middle.y, { zoom, duration: still ? 0 : 160 });
      // A node out of sight may not be drawn before the canvas has moved.
      arriving.current = setTimeout(focus, 200);
    },
    [flow, onSelect, still],
  );
  useImperativeHandle(ref, () => ({ fit, goTo: (id) => goTo(id, true) }), [fit, goTo]);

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
  // The canvas looks through all its nodes again for each of these that is another function.
  const handlers = useMemo(
    () => ({
      onNodesChange: (changes: NodeChange[]) =>
        setNodes((now) => applyNodeChanges(changes.filter(isOwnChange), now) as TreeNode[]),
      onNodeClick: (_: unknown, node: Node) => node.type !== DIVIDER_TYPE && latest.current.onSelect(node.id),
      onPaneClick({ clientX: x, clientY: y }: MouseEvent) {
        const speck =
          flow.getZoom() < READABLE && speckAt(latest.current.nodes, flow.screenToFlowPosition({ x, y }));
        latest.current.onSelect(speck ? speck.id : null);
      },
      onNodeDragStop: (_: unknown, node: Node) =>
        latest.current.onMove(node as TreeNode, node.position, latest.current.nodes),
      onConnect: ({ source, target }: Connection) =>
        source !== target && latest.current.onConnect?.(source, target),
      onConnectEnd(event: globalThis.MouseEvent | TouchEvent, end: FinalConnectionState) {
        const line = lineToCard(event, end);
        if (line) latest.current.onConnect?.(line.source, line.target);
      },
      // Without it the lines let every press through.
      onEdgeClick: () => latest.current.onSelect(null),
      onEdgeDoubleClick: (event: MouseEvent, edge: Edge) =>
        latest.current.onEdgeDoubleClick?.(
          edge,
          flow.screenToFlowPosition({ x: event.clientX, y: event.clientY }),
        ),
      onMoveEnd: (_: unknown, viewport: Viewport) => latest.current.remember(viewport),
    }),
    [flow, setNodes],
  );
  const tools = {
    onZoom: (factor: number) => void flow.zoomTo(flow.getZoom() * factor, { duration: still ? 0 : 160 }),
    onFit: () => fit(),
  };

  return (
    <div className="canvas-screen" ref={frame}>
      <h1 className="hvk-hidden">{label}</h1>
      {bar}
      <ReactFlow
        {...handlers}
        className="hvk-canvas tree-canvas"
        data-far={isFar || undefined}
        style={{ "--tree-name": `${nameSize}px` } as CSSProperties}
        data-testid="tree-canvas"
        aria-label={label}
        nodes={drawn}
        edges={isSpecks ? NO_EDGES : edges}
        nodeTypes={nodeTypes}
        {...(edgeTypes && { edgeTypes })}
        onKeyDown={handleKey}
        onFocus={({ target }) => setFocusedId((heading.current = nodeAt(target)))}
        nodesConnectable={Boolean(props.onConnect)}
        onlyRenderVisibleElements={isLarge && !isSpecks}
        elementsSelectable={false}
        edgesFocusable={false}
        disableKeyboardA11y
        deleteKeyCode={null}
        selectionKeyCode={null}
        multiSelectionKeyCode={null}
        zoomOnDoubleClick={false}
        minZoom={FARTHEST}
        maxZoom={NEAREST}
        proOptions={WITHOUT_BADGE}
      >
        {(isSpecks || wasSpecks) && <TreeSpecks nodes={nodes} edges={edges} />}
      </ReactFlow>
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
      measured: held?.measured ?? { width: node.width, height: node.height },
    };
  });
}

/** The one that has the focus, and the one where Tab enters the canvas. */
const cardsForKeys = (nodes: readonly TreeNode[], focusedId: string | undefined): TreeNode[] =>
  nodes.filter(({ id, domAttributes }) => id === focusedId || domAttributes?.tabIndex === 0);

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
  focusId: string | null | undefined,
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

  const whole = useCallback((): Viewport => {
    const bounds = boundsOf(nodes);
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
    // What is too large even for the farthest view is shown from its beginning, and not its middle.
    const x = Math.max(view.x, -bounds.x * view.zoom);
    const y = Math.max(view.y, -bounds.y * view.zoom);
    return { ...view, x, y: y + covered.top };
  }, [nodes, width, height, frame]);
  const fit = useCallback(() => {
    if (nodes.length > 0) show(whole());
  }, [nodes, show, whole]);

  const isReady = width > 0 && height > 0 && nodes.length > 0;
  useEffect(() => {
    if (!isReady || shownKey.current === key) return;
    const next = requestAnimationFrame(() => {
      shownKey.current = key;
      const remembered = recallView<Viewport>(key);
      if (remembered) return void flow.setViewport(remembered);
      const view = whole();
      if (view.zoom >= READABLE) return show(view);
      const covered = coveredIn(frame.current);
      const focus = nodes.find(({ id }) => id === focusId);
      if (!focus) return show(beginning(nodes, width, covered.top));
      const x = (width - covered.right) / 2 - (focus.position.x + focus.width / 2) * FIRST_SEEN;
      const y = (height + covered.top) / 2 - (focus.position.y + focus.height / 2) * FIRST_SEEN;
      show({ x, y, zoom: FIRST_SEEN });
    });
    return () => cancelAnimationFrame(next);
  }, [isReady, key, flow, whole, show, nodes, width, height, frame, focusId]);

  const remember = useCallback(
    (viewport: Viewport) => {
      if (shownKey.current === key)
        rememberView(key, isSameView(viewport, fitted.current) ? undefined : viewport);
    },
    [key],
  );
  return { fit, remember };
}

function boundsOf(nodes: readonly TreeNode[]) {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { position, width, height } of nodes) {
    [left, top] = [Math.min(left, position.x), Math.min(top, position.y)];
    [right, bottom] = [Math.max(right, position.x + width), Math.max(bottom, position.y + height)];
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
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
  const zoom = FIRST_SEEN;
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
