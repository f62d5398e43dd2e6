/*
 * Runs entries of many types through `validateEntry` and compares the findings, usually as the
 * full list in its order, so an unexpected finding fails a test just as a missing one does. What
 * the options hold decides which checks take part: a calendar brings the date checks, known ids
 * the broken links, a schema the declared fields, and variables the expressions. Small builders
 * supply a sound entry and a bare schema, so a case has to state only what is wrong with it.
 */
import { expect, test } from "vitest";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { classContextOf } from "./classes/class-data.ts";
import type { DeclaredVariable } from "./graphs/expression-checks.ts";
import { GREGORIAN } from "./testing/calendars.ts";
import { MAX_ALIAS_LENGTH, validateEntry } from "./validate-entry.ts";
import type { EntryValidationOptions } from "./validate-entry.ts";

/** Each finding as `field rule`, after the fields of a sound entry of the type. */
function findings(entry_type: string, entry: object, options?: EntryValidationOptions): string[] {
  // The given entry is spread last, so a case can replace the sound id and name with its own.
  return validateEntry({ id: "e", name: "E", entry_type, ...entry }, options).map(
    ({ field, rule }) => `${field} ${rule}`,
  );
}

test("an entry without id and name is still told what it lacks", () => {
  // The file's name is known, but it is neither put in place of the missing id nor reported as a
  // mismatch. The findings name the entry `(unknown)` instead.
  expect(validateEntry({ entry_type: "place" }, { filenameId: "e" })).toEqual([
    {
      entryId: "(unknown)",
      entryType: "place",
      field: "id",
      message: "This entry has no file name in its details. Add one so other entries can link to it.",
      severity: "warning",
      rule: "required-field",
    },
    {
      entryId: "(unknown)",
      entryType: "place",
      field: "name",
      message: "This entry needs a name.",
      severity: "warning",
      rule: "required-field",
    },
  ]);
});

// Null counts as not set for `object_uid` but as a wrong level for `spoiler_level`. Only a real
// `true` asks for a follow-up; the text `yes` draws nothing.
test.each([
  [{ object_uid: null }, []],
  [{ object_uid: "1B4E28BA-2FA1-41D2-883F-0016D3CCA427" }, ["object_uid object-uid-malformed"]],
  [{ spoiler_level: "Hidden" }, ["spoiler_level spoiler-level"]],
  [{ spoiler_level: null }, ["spoiler_level spoiler-level"]],
  [{ needs_followup: "yes" }, []],
  [{ needs_followup: true }, ["needs_followup needs-followup"]],
])("%j draws %j", (entry, expected) => {
  expect(findings("place", entry)).toEqual(expected);
});

test("an id is compared with its file's name by its letters, however a disk stores their accents", () => {
  // In this form the ë is stored as an e followed by a separate accent, so the two strings differ
  // although they read the same. A plain comparison would report each accented file on such a
  // disk.
  const filenameId = "Zoë".normalize("NFD");
  expect(findings("place", { id: "Zoë" }, { filenameId })).toEqual([]);
  expect(findings("place", { id: "Zoe" }, { filenameId })).toEqual(["id id-mismatch"]);
});

test("other names are checked one by one", () => {
  // One character over the limit, the shortest name that is too long.
  const long = "x".repeat(MAX_ALIAS_LENGTH + 1);
  const messages = (aliases: unknown) => {
    return validateEntry({ id: "e", name: "E", entry_type: "place", aliases }).map(({ message }) => message);
  };
  expect(messages("Keep")).toEqual(["Other names must be a list of names."]);
  // Names are compared without the spaces around them, so ` Keep ` repeats `Keep`. The blank one
  // is called name 3 because people count from one. The last name is both too long and a repeat
  // and draws two findings; the length message cuts it to 40 characters, while the repeat message
  // quotes it whole.
  expect(messages(["Keep", " Keep ", " ", long, long])).toEqual([
    'The other name "Keep" is listed twice.',
    "Other name 3 is empty.",
    `The other name "${"x".repeat(40)}…" is longer than ${MAX_ALIAS_LENGTH} characters.`,
    `The other name "${"x".repeat(40)}…" is longer than ${MAX_ALIAS_LENGTH} characters.`,
    `The other name "${long}" is listed twice.`,
  ]);
});

