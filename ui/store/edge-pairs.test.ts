/*
 * Checks which sides of a pair `planEdgePairNotes` rewrites, first with the notes left as shown
 * and then with new ones.
 */
import { expect, test } from "vitest";

import type { RelationshipEdge } from "../../common/relationships.ts";
import { planEdgePairNotes } from "./edge-pairs.ts";

test("each side of a relationship keeps its notes until somebody writes new ones", () => {
  const edge = { id: "one", notes: "She owes him." } as RelationshipEdge;
  const partner = { id: "two", notes: "He hates her." } as RelationshipEdge;
  const held = { edge, partner, drafts: {} };
  // The text equals the held edge's notes, so the partner keeps its different ones.
  expect(planEdgePairNotes(held, held, "She owes him.")?.planned).toEqual({ edge, partner });
  expect(planEdgePairNotes(held, held, "Even.")?.planned).toMatchObject({
    edge: { notes: "Even." },
    partner: { notes: "Even." },
  });
});
