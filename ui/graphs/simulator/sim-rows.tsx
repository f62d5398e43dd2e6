/*
 * Small building blocks for the simulator's panels: a fold that opens and closes, and a row that
 * names a node by its type and id.
 */
import { useState, type ReactNode } from "react";

import type { EntryGraphNodeType } from "../../store/rules/graphs/graph-words.ts";
import { Icon } from "../../widgets/icon.tsx";
import { NODE_TYPES } from "../editor/node-types.ts";

/** What is inside is only drawn while it is open. */
export function Fold(props: { title: string; opensAtFirst?: boolean; children: ReactNode }) {
  // opensAtFirst counts only for the first render; later changes of it do not move the fold.
  const [isOpen, setIsOpen] = useState(props.opensAtFirst ?? false);
  return (
    <details
      className="hvk-fold"
      open={isOpen}
      onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}
    >
      <summary>
        <Icon name="chevron-right" className="hvk-chevron" />
        {props.title}
      </summary>
      {isOpen && props.children}
    </details>
  );
}

interface NodeRowProps {
  id: string;
  type: EntryGraphNodeType;
  /**
   * Left out, the row shows no number.
   */
  number?: number;
  /** Left out for a node that is not on the canvas. */
  onSelect: ((id: string) => void) | undefined;
}

/**
 * Without onSelect the id stays visible, but its button is disabled.
 */
export function NodeRow({ id, type, number, onSelect }: NodeRowProps) {
  return (
    <p className="hvk-sim__row" data-node-type={type}>
      {number && <span className="hvk-count">{number}.</span>}
      <span className="hvk-dot" />
      {NODE_TYPES[type].label}
      <button type="button" className="hvk-count hvk-end" disabled={!onSelect} onClick={() => onSelect?.(id)}>
        {id}
      </button>
    </p>
  );
}
