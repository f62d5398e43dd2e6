/*
 * Turns a token's shape and colour into an inline style: a fixed 26-pixel box whose background
 * goes through `plainColour` first, with the outline for its shape spread on top.
 */
import type { CSSProperties } from "react";

import type { TokenShape } from "../../../common/campaign/proving-ground/session.ts";

/**
 * Used by circle and square alone, as a clip path would cut a border off along slanted edges.
 */
const BORDER = "2px solid rgb(255 255 255 / 85%)";
const OUTLINES: Record<TokenShape, CSSProperties> = {
  circle: { borderRadius: "50%", border: BORDER },
  square: { borderRadius: 3, border: BORDER },
  triangle: { clipPath: "polygon(50% 0, 100% 100%, 0 100%)" },
  diamond: { clipPath: "polygon(50% 0, 100% 50%, 50% 100%, 0 50%)" },
};

/** The text may be a stranger's, and a style can name an address. */
export const plainColour = (colour: string): string =>
  /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/]+\))$/i.test(colour) ? colour : "#9aa0a6";

export function tokenGlyphStyle(shape: TokenShape, colour: string): CSSProperties {
  return {
    width: 26,
    height: 26,
    backgroundColor: plainColour(colour),
    boxShadow: "0 1px 3px rgb(0 0 0 / 45%)",
    ...OUTLINES[shape],
  };
}
