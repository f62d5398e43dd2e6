/*
 * Draws one map pin as a button placed by percentages over its sheet, and offers the list of icons
 * to choose from. The look that MapPins hands down decides how much is inside the button: nothing
 * for a dot, the drop with its picture or glyph for a mark, and the label as well when named. Both
 * the pins and the picker take their glyphs from one table, so a choice looks the same in either
 * place.
 */
import { memo, type CSSProperties } from "react";

import { useEntryWords } from "../../graphs/editor/entry-words.ts";
import { MAP_PIN_ICONS, type MapPin, type MapPinIcon } from "../../store/rules/map-pins.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Icon, type IconName } from "../../widgets/icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { colourOr, INK } from "../drawing/drawing.ts";
import { pictureAddress } from "../files/world-pictures.ts";
import { contrastColour, TEARDROP } from "../picture/paint-pins.ts";
import type { PinLook } from "./pin-looks.ts";
import type { PinHover } from "./pin-popup.tsx";

/**
 * The Record type demands a glyph for every MapPinIcon, so a new kind of pin does not compile
 * until it has one here.
 */
const GLYPHS: Record<MapPinIcon, IconName> = {
  city: "building-2",
  town: "houses",
  village: "house",
  castle: "castle",
  tower: "chess-rook",
  temple: "church",
  port: "anchor",
  ruins: "landmark",
  cave: "door-open",
  mine: "pickaxe",
  camp: "tent",
  forest: "trees",
  mountain: "mountain",
  water: "waves",
  battle: "flag",
  danger: "skull",
  treasure: "gem",
  quest: "signpost",
  custom: "star",
};

function PinMarker({ glyph, picture }: { glyph: IconName; picture: string | undefined }) {
  return (
    <>
      <svg className="hvk-pin__drop" viewBox="0 0 24 32" aria-hidden>
        <path d={TEARDROP} />
      </svg>
      {picture ? <img src={picture} alt="" draggable={false} /> : <Icon name={glyph} />}
    </>
  );
}

export interface MapPinNodeProps {
  pin: MapPin;
  look: PinLook;
  /**
   * Undefined leaves aria-pressed off altogether, which makes it a plain button; false would
   * announce a toggle that is not pressed.
   */
  isSelected: boolean | undefined;
  onPick: (pin: MapPin) => void;
  /**
   * These handlers find their pin through the button's data-pin attribute, so that attribute must
   * hold the pin's id.
   */
  hover: PinHover;
}

/**
 * Thousands of these can stand on one map. The memo only spares them while pin, onPick and hover
 * keep their identity between renders.
 */
export const MapPinNode = memo(function MapPinNode(props: MapPinNodeProps) {
  const { pin, look, isSelected, onPick, hover } = props;
  const label = useEntryWords().spoken(pin.label);
  const picture = pictureAddress(pin.icon_image, useSpoilerThreshold());
  const kind = humanizeLabel(pin.icon);
  // The contrast colour is worked out from this result, not from pin.color, so a pin that falls
  // back to INK still gets a fitting one.
  const fill = colourOr(pin.color, INK);
  const style = {
    left: `${pin.position.x * 100}%`,
    top: `${pin.position.y * 100}%`,
    "--pin": fill,
    "--pin-contrast": contrastColour(fill),
  } as CSSProperties;
  return (
    <button
      type="button"
      className="hvk-pin"
      style={style}
      title={kind}
      aria-label={label || kind}
      aria-pressed={isSelected}
      data-pin={pin.id}
      data-look={look}
      onClick={() => onPick(pin)}
      {...hover}
    >
      {look !== "dot" && <PinMarker glyph={GLYPHS[pin.icon]} picture={picture} />}
      {label && look === "named" && <span className="hvk-pin__label hvk-clip">{label}</span>}
    </button>
  );
});

export function PinIconPicker({
  value,
  onChange,
}: {
  value: MapPinIcon;
  onChange: (icon: MapPinIcon) => void;
}) {
  return (
    <div className="hvk-stack">
      <h3 className="hvk-field__label">Icon</h3>
      <div className="map-pin-icons">
        {MAP_PIN_ICONS.map((icon) => (
          <button
            key={icon}
            type="button"
            title={humanizeLabel(icon)}
            aria-pressed={icon === value}
            onClick={() => onChange(icon)}
          >
            <Icon name={GLYPHS[icon]} size={20} />
            {humanizeLabel(icon)}
          </button>
        ))}
      </div>
    </div>
  );
}
