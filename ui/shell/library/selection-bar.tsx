/*
 * Draws the bar that shows how many entries are chosen and what can be done with them. It keeps no
 * state: the count comes from its parent, and each button here hands its press to a callback.
 */
import type { ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { SelectionDock } from "../../widgets/selection-dock.tsx";

export interface BulkAction {
  label: string;
  /**
   * Serves as the React key too, so it must differ between the actions of one bar.
   */
  testId: string;
  onRun: () => void;
}

interface SelectionBarProps {
  count: number;
  bulkActions: readonly BulkAction[];
  /** Further buttons, for whoever authors packs. */
  authorActions?: ReactNode;
  subtitle?: string | undefined;
  onClear: () => void;
  onRemove: () => void;
}

/** What can be done with the chosen entries. */
export function SelectionBar({
  count,
  bulkActions,
  authorActions,
  subtitle,
  onClear,
  onRemove,
}: SelectionBarProps) {
  // Nothing chosen, no bar: the author's buttons go with it.
  if (count === 0) return null;
  return (
    <SelectionDock
      data-testid="browser-selection-bar"
      actions={
        <>
          {bulkActions.map(({ label, testId, onRun }) => (
            <Button key={testId} look="quiet" onClick={onRun} data-testid={testId}>
              {label}
            </Button>
          ))}
          {authorActions}
          <Button look="quiet" onClick={onClear} data-testid="browser-selection-clear">
            Clear selection
          </Button>
          <Button look="danger" onClick={onRemove} data-testid="browser-selection-delete">
            Move to Bin
          </Button>
        </>
      }
    >
      {count} selected{subtitle && <small> {subtitle}</small>}
    </SelectionDock>
  );
}
