/*
 * Checks how two diverged texts of one file become a single one, first by calling joinedSettings
 * on its own and then by syncing two computers. The tables go from joins that keep all of ours,
 * through joins where something of ours gives way, to null. In the last test the order of syncs
 * matters: desk goes first, so laptop is the one that has to join.
 */
import { expect, test } from "vitest";

import { type Computer, twoComputers } from "../../test/synced-computers.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { joinedSettings } from "./joined-settings.ts";

/**
 * The joined text is compared character for character, so these rows must look as the YAML dump
 * writes them.
 */
const variables = (...names: string[]) =>
  `version: 1\nvariables:\n${names.map((name) => `  - name: ${name}\n    type: integer\n`).join("")}`;
const events = (...ids: string[]) =>
  JSON.stringify(
    ids.map((id) => ({ id, name: id })),
    null,
    2,
  );
/**
 * The label also goes into object_uid, so two labels give two identities. That key is a stamp,
 * taken from theirs before the join, so it does not count as a clash.
 */
const type = (label: string, ...fields: string[]) =>
  `# Who lives here\nid: character\nname: ${label}\nobject_uid: of-${label}\nglow: soft # by hand\nfields:\n${fields.map((id) => `  - id: ${id}\n    type: text\n`).join("")}`;
/**
 * The day changes nothing but updated_at, another stamp: day 2 here and day 3 there join to day 3
 * without ours giving way.
 */
const ranks = (day: number, ...values: string[]) =>
  `id: ranks\nname: Ranks\nvalues:\n${values.map((id) => `  - id: ${id}\n    value: ${id}\n`).join("")}updated_at: 2026-01-0${day}\n`;

const TIDES = "calendars/tides.yaml";
const VARIABLES = "_world/variables.yaml";
const TYPE = "_schemas/character.yaml";
const SONG = "_schemas/song.yaml";

// Theirs `a, c` and ours `a, b` give `a, c, b`, as their names come first unless only we moved
// something. A missing name counts as removed only if before had it: with before `a, b`, ours `b`
// and theirs `a, b, c`, the `a` drops out.
test.each<[what: string, path: string, before: string | null, ours: string, theirs: string, both: string]>([
  [
    "new variables",
    VARIABLES,
    variables("a"),
    variables("a", "b"),
    variables("a", "c"),
    variables("a", "c", "b"),
  ],
  [
    "new variables, with nothing known",
    VARIABLES,
    null,
    variables("a", "b"),
    variables("c", "a"),
    variables("c", "a", "b"),
  ],
  [
    "a removed one and a new one",
    VARIABLES,
    variables("a", "b"),
    variables("b"),
    variables("a", "b", "c"),
    variables("b", "c"),
  ],
  [
    "event types",
    "event-types.json",
    null,
    events("war", "feast"),
    events("war", "flood"),
    events("war", "flood", "feast"),
  ],
  [
    "an order of ours",
    VARIABLES,
    variables("a", "b"),
    variables("b", "a"),
    variables("a", "b", "c"),
    variables("b", "a", "c"),
  ],
  [
    "an order of theirs",
    VARIABLES,
    variables("a", "b"),
    variables("a", "b", "c"),
    variables("b", "a"),
    variables("b", "a", "c"),
  ],
  [
    "fields of a type, with its comments and what no program knows",
    TYPE,
    type("Hero", "age"),
    type("Hero", "age", "rank"),
    type("Person", "age", "home", "god"),
    type("Person", "age", "home", "god", "rank"),
  ],
  [
    "values of a pick list",
    "_enums/ranks.yaml",
    null,
    ranks(2, "lord", "serf"),
    ranks(3, "lord", "monk"),
    ranks(3, "lord", "monk", "serf"),
  ],
])("joins %s", (_what, path, before, ours, theirs, both) => {
  expect(joinedSettings(path, { before, ours, theirs })).toEqual({ text: both, hasAllOfOurs: true });
});

