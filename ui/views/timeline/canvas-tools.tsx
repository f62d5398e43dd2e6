import { IconButton } from "../../widgets/icon-button.tsx";

export interface CanvasToolsProps {
  /** A factor above 1 brings the canvas nearer. */
  onZoom: (factor: number) => void;
  onFit: () => void;
}

export const ZOOM_STEP = 1.5;

/** The same three on every canvas, at its lower left. */
export function CanvasTools({ onZoom, onFit }: CanvasToolsProps) {
  return (
    <div className="hvk-canvas__panel canvas-tools" role="group" aria-label="View">
      <IconButton icon="zoom-out" label="Zoom out" shortcut="−" onClick={() => onZoom(1 / ZOOM_STEP)} />
      <IconButton icon="zoom-in" label="Zoom in" shortcut="+" onClick={() => onZoom(ZOOM_STEP)} />
      <IconButton icon="square-dashed" label="Fit" shortcut="0" onClick={onFit} data-testid="canvas-fit" />
    </div>
  );
}

/** What the keys of every canvas do; true when the key was one of them. */
export function handleCanvasKey(key: string, { onZoom, onFit }: CanvasToolsProps): boolean {
  if (key === "+" || key === "=") onZoom(ZOOM_STEP);
  else if (key === "-") onZoom(1 / ZOOM_STEP);
  else if (key === "0") onFit();
  else return false;
  return true;
}
