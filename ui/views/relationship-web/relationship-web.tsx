/*
 * Shows a web of nodes and edges on a canvas and turns pointer and keyboard input into movement,
 * selection and opening. A `WebScene` kept in a ref gets projection, content and selection through
 * effects, while gestures and keys call it directly. Selection takes the way through the parent:
 * clicks and keys call `onSelect`, and the scene is told once `selectedId` comes back as a prop.
 * The effect that creates the scene must stay before those that feed it, because React runs them
 * in order.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, type KeyboardEvent, type MouseEvent } from "react";

import { recallView, rememberView } from "../../store/view-memory.ts";
import { useCanvasGestures } from "../timeline/canvas-gestures.ts";
import { CanvasTools, handleCanvasKey } from "../timeline/canvas-tools.tsx";
import type { WebProjection } from "./web-camera.ts";
import { typeNameOf, type WebEdge, type WebNode } from "./web-content.ts";
import { WebScene, type WebMemory } from "./web-scene.ts";

export interface RelationshipWebProps {
  nodes: readonly WebNode[];
  edges: readonly WebEdge[];
  projection: WebProjection;
  selectedId: string | null;
  onSelect: (id: string | null) => void;
  onOpen: (id: string) => void;
  /** Under which the web keeps how it was left, for as long as the world is open. */
  memoryKey?: string | undefined;
}

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const TURN = 0.15;

export function RelationshipWeb(props: RelationshipWebProps) {
  const { nodes, edges, projection, selectedId, onSelect, onOpen, memoryKey } = props;
  const surface = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const scene = useRef<WebScene | null>(null);

  useLayoutEffect(() => {
    const element = canvas.current;
    if (!element) return;
    const own = new WebScene(element, memoryKey ? recallView<WebMemory>(memoryKey) : undefined);
    scene.current = own;
    const sizes = new ResizeObserver(() => own.request());
    sizes.observe(element);
    // Runs on unmount and when `memoryKey` changes. The closure still holds the old key, so the
    // old scene's memory is kept under its own key before the next scene recalls another.
    return () => {
      sizes.disconnect();
      own.stop();
      if (memoryKey) rememberView(memoryKey, own.memory);
      scene.current = null;
    };
  }, [memoryKey]);
  // A new `memoryKey` means a new scene, so this and the next two effects depend on it too;
  // otherwise the new scene would wait for its content until a prop changed.
  useLayoutEffect(() => scene.current?.setProjection(projection), [projection, memoryKey]);
  useLayoutEffect(() => scene.current?.show(nodes, edges), [nodes, edges, memoryKey]);
  useEffect(() => scene.current?.select(selectedId), [selectedId, memoryKey]);

  // The ref is read at the time of the call, so this callback never changes and still reaches a
  // scene that was replaced.
  const onDrag = useCallback(
    (x: number, y: number, isTurning: boolean) => scene.current?.dragBy(x, y, isTurning),
    [],
  );
  const onZoom = useCallback(
    (factor: number, x?: number, y?: number) => scene.current?.zoomBy(factor, x, y),
    [],
  );
  const onFit = useCallback(() => scene.current?.fit(), []);
  useCanvasGestures(surface, { onDrag, onZoom });

  function goTo(id: string | undefined): void {
    if (id === undefined) return;
    onSelect(id);
    scene.current?.reveal(id);
  }

  /** In the order of their names, so that every entry can be reached. */
  function goBy(step: number): void {
    // Equal names fall back to the id, which keeps the order fixed between presses. With nothing
    // selected either key starts at the first entry; past either end the lookup gives undefined
    // and `goTo` does nothing.
    const named = nodes.toSorted((a, b) => a.name.localeCompare(b.name) || (a.id < b.id ? -1 : 1));
    const at = named.findIndex(({ id }) => id === selectedId);
    goTo(named[at < 0 ? 0 : at + step]?.id);
  }

  function onKeyDown(press: KeyboardEvent): void {
    if (press.ctrlKey || press.metaKey || press.altKey) return;
    const arrow = ARROWS[press.key];
    if (arrow && press.shiftKey) scene.current?.turn(arrow[0] * TURN, -arrow[1] * TURN);
    else if (arrow) goTo(scene.current?.nodeTowards(...arrow));
    else if (press.key === "PageDown") goBy(1);
    else if (press.key === "PageUp") goBy(-1);
    else if (press.key === "Enter" && selectedId !== null) onOpen(selectedId);
    else if (press.key === "Escape" && selectedId !== null) onSelect(null);
    else if (!handleCanvasKey(press.key, { onZoom, onFit })) return;
    // Reached only when a branch took the key; every other key returns earlier and keeps its
    // browser default.
    press.preventDefault();
  }

  const nodeUnder = ({ clientX, clientY }: MouseEvent) => {
    const box = canvas.current?.getBoundingClientRect();
    return (box && scene.current?.nodeAt(clientX - box.left, clientY - box.top)) ?? null;
  };
  const selected = nodes.find(({ id }) => id === selectedId);
  return (
    <>
      <div
        ref={surface}
        className="web-surface"
        role="listbox"
        tabIndex={0}
        aria-label="Entries and their connections"
        aria-activedescendant={selected && domId(selected.id)}
        onKeyDown={onKeyDown}
        onClick={(press) => onSelect(nodeUnder(press))}
        onDoubleClick={(press) => {
          const id = nodeUnder(press);
          if (id !== null) onOpen(id);
        }}
        onPointerMove={(move) => {
          // While a button is held, as in a drag, what is pointed at stays as it was.
          if (move.buttons !== 0) return;
          const id = nodeUnder(move);
          move.currentTarget.toggleAttribute("data-over", id !== null);
          scene.current?.pointAt(id);
        }}
        onPointerLeave={() => scene.current?.pointAt(null)}
        data-testid="relationship-web"
      >
        <canvas ref={canvas} aria-hidden />
        {selected && (
          // The picture says nothing to a screen reader; this does.
          <span id={domId(selected.id)} role="option" aria-selected className="web-spoken">
            {selected.name}, {typeNameOf(selected)}
          </span>
        )}
      </div>
      <CanvasTools onZoom={onZoom} onFit={onFit} />
    </>
  );
}

/**
 * An element id may hold no spaces, so "a b" becomes "web-a%20b". The surface and the spoken
 * option must both use this, or the reference breaks.
 */
const domId = (id: string) => `web-${encodeURIComponent(id)}`;