// `replace` with a plain string changes the first match only, so `a` clashes while `b` still comes
// over as an integer. With before null nobody is known to have moved anything, so their `a, b`
// beats our `b, a`, and `c` follows.
test.each<[what: string, path: string, before: string | null, ours: string, theirs: string, both: string]>([
  [
    "a variable that both changed",
    VARIABLES,
    variables("a"),
    variables("a", "b").replace("integer", "boolean"),
    variables("a", "c").replace("integer", "string"),
    variables("a", "c", "b").replace("integer", "string"),
  ],
  [
    "an order",
    VARIABLES,
    variables("a", "b", "c"),
    variables("b", "a", "c"),
    variables("a", "c", "b"),
    variables("a", "c", "b"),
  ],
  [
    "an order, with nothing known,",
    VARIABLES,
    null,
    variables("b", "a", "c"),
    variables("a", "b"),
    variables("a", "b", "c"),
  ],
  [
    "the name of a type",
    TYPE,
    type("Hero", "age"),
    type("Person", "age", "rank"),
    type("Folk", "age"),
    type("Folk", "age", "rank"),
  ],
  [
    "a comment",
    VARIABLES,
    variables("a"),
    `${variables("a", "b")}# Of the tides\n`,
    variables("a", "c"),
    variables("a", "c", "b"),
  ],
  [
    "a comment where nothing else differs",
    TIDES,
    null,
    "id: tides\n# Of the moon\n",
    "id: tides\n",
    "id: tides\n",
  ],
])("only %s of ours gives way", (_what, path, before, ours, theirs, both) => {
  // With false, joinFiles leaves the conflict in the plan, even where it sends the joined text.
  expect(joinedSettings(path, { before, ours, theirs })).toEqual({ text: both, hasAllOfOurs: false });
});

// The broken YAML fails to parse, and an entry has no list to join by.
test.each([
  ["damaged file", VARIABLES, "variables: [", variables("a")],
  ["entry", "places/mill.md", "One.", "Two."],
])("joins no %s", (_what, path, ours, theirs) => {
  expect(joinedSettings(path, { before: null, ours, theirs })).toBeNull();
});

test.for([{ history: false }, { history: true }])(
  "what each computer added to the same file is on both (history: $history)",
  async ({ history }) => {
    const { desk, laptop } = await twoComputers({ history });
    // Two rounds, because desk gets what laptop sent only on its second turn.
    const syncAll = async () => {
      for (const computer of [desk, laptop, desk, laptop]) await computer.sync();
    };
    // `ids` is the whole field list, so earlier ones must be repeated or they count as removed.
    // Just the last one becomes a variable.
    const add = async (computer: Computer, ids: readonly string[], typeName = "Song") => {
      const fields = ids.map((id) => ({ id, name: id, type: "text" }) as const);
      const type = { id: "song", name: typeName, folder: "songs", sort_order: 145, custom: true, fields };
      await computer.bridge().schemasSave(type, entryByteHash(await computer.read(SONG)));
      const variables = await computer.read(VARIABLES).then(entryByteHash, () => "absent");
      const variable = { name: ids.at(-1)!, type: "integer", scope: "global" } as const;
      await computer.bridge().variablesSave(variable, variables);
    };
    await desk.addSongs();
    await syncAll();
    await add(desk, ["tide"]);
    await add(laptop, ["wind"]);
    expect((await desk.sync()).conflicts).toEqual([]);
    expect((await laptop.sync()).conflicts).toEqual([]);
    await syncAll();

    // Also beside something that both changed.
    await add(desk, ["tide", "wind", "rain"], "Shanty");
    await add(laptop, ["tide", "wind", "frost"], "Ballad");
    await desk.say("Said on the desk");
    await laptop.say("Said on the laptop");
    await desk.sync();
    // Both renamed the type since they last agreed, so laptop's Ballad gives way to Shanty, and
    // the file stays a conflict although the new fields were joined.
    expect((await laptop.sync()).conflicts).toEqual([SONG, VARIABLES]);
    for (const ours of ["Ballad", "Said on the laptop"]) expect(await laptop.binText()).toContain(ours);
    await syncAll();
    for (const computer of [desk, laptop]) {
      // Theirs come first in the joined list, so desk's rain stands before laptop's frost.
      for (const path of [SONG, VARIABLES])
        expect(await computer.read(path)).toMatch(/: tide[^]*: wind[^]*: rain[^]*: frost/);
      expect(await computer.read(SONG)).toContain("name: Shanty");
      expect(await computer.saying()).toBe("Said on the desk");
      expect(await computer.sync()).toMatchObject({ pushed: 0, pulled: 0, conflicts: [] });
    }
  },
);
