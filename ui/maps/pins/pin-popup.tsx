/** The card of the entry that a pin stands for. It stays while the pointer is on the pin or on the card. */
import { useLayoutEffect, useMemo, useRef, useState, type SyntheticEvent } from "react";
import { createPortal } from "react-dom";

import { EntryPreviewCard } from "../../editing/rich-text/entry-preview-card.tsx";
import { entryAddress } from "../../store/entry-address.ts";
import type { MapPin } from "../../store/rules/map-pins.ts";
import { placeBesideAnchor, visibleClientRect, type Box } from "../../widgets/card-placement.ts";
import { linksOf } from "./shown-pins.ts";

/** What each pin tells of the pointer and the keyboard. */
export type PinHover = ReturnType<typeof usePinPopup>["hover"];

export function usePinPopup(pins: readonly MapPin[]) {
  const [open, setOpen] = useState<{ pinId: string; id: string; anchor: Box | null } | null>(null);
  // A pin that is taken away under the pointer does not tell that the pointer has left.
  if (open && !pins.some((pin) => pin.id === open.pinId)) setOpen(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const stay = () => clearTimeout(timer.current);
  function leave(): void {
    stay();
    timer.current = setTimeout(() => setOpen(null), 250);
  }
  const hover = useMemo(() => {
    const show = ({ currentTarget }: SyntheticEvent<HTMLElement>) => {
      const pin = pins.find(({ id }) => id === currentTarget.dataset["pin"]);
      const [id] = pin ? linksOf(pin) : [];
      if (!pin || id === undefined) return;
      stay();
      setOpen({ pinId: pin.id, id, anchor: visibleClientRect(currentTarget) });
    };
    return { onPointerEnter: show, onFocus: show, onPointerLeave: leave, onBlur: leave };
  }, [pins]);
  return {
    hover,
    popup: open && <PinPopup id={open.id} anchor={open.anchor} onEnter={stay} onLeave={leave} />,
  };
}

function PinPopup({
  id,
  anchor,
  onEnter,
  onLeave,
}: {
  id: string;
  anchor: Box | null;
  onEnter: () => void;
  onLeave: () => void;
}) {
  const card = useRef<HTMLAnchorElement>(null);
  useLayoutEffect(() => {
    if (!card.current) return;
    const { left, top } = placeBesideAnchor(
      anchor,
      card.current.getBoundingClientRect(),
      { width: innerWidth, height: innerHeight },
      8,
    );
    card.current.style.translate = `${left}px ${top}px`;
  }, [anchor, id]);
  return createPortal(
    // A press on the card is none on the canvas, though React would hand it up there.
    <a
      ref={card}
      className="map-pin-popup"
      href={`#${entryAddress(id)}`}
      onPointerEnter={onEnter}
      onPointerLeave={onLeave}
      onPointerDown={(event) => event.stopPropagation()}
    >
      <EntryPreviewCard slug={id} />
    </a>,
    document.body,
  );
}
