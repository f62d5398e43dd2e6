import { normaliseColour } from "../../../common/themes.ts";
import type { ThemeToken } from "./themes-tokens.ts";

/** Colours as the page understands them: typed ones, and what a theme's variables hold now. */

const twoDigits = (value: number) =>
  Math.round(Math.min(255, Math.max(0, value)))
    .toString(16)
    .padStart(2, "0");

let surface: CanvasRenderingContext2D | null | undefined;

/** Lets the page itself read the colour, so that names and functions are understood as well. */
export function toHexColour(colour: string): string {
  surface ??= document.createElement("canvas").getContext("2d");
  if (!surface) return "#000000";
  surface.fillStyle = "#000000";
  surface.fillStyle = colour;
  const reading = String(surface.fillStyle);
  if (reading.startsWith("#")) return reading.toLowerCase();
  const numbers = /^rgba?\(([^()]+)\)$/
    .exec(reading)?.[1]
    ?.split(/[\s,/]+/)
    .map(Number);
  if (!numbers || numbers.length < 3) return "#000000";
  const [alpha = 1] = numbers.slice(3);
  return `#${numbers.slice(0, 3).map(twoDigits).join("")}${alpha < 1 ? twoDigits(alpha * 255) : ""}`;
}

/** A colour as people type or paste it, "ff8800" and "orange" too; undefined for what is none. */
export function readTypedColour(typed: string): string | undefined {
  const text = typed.trim().toLowerCase();
  const hex = normaliseColour(text) ?? normaliseColour(`#${text}`);
  if (hex) return hex;
  const read = toHexColour(text);
  // Black is also what the page makes of a text that it cannot read.
  return read === "#000000" && text !== "black" ? undefined : read;
}

const probes = new WeakMap<Element, HTMLElement>();

export function readTokenValue(element: HTMLElement, { variable, kind }: ThemeToken): string {
  const held = getComputedStyle(element).getPropertyValue(variable);
  if (kind === "rgb") {
    const channels = held.split(",").map((text) => Number.parseInt(text, 10) || 0);
    return `#${[0, 1, 2].map((at) => twoDigits(channels[at] ?? 0)).join("")}`;
  }
  if (kind === "grain") {
    const rows = /values=['"]0 0 0 0 ([\d.]+) 0 0 0 0 ([\d.]+) 0 0 0 0 ([\d.]+) 0 0 0 ([\d.]+) 0['"]/.exec(
      held,
    );
    return rows
      ? `#${rows
          .slice(1)
          .map((share) => twoDigits(Number(share) * 255))
          .join("")}`
      : "#d9c79e0f";
  }
  let probe = probes.get(element);
  if (!probe) {
    probe = document.createElement("span");
    probe.hidden = true;
    // A contrast theme would answer its own colour for every one.
    probe.style.setProperty("forced-color-adjust", "none");
    probes.set(element, probe);
  }
  if (probe.parentElement !== element) element.append(probe);
  probe.style.color = `var(${variable})`;
  return toHexColour(getComputedStyle(probe).color);
}
