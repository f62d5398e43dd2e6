/*
 * Checks how groupEntryEdges sorts eight edges as seen from "ann".
 */
import { expect, test } from "vitest";

import type { RelationshipEdge } from "../../../common/relationships.ts";
import { groupEntryEdges } from "./edge-groups.ts";

/** "ann>bea" with what is special about the edge. */
function edge(id: string, ends: string, more: Partial<RelationshipEdge> = {}): RelationshipEdge {
  const [from = "", to = ""] = ends.split(">");
  const times = { created_at: "2026-01-02", updated_at: "" };
  // `more` is spread last, so that a test can override the defaults, as "early" does with its
  // date.
  return { id, from_entry_id: from, to_entry_id: to, type: "friend", score: 5, ...times, ...more };
}

test("each relationship of an entry is listed once: outgoing, incoming or mutual", () => {
  const groups = groupEntryEdges(
    [
      edge("late", "ann>cat"),
      edge("early", "ann>dan", { created_at: "2026-01-01" }),
      edge("back", "bea>ann", { mirror_of: "forth" }),
      edge("forth", "ann>bea", { mirror_of: "back" }),
      edge("self", "ann>ann"),
      edge("others", "bea>cat"),
      // They say different things by now.
      edge("warm", "ann>eve", { mirror_of: "cold" }),
      edge("cold", "eve>ann", { mirror_of: "warm", score: -5 }),
    ],
    "ann",
  );
  // "early" is a day older and goes first; "late" and "warm" share a date, so their ids decide.
  expect(groups.outgoing.map(({ id }) => id)).toEqual(["early", "late", "warm"]);
  // "back" is missing here because its pair is listed as mutual; "self" and "others" are in no
  // group at all.
  expect(groups.incoming.map(({ id }) => id)).toEqual(["cold"]);
  expect(groups.symmetric.map((pair) => [pair.edge.id, pair.partner.id])).toEqual([["forth", "back"]]);
});
