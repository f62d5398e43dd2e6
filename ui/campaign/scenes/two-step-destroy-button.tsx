import { useRef, type MouseEvent } from "react";

import { Button } from "../../widgets/button.tsx";
import { isPressFromBefore } from "../../widgets/second-press.ts";

interface TwoStepDestroyButtonProps {
  /** The key of the one button of its list that is armed. */
  armed: string | null;
  armedKey: string;
  label: string;
  armedLabel: string;
  cancelLabel: string;
  setArmed: (key: string | null) => void;
  onDestroy: () => void;
}

/** Asks again in its own place, where a dialog would be too much. */
export function TwoStepDestroyButton({
  armed,
  armedKey,
  label,
  armedLabel,
  cancelLabel,
  setArmed,
  onDestroy,
}: TwoStepDestroyButtonProps) {
  const isArmed = armed === armedKey;
  const armedAt = useRef(0);
  function press(event: MouseEvent): void {
    // Both presses of a double click mean the first label, and so does one that had to wait for it to change.
    if (isArmed && (event.detail > 1 || isPressFromBefore(event, armedAt.current))) return;
    armedAt.current = performance.now();
    setArmed(isArmed ? null : armedKey);
    if (isArmed) onDestroy();
  }
  return (
    // The words begin where those above them do, as long as nothing is drawn around them.
    <span className="hvk-actions" style={isArmed ? undefined : { marginLeft: "calc(-1 * var(--space-2))" }}>
      <Button
        look={isArmed ? "danger-primary" : "danger"}
        size="small"
        icon="trash-2"
        onClick={press}
        onKeyDown={({ key }) => key === "Escape" && setArmed(null)}
      >
        {isArmed ? armedLabel : label}
      </Button>
      {isArmed && (
        <Button look="quiet" size="small" onClick={() => setArmed(null)}>
          {cancelLabel}
        </Button>
      )}
    </span>
  );
}
