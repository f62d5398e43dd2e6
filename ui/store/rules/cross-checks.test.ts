/*
 * Runs the cross-entry checks on small hand-made worlds and compares their complete, ordered
 * findings. The builder functions make bare entries with just the fields a check reads, and each
 * test passes its entries through the grouping step before the check sees them. Since whole lists
 * are compared, a test also proves that the entries it leaves out of the expected list raise
 * nothing.
 */
import { expect, test } from "vitest";

import type { FrontMatter } from "../../../common/entries.ts";
import {
  findDeceasedCurrentOwners,
  findFactionMembershipMismatches,
  findOneSidedLinks,
  findParentCultureLoops,
  findParentPlaceLoops,
  groupEntriesByKind,
} from "./cross-checks.ts";
import type { EntriesByKind } from "./cross-checks.ts";
import type { EntryWarning } from "./entry-warning.ts";

/** Each finding as `entry.field: message`. */
function found(check: (groups: EntriesByKind) => EntryWarning[], entries: FrontMatter[]): string[] {
  // Entry type, severity and rule are dropped here, so these tests do not pin them.
  return check(groupEntriesByKind(entries)).map(
    ({ entryId, field, message }) => `${entryId}.${field}: ${message}`,
  );
}

/**
 * Without a parent the field is undefined, which ends a walk up the places.
 */
function place(id: string, parent?: string): FrontMatter {
  return { id, entry_type: "place", parent_place: parent && `[[${parent}]]` };
}

// A leads into the loop of B and C, D is its own parent, and E points to a place that does not
// exist, with F below it.
test("every place on a loop is told once, and none that only leads there", () => {
  const places = [
    place("A", "B"),
    place("B", "C"),
    place("C", "B"),
    place("D", "D"),
    place("E", "X"),
    place("F", "E"),
  ];
  const loop = (path: string) =>
    `The "Part of" places loop back on themselves: ${path}. A place cannot be inside itself.`;
  // The walk from A closes at B, so B is told with A still in the path. B's own walk closes at B
  // again and adds nothing; C's walk closes at C and gives the second finding.
  expect(found(findParentPlaceLoops, places)).toEqual([
    `B.parent_place: ${loop("[[A]] → [[B]] → [[C]]")}`,
    `C.parent_place: ${loop("[[C]] → [[B]]")}`,
    `D.parent_place: ${loop("[[D]]")}`,
  ]);
  // Grouping leaves the cultures empty, so the same loops are invisible to this check.
  expect(found(findParentCultureLoops, places)).toEqual([]);
});

function member(id: string, ...faction_memberships: object[]): FrontMatter {
  return { id, entry_type: "character", faction_memberships };
}

function faction(id: string, ...members: object[]): FrontMatter {
  return { id, entry_type: "faction", members };
}

// Ann's padded role equals "smith" once trimmed. Bob has two rows for the guild: "cook" is unknown
// there, while the row without a role matches the guild's row without one.
test("a membership that only one side knows, or knows differently, is told", () => {
  const entries = [
    member("ann", { faction: "[[guild]]", role: " smith " }, { faction: "[[gone]]" }),
    member("bob", { faction: "[[guild]]", role: "cook" }, { faction: "[[guild]]" }),
    member("cid", { faction: "[[guild]]" }),
    member("dan"),
    faction(
      "guild",
      { character: "[[ann]]", role: "smith" },
      { character: "[[bob]]" },
      { character: "[[dan]]" },
      { character: "[[eve]]" },
    ),
  ];
  // Findings from the characters' side come first, in entry order, then those from the faction's
  // members; that is why dan and eve stand last.
  expect(found(findFactionMembershipMismatches, entries)).toEqual([
    "ann.faction_memberships: This character's factions include [[gone]], which does not exist.",
    `guild.members: [[bob]]'s role differs: the character says "cook", the faction says "".`,
    "guild.members: [[cid]] lists this faction among their factions, but the faction's members don't list them back.",
    "dan.faction_memberships: [[guild]] lists this character among its members, but the character's factions don't list it back.",
    "guild.members: This faction's members include [[eve]], who does not exist.",
  ]);
});

// Each role is looked for among all roles the other side gives, so "cook" matches although "smith"
// is listed first.
test("two roles that both sides know are no mismatch", () => {
  const roles = ["smith", "cook"];
  const entries = [
    member("ann", ...roles.map((role) => ({ faction: "[[guild]]", role }))),
    faction("guild", ...roles.map((role) => ({ character: "[[ann]]", role }))),
  ];
  expect(found(findFactionMembershipMismatches, entries)).toEqual([]);
});

// Nobody has no entry, so there is no status to read and the cup is passed over.
test("an item whose owner has died is told, one with a living or unknown owner is not", () => {
  const item = (id: string, owner: string) => ({ id, entry_type: "artifact", current_owner: `[[${owner}]]` });
  const entries = [
    { id: "ann", entry_type: "character", status: "deceased" },
    { id: "bob", entry_type: "character", status: "alive" },
    item("axe", "ann"),
    item("bow", "bob"),
    item("cup", "nobody"),
  ];
  expect(found(findDeceasedCurrentOwners, entries)).toEqual([
    "axe.current_owner: The current owner [[ann]] has died. Move them to past owners, or change their status.",
  ]);
});

// Bob returns the event but not the relationship. Ann's link to herself returns itself, and the
// link to the absent "gone" is not this check's concern.
test("links that are not returned are told on the entry that lacks them", () => {
  const entries = [
    {
      id: "ann",
      entry_type: "character",
      factions: ["[[guild]]", "[[gone]]"],
      relationships: [{ person: "[[bob]]" }, { person: "[[ann]]" }],
    },
    { id: "bob", entry_type: "character", appearances: ["[[feast]]"] },
    { id: "guild", entry_type: "faction", notable_members: ["[[bob]]"] },
    {
      id: "feast",
      entry_type: "event",
      participants: [{ character: "[[ann|Ann]]" }, { character: "[[bob]]" }],
    },
  ];
  expect(found(findOneSidedLinks, entries)).toEqual([
    "guild.notable_members: [[ann]] lists this faction, but is missing from its notable members.",
    "ann.appearances: The event [[feast]] lists this character as a participant, but it is missing from their appearances.",
    "bob.relationships: [[ann]] lists a relationship to this character, but this character does not list it back.",
  ]);
});
