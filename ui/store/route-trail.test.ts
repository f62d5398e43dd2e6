/*
 * Tests the trail functions on plain objects, without the store. Visits are folded into a trail,
 * and the tests look at its stack or at the route one step back.
 */
import { expect, test } from "vitest";

import { stepBackFrom, trailAfterVisit, type RouteTrail } from "./route-trail.ts";

const nowhere: RouteTrail = { worldPath: null, stack: [], recent: [], origin: null };
const timeline = { route: "/timeline", label: "Timeline" };

/**
 * The ids go into the routes as given, so a caller encodes them itself.
 */
function visits(...ids: string[]): RouteTrail {
  return ids.reduce((trail, id) => trailAfterVisit(trail, `/entries/${id}`, "/w", null), nowhere);
}

const back = (trail: RouteTrail, from: string, gone: string[] = [], worldPath = "/w") =>
  stepBackFrom(trail, from, { worldPath, entryExists: (id) => !gone.includes(id) })?.route;

test("back leads to the entry before, past those that are gone", () => {
  const trail = visits("ann", "bob", "cleo%20x");
  // Ids are compared decoded: "cleo%20x" matches "cleo x" at index 2, and the search goes on from
  // index 1.
  expect(back(trail, "cleo x")).toBe("/entries/bob");
  expect(back(trail, "cleo x", ["bob"])).toBe("/entries/ann");
  expect(back(trail, "ann")).toBeUndefined();
  expect(back(trail, "cleo x", [], "/other")).toBeUndefined();
});

test("coming back to an entry cuts off what lay behind it, and the same visit again changes nothing", () => {
  const trail = visits("ann", "bob", "ann");
  expect(trail.stack).toEqual(["/entries/ann"]);
  expect(trail.recent).toEqual(["/entries/ann", "/entries/bob"]);
  // `toBe` matters here, because `recordVisit` skips its update only when it gets the very same
  // object.
  expect(trailAfterVisit(trail, "/entries/ann", "/w", null)).toBe(trail);
});

test("a screen that opens an entry starts a new chain, to which back returns in the end", () => {
  const started = trailAfterVisit(visits("ann"), "/entries/bob", "/w", timeline);
  expect(started.stack).toEqual(["/entries/bob"]);
  expect(trailAfterVisit(started, "/entries/bob", "/w", timeline)).toBe(started);
  // An origin that is itself an entry counts as none, so the stack grows to bob, cleo and the
  // timeline stays the origin.
  const further = trailAfterVisit(started, "/entries/cleo", "/w", { route: "/entries/bob", label: "Bob" });
  expect(back(further, "cleo")).toBe("/entries/bob");
  expect(back(further, "bob")).toBe("/timeline");
});
