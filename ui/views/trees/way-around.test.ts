/*
 * Checks `wayAround` on a full grid of twenty cards: where it bends a line and where not, and that
 * no bent line touches a third card. The second test walks along the lines itself instead of
 * relying on the module's own crossing check.
 */
import { expect, test } from "vitest";

import { ENTRY_NODE } from "./nudge.ts";
import { wayAround } from "./way-around.ts";

/** In rows as the tree places them. */
const card = (column: number, row: number) => ({
  x: column * (ENTRY_NODE.width + 28),
  y: row * (ENTRY_NODE.height + 84),
});
const cards = [0, 1, 2, 3].flatMap((row) => [0, 1, 2, 3, 4].map((column) => card(column, row)));

test("neighbours are joined straight, and others around whoever stands between them", () => {
  expect(wayAround(card(0, 0), card(1, 0), cards)).toEqual([]);
  expect(wayAround(card(0, 0), card(0, 1), cards)).toEqual([]);
  const above = ENTRY_NODE.width / 2;
  // Above and below are equally long and equally free here; the sort is stable, so the first,
  // above, wins.
  expect(wayAround(card(0, 1), card(2, 1), cards)).toEqual([
    { x: above, y: card(0, 1).y - 18 },
    { x: card(2, 1).x + above, y: card(0, 1).y - 18 },
  ]);
});

test("no line of a full tree runs behind a third card", () => {
  const isInside = ({ x, y }: { x: number; y: number }, box: { x: number; y: number }) =>
    x > box.x && x < box.x + ENTRY_NODE.width && y > box.y && y < box.y + ENTRY_NODE.height;
  const middle = ({ x, y }: { x: number; y: number }) => ({
    x: x + ENTRY_NODE.width / 2,
    y: y + ENTRY_NODE.height / 2,
  });
  for (const from of cards) {
    for (const to of cards.filter((one) => one !== from)) {
      // `wayAround` gives only the bends, so both middles are added to get the whole line.
      const points = [middle(from), ...wayAround(from, to, cards), middle(to)];
      const covered = cards.filter(
        (other) =>
          other !== from &&
          other !== to &&
          points.slice(1).some((end, index) =>
            Array.from({ length: 99 }, (_, step) => {
              // `points.slice(1)` shifts the index by one, so `points[index]` is where the piece
              // ending at `end` starts.
              const [start, share] = [points[index]!, (step + 1) / 100];
              return { x: start.x + (end.x - start.x) * share, y: start.y + (end.y - start.y) * share };
            }).some((point) => isInside(point, other)),
          ),
      );
      expect(covered, `${JSON.stringify([from, to])}`).toEqual([]);
    }
  }
});
