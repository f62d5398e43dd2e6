import { memo, useEffect, useState } from "react";

import type { MapPin } from "../../store/rules/map-pins.ts";
import { MapPinNode } from "./pin-marker.tsx";
import { usePinPopup } from "./pin-popup.tsx";

export interface MapPinsProps {
  pins: readonly MapPin[];
  /** Where pins can be chosen; null while none is. */
  selectedId?: string | null;
  /** The same function as long as it does the same, or every pin is drawn again. */
  onPick: (pin: MapPin) => void;
}

/** The pins of a map, over an element as large as its sheet. */
export const MapPins = memo(function MapPins({ pins, selectedId, onPick }: MapPinsProps) {
  const { popup, hover } = usePinPopup(pins);
  const drawn = useMoreEachFrame(pins.length);
  return (
    <>
      {pins.slice(0, drawn).map((pin) => (
        <MapPinNode
          key={pin.id}
          pin={pin}
          isSelected={selectedId === undefined ? undefined : pin.id === selectedId}
          onPick={onPick}
          hover={hover}
        />
      ))}
      {popup}
    </>
  );
});

const PINS_AT_A_TIME = 250;

/** Thousands at once would hold the window up. */
function useMoreEachFrame(total: number): number {
  const [drawn, setDrawn] = useState(PINS_AT_A_TIME);
  useEffect(() => {
    if (drawn >= total) return;
    const frame = requestAnimationFrame(() => setDrawn(drawn + PINS_AT_A_TIME));
    return () => cancelAnimationFrame(frame);
  }, [drawn, total]);
  return drawn;
}
