import { Button } from "../../../widgets/button.tsx";
import { Tooltip } from "../../../widgets/tooltip.tsx";

export interface HidePassageButtonProps {
  /** The selection lies in a hidden passage, which the button then shows again. */
  isHidden: boolean;
  onToggle: () => void;
}

export function HidePassageButton({ isHidden, onToggle }: HidePassageButtonProps) {
  const tooltip = isHidden
    ? "Show this passage again."
    : "Hide the selected text: it stays yours, and is left out of safe-to-publish exports and kept from players in Campaign.";
  return (
    <Tooltip text={tooltip}>
      <Button
        look="quiet"
        size="small"
        icon={isHidden ? "eye" : "eye-off"}
        // The text keeps the focus, and with it the selection.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onToggle}
      >
        {isHidden ? "Show passage" : "Hide selected text"}
      </Button>
    </Tooltip>
  );
}
