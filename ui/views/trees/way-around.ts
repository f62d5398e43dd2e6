/** Leads a line between two cards around all others: behind a third one it would read as a tie to that. */
import type { TreePosition } from "../../../common/tree-layouts.ts";
import { ENTRY_NODE } from "./nudge.ts";

/** Half of the gap between two cards, sideways and from row to row. */
const BESIDE = 14;
const BETWEEN_ROWS = 18;
const { width, height } = ENTRY_NODE;

/** The bends of the line; none where the straight one is free. Cards are known by their top left corners. */
export function wayAround(
  from: TreePosition,
  to: TreePosition,
  cards: readonly TreePosition[],
): readonly TreePosition[] {
  const others = cards.filter((card) => !isSame(card, from) && !isSame(card, to));
  const [start, end] = [middleOf(from), middleOf(to)];
  const inTheWay = others.filter((card) => isCrossed(card, start, end));
  if (inTheWay.length === 0) return [];

  const above = { x: 0, y: Math.min(from.y, to.y) - BETWEEN_ROWS };
  const below = { x: 0, y: Math.max(from.y, to.y) + height + BETWEEN_ROWS };
  const ways =
    Math.abs(from.y - to.y) < height
      ? [above, below].map(({ y }) => [
          { x: start.x, y },
          { x: end.x, y },
        ])
      : [from, to, ...inTheWay]
          .flatMap(({ x }) => [x - BESIDE, x + width + BESIDE])
          .map((x) => {
            const isDown = from.y < to.y;
            const leaving = isDown ? from.y + height + BETWEEN_ROWS : from.y - BETWEEN_ROWS;
            const arriving = isDown ? to.y - BETWEEN_ROWS : to.y + height + BETWEEN_ROWS;
            return [
              { x: start.x, y: leaving },
              { x, y: leaving },
              { x, y: arriving },
              { x: end.x, y: arriving },
            ];
          });
  const rated = ways.map((way) => {
    const points = [start, ...way, end];
    const pieces = points.slice(1).map((point, index) => [points[index]!, point] as const);
    const crossed = others.filter((card) => pieces.some(([one, other]) => isCrossed(card, one, other)));
    const length = pieces.reduce(
      (sum, [one, other]) => sum + Math.hypot(one.x - other.x, one.y - other.y),
      0,
    );
    return { way, crossed: crossed.length, length };
  });
  const [best] = rated.toSorted((one, other) => one.crossed - other.crossed || one.length - other.length);
  return best && best.crossed < inTheWay.length ? best.way : [];
}

const isSame = (one: TreePosition, other: TreePosition) => one.x === other.x && one.y === other.y;
const middleOf = ({ x, y }: TreePosition) => ({ x: x + width / 2, y: y + height / 2 });

/** Whether a straight line runs through a card: some part of it lies between the card's sides both ways. */
function isCrossed(card: TreePosition, from: TreePosition, to: TreePosition): boolean {
  let [first, last] = [0, 1];
  for (const [start, end, near, far] of [
    [from.x, to.x, card.x, card.x + width],
    [from.y, to.y, card.y, card.y + height],
  ] as const) {
    const way = end - start;
    if (way === 0) {
      if (start <= near || start >= far) return false;
      continue;
    }
    const [one, other] = [(near - start) / way, (far - start) / way];
    first = Math.max(first, Math.min(one, other));
    last = Math.min(last, Math.max(one, other));
  }
  return first < last;
}
