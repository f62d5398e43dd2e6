/** The built-in stamps, each drawn in a box of 100 by 100. Maps store their ids, so none is ever renamed. */
import stamps from "./stamps.json" with { type: "json" };
import { element, type SvgElement } from "./svg-element.ts";

export type Stamp = (typeof stamps)[number];
export const STAMPS: readonly Stamp[] = stamps;

export const stampById = (id: string): Stamp | undefined => STAMPS.find((stamp) => stamp.id === id);

/** A body is groups and paths and nothing else. Its bare parts take the colour of the paper. */
export function stampBody({ svg }: Stamp, paper: string): SvgElement[] {
  const open: SvgElement[][] = [[]];
  for (const [, closing, tag = "", attributes = ""] of svg
    .replace(/var\(--paper[^)]*\)/g, paper)
    .matchAll(/<(\/?)(g|path)([^>]*)>/g)) {
    if (closing) {
      open.pop();
      continue;
    }
    const children: SvgElement[] = [];
    const pairs = [...attributes.matchAll(/([\w-]+)="([^"]*)"/g)].map(
      ([, name = "", value]) => [name, value] as const,
    );
    open.at(-1)?.push({ ...element(tag, Object.fromEntries(pairs)), children });
    if (!attributes.endsWith("/")) open.push(children);
  }
  return open[0] ?? [];
}
