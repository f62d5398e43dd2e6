/*
 * Checks the edges planned for each mode between the fixed ends "a" and "b", and the reasons given
 * when a type has no usable inverse. The catalogue holds one pair, vassal and overlord, each
 * naming the other.
 */
import { expect, test } from "vitest";

import type { RelationshipType } from "../../../common/relationships.ts";
import { planRelationshipEdges, type AddRelationshipMode } from "./relationship-plan.ts";

const type = (id: string, inverse_id?: string): RelationshipType => ({
  id,
  label: id,
  default_score: 30,
  colour: "#123456",
  line_style: "solid",
  category: "political",
  custom: false,
  ...(inverse_id && { inverse_id }),
});
const vassal = type("vassal", "overlord");
const typesById = new Map([vassal, type("overlord", "vassal")].map((one) => [one.id, one]));

function plan(mode: AddRelationshipMode, chosen: RelationshipType, notes = " Since the war. ") {
  // Counting makes the ids predictable: the edge from the source gets e1 and the one back gets e2.
  let made = 0;
  return planRelationshipEdges(mode, {
    sourceId: "a",
    targetId: "b",
    type: chosen,
    score: 30,
    notes,
    typesById,
    newId: () => `e${++made}`,
  });
}

test("a pair names each other, and says the same or the inverse on its way back", () => {
  const shared = { score: 30, notes: "Since the war." };
  const there = {
    id: "e1",
    from_entry_id: "a",
    to_entry_id: "b",
    type: "vassal",
    mirror_of: "e2",
    ...shared,
  };
  // Only the type is missing here, as it is the one field in which the two modes differ.
  const back = { id: "e2", from_entry_id: "b", to_entry_id: "a", mirror_of: "e1", ...shared };
  expect(plan("mirror", vassal)).toEqual([there, { ...back, type: "vassal" }]);
  expect(plan("paired-inverse", vassal)).toEqual([there, { ...back, type: "overlord" }]);
});

test("blank notes are none, and one side alone names no partner", () => {
  expect(plan("independent", vassal, "  ")).toEqual([
    { id: "e1", from_entry_id: "a", to_entry_id: "b", type: "vassal", score: 30 },
  ]);
});

// The first type names no inverse at all; the second names "guardian", which the catalogue does
// not contain.
test.each([
  [type("allied"), "paired-inverse-not-paired"],
  [type("ward", "guardian"), "paired-inverse-inverse-missing"],
])("%j has nothing to pair with", (chosen, reason) => {
  // Compares the reason alone, so the wording of the message may change freely.
  expect(() => plan("paired-inverse", chosen)).toThrow(expect.objectContaining({ reason }));
});
