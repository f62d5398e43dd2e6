import { memo, useDeferredValue, useMemo } from "react";

import type { MapPin } from "../../store/rules/map-pins.ts";
import type { Size } from "../drawing/drawing.ts";
import { pinLooks, type PinLook, type SheetPart } from "./pin-looks.ts";
import { MapPinNode } from "./pin-marker.tsx";
import { usePinPopup } from "./pin-popup.tsx";

export interface MapPinsProps {
  pins: readonly MapPin[];
  /** As large as on the screen, or nearly so. */
  sheet: Size;
  /** What of it is near the window, unless it can be seen whole. */
  part?: SheetPart;
  /** Where pins can be chosen; null while none is. */
  selectedId?: string | null;
  /** The same function as long as it does the same, or every pin is drawn again. */
  onPick: (pin: MapPin) => void;
}

/** Of so few, every one is drawn in full. */
const MOST_IN_FULL = 250;
const NO_LOOKS: ReadonlyMap<string, PinLook> = new Map();

/** The pins of a map, over an element as large as its sheet. */
export const MapPins = memo(function MapPins({ pins, sheet, part, selectedId, onPick }: MapPinsProps) {
  const { popup, hover } = usePinPopup(pins);
  const isCrowded = pins.length > MOST_IN_FULL;
  const wanted = useMemo(
    () => (isCrowded ? pinLooks(pins, sheet, part) : NO_LOOKS),
    [isCrowded, pins, sheet, part],
  );
  // First all dots, then the marks: both at once would hold the window up.
  const looks = useDeferredValue(wanted, NO_LOOKS);
  return (
    <>
      {pins.map((pin) => (
        <MapPinNode
          key={pin.id}
          pin={pin}
          look={!isCrowded || pin.id === selectedId ? "named" : (looks.get(pin.id) ?? "dot")}
          isSelected={selectedId === undefined ? undefined : pin.id === selectedId}
          onPick={onPick}
          hover={hover}
        />
      ))}
      {popup}
    </>
  );
});
