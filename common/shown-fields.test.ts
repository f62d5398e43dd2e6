/*
 * Filters one entry's list at two thresholds: at "public", items naming somebody who hides that
 * tie must go, unless the list is the entry's own account; at "all", every item stays.
 */
import { expect, test } from "vitest";

import { closedLists, shownFields } from "./shown-fields.ts";

const ann = {
  id: "ann",
  field_spoilers: { factions: "hidden", relationships: "hidden", appearances: "hidden" },
};
/**
 * Hiding `roles` is enough: `members` follows it, which closes `faction_memberships` at the
 * character.
 */
const bell = { id: "bell", field_spoilers: { roles: "hidden" } };
const people = [{ character: "[[ann|Annie]]" }, { character: "[[bo]]" }];

// The number counts the items left at "public": three members leave 1, since ann goes both as a
// mapping and as bare text.
test.each([
  ["an office", "faction", "tenures", people, 1],
  ["a membership at the faction", "faction", "members", [...people, "[[ann]]"], 1],
  ["a membership at the character", "character", "faction_memberships", [{ faction: "[[bell]]" }], 0],
  ["a tie", "character", "relationships", [{ person: "[[ann]]" }, { person: "[[bo]]" }], 1],
  // These say it on their own account.
  ["who took part in an event", "event", "participants", people, 2],
  ["who owned an item", "artifact", "past_owners", people, 2],
  ["a table of the world's own type", "ship", "members", people, 2],
])("what somebody hides is not told by another entry: %s", (_, entry_type, list, items, shown) => {
  const entries = { character: [ann, { id: "bo" }], faction: [bell] };
  const told = (threshold: "public" | "all") =>
    shownFields(
      { entry_type, [list]: items },
      threshold,
      closedLists((type) => entries[type], threshold),
    )[list];
  expect(told("public")).toHaveLength(shown);
  expect(told("all")).toEqual(items);
});
