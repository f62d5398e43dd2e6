/*
 * Runs the planner on a small world of one faction, one character and a place, with membership
 * rows given for either side. The row helpers feed worldOf, and planOf plans that world and
 * demands that checkPlanInvariants passes before a test sees the result. The cases go from
 * agreeing and one-sided rows, through the choice of title and order, to input that must block.
 * The last test bypasses planOf because there the check has to fail.
 */
import { expect, test } from "vitest";

import { checkPlanInvariants, planFactionOrganisationMigration } from "./faction-plan.ts";
import type { FactionMigrationWorld } from "./faction-rows.ts";

const ofAsh = (role: unknown, more: object = {}) => ({ faction: "[[guild|The Guild]]", role, ...more });
const ofGuild = (role: unknown, more: object = {}) => ({ character: "[[ash]]", role, ...more });

function worldOf(factionMemberships: unknown, members: unknown, hasRolesKey = false): FactionMigrationWorld {
  return {
    factions: [
      {
        id: "guild",
        relativePath: "factions/guild.md",
        members,
        hasRolesKey,
        hasTenuresKey: false,
        decorativeConnectionCount: 0,
      },
    ],
    characters: [{ id: "ash", relativePath: "characters/ash.md", factionMemberships }],
    entryTypeById: new Map(Object.entries({ guild: "faction", ash: "character", mill: "place" })),
  };
}

function planOf(...given: Parameters<typeof worldOf>) {
  const world = worldOf(...given);
  const plan = planFactionOrganisationMigration(world);
  expect(checkPlanInvariants(world, plan)).toBeNull();
  return plan;
}

test("two rows that agree are one tenure, and a row that one side alone has is kept", () => {
  // Year 0 must survive as a start, while the blank leaving year must give no end.
  const years = { joined_year: 0, left_year: " ", notes: "Sworn in." };
  // "Master " and "master" share a group key and agree in the rest, so they make one tenure. The
  // two Cook rows name different characters, so they stay two tenures of one office.
  const plan = planOf(
    [ofAsh("Master ", years), ofAsh("Cook")],
    [ofGuild("master", years), ofGuild("Cook", { character: "[[gone|Old Tom]]" })],
  );
  const { roles, tenures } = plan.factions[0]!;
  const titleOf = (roleId: string) => roles.find(({ id }) => id === roleId)?.title;
  expect(
    tenures.map((one) => [
      one.character,
      titleOf(one.role_id),
      one.start,
      one.end,
      one.notes,
      one.characterMissing,
    ]),
  ).toEqual([
    ["[[ash]]", "Master", 0, undefined, "Sworn in.", undefined],
    ["[[ash]]", "Cook", undefined, undefined, undefined, undefined],
    ["[[gone|Old Tom]]", "Cook", undefined, undefined, undefined, true],
  ]);
  expect(plan.characterChanges).toMatchObject([{ removedIndexes: [0, 1], remainingRowCount: 0 }]);
  expect(plan.counts).toMatchObject({
    rolesToCreate: 2,
    matchedMirrors: 1,
    characterOnlyRows: 1,
    mirrorOnlyRows: 1,
  });
});

// When counts tie, the character side's spelling wins; without one, collation decides. COOK and
// cook once each give "cook", but COOK when ash's own row has it.
test.each<[object, unknown[], unknown[]]>([
  [
    { title: "Cook", variantSpellings: ["COOK", "Cook"] },
    [],
    [ofGuild("COOK"), ofGuild("Cook"), ofGuild("Cook")],
  ],
  [{ title: "cook" }, [], [ofGuild("COOK"), ofGuild("cook")]],
  [{ title: "COOK" }, [ofAsh("COOK")], [ofGuild("cook", { character: "[[bo]]" })]],
  [{ order: 0, rankAmbiguous: false }, [ofAsh("Cook", { rank: 0 }), ofAsh("Cook")], []],
  [
    { rankValues: [2, 10], rankAmbiguous: true },
    [ofAsh("Cook", { rank: 10 }), ofAsh("Cook", { rank: 2 })],
    [],
  ],
])("an office gets %j", (office, memberships, members) => {
  const { roles } = planOf(memberships, members).factions[0]!;
  expect(roles).toMatchObject([office]);
  // toMatchObject overlooks extra keys, so the absence of an order needs its own check.
  expect("order" in roles[0]!).toBe("order" in office);
});

// Kinds are compared in the order the blockers were raised; the last case gets four from a single
// row.
test.each<[string, ...Parameters<typeof worldOf>]>([
  ["mirror-conflict", [ofAsh("Cook", { joined_year: 3 })], [ofGuild("Cook", { joined_year: "3" })]],
  ["mirror-conflict", [ofAsh("Cook", { notes: "" })], [ofGuild("Cook")]],
  ["membership-row-malformed membership-row-malformed", [null], ["ash"]],
  ["membership-faction-missing", [ofAsh("Cook", { faction: "[[mill]]" })], []],
  ["mirror-character-unusable", [], [ofGuild("Cook", { character: "ash" })]],
  ["mirror-character-wrong-type", [], [ofGuild("Cook", { character: "[[mill]]" })]],
  ["faction-mixed-models", [ofAsh("")], [], true],
  [
    "membership-role-blank membership-date-unrepresentable membership-rank-unrepresentable membership-notes-unrepresentable",
    [ofAsh(" ", { left_year: new Date(0), rank: "2", notes: 5 })],
    [],
  ],
])("nothing is guessed: %s", (kinds, ...world) => {
  const plan = planOf(...world);
  expect([plan.blockers.map(({ kind }) => kind).join(" "), plan.factions]).toEqual([kinds, []]);
});

test("two factions of one id fail the plan's own check", () => {
  const world = worldOf([ofAsh("Cook")], []);
  // The twin shares the id, so both factions plan the same Cook draft: one migratable row, two
  // tenures.
  world.factions.push({ ...world.factions[0]!, relativePath: "factions/twin.md" });
  expect(checkPlanInvariants(world, planFactionOrganisationMigration(world))).toContain(
    "1 migratable rows but 2 planned",
  );
});
