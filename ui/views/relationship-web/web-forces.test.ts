/*
 * Checks the force simulation by running it to rest from its real starting places, and the camera
 * by projecting points whose results can be worked out by hand.
 */
import { expect, test } from "vitest";

import { projectWebPoint } from "./web-camera.ts";
import { firstPlace, stepWebForces, WEB_FORCES } from "./web-forces.ts";

test("a web comes to rest: what is joined close together, all else apart, and nothing flung away", () => {
  const ids = Array.from({ length: 40 }, (_, index) => `n${index}`);
  const nodes = new Map(ids.map((id, index) => [id, firstPlace(index, ids.length)]));
  // Two in one place, and one that stays where it is.
  Object.assign(nodes.get("n3")!, { ...nodes.get("n4")! });
  const held = Object.assign(nodes.get("n0")!, { x: 50, y: 0, z: 0, fixed: true });
  // `n1` starts near the top of the ball and `n39` near the bottom, so only the spring can bring
  // them closer than `n20`, which starts halfway. The id "gone" has no node and must be skipped,
  // both here and in the list of ids.
  const edges = [
    { source: "n1", target: "n39" },
    { source: "n1", target: "gone" },
  ];
  for (let step = 0; step < 400; step += 1) stepWebForces(nodes, [...ids, "gone"], edges, WEB_FORCES);

  const distance = (one: string, other: string) => {
    const [a, b] = [nodes.get(one)!, nodes.get(other)!];
    return Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);
  };
  expect(held).toMatchObject({ x: 50, y: 0, z: 0 });
  expect(distance("n1", "n39")).toBeLessThan(distance("n1", "n20"));
  for (const { x, y, z, vx } of nodes.values()) {
    expect(Math.hypot(x, y, z)).toBeLessThan(380);
    expect(Math.abs(vx)).toBeLessThan(1);
  }
});

test("the camera drops what is too close, and the flat view nothing", () => {
  const camera = { yaw: 0, pitch: 0, dist: 100, zoom: 1 };
  const canvas = { width: 800, height: 600 };
  // The depth is 100 - 75 = 25, below the nearest allowed 30. The flat view skips that check.
  expect(projectWebPoint({ x: 0, y: 0, z: 75 }, camera, "3d", canvas)).toBeNull();
  expect(projectWebPoint({ x: 0, y: 0, z: 75 }, camera, "flat", canvas)).toMatchObject({ x: 400, y: 300 });
  // 420 pixels of focal length, 100 units away; up on the screen is a smaller y.
  const at = projectWebPoint({ x: 10, y: 10, z: 0 }, camera, "3d", canvas)!;
  // The scale is 0.7 * 600 / 100 = 4.2, so 10 units are 42 pixels from the middle at 400, 300.
  expect([at.x, at.y, at.depth]).toEqual([442, 258, 100]);
  const turned = projectWebPoint({ x: 0, y: 0, z: 10 }, { ...camera, yaw: Math.PI / 2 }, "3d", canvas)!;
  expect(turned.x).toBeCloseTo(442);
});
