/*
 * Offers the controls for adding nodes and the small menu that starts a run from a node. Neither
 * changes the graph: both report the choice through callbacks. AddNodeControls keeps just the
 * state of its list, while RunFromHereMenu leaves its closing to the caller through onDismiss.
 */
import { useEffect, useRef, useState } from "react";

import { GRAPH_NODE_TYPES, type EntryGraphNodeType } from "../../store/rules/graphs/graph-words.ts";
import { Button } from "../../widgets/button.tsx";
import type { Point } from "../canvas/layered-layout.ts";
import { NODE_TYPES } from "./node-types.ts";

export function AddNodeControls({
  isEmpty,
  onAdd,
}: {
  /**
   * Makes the quick button add a start node first, and dialogue lines once the graph has nodes.
   */
  isEmpty: boolean;
  onAdd: (type: EntryGraphNodeType) => void;
}) {
  // Adding a node leaves the list open, so several can be added in a row.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button
        look="quiet"
        size="small"
        title="Add a node at the canvas centre. Change its type in the inspector."
        onClick={() => onAdd(isEmpty ? "start" : "dialogue-line")}
      >
        + Add node
      </Button>
      <Button
        look="quiet"
        size="small"
        title="Pick a specific node type to add."
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        Node types {isOpen ? "▴" : "▾"}
      </Button>
      {isOpen && (
        <div className="hvk-canvas__panel graph-palette" role="group" aria-label="Node types">
          {GRAPH_NODE_TYPES.map((type) => (
            <button
              key={type}
              type="button"
              className="hvk-menu__item"
              data-node-type={type}
              onClick={() => onAdd(type)}
            >
              <span className="hvk-dot" />
              {NODE_TYPES[type].label}
            </button>
          ))}
        </div>
      )}
    </>
  );
}

export function RunFromHereMenu(props: {
  at: Point;
  nodeId: string;
  onConfirm: () => void;
  onDismiss: () => void;
}) {
  const { at, nodeId, onConfirm, onDismiss } = props;
  const line = useRef<HTMLButtonElement>(null);
  // Focus moves to the item once, on mounting, so Enter confirms without a pointer.
  useEffect(() => line.current?.focus(), []);
  useEffect(() => {
    // A press on the item itself must not dismiss, or the menu could be gone before its click
    // arrives.
    const onPress = ({ target }: Event) => !line.current?.contains(target as Node) && onDismiss();
    const onKey = ({ key }: KeyboardEvent) => key === "Escape" && onDismiss();
    // Listening in the capture phase notices a press even if an element below stops the event.
    // Removal must pass the same true, or the listener stays.
    addEventListener("pointerdown", onPress, true);
    addEventListener("keydown", onKey, true);
    return () => {
      removeEventListener("pointerdown", onPress, true);
      removeEventListener("keydown", onKey, true);
    };
  }, [onDismiss]);
  return (
    <div className="hvk-menu graph-run-menu" role="menu" style={{ left: at.x, top: at.y }}>
      <button ref={line} type="button" role="menuitem" className="hvk-menu__item" onClick={onConfirm}>
        ▶ Run from here <span className="hvk-note hvk-code">{nodeId}</span>
      </button>
    </div>
  );
}
