/*
 * Checks the reader and the writer of entry type texts against each other, without touching a
 * disk. The first test feeds small faulty texts to `parseSchemaYaml` and compares the complete
 * error message, so both the place and the order of the checks are pinned. The second reads an
 * untidy text and compares the written result letter by letter. The third goes the other way, from
 * a record with keys for many field types to text and back. The helpers at the top build texts
 * from one shared head, so that each case shows only the part that matters.
 */
import { expect, test } from "vitest";

import { SCHEMA_FIELD_TYPES } from "../../../common/schemas.ts";
import type { Schema } from "../../../common/schemas.ts";
import { parseSchemaYaml, SchemaShapeError, serialiseSchemaYaml } from "./schema-format.ts";

/**
 * It has no `fields` on purpose: alone it serves as the case "fields: must be a list", and the
 * helpers append their own list to it.
 */
const HEAD = "id: monster\nname: Monster\nfolder: monsters\nsort_order: 1\n";

/** A schema text with these fields, each in YAML's flow form. */
const withFields = (...fields: string[]): string =>
  `${HEAD}fields:\n${fields.map((field) => `  - {${field}}\n`).join("")}`;
/**
 * Empty `keys` must add no comma, which is why the comma sits inside the `&&` part: `field("text",
 * "")` ends in `type: text}`.
 */
const field = (type: string, keys: string): string =>
  withFields(`id: f, name: F, type: ${type}${keys && `, ${keys}`}`);
/**
 * Here `keys` follows the closing bracket directly, so callers have to bring their own leading
 * comma, as in `, min_rows: 3, max_rows: 2`.
 */
const table = (columns: string, keys = ""): string => field("data_table", `columns: [${columns}]${keys}`);

/**
 * Turns the outcome into a string, so that accepted and refused texts fit in one table of cases.
 * Errors of another class are thrown on and fail the test instead of passing for a refusal.
 */
function refusal(text: string): string {
  try {
    parseSchemaYaml(text);
  } catch (error) {
    if (error instanceof SchemaShapeError) return error.message;
    throw error;
  }
  return "accepted";
}

test("a text that is no entry type is refused at the place of its first fault", () => {
  const types = SCHEMA_FIELD_TYPES.join(", ");
  const layout = "the entry type file is not laid out the way Tavro reads it";
  const idRule = "id must be lowercase alphanumerics + hyphens, starting with a letter or digit";
  const count = "count must be a non-negative integer";
  // Most expectations leave out the prefix with the id, which the loop below adds. Texts that fail
  // before or at the id spell the whole message out, because the prefix is then `[?]` or, for an
  // empty id, `[]`.
  const cases: [text: string, refusal: string][] = [
    ["", `schema [?] at <root>: ${layout}`],
    ["- id: a\n", `schema [?] at <root>: ${layout}`],
    ["name: No id\n", "schema [?] at id: must be a string"],
    ["id: ''\n", `schema [] at id: ${idRule}`],
    [HEAD.replace("Monster", "2024-05-01"), "name: must be a string"],
    [HEAD.replace("order: 1", "order: .inf"), "sort_order: must be a finite number"],
    [HEAD, "fields: must be a list"],
    [field("picture", ""), `fields[0].type: unknown field type "picture". Valid: ${types}`],
    [field("number", "decimal_places: 9"), "fields[0].decimal_places: must be 0 through 8"],
    [field("number", "decimal_places: 2.5"), `fields[0].decimal_places: ${count}`],
    [field("link_list", "max_items: -1"), `fields[0].max_items: ${count}`],
    [field("relationship_list", "max_items: -1"), "accepted"],
    [field("choice", "options: []"), "fields[0].options: choice fields must have at least one option"],
    [field("tags", "suggested_tags: [a, 1]"), "fields[0].suggested_tags[1]: must be a string"],
    [
      table("{id: a, name: A, type: nothing}"),
      `fields[0].type: unknown field type "nothing". Valid: ${types}`,
    ],
    [
      table("{id: row_id, name: A, type: text}"),
      "fields[0].columns[0].id: invalid or duplicate column identifier",
    ],
    [table("{id: a, name: A, type: classes}"), "fields[0].columns[0]: unsupported nested column type"],
    [
      table("{id: a, name: A, type: text}", ", row_mode: fixed, fixed_rows: 0"),
      "fields[0].fixed_rows: fixed tables need at least one row",
    ],
    [
      table("{id: a, name: A, type: text}", ", min_rows: 3, max_rows: 2"),
      "fields[0]: minimum rows exceeds maximum rows",
    ],
    // Doubles are looked for only once every field has been read.
    [withFields("id: f, name: F, type: text", "id: f, type: text"), "fields[1].name: must be a string"],
    [
      withFields("id: f, name: F, type: text", "id: f, name: F, type: text"),
      'fields: duplicate field id "f"',
    ],
    [
      `${field("text", "")}stat_grids:\n  - {id: g, title: G, field_ids: [f, f]}\n`,
      'stat_grids[0].field_ids: invalid, duplicate or unsupported grid attribute "f"',
    ],
  ];
  for (const [text, expected] of cases) {
    const isWhole = expected === "accepted" || expected.startsWith("schema ");
    // The text is part of both compared values only so that a failing case shows which text it
    // was.
    expect([text, refusal(text)]).toEqual([text, isWhole ? expected : `schema [monster] at ${expected}`]);
  }
});

