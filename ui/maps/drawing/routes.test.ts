/*
 * Lays roads given as short texts onto one layer, builds the network and compares the length of
 * the shortest way; undefined means that there is none. A second test turns such a length into
 * distance and days.
 */
import { expect, test } from "vitest";

import { emptyLayer, newDrawing, type Point } from "./drawing.ts";
import { LINE_PRESETS, pathFromWorldPoints } from "./new-items.ts";
import { buildRouteGraph, shortestRoute } from "./routes.ts";
import { journeyOf } from "./travel.ts";

const pointsOf = (text: string) =>
  text.split(" ").map((pair) => pair.split(",").map(Number) as unknown as Point);

// In the last case both ends lie on the first road, where the way round is 280 + 100 + 280 = 660.
// The second road meets it at both ends, which gives 20 + 100 + 20 = 140.
test.each([
  ["ends 12 apart are joined", ["0,0 100,0", "112,0 200,0"], "0,0 200,0", 200],
  ["12.5 apart they are not", ["0,0 100,0", "112.5,0 200,0"], "0,0 200,0", undefined],
  ["a crossing without a point is no junction", ["0,0 200,0", "100,-100 100,100"], "0,0 100,100", undefined],
  ["two places on one stretch", ["0,0 200,0"], "50,3 80,-3", 30],
  ["too far from every road", ["0,0 200,0"], "50,30 80,0", undefined],
  ["the shorter of two ways", ["0,0 0,300 100,300 100,0", "0,0 100,0"], "0,20 100,20", 140],
])("%s", (_name, roads, ends, length) => {
  const items = roads.map((road) =>
    pathFromWorldPoints(road, pointsOf(road), {
      style: LINE_PRESETS[0].style,
      smooth: false,
      closed: false,
      preset: "road",
    }),
  );
  const [from, to] = pointsOf(ends);
  expect(
    shortestRoute(buildRouteGraph({ layers: [{ ...emptyLayer("l", "L"), items }] }), from!, to!, 10)?.length,
  ).toBe(length);
});

// 300 pixels at 5 miles per 100 are 15 miles, and 15 / 20 is 0.75 days.
test("the scale gives the distance and a speed the days; who does not move has none", () => {
  const speeds = [20, 0].map((perDay) => ({ id: "s", name: "S", perDay }));
  const drawing = { ...newDrawing(), scale: { pixels: 100, distance: 5, unit: "miles" }, speeds };
  expect(journeyOf(drawing, 300)).toMatchObject({ distance: 15, ways: [{ days: 0.75 }, { days: null }] });
});
