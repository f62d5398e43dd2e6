/** A picture as plain data, and its text. */
import { escapeMarkup } from "../../../common/markup-text.ts";
import { formatMapNumber, type Size } from "../drawing/drawing.ts";

export const SVG_NAMESPACE = "http://www.w3.org/2000/svg";

export interface SvgElement {
  tag: string;
  /**
   * Values are text already, in the order they were given. paintItem relies on the list to append
   * its dates.
   */
  attributes: readonly (readonly [name: string, value: string])[];
  children: readonly (SvgElement | string)[];
}

export type Attributes = Record<string, string | number | false | undefined>;

/** Attributes and children that are false or absent are left out. */
export function element(
  tag: string,
  attributes: Attributes,
  children: readonly (SvgElement | string | false | undefined)[] = [],
): SvgElement {
  // Only false and undefined are dropped, so 0 and empty text remain. Numbers are formatted here,
  // which lets callers pass them raw.
  return {
    tag,
    attributes: Object.entries(attributes).flatMap(([name, value]) =>
      value === undefined || value === false
        ? []
        : [[name, typeof value === "number" ? formatMapNumber(value) : value] as const],
    ),
    children: children.filter((child) => child !== false && child !== undefined),
  };
}

/**
 * Calls itself for nested elements, two spaces deeper each time. Attribute values and text are
 * escaped here and not before, or they would be escaped twice.
 */
export function serialiseSvgElement({ tag, attributes, children }: SvgElement, indent: string): string {
  const start = `${indent}<${tag}${attributes.map(([name, value]) => ` ${name}="${escapeMarkup(value)}"`).join("")}`;
  // Has to come before the next test, which is also true of an empty list.
  if (children.length === 0) return `${start}/>`;
  // Text stays on the line of its tags, so that no indentation becomes part of a label.
  if (children.every((child) => typeof child === "string"))
    return `${start}>${escapeMarkup(children.join(""))}</${tag}>`;
  const inner = `${indent}  `;
  const lines = children.map((child) =>
    typeof child === "string" ? inner + escapeMarkup(child) : serialiseSvgElement(child, inner),
  );
  return [`${start}>`, ...lines, `${indent}</${tag}>`].join("\n");
}

/**
 * The view box equals the size, so one unit of the drawing is one pixel until the picture is
 * resized.
 */
export function sheetAttributes(sheet: Size): string {
  const [width, height] = [sheet.width, sheet.height].map(formatMapNumber);
  return `width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"`;
}
