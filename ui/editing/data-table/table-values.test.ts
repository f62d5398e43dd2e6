/*
 * Checks the table's pure functions without drawing anything: what a cell shows, how rows are
 * ordered, which links are offered, where a panel stands and what a column is called. Entries and
 * fields come from two small builders, so each test spells out just the properties that matter to
 * it. Several tests guard the same rule from different sides: what is hidden from the reader shows
 * neither in a cell nor in the order.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { cellContent } from "./cell-content.ts";
import { linkChoices, withLink, withoutLink } from "./link-choices.ts";
import { placeBeside } from "./popover-placement.ts";
import { fieldColumnLabel, type TableField } from "./table-fields.ts";
import { orderRows } from "./table-order.ts";

/**
 * The name is the id in capitals, so a result tells whether an id or a name was used. Properties
 * in `fields` come last and override the defaults.
 */
const row = (type: string, id: string, fields: object = {}): LoadedEntry => ({
  type,
  relativePath: `${type}s/${id}.md`,
  entry: { id, name: id.toUpperCase(), entry_type: type, ...fields },
  body: "",
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "",
});

/**
 * The cast lets one builder serve every type; `options` is there for choices and is simply carried
 * along by the others.
 */
const field = (type: TableField["type"], more: object = {}): TableField =>
  ({ id: "f", name: "F", type, options: ["small", "large"], ...more }) as TableField;

// `toMatchObject` compares just the properties listed here. The values are as loosely typed as a
// file may hold them: a lone text where a list belongs, a yes in quotes, a mapping where tags
// belong.
test.each<[string, TableField, unknown, object]>([
  [
    "five links",
    field("link_list"),
    ["[[a]]", "[[b|B]]", "[[c]]", "d", "[[e]]"],
    { texts: ["a", "b"], more: 3 },
  ],
  ["a single tag", field("tags"), "sea", { texts: ["sea"], more: 0 }],
  ["a no", field("boolean"), false, { kind: "yes-no", yes: false }],
  ["a yes in quotes", field("boolean"), "true", { kind: "yes-no", yes: true }],
  ["a zero", field("number"), 0, { kind: "text", text: "0" }],
  ["an unquoted date", field("date"), new Date("1150-02-03"), { text: "1150-02-03" }],
  ["an option", field("choice"), "large", { choices: [{ text: "large", place: 1 }] }],
  ["an emptied list", field("tags"), [], { kind: "empty" }],
  ["what is no list", field("tags"), { a: 1 }, { texts: ['{"a":1}'] }],
])("a cell shows %s", (_what, of, value, shown) => {
  expect(cellContent(of, value, { entries: [], threshold: "all" })).toMatchObject(shown);
});

test.each(["text", "long_text", "tags", "link_list"] as const)(
  "a %s names a hidden entry neither by its file name nor in the words of a link",
  (type) => {
    // The id itself would betray the entry, and so would the words "Odo" in the second link. Both
    // links must therefore show a word for hidden, with the text around them intact.
    const spy = row("c", "the-spy", { spoiler_level: "hidden" });
    const text = "Ruled by [[the-spy]], [[the-spy|Odo]].";
    const shown = cellContent(field(type), text, { entries: [spy], threshold: "public" });
    expect(JSON.stringify(shown)).toMatch(/Ruled by [^,]*hidden[^,]*, [^,]*hidden[^,]*\./i);
  },
);

const READING = { calendar: GREGORIAN_DEFINITION, nameOf: String, threshold: "public" as const, entries: [] };

test("a column of links is in the order of the names that it shows", () => {
  // By id, `x1` would put "a" first. By the names shown, Ada comes before Zoe, so "b" leads.
  const rows = [row("c", "a", { f: "[[x1]]" }), row("c", "b", { f: "[[x2|Her]]" })];
  const names = new Map([
    ["x1", "Zoe"],
    ["x2", "Ada"],
  ]);
  const nameOf = (id: string) => names.get(id) ?? id;
  const ordered = orderRows(rows, { direction: "asc" }, field("link"), { ...READING, nameOf });
  expect(ordered.map(({ entry }) => entry.id)).toEqual(["b", "a"]);
});

test("rows without a value, or with one that is hidden, come last in both directions", () => {
  // 9 before 10 shows that numbers are compared as numbers, and "ten" sorts after them. The 9.5 is
  // hidden from a public reader, so "a" counts as having no value and stays last even when
  // descending.
  const rows = [
    row("c", "a", { f: 9.5, field_spoilers: { f: "hidden" } }),
    row("c", "b", { f: 9 }),
    row("c", "c", { f: 10 }),
    row("c", "d", { f: "ten" }),
  ];
  const ids = (direction: "asc" | "desc") =>
    orderRows(rows, { direction }, field("number"), READING).map(({ entry }) => entry.id);
  expect(ids("asc")).toEqual(["b", "c", "d", "a"]);
  expect(ids("desc")).toEqual(["d", "c", "b", "a"]);
});

test("a link field offers what it may name and does not name yet", () => {
  const entries = [row("place", "holm"), row("place", "holt"), row("character", "holly")];
  const links = field("link_list", { target_type: "place" }) as Parameters<typeof linkChoices>[0];
  // The spaces and capitals of the search must not matter. "holly" matches the text too but is a
  // character, and the field takes places only.
  const choices = (value: unknown) =>
    linkChoices(links, value, entries, " HOL ").map(({ entry }) => entry.id);
  expect(choices(undefined)).toEqual(["holm", "holt"]);
  const linked = withLink(links, undefined, "holm");
  expect(choices(linked)).toEqual(["holt"]);
  // Removing the last link yields undefined and not an empty list.
  expect(withoutLink(links, linked, 0)).toBeUndefined();
});

test("a panel at the window's bottom right opens above its anchor and inside the window", () => {
  // Below the anchor the panel would start at 738 and end at 938, past the limit of 792, so it
  // goes above: 700 - 6 - 200 = 494. To the left it can start no further right than 1000 - 8 - 320
  // = 672.
  const anchor = { left: 900, right: 980, top: 700, bottom: 732 };
  const place = placeBeside(anchor, { width: 320, height: 200 }, { width: 1000, height: 800 }, "left");
  expect(place).toEqual({ left: 672, top: 494 });
});

test.each([
  ["hit_points", "hp", "Hit points"],
  ["", "hit_points", "Hit points"],
  ["maxHP", "f", "Max hp"],
  ["", "level3Spells", "Level3 spells"],
  ["strength", "f", "Strength"],
  ["HP of the McCoys", "f", "HP of the McCoys"],
])("the column of the field %j, with the key %s, is called %s", (name, id, label) => {
  expect(fieldColumnLabel({ id, name })).toBe(label);
});