/**
 * The only month has 30 days and there are no leap days, so the order of two dates can be checked
 * by hand.
 */
const calendar: CalendarDefinition = {
  id: "c",
  name: "C",
  era_markers: { positive: "AD", negative: "BC" },
  year_zero: false,
  months: [{ name: "Frost", days: 30, season: "" }],
  weekdays: ["Day"],
  leap_rule: { kind: "none" },
  moons: [],
  created_at: "",
  updated_at: "",
};

// Without a calendar nothing can read a date, so `soon` draws no finding in the second case but
// does in the third. In the last case the owner held the thing from 3 AD until 3 BC, which runs
// backwards; that this began before the thing was made in 9 AD is not reported.
test.each<[string, object, EntryValidationOptions, string[]]>([
  ["event", {}, {}, ["date_start event-date-required"]],
  [
    "event",
    { date_start: "soon", type: "feast" },
    { eventTypeIds: new Set(["war"]) },
    ["type event-type-unknown"],
  ],
  [
    "artifact",
    { past_owners: [{ held_from: "soon" }] },
    { calendar },
    ["past_owners[0].held_from date-format"],
  ],
  ["event", { date_start: "12 AD", date_end: "11 AD" }, { calendar }, ["date_end date-order"]],
  // Known to the year only, it may have ended later.
  ["event", { date_start: "12 AD, Frost 9", date_end: "12 AD" }, { calendar }, []],
  [
    "artifact",
    { created: "9 AD", past_owners: [{ held_from: "3 AD", held_until: "3 BC" }] },
    { calendar },
    ["past_owners[0].held_until date-order"],
  ],
])("the dates and kind of an %s: %j", (type, entry, options, expected) => {
  expect(findings(type, entry, options)).toEqual(expected);
});

// Within one field the same missing target is told once, whatever text follows the bar, and under
// the top-level key `friends`. The body is judged apart, so `ghost` is reported there again beside
// `moon`. Brackets within code are no links.
test("each broken link is reported where it stands", () => {
  const entry = { home: "[[keep]]", friends: [{ person: "[[ghost|A ghost]]" }, { person: "[[ghost]]" }] };
  const code = "`[[inline]]`\n\n```\n[[fenced]]\n```\n";
  const options = { knownIds: new Set(["keep"]), body: `[[keep]] [[ghost]] [[moon]] ${code}` };
  expect(findings("character", entry, options)).toEqual([
    "friends broken-link",
    "body broken-link",
    "body broken-link",
  ]);
});

/**
 * The id is `place` because the field tests validate a place; a test of another type has to
 * replace it.
 */
function schemaOf(...fields: SchemaFieldDef[]): Schema {
  return { id: "place", name: "Place", folder: "places", sort_order: 1, custom: false, fields };
}

/**
 * `keep` is the id of two entries of different types, so a link to it fits a field that wants
 * either of them.
 */
const idToType = new Map([
  ["ann", ["character"]],
  ["keep", ["place", "culture"]],
]);

