/** The board and the cards in words, since the referee sees no picture. */
import type {
  BoardRegion,
  BoardPiece,
  ProvingGroundCard,
  TablePieces,
} from "../../../common/campaign/proving-ground/session.ts";
import { counted, inWords } from "../../../common/display-words.ts";

/**
 * Distances are shares of the board, from 0 to 1, not pixels.
 */
const NEAR = 0.12;
const EDGE = 0.08;
const AREAS = [
  ["upper left", "upper middle", "upper right"],
  ["middle left", "centre", "middle right"],
  ["lower left", "lower middle", "lower right"],
] as const;

/**
 * Parts that have nothing to say come out falsy and are filtered away, so with neither board nor
 * cards the digest is an empty string.
 */
export function buildBoardDigest({ board, cards = [] }: TablePieces): string {
  const { tokens = [], regions = [] } = board ?? {};
  const section = (head: string, lines: string[]) =>
    lines.length > 0 && [`${head} (${lines.length})`, ...lines.map((line) => `- ${line}`)].join("\n");
  return [
    board &&
      `BOARD\nA board is in play, with ${counted(regions.length, "marked region")} and ${counted(tokens.length, "token")}.`,
    section("REGIONS", regions.map(describeRegion)),
    section(
      "TOKENS",
      tokens.map((token) => describeToken(token, regions, tokens)),
    ),
    section("CARDS", cards.map(describeCard)),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * `token` must be the very object held in `tokens`, or it would be found as its own neighbour. A
 * circle named Mira at x 0.05, y 0.5, with no region or neighbour, reads: "Mira" (a circle) stands
 * in the middle left of the board, close to the left edge.
 */
export function describeToken(
  token: BoardPiece,
  regions: readonly BoardRegion[],
  tokens: readonly BoardPiece[],
): string {
  const { x, y } = token;
  const opening = `${nameOf(token.label, "token")} (a ${token.shape})`;
  // Has to come before the comparisons below: NaN fails both tests in `areaAt` and would be told
  // as the lower right.
  if (!Number.isFinite(x) || !Number.isFinite(y)) return `${opening} has no recorded position.`;
  // Borders count as inside, and where regions overlap the token is in all of them.
  const within = regions
    .filter(
      (region) => x >= region.x && x <= region.x + region.w && y >= region.y && y <= region.y + region.h,
    )
    .map(({ label }) => nameOf(label, "region"));
  // The first match wins, in the order written, so a token at x 0.05, y 0.02 is close to the left
  // edge and the top goes unsaid.
  const edge = Object.entries({ left: x, right: 1 - x, top: y, bottom: 1 - y }).find(
    ([, gap]) => gap <= EDGE,
  );
  // Takes the first token in list order within reach, not the nearest. Comparing objects rather
  // than ids keeps a neighbour with a repeated id.
  const neighbour = tokens.find((other) => other !== token && Math.hypot(other.x - x, other.y - y) <= NEAR);
  const parts = [
    within.length > 0 ? `stands in ${inWords(within)}, in ${areaAt(x, y)}` : `stands in ${areaAt(x, y)}`,
    edge && `close to the ${edge[0]} edge`,
    neighbour && `and sits near ${nameOf(neighbour.label, "token")}`,
  ];
  return `${opening} ${parts.filter(Boolean).join(", ")}.`;
}

const nameOf = (label: string, kind: string) => (label.trim() ? `"${label.trim()}"` : `an unnamed ${kind}`);

/**
 * An exact third belongs to the next area, and anything past the board's far side falls in the
 * last one.
 */
function areaAt(x: number, y: number): string {
  const third = (fraction: number) => (fraction < 1 / 3 ? 0 : fraction < 2 / 3 ? 1 : 2);
  return `the ${AREAS[third(y)][third(x)]} of the board`;
}

/**
 * Placed by its middle, not its corner. A region of 0.3 by 0.3 covers 9%, and a tiny one is
 * rounded up to 1% rather than told as 0%.
 */
function describeRegion({ label, x, y, w, h }: BoardRegion): string {
  const share = Math.max(1, Math.round(w * h * 100));
  return `${nameOf(label, "region")} lies in ${areaAt(x + w / 2, y + h / 2)} and covers about ${share}% of it.`;
}

/**
 * A row of "Uses" and "2" reads "Uses: 2". A row with one side filled gives just that side, and an
 * empty row drops out.
 */
function describeCard({ title, values, description }: ProvingGroundCard): string {
  const rows = values.map(({ label, value }) => [label, value].filter(Boolean).join(": "));
  return [nameOf(title, "card"), ...rows, description].filter(Boolean).join("; ");
}
