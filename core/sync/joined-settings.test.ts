import { expect, test } from "vitest";

import { twoComputers } from "../../test/synced-computers.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { joinedSettings } from "./joined-settings.ts";

const variables = (...names: string[]) =>
  `version: 1\nvariables:\n${names.map((name) => `  - name: ${name}\n    type: integer\n`).join("")}`;
const events = (...ids: string[]) =>
  JSON.stringify(
    ids.map((id) => ({ id, name: id })),
    null,
    2,
  );
const type = (label: string, ...fields: string[]) =>
  `# Who lives here\nid: character\nname: ${label}\nobject_uid: of-${label}\nglow: soft # by hand\nfields:\n${fields.map((id) => `  - id: ${id}\n    type: text\n`).join("")}`;
const ranks = (day: number, ...values: string[]) =>
  `id: ranks\nname: Ranks\nvalues:\n${values.map((id) => `  - id: ${id}\n    value: ${id}\n`).join("")}updated_at: 2026-01-0${day}\n`;

const TIDES = "calendars/tides.yaml";
const VARIABLES = "_world/variables.yaml";
const TYPE = "_schemas/character.yaml";

test.each<
  [what: string, path: string, before: string | null, ours: string, theirs: string, both: string | null]
>([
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
  [
    "not one variable with two types",
    VARIABLES,
    variables("a"),
    variables("a", "b"),
    variables("a", "b").replace(/integer\n$/, "string\n"),
    null,
  ],
  ["not two names of one type", TYPE, type("Hero", "age"), type("Person", "age"), type("Folk", "age"), null],
  [
    "no comment away",
    VARIABLES,
    variables("a"),
    `${variables("a", "b")}# Of the tides\n`,
    variables("a", "c"),
    null,
  ],
  ["nor where nothing else differs", TIDES, null, "id: tides\n# Of the moon\n", "id: tides\n", null],
  ["no damaged file", VARIABLES, null, "variables: [", variables("a"), null],
  ["no entry", "places/mill.md", null, "One.", "Two.", null],
])("joins %s", (_what, path, before, ours, theirs, both) => {
  expect(joinedSettings(path, { before, ours, theirs })).toBe(both);
});

test.for([{ history: false }, { history: true }])(
  "what each computer added to the same file is on both (history: $history)",
  async ({ history }) => {
    const { desk, laptop } = await twoComputers({ history });
    const schema = { id: "song", name: "Song", folder: "songs", sort_order: 145, custom: true };
    const syncAll = async () => {
      for (const computer of [desk, laptop, desk, laptop]) await computer.sync();
    };
    await desk.addSongs();
    await syncAll();
    for (const [computer, name] of [
      [desk, "tide"],
      [laptop, "wind"],
    ] as const) {
      const field = { id: name, name, type: "text" } as const;
      const song = entryByteHash(await computer.read("_schemas/song.yaml"));
      await computer.bridge().schemasSave({ ...schema, fields: [field] }, song);
      await computer.bridge().variablesSave({ name, type: "integer", scope: "global" }, "absent");
    }
    expect((await desk.sync()).conflicts).toEqual([]);
    expect((await laptop.sync()).conflicts).toEqual([]);
    await syncAll();
    for (const computer of [desk, laptop]) {
      for (const path of ["_schemas/song.yaml", "_world/variables.yaml"])
        expect(await computer.read(path)).toMatch(/: tide[^]*: wind/);
      expect(await computer.sync()).toMatchObject({ pushed: 0, pulled: 0, conflicts: [] });
    }
  },
);