// Covers counts and links together. A `false` fills a required field, blanks in a list are not
// counted, and two rows of a table fixed at three are too few. In the table with a column, only
// the first row breaks the limit of one, with two links. The wrong link type draws two findings,
// one from the selection rules and one from the target type, and `artifact` is worded as `item`
// for the reader.
test.each<[SchemaFieldDef, unknown, string[]]>([
  [{ id: "f", name: "", type: "text", required: true }, " ", ['required field "f" is missing a value']],
  [{ id: "f", name: "F", type: "boolean", required: true }, false, []],
  [{ id: "f", name: "F", type: "link_list", min_items: 1 }, ["", "[[ann]]"], []],
  [
    { id: "f", name: "F", type: "link_list", min_items: 1 },
    undefined,
    ['"F" needs 1 to any number of selections; currently 0.'],
  ],
  [
    { id: "f", name: "F", type: "data_table", row_mode: "fixed", fixed_rows: 3, columns: [] },
    [{}, {}],
    ['"F" needs 3 to 3 selections; currently 2.'],
  ],
  [
    {
      id: "f",
      name: "F",
      type: "data_table",
      row_mode: "dynamic",
      columns: [{ id: "c", name: "C", type: "link_list", max_items: 1 }],
    },
    [{ c: ["a", "b"] }, ["c"], { c: [] }],
    ['"C" needs 0 to 1 selections; currently 2.'],
  ],
  [
    { id: "f", name: "F", type: "link", source_mode: "types", target_type: "artifact" },
    "[[ann]]",
    [
      '"F" references an entry not allowed by the field\'s selection rules.',
      'field "F" links to [[ann]] (a character), but this field needs a item.',
    ],
  ],
  [{ id: "f", name: "F", type: "link", source_mode: "types", target_type: "culture" }, "[[keep]]", []],
  [
    { id: "f", name: "F", type: "link_list", source_mode: "entries", allowed_entries: ["keep"] },
    ["[[keep]]", "[[ann]]", "[[unknown]]"],
    ['"F" references an entry not allowed by the field\'s selection rules.'],
  ],
])("the field %j with %j", (field, value, messages) => {
  // An undefined value leaves the key out altogether, as in a file that never mentions the field.
  const entry = { id: "e", name: "E", entry_type: "place", ...(value !== undefined && { f: value }) };
  const found = validateEntry(entry, { schema: schemaOf(field), idToType });
  expect(found.map(({ message }) => message)).toEqual(messages);
});

// ` RED ` passes because capitals and outer spaces do not count. Two values under a missing list
// draw a single finding, and an empty field draws none even without a source.
test.each([
  [
    { source: "colours" },
    [" RED ", "blue"],
    ["“blue” is not in Colours, and “F” does not allow a value outside the list"],
  ],
  [{ source: "colours", allow_other: true }, ["blue"], []],
  [
    { source: "gone" },
    ["a", "b"],
    ["“F” reads the list “gone”, which does not exist; the saved value is kept"],
  ],
  [{}, ["a"], ["“F” has no source list chosen in the entry type; the saved value is kept"]],
  [{}, [], []],
])("a pick-list field %j with %j", (field, f, messages) => {
  const list: EnumList = {
    id: "colours",
    name: "Colours",
    values: [{ id: "v_000001", value: "Red" }],
    created_at: "",
    updated_at: "",
  };
  // The pick lists reach the validation through the class context, so one is built here without
  // any classes, although the entry is a place.
  const classContext = classContextOf([], [list]);
  const schema = schemaOf({ id: "f", name: "F", type: "enum_list", ...field });
  const found = validateEntry({ id: "e", name: "E", entry_type: "place", f }, { schema, classContext });
  expect(found.map(({ message }) => message)).toEqual(messages);
});

test("a quest's own words and objectives are checked", () => {
  // The text between the two objectives draws no finding but keeps its place, so the next one is
  // still `objectives[2]`. `Find` breaks the id format both times, and only its second use counts
  // as the repeat.
  const quest = {
    status: "done",
    difficulty: "hard",
    objectives: [{ id: "Find", description: "Find it" }, "text", { id: "Find", description: " " }],
  };
  expect(findings("quest", quest)).toEqual([
    "status quest-status-invalid",
    "objectives[0].id quest-objective-id-format",
    "objectives[2].id quest-objective-id-format",
    "objectives[2].id quest-objective-id-unique",
    "objectives[2].description quest-objective-description-required",
  ]);
  // The same keys mean nothing on another type, so a place that has them is left alone.
  expect(findings("place", quest)).toEqual([]);
});

