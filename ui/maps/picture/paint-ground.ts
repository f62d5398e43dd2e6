/** The ground of the sheet: paper with its stains, a flat colour, or the map's picture. */
import {
  channelsOf,
  colourOr,
  FILL,
  FLAT_COLOUR,
  formatMapNumber,
  PAPER,
  type MapDrawing,
} from "../drawing/drawing.ts";
import { element, type SvgElement } from "./svg-element.ts";

/** As wide as a new map's sheet, on which the stains would else repeat like a wallpaper. */
const TILE = { width: 2000, height: 2000 };
/**
 * Factors for red, green and blue that darken the paper to its stain, blue the most. A channel of
 * 200 in all three gives 124, 98 and 58.
 */
const STAIN = [0.62, 0.49, 0.29];

/**
 * paintBase fills the sheet with the pattern and the gradient by these ids, so a paper base needs
 * these definitions in the same picture.
 */
export function paperDefs(paper: string): SvgElement[] {
  const tone = channelsOf(paper).map((channel, place) => Math.round(channel * (STAIN[place] ?? 1)));
  // A matrix row that ignores the noise and gives one fixed value from 0 to 1: 124 becomes about
  // 0.486. The noise thus varies how dense the stain is, not its hue.
  const toneRows = tone.map((channel) => `0 0 0 0 ${formatMapNumber(channel / 255)}`);
  // alpha ends the matrix's last row: a factor for the noise's own alpha, then an offset. With
  // "0.42 -0.2", noise below about 0.48 stays clear and full noise reaches 0.22. Without sRGB the
  // filter would read the tone as linear light and show it paler.
  const noise = (id: string, baseFrequency: number, numOctaves: number, seed: number, alpha: string) =>
    element(
      "filter",
      { id, x: 0, y: 0, width: "100%", height: "100%", "color-interpolation-filters": "sRGB" },
      [
        element("feTurbulence", {
          type: "fractalNoise",
          baseFrequency,
          numOctaves,
          seed,
          stitchTiles: "stitch",
        }),
        element("feColorMatrix", { values: [...toneRows, `0 0 0 ${alpha}`].join("  ") }),
      ],
    );
  const stop = (offset: string, opacity: number) =>
    element("stop", { offset, "stop-color": `rgb(${tone.join(",")})`, "stop-opacity": opacity });
  // The two filtered rects need no fill, since the noise replaces whatever they would draw. They
  // merely mark out the tile.
  return [
    noise("tavro-paper-stain", 0.005, 3, 7, "0.42 -0.2"),
    noise("tavro-paper-fibre", 0.9, 2, 3, "0.1 -0"),
    element("pattern", { id: "tavro-paper", patternUnits: "userSpaceOnUse", ...TILE }, [
      element("rect", { ...TILE, fill: paper }),
      element("rect", { ...TILE, filter: "url(#tavro-paper-stain)" }),
      element("rect", { ...TILE, filter: "url(#tavro-paper-fibre)" }),
    ]),
    element("radialGradient", { id: "tavro-paper-edge", cx: "50%", cy: "50%", r: "72%" }, [
      stop("60%", 0),
      stop("100%", 0.18),
    ]),
  ];
}

export function paintBase(
  { base, width, height }: Pick<MapDrawing, "base" | "width" | "height">,
  imageHref: string | undefined,
): SvgElement[] {
  const sheet = { x: 0, y: 0, width, height };
  const filled = (fill: string, mark?: string) =>
    element("rect", { ...sheet, fill, "data-tavro-base": mark });
  switch (base.kind) {
    case "paper":
      // Flat colour, then the stained tile, then the darker edge. Only the first rect carries the
      // mark, as an undefined mark is left out.
      return [
        filled(colourOr(base.colour, PAPER), "paper"),
        filled("url(#tavro-paper)"),
        filled("url(#tavro-paper-edge)"),
      ];
    case "colour":
      return [filled(colourOr(base.colour, FLAT_COLOUR), "colour")];
    case "image":
      // The picture is stretched to the sheet's exact size. With no address, or an empty one, a
      // plain rect marked "image-missing" takes its place.
      return [
        imageHref
          ? element("image", {
              ...sheet,
              href: imageHref,
              preserveAspectRatio: "none",
              "data-tavro-base": "image",
            })
          : filled(FILL, "image-missing"),
      ];
  }
}
