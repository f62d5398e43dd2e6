import { Popover as Base } from "@base-ui/react/popover";
import { useRef, type ReactElement, type ReactNode } from "react";

import { classNames } from "./class-names.ts";
import { handBack } from "./hand-back.ts";
import { useListsFirst } from "./lists-first.ts";
import { usePlaceOnTop } from "./place-on-top.ts";
import { isSecondPress } from "./second-press.ts";
import { useTypedWords } from "./typed-words.ts";

export interface PopoverProps {
  /** The button that opens it. */
  trigger: ReactElement;
  /** What it holds, for screen readers. */
  label: string;
  align?: "start" | "center" | "end" | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** The page waits until it is closed: for a small form, which `open` then controls. */
  modal?: boolean | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** A small sheet of controls that belongs to a button. For a list of commands take `Menu`. */
export function Popover(props: PopoverProps) {
  const { trigger, label, align = "start", open, onOpenChange, modal = false, children } = props;
  const opener = useRef<HTMLButtonElement>(null);
  const words = useTypedWords(modal && open === true);
  const isForList = useListsFirst();
  const isOnTop = usePlaceOnTop({ isOpen: modal && open === true });
  /** A question asked from the form, or news that came meanwhile: the form waits until that is dealt with. */
  const isForWhatLiesOver = ({ reason, event: { target } }: { reason: string; event: Event }) =>
    modal &&
    (!isOnTop() ||
      reason === "focus-out" ||
      (target instanceof Element && target.closest(".hvk-toasts") !== null));
  return (
    <Base.Root
      open={open}
      onOpenChange={(opens, details) => {
        if (isForList(details)) return;
        if (!opens && (isSecondPress(details) || isForWhatLiesOver(details))) return details.cancel();
        if (opens || !words.areThere()) return onOpenChange?.(opens);
        details.cancel();
        void words.mayDiscard().then((may) => may && onOpenChange?.(false));
      }}
      modal={modal}
    >
      <Base.Trigger ref={opener} render={trigger} />
      <Base.Portal>
        <Base.Positioner
          className={classNames("hvk-float", modal && "hvk-float--form")}
          align={align}
          sideOffset={4}
          collisionPadding={8}
        >
          <Base.Popup
            {...words.handlers}
            className="hvk-menu hvk-popover"
            aria-label={label}
            finalFocus={() => handBack(opener.current)}
            data-testid={props["data-testid"]}
          >
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
