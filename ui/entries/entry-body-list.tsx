import type { ReactElement, ReactNode } from "react";

import type { MarkdownList } from "./entry-body-blocks.ts";

/** A list with the lists inside its items; `draw` draws the text of one. */
export function drawList(
  { kind: List, start, items }: MarkdownList,
  draw: (text: string) => ReactNode,
  attributes: { key?: number; "data-testid"?: string } = {},
): ReactElement {
  const { key, ...others } = attributes;
  return (
    <List key={key} {...others} {...(start !== undefined && { start })}>
      {items.map(({ text, lists }, place) => (
        <li key={place}>
          {draw(text)}
          {lists.map((inner, index) => drawList(inner, draw, { key: index }))}
        </li>
      ))}
    </List>
  );
}
