import { createElement, type ReactElement } from "react";

import type { SvgElement } from "./svg-element.ts";

const propertyOf = (name: string) =>
  name.startsWith("data-") ? name : name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());

/** A picture element on the screen. Titles stay behind: a region's name may be that of a hidden entry. */
export function shown({ tag, attributes, children }: SvgElement, key: string | number): ReactElement {
  const properties = Object.fromEntries(attributes.map(([name, value]) => [propertyOf(name), value]));
  const inner = children.map((child, place) =>
    typeof child === "string" ? child : child.tag !== "title" && shown(child, place),
  );
  return createElement(tag, { key, ...properties }, inner.length > 0 ? inner : undefined);
}
