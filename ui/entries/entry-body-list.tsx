/*
 * Turns a parsed list into elements, calling itself for a list inside an item and leaving the
 * drawing of words to the caller's function.
 */
import { Fragment, type ReactElement, type ReactNode } from "react";

import type { MarkdownList } from "./entry-body-blocks.ts";

/** A list with the lists inside its items; `draw` draws the text of one. */
export function drawList(
  { kind: List, start, items }: MarkdownList,
  draw: (text: string) => ReactNode,
  attributes: { key?: number; "data-testid"?: string } = {},
): ReactElement {
  // React warns about a key that arrives in a spread, so it is passed by name.
  const { key, ...others } = attributes;
  return (
    <List key={key} {...others} {...(start !== undefined && { start })}>
      {items.map((parts, place) => (
        <li key={place}>
          {parts.map((part, index) =>
            typeof part === "string" ? (
              <Fragment key={index}>{draw(part)}</Fragment>
            ) : (
              drawList(part, draw, { key: index })
            ),
          )}
        </li>
      ))}
    </List>
  );
}
