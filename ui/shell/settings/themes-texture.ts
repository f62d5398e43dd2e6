import type { ThemeTexture } from "../../../common/themes.ts";

/** The pictures of noise and outlines that lie under a page or over a banner, made as text. */

export interface PageTexture {
  image: string;
  size: string;
  repeat: string;
  position: string;
}

type Channels = readonly [red: number, green: number, blue: number];
const plainPage: PageTexture = { image: "none", size: "auto", repeat: "repeat", position: "0 0" };
const inkOfOldPaper: Channels = [36, 22, 8];

/** At most three decimals, so that the pictures stay short. */
const short = (value: number) => String(Math.round(value * 1000) / 1000);

/** An SVG as an address that a style sheet can hold. */
function svgUrl(width: number, height: number, content: string): string {
  const svg = `<svg xmlns='http://www.w3.org/2000/svg' width='${width}' height='${height}'>${content}</svg>`;
  return `url("data:image/svg+xml;utf8,${svg.replaceAll("%", "%25").replaceAll("#", "%23")}")`;
}

/** The tint that a style variable holds, "238, 219, 184"; the ink of old paper when it holds no three numbers. */
export function tintChannels(text: string): readonly number[] {
  return text.split(",").map((channel) => Number.parseFloat(channel));
}

const isChannels = (tint: readonly number[]): tint is Channels =>
  tint.length === 3 && tint.every(Number.isFinite);

export function textureBackground(texture: ThemeTexture | undefined, given: readonly number[]): PageTexture {
  if (!texture || texture.kind === "none" || texture.strength <= 0) return plainPage;
  const tint: Channels = isChannels(given) ? given : inkOfOldPaper;
  const n = texture.strength / 50;
  const ink = (opacity: number) => `rgba(${tint.join(",")},${short(opacity * n)})`;
  const outline = (path: string, opacity: number) => `<path d='${path}' fill='${ink(opacity)}'/>`;

  const everywhere = (width: number, height: number, content: string): PageTexture => ({
    image: svgUrl(width, height, content),
    size: `${width}px ${height}px`,
    repeat: "repeat",
    position: "0 0",
  });
  const alongTheBottom = (width: number, height: number, content: string): PageTexture => ({
    ...everywhere(width, height, content),
    repeat: "repeat-x",
    position: "0 100%",
  });

  switch (texture.kind) {
    case "paper": {
      const [red, green, blue] = tint;
      const pulp: Channels = [
        Math.round((red + 150) / 2),
        Math.round((green + 100) / 2),
        Math.round((blue + 30) / 2),
      ];
      const stains = noiseFilter("s", "0.005", 3, 7, pulp, 0.7 * n, 0.29 * n);
      return everywhere(560, 560, stains + noiseFilter("f", "0.8", 2, 3, pulp, 0.16 * n, 0));
    }
    case "stone": {
      const mottling = noiseFilter("m", "0.018", 4, 11, tint, 0.55 * n, 0.24 * n);
      return everywhere(420, 420, mottling + noiseFilter("p", "1.1", 1, 19, tint, 0.08 * n, 0));
    }
    case "wood":
      return everywhere(640, 320, noiseFilter("g", "0.0016 0.035", 3, 5, tint, 0.45 * n, 0.19 * n));
    case "trees": {
      const far = outline(treeLinePath(900, 220, 3, 90, 200, 26), 0.05);
      return alongTheBottom(900, 220, far + outline(treeLinePath(900, 220, 8, 50, 120, 30), 0.07));
    }
    case "mountains": {
      const far = outline(ridgePath(1400, 300, 4, 60, 220, 5), 0.045);
      return alongTheBottom(1400, 300, far + outline(ridgePath(1400, 300, 9, 20, 140, 7), 0.065));
    }
    default:
      return texture.kind satisfies never;
  }
}