test("conditions and consequences are checked wherever a quest keeps them", () => {
  const gate = { op: "==", left: { var: "nobody" }, right: { literal: 1 } };
  const change = { kind: "set-variable", variable: "nobody", value: { literal: 1 } };
  const position = { x: 0, y: 0 };
  // Puts the same undeclared variable in each spot where this quest can hold a condition or a
  // change. The empty prerequisite and the change without a variable draw no finding of their own,
  // but they take up an index, so the next ones are reported at 1.
  const quest = {
    objectives: [{ id: "a", description: "A", completion_condition: gate }],
    prerequisites: [{}, { condition: gate }],
    rewards: { on_complete: [change], on_objective: { a: [{ kind: "set-variable" }, change] } },
    failures: [change],
    graph: {
      nodes: [
        {
          id: "n",
          type: "choice",
          position,
          data: { options: [{ id: "o", condition: gate, consequence: change }] },
        },
        { id: "m", type: "consequence", position, data: { consequences: [change] } },
      ],
    },
  };
  // An empty map says that no variable is declared, so each use of `nobody` is wrong. Leaving the
  // option out says that nothing is known, and then no expression finding may appear.
  const variables = new Map<string, DeclaredVariable>();
  const undeclared = findings("quest", quest, { variables }).filter((finding) =>
    finding.includes("expression-"),
  );
  // The paths lead to the exact spot: lists by index, but graph nodes by their id and objective
  // rewards by the id of the objective.
  expect(undeclared.map((finding) => finding.split(" ")[0])).toEqual([
    "objectives[0].completion_condition.left",
    "prerequisites[1].condition.left",
    "rewards.on_complete[0].variable",
    "rewards.on_objective.a[1].variable",
    "failures[0].variable",
    "graph.nodes.n.data.options[0].condition.left",
    "graph.nodes.n.data.options[0].consequence.variable",
    "graph.nodes.m.data.consequences[0].variable",
  ]);
  expect(findings("quest", quest).join()).not.toContain("expression-");
});

test("a graph's loose parts are reported on their nodes and edges", () => {
  const position = { x: 0, y: 0 };
  // The second edge runs back into the start, which is not a valid connection, yet it still counts
  // as the exit for `true`; only `false` is told to be missing. Nothing leads to `line` and
  // nothing leaves it, so it is reported twice, as unreachable and as unconnected.
  const graph = {
    nodes: [
      { id: "s", type: "start", position },
      { id: "if", type: "condition", position },
      { id: "line", type: "dialogue-line", position },
    ],
    edges: [
      { id: "1", source: "s", target: "if" },
      { id: "2", source: "if", target: "s", sourceHandle: "true" },
    ],
  };
  expect(findings("dialogue", { graph })).toEqual([
    "graph.edges.2 entry-graph-invalid-connection",
    "graph.nodes.line entry-graph-unreachable-node",
    "graph.nodes.if.handles.false entry-graph-missing-connection",
    "graph.nodes.line entry-graph-missing-connection",
  ]);
});

test("a planner's unfinished beats are pointed out", () => {
  // There are no edges, so all three beats are isolated. The id `b` is used twice, and the second
  // use is the one reported as a repeat. The paths go by index here, since an id would not tell
  // the two apart.
  const graph = {
    nodes: [{ id: "a", data: { title: " " } }, { id: "b" }, { id: "b", data: { title: "Feast" } }],
  };
  // The comment ties the text below it to beat `b`. That is why the first `b` is not called empty
  // although it has no title, while `a`, whose title is blank, is.
  const options = { body: "<!-- beat: b -->\nText" };
  expect(findings("narrative-planner", { graph }, options)).toEqual([
    "graph.nodes[0].data.title narrative-empty-node",
    "graph.nodes[0].id narrative-isolated-node",
    "graph.nodes[1].id narrative-isolated-node",
    "graph.nodes[2].id narrative-duplicate-node-id",
    "graph.nodes[2].id narrative-isolated-node",
  ]);
});