test("a text is written back in canonical form, without keys this version does not read", () => {
  // Each oddity stands for one rule: a null hint counts as absent, `options` is no key of a text
  // field, a column's `group` is not read, and the id is trimmed. The `object_uid` is a number and
  // stays one, since the reader does not check its type.
  const schema = parseSchemaYaml(`
fields:
  - { type: text, hint: null, name: Motto, id: motto, options: [stray], future: 1 }
  - { type: data_table, name: Loot, id: loot, fixed_rows: 3, columns: [{ type: number, name: Worth, id: worth, group: x }] }
stat_grids: []
sort_order: 2.5
name: Monster
future: true
object_uid: 12345
folder: monsters
id: " monster "
`);
  const text = serialiseSchemaYaml(schema);
  // `custom` and `row_mode` appear although the text had neither, because the reader fills in
  // `false` and `dynamic`. The empty `stat_grids` list is left out, while `fixed_rows: 3` stays
  // even in a dynamic table.
  expect(text).toBe(`id: monster
object_uid: 12345
name: Monster
folder: monsters
sort_order: 2.5
custom: false
fields:
  - id: motto
    name: Motto
    type: text
  - id: loot
    name: Loot
    type: data_table
    columns:
      - id: worth
        name: Worth
        type: number
    row_mode: dynamic
    fixed_rows: 3
`);
  // Canonical text has to be a fixed point: reading and writing it again changes nothing.
  expect(serialiseSchemaYaml(parseSchemaYaml(text))).toBe(text);
});

test("every key of every field type survives a round trip", () => {
  const references = { target_type: "a", source_mode: "types", target_types: ["a"], allowed_entries: ["b"] };
  // Values such as `"true"`, `"#red"`, `"1"` and `"2024-01-01"` are strings that would be read as
  // something else if written without quotes. The zeros and `false` values would be lost if the
  // writer tested for truthiness instead of absence.
  const own: Record<string, object> = {
    text: { max_length: 5, placeholder: "p" },
    long_text: { placeholder: "p", allow_markdown: true },
    number: {
      integer_only: true,
      min: -1,
      max: 2,
      derived: "ability_modifier",
      prefix: "+",
      suffix: "2024-01-01",
      decimal_places: 0,
    },
    date: { calendar_aware: false },
    link: references,
    link_list: { ...references, min_items: 0, max_items: 3 },
    tags: { suggested_tags: ["true", "#red"] },
    boolean: { default: false },
    choice: { options: ["1"], default: "2", multiple: true, min_items: 0, max_items: 1 },
    relationship_list: {
      target_type: "a",
      relationship_type: "ally",
      allowed_categories: ["political"],
      max_items: -1,
    },
    image_asset: {},
    enum: { source: "races", allow_other: true },
    enum_list: { source: "races", min_items: 1, max_items: 2, allow_other: false },
    data_table: {
      columns: [{ id: "c", name: "C", type: "text", short_label: "c" }],
      row_mode: "fixed",
      fixed_rows: 1,
      min_rows: 0,
      max_rows: 9,
    },
    classes: { allow_multiclass: false, offer_total_level: true, default_display: "current" },
  };
  // The type serves as the id too, which keeps the ids unique. The empty name is accepted for a
  // field, whereas a column needs a visible label.
  const fields = Object.entries(own).map(([type, keys]) => ({
    id: type,
    name: "",
    type,
    required: false,
    hint: "h",
    short_label: "s",
    group: "stat_block",
    ...keys,
  }));
  const schema = {
    id: "all",
    name: "All",
    folder: "all",
    sort_order: 0,
    custom: true,
    fields,
    stat_grids: [{ id: "grid", title: "Grid", field_ids: ["text", "number"] }],
  } as unknown as Schema;
  // The comparison covers values but not the order of keys, which the test before this one pins
  // through the text.
  expect(parseSchemaYaml(serialiseSchemaYaml(schema))).toEqual(schema);
});
