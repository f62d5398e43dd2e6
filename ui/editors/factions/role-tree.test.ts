/*
 * Fixes the order and the marks of role tree rows, the order of tenures, and the cutover state for
 * given markers. The tests pass plain data straight to the functions, without a store or
 * rendering.
 */
import { expect, test } from "vitest";

import type { FactionMigrationMarker } from "../../../common/history/faction-migration.ts";
import { factionCutoverState } from "../../views/trees/faction-cutover.ts";
import { buildRoleTreeRows, orderTenures } from "./role-tree.ts";

/**
 * The title repeats the id, so the expected lines below name the offices directly.
 */
const role = (id: string, parent_role_id?: string, order?: number) => ({
  id,
  title: id,
  parent_role_id,
  order,
});

test("offices stand under each other in their order, and after them each that cannot be drawn, with why", () => {
  const rows = buildRoleTreeRows([
    { title: "nameless" },
    role("clerk", "top"),
    role("top"),
    role("vicar", "top", 1),
    role("a", "b"),
    role("b", "a"),
    role("c", "a"),
    role("lost", "gone"),
    role("under-lost", "lost"),
    { id: "top", title: "twin" },
  ]);
  // Dashes show the depth. "vicar" has an order and comes before "clerk", which has none. "c" is
  // not part of the loop between "a" and "b" but hangs under it, so it counts as a cycle too.
  // "nameless" has no id, and shares its reason with the second "top".
  expect(
    rows.map((row) => `${"-".repeat(row.depth)}${row.role.title} ${row.attentionReason ?? ""}`.trim()),
  ).toEqual([
    "top",
    "-vicar",
    "-clerk",
    "a cycle",
    "b cycle",
    "c cycle",
    "lost missing-parent",
    "under-lost missing-parent",
    "nameless duplicate-id",
    "twin duplicate-id",
  ]);
});

test("tenures without a beginning come first and those that cannot be placed last, each in list order", () => {
  const days = new Map<string, number | null | undefined>(
    Object.entries({ a: Number.NaN, b: 9, c: null, d: undefined, e: -3, f: null }),
  );
  const tenures = [...days.keys()].map((id) => ({ id, role_id: "", character: "" }));
  // "c" and "f" have null and sort as -Infinity, then -3 and 9, then NaN and undefined as
  // Infinity. Ties keep their list order.
  expect(
    orderTenures(tenures, ({ id }) => days.get(id))
      .map(({ id }) => id)
      .join(""),
  ).toBe("cfebad");
});

test.each<[FactionMigrationMarker, boolean, string, keepsHistory?: boolean]>([
  [{ present: false }, true, "pre-cutover"],
  [{ present: false }, false, "post-cutover", true],
  [{ present: true, migrationVersion: 1 }, false, "post-cutover"],
  [{ present: true, migrationVersion: 1 }, true, "post-cutover-legacy-reappeared"],
  [{ present: true, migrationVersion: 2 }, false, "status-unavailable"],
])("a world with the marker %j and member rows: %s is %s", (marker, hasRows, state, keepsHistory) => {
  expect(factionCutoverState({ marker, currentMigrationVersion: 1 }, hasRows, keepsHistory)).toBe(state);
});
