import { Popover as Base } from "@base-ui/react/popover";
import type { ReactElement, ReactNode } from "react";

export interface PopoverProps {
  /** The button that opens it. */
  trigger: ReactElement;
  /** What it holds, for screen readers. */
  label: string;
  align?: "start" | "center" | "end" | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** The page waits until it is closed: for a small form. */
  modal?: boolean | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** A small sheet of controls that belongs to a button. For a list of commands take `Menu`. */
export function Popover(props: PopoverProps) {
  const { trigger, label, align = "start", open, onOpenChange, modal = false, children } = props;
  return (
    <Base.Root open={open} onOpenChange={onOpenChange} modal={modal}>
      <Base.Trigger render={trigger} />
      <Base.Portal>
        <Base.Positioner className="hvk-float" align={align} sideOffset={4} collisionPadding={8}>
          <Base.Popup className="hvk-menu hvk-popover" aria-label={label} data-testid={props["data-testid"]}>
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
