/*
 * Draws the buttons that move one row of a table up or down and that clear or remove it. It keeps
 * no rows or state of its own: each press is reported with the row's index, and the owner of the
 * rows makes the change.
 */
import type { MouseEvent } from "react";

import { Button } from "../../../widgets/button.tsx";
import { followMovedRow } from "../../../widgets/follow-moved-row.ts";

export interface TableRecordControlsProps {
  /** The row's position, from 0. */
  index: number;
  count: number;
  /** The table always has the same number of rows. */
  fixed: boolean;
  /**
   * -1 moves the row towards the start, 1 towards the end.
   */
  onMove: (index: number, by: -1 | 1) => void;
  /** Empties the row of a fixed table, and removes that of any other. */
  onClear: (index: number) => void;
}

export function TableRecordControls({ index, count, fixed, onMove, onClear }: TableRecordControlsProps) {
  // People count from 1, so the row at index 0 is announced as "record 1".
  const record = `record ${index + 1}`;
  function move(by: -1 | 1, press: MouseEvent<HTMLButtonElement>): void {
    onMove(index, by);
    followMovedRow(press, by);
  }
  // The first row cannot go up and the last cannot go down, so a single row has both buttons
  // disabled.
  return (
    <div className="hvk-actions editing-record__controls">
      <Button
        look="quiet"
        size="small"
        aria-label={`Move ${record} up`}
        disabled={index === 0}
        onClick={(press) => move(-1, press)}
      >
        ↑
      </Button>
      <Button
        look="quiet"
        size="small"
        aria-label={`Move ${record} down`}
        disabled={index === count - 1}
        onClick={(press) => move(1, press)}
      >
        ↓
      </Button>
      <Button
        look="quiet"
        size="small"
        aria-label={`${fixed ? "Clear" : "Remove"} ${record}`}
        onClick={() => onClear(index)}
      >
        {fixed ? "Clear" : "×"}
      </Button>
    </div>
  );
}
