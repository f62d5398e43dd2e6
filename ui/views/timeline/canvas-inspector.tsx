/*
 * Frames the caller's content as an aside with a heading row and a close button, and keeps no
 * state itself.
 */
import type { ReactNode } from "react";

import { IconButton } from "../../widgets/icon-button.tsx";

export interface CanvasInspectorProps {
  head: ReactNode;
  /**
   * Becomes the accessible name and is not drawn; `head` is what shows.
   */
  label: string;
  /**
   * The panel stays until the caller stops rendering it.
   */
  onClose: () => void;
  children: ReactNode;
}

/** What a canvas tells of the thing that is selected in it. */
export function CanvasInspector({ head, label, onClose, children }: CanvasInspectorProps) {
  return (
    <aside className="hvk-canvas__panel canvas-inspector" aria-label={label} data-testid="canvas-inspector">
      <div className="canvas-inspector__head">
        <span>{head}</span>
        <IconButton small icon="x" label="Close" onClick={onClose} />
      </div>
      {children}
    </aside>
  );
}