/** Noise in one colour; its opacity is the noise's own times `slope`, less `offset`. */
function noiseFilter(
  id: string,
  frequency: string,
  octaves: number,
  seed: number,
  colour: Channels,
  slope: number,
  offset: number,
): string {
  const rows = colour.map((channel) => `0 0 0 0 ${short(channel / 255)}`).join(" ");
  return (
    `<filter id='${id}' x='0' y='0' width='100%' height='100%'>` +
    `<feTurbulence type='fractalNoise' baseFrequency='${frequency}' numOctaves='${octaves}' seed='${seed}' stitchTiles='stitch'/>` +
    `<feColorMatrix values='${rows} 0 0 0 ${short(slope)} ${short(-offset)}'/></filter>` +
    `<rect width='100%' height='100%' filter='url(#${id})'/>`
  );
}

/** The same numbers from 0 to 1 for the same seed, on every computer. */
function seededNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** A row of firs. None crosses the right edge, so that the tiles join. */
export function treeLinePath(
  width: number,
  height: number,
  seed: number,
  least: number,
  greatest: number,
  gap: number,
): string {
  const next = seededNumbers(seed);
  /** Half of a tree from the ground to its top: distance from the trunk, and depth below the top. */
  const boughs = [
    [0.55, 0.62],
    [0.8, 0.64],
    [0.35, 0.32],
    [0.58, 0.34],
  ] as const;
  let path = `M0 ${short(height)}`;
  for (let position = 0; position < width - gap;) {
    const tall = least + next() * (greatest - least);
    const half = tall * (0.18 + next() * 0.06);
    const trunk = position + half + next() * gap * 0.5;
    if (trunk + half > width) break;
    const top = height - tall;
    const point = (across: number, down: number) => {
      path += `L${short(trunk + across * half)} ${short(top + down * tall)}`;
    };
    point(-1, 1);
    for (const [across, down] of boughs) point(-across, down);
    point(0, 0);
    for (const [across, down] of boughs.toReversed()) point(across, down);
    point(1, 1);
    position = trunk + half * (0.4 + next() * 0.7);
  }
  return `${path}L${short(width)} ${short(height)}Z`;
}

/** Peaks between two heights above the ground, with a shoulder on each side. Both ends meet at one height. */
function ridgePath(
  width: number,
  height: number,
  seed: number,
  least: number,
  greatest: number,
  peaks: number,
): string {
  const next = seededNumbers(seed);
  const stride = width / peaks;
  const saddle = height - least;
  let path = `M0 ${short(height)}L0 ${short(saddle)}`;
  for (let peak = 0; peak < peaks; peak += 1) {
    const top = height - (least + (0.45 + next() * 0.55) * (greatest - least));
    const at = (peak + 0.35 + next() * 0.3) * stride;
    const point = (x: number, share: number) => {
      path += `L${short(x)} ${short(saddle + (top - saddle) * share)}`;
    };
    point(at - stride * 0.2, 0.4 + next() * 0.15);
    point(at - stride * 0.13, 0.5 + next() * 0.1);
    point(at, 1);
    point(at + stride * 0.1, 0.66 + next() * 0.1);
    point(at + stride * 0.2, 0.35 + next() * 0.2);
    point((peak + 1) * stride, 0);
  }
  return `${path}L${short(width)} ${short(height)}Z`;
}

/** Fine noise over banners. Six digits give it the usual faintness, eight set their own. */
export function grainImage(colour: string): string {
  const channel = (at: number) => Number.parseInt(colour.slice(at, at + 2), 16) / 255;
  const [red, green, blue] = [channel(1), channel(3), channel(5)].map((value) => value.toFixed(3));
  const alpha = (colour.length > 7 ? channel(7) : 0.06).toFixed(3);
  const matrix = `0 0 0 0 ${red} 0 0 0 0 ${green} 0 0 0 0 ${blue} 0 0 0 ${alpha} 0`;
  return svgUrl(
    220,
    220,
    "<filter id='n'><feTurbulence type='fractalNoise' baseFrequency='0.9' numOctaves='2' stitchTiles='stitch'/>" +
      `<feColorMatrix values='${matrix}'/></filter><rect width='100%' height='100%' filter='url(#n)'/>`,
  );
}
