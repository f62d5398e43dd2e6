import type { MouseEvent } from "react";

import { Button } from "../../widgets/button.tsx";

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
  function press({ detail }: MouseEvent): void {
    // Both presses of a double click mean the first label.
    if (isArmed && detail > 1) return;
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
