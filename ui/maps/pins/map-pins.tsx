import { memo, useEffect, useMemo, useState } from "react";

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
  /** A card would lie over the place where somebody draws, and take the next press there to its entry. */
  hasCards?: boolean;
}

/** Of so few, every one is drawn in full. */
const MOST_IN_FULL = 250;
const IN_A_FRAME = 500;
const NO_LOOKS: ReadonlyMap<string, PinLook> = new Map();

/** The pins of a map, over an element as large as its sheet. */
export const MapPins = memo(function MapPins(props: MapPinsProps) {
  const { pins, sheet, part, selectedId, onPick, hasCards = true } = props;
  const { popup, hover } = usePinPopup(pins);
  const isCrowded = pins.length > MOST_IN_FULL;
  // First the map, then the dots, then the marks in their places: all at once would hold the window up.
  const portions = Math.ceil(pins.length / IN_A_FRAME);
  const step = useSteps(2 * portions);
  const hasMarks = isCrowded && step > portions;
  const looks = useMemo(
    () => (hasMarks ? pinLooks(pins, sheet, part) : NO_LOOKS),
    [hasMarks, pins, sheet, part],
  );
  const drawn = isCrowded ? pins.slice(0, step * IN_A_FRAME) : pins;
  const inFull = (step - portions) * IN_A_FRAME;
  return (
    <>
      {drawn.map((pin, place) => (
        <MapPinNode
          key={pin.id}
          pin={pin}
          look={
            !isCrowded || pin.id === selectedId ? "named" : (place < inFull && looks.get(pin.id)) || "dot"
          }
          isSelected={selectedId === undefined ? undefined : pin.id === selectedId}
          onPick={onPick}
          hover={hover}
        />
      ))}
      {hasCards && popup}
    </>
  );
});

/** Counts up to `last`, one in each frame. */
function useSteps(last: number): number {
  const [step, setStep] = useState(0);
  useEffect(() => {
    if (step >= last) return;
    const frame = requestAnimationFrame(() => setStep(step + 1));
    return () => cancelAnimationFrame(frame);
  }, [step, last]);
  return step;
}
