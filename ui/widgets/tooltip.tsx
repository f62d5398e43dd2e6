import { Tooltip as Base } from "@base-ui/react/tooltip";
import type { ReactElement, ReactNode } from "react";

export interface TooltipProps {
  text: ReactNode;
  side?: "top" | "bottom" | "left" | "right" | undefined;
  /** One element that takes a ref and event handlers: a button, a link or one of our buttons. */
  children: ReactElement;
}

/** A second word on a control. It never holds the only explanation: touch and speech do not reach it. */
export function Tooltip({ text, side = "bottom", children }: TooltipProps) {
  return (
    <Base.Root>
      <Base.Trigger delay={500} render={children} />
      <Base.Portal>
        <Base.Positioner className="hvk-float hvk-float--tooltip" side={side} sideOffset={6}>
          <Base.Popup className="hvk-tooltip">{text}</Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
