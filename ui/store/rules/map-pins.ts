/** The points that a map entry marks on its picture, and how stored ones are read. */

import { isFilledText, isFiniteNumber, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { asText, kindOf } from "./stored-values.ts";

/** Maps hold these words: a new icon joins the list, and none leaves it. */
export const MAP_PIN_ICONS = [
  "city",
  "town",
  "village",
  "castle",
  "tower",
  "temple",
  "port",
  "ruins",
  "cave",
  "mine",
  "camp",
  "forest",
  "mountain",
  "water",
  "battle",
  "danger",
  "treasure",
  "quest",
  "custom",
] as const;
export type MapPinIcon = (typeof MAP_PIN_ICONS)[number];

export interface MapPin {
  id: string;
  label: string;
  icon: MapPinIcon;
  /** The id of the entry the pin stands for; empty for none. */
  linked_entry: string;
  linked_entries?: string[];
  /** Fractions of the picture's width and height. */
  position: { x: number; y: number };
  notes?: string;
  color?: string;
  /** A picture shown in the marker in place of the icon. */
  icon_image?: string;
}

export interface SalvagedMapPins {
  pins: MapPin[];
  /** One sentence for each part that was dropped, mended or ignored. */
  warnings: string[];
}

export function salvageMapPins(stored: unknown): SalvagedMapPins {
  const warnings: string[] = [];
  const pins: MapPin[] = [];
  if (stored !== undefined && stored !== null && !Array.isArray(stored)) {
    warnings.push(`pins is not an array, expected list, got ${kindOf(stored)}`);
  }
  const keptIds = new Set<string>();
  listOrNone(stored).forEach((raw, index) => {
    const pin = salvageMapPin(raw, index, keptIds, warnings);
    if (!pin) return;
    keptIds.add(pin.id);
    pins.push(pin);
  });
  return { pins, warnings };
}

/** Reads one pin, or answers null; adds to `warnings` what was wrong with it. */
export function salvageMapPin(
  raw: unknown,
  index: number,
  keptIds: ReadonlySet<string>,
  warnings: string[],
): MapPin | null {
  function warn(problem: string): null {
    warnings.push(`pins[${index}] ${problem}`);
    return null;
  }
  if (!isMapping(raw)) return warn("is not an object, dropped");
  const { id, position, notes, color, icon_image } = raw;
  const label = raw["label"] ?? "";
  const linkedEntry = raw["linked_entry"] ?? "";
  const linkedEntries = raw["linked_entries"] ?? undefined;
  if (!isFilledText(id)) return warn("missing valid id, dropped");
  if (keptIds.has(id)) return warn(`id "${id}" duplicates an earlier pin, dropped (first wins)`);

  const named = `(id "${id}")`;
  if (typeof label !== "string") return warn(`${named} label is not a string, dropped`);
  if (typeof linkedEntry !== "string") return warn(`${named} linked_entry is not a string, dropped`);
  let icon = MAP_PIN_ICONS.find((known) => known === raw["icon"]);
  if (!icon) {
    icon = "custom";
    const known = MAP_PIN_ICONS.join(" / ");
    warn(`${named} icon "${asText(raw["icon"])}" is not one of ${known}, coerced to "custom"`);
  }
  if (!isMapping(position)) return warn(`${named} missing position, dropped`);
  const { x, y } = position;
  if (!isFiniteNumber(x)) return warn(`${named} position.x is not a finite number, dropped`);
  if (!isFiniteNumber(y)) return warn(`${named} position.y is not a finite number, dropped`);
  const inside = { x: clampToSheet(x), y: clampToSheet(y) };
  if (inside.x !== x || inside.y !== y) {
    warn(`${named} position (${x}, ${y}) out of bounds [0, 1], clamped to (${inside.x}, ${inside.y})`);
  }
  const hasList = Array.isArray(linkedEntries);
  if (linkedEntries !== undefined && !hasList) warn(`${named} linked_entries is not a list, ignored`);

  return {
    id,
    label,
    icon,
    ...(hasList ? normaliseMapLinks(linkedEntry, linkedEntries) : { linked_entry: linkedEntry }),
    position: inside,
    ...(isFilledText(notes) && { notes }),
    ...(isFilledText(color) && { color }),
    ...(isFilledText(icon_image) && { icon_image }),
  };
}

function clampToSheet(fraction: number): number {
  return Math.min(1, Math.max(0, fraction));
}

/** The links of a thing on a map: its list without what names no entry, and the first of them as the main one. */
function normaliseMapLinks(
  linkedEntry: string,
  linkedEntries: readonly unknown[],
): { linked_entry: string; linked_entries?: string[] } {
  const others = linkedEntries.filter(isFilledText);
  return {
    linked_entry: linkedEntry || (others[0] ?? ""),
    ...(others.length > 0 && { linked_entries: others }),
  };
}