test("a missing class and a formula without a value are told on the classes", () => {
  // Dividing by zero must end as a finding about the stat, not as an error or an endless number on
  // the sheet.
  const fighter = {
    id: "fighter",
    name: "Fighter",
    class_stats: [{ key: "power", label: "Power", type: "number", mode: "calculated", formula: "1 / 0" }],
    class_levels: [{}],
  };
  const classContext = classContextOf([{ type: "class", entry: fighter }], []);
  const classes = [
    { id: "1", class: "[[ghost]]", level: 1 },
    { id: "2", class: "[[fighter]]", level: 1 },
  ];
  const found = validateEntry({ id: "e", name: "E", entry_type: "character", classes }, { classContext });
  // A link to a class that does not exist is a warning, while a formula without a value is only
  // for information.
  expect(found.map(({ rule, severity }) => `${rule} ${severity}`)).toEqual([
    "class-reference-broken warning",
    "class-formula-invalid info",
  ]);
  expect(found[1]?.message).toBe("“Power” has no value: division by zero");
});

test("a program that can reach the disk is told of missing files, but not of pictures that moved", () => {
  // The last picture has an `asset_uid`, by which it can be known apart from its path, so its
  // missing file is not reported. `c.png` has only its path and is.
  const images = [{ path: "images/b.png" }, { path: "images/c.png" }, { path: "old/d.png", asset_uid: "d" }];
  // Joining paths and looking for files are passed in as functions, so the test needs no disk:
  // `/world/images/b.png` is the one file that exists.
  const options: EntryValidationOptions = {
    doverodizRoot: "/world",
    joinPath: (folder, path) => `${folder}/${path}`,
    fileExistsSync: (path) => path === "/world/images/b.png",
  };
  expect(findings("asset", { file_path: "images/a.png", images }, options)).toEqual([
    "file_path file-missing",
    "images[1].path file-missing",
  ]);
});

test("offices and their holders are held against the life of their faction", () => {
  // The faction lives from 1200 to 1300. The office from 1250 lies within that and the one from
  // 1350 does not; it is `roles[2]` because the text before it keeps its place. The tenure starts
  // in 1100, before the founding, and is reported for that even though its end cannot be read.
  // Years may be given as plain numbers.
  const faction = {
    founded: "1200-1-1",
    dissolved: "1300-1-1",
    roles: [
      { id: "a", title: "Keeper", active_from: 1250 },
      "no office",
      { id: "b", title: "Ghost", active_from: 1350 },
    ],
    tenures: [{ id: "t", role_id: "a", character: "[[ann]]", start: 1100, end: "soon" }],
  };
  expect(findings("faction", faction, { calendar: GREGORIAN })).toEqual([
    "roles[2] faction-organisation-outside-faction-span",
    "tenures[0].end date-format",
    "tenures[0] faction-organisation-outside-faction-span",
  ]);

  // Days of this earth say nothing about a life that is counted otherwise.
  const own = { ...GREGORIAN, id: "own" };
  // This calendar differs from the Gregorian one in its id alone, so the id must be what tells
  // them apart. With `calendar_aware` false the founding and the end are days of this earth, so
  // the comparisons with the faction's life drop out and only the unreadable end is left.
  const onEarth = ["founded", "dissolved"].map((id): SchemaFieldDef => ({
    id,
    name: id,
    type: "date",
    calendar_aware: false,
  }));
  expect(
    findings("faction", faction, { calendar: own, schema: { ...schemaOf(...onEarth), id: "faction" } }),
  ).toEqual(["tenures[0].end date-format"]);
});
