/*
 * Checks which names and aliases of different entries are reported as probably the same, and which
 * text fields of an entry are searched for names. The naming cases build small entries, index them
 * and run both finders into one list, so an empty list means that neither finder reported
 * anything. Their spellings lie on a known side of the default thresholds. The last table is about
 * `entryTextFields` alone and needs no index.
 */
import { expect, test } from "vitest";

import { entryTextFields } from "../entry-texts.ts";
import {
  buildNameIndex,
  DEFAULT_NAMING_OPTIONS,
  findAliasDuplicates,
  findSpellingVariants,
} from "./naming-issues.ts";
import type { NamingIssue } from "./naming-issues.ts";

function named(id: string, name: string, ...aliases: string[]) {
  return { type: "character", entry: { id, name, aliases }, body: "" };
}

function issuesOf(entries: ReturnType<typeof named>[]): NamingIssue[] {
  const index = buildNameIndex(entries);
  const issues: NamingIssue[] = [];
  findSpellingVariants(index, DEFAULT_NAMING_OPTIONS, issues);
  findAliasDuplicates(index, DEFAULT_NAMING_OPTIONS, issues);
  return issues;
}

// Aldrickk is two letters of eight away from Aldric, which gives 0.75 and misses the threshold of
// 0.8. It enters the group through Aldrick, from which it differs by one letter of eight, 0.875.
test("names that are nearly the same form one group, also through a third name", () => {
  const issues = issuesOf([
    named("c", "Aldrick"),
    named("b", "Aldric"),
    named("a", "Aldríc"),
    named("d", "Aldrickk"),
    named("other", "Brenna"),
  ]);
  expect(issues).toMatchObject([
    {
      type: "spelling-variant",
      severity: "info",
      source: { entry_id: "a", field: "name" },
      candidates: [
        { entry_id: "b", name: "Aldric", via: "diacritic-stripped" },
        { entry_id: "c", name: "Aldrick", via: "edit-distance" },
        { entry_id: "d", name: "Aldrickk", via: "edit-distance" },
      ],
      suggested_action: null,
    },
  ]);
});

// Each case stops at another guard: equal spelling, equal type and id, and for "The Brenna" an
// equal normalised form, since the article is dropped.
test.each([
  ["equal names", [named("a", "Aldric"), named("b", "Aldric")]],
  ["one id twice", [named("a", "Aldric"), named("a", "Aldrik")]],
  ["an alias that is another's name", [named("a", "Aldric", "The Brenna"), named("b", "Brenna")]],
])("no issue for %s", (_, entries) => {
  expect(issuesOf(entries)).toEqual([]);
});

test("an alias that two entries share is one issue", () => {
  expect(
    issuesOf([named("h", "Harrowdeep", "Iron Gate"), named("c", "Caldmere", " iron gate")]),
  ).toMatchObject([
    {
      type: "alias-driven-duplicate",
      severity: "warning",
      source: { entry_id: "c", field: "aliases" },
      candidates: [{ entry_id: "h", name: "Harrowdeep", similarity: 1, via: "identical" }],
    },
  ]);
});

test("an alias close to another entry's name is told on the entry whose id comes first", () => {
  // Harrowdeep and Harrowdeeps differ by one letter of eleven, about 0.91, which passes the alias
  // threshold of 0.85. Swapping the ids moves the source to the other entry, and its field from
  // `aliases` to `name`.
  const close = (aliasOwner: string, nameOwner: string) =>
    issuesOf([named(aliasOwner, "Wolf", "Harrowdeep"), named(nameOwner, "Harrowdeeps")]);
  expect(close("a", "b")).toMatchObject([
    { source: { entry_id: "a", field: "aliases" }, candidates: [{ entry_id: "b", name: "Harrowdeeps" }] },
  ]);
  expect(close("b", "a")).toMatchObject([
    { source: { entry_id: "a", field: "name" }, candidates: [{ entry_id: "b", name: "Harrowdeep" }] },
  ]);
});

test("the same finding has the same id in every scan, and no other has it", () => {
  const entries = [named("a", "Aldric"), named("b", "Aldrik"), named("x", "Brenna"), named("y", "Brennas")];
  const ids = issuesOf(entries).map(({ id }) => id);
  // The finders walk the entries in order, so the reversed list shows that this order does not get
  // into the ids.
  expect(
    issuesOf(entries.toReversed())
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(ids.toSorted());
  expect(new Set(ids).size).toBe(2);
});

const position = { x: 0, y: 0 };

test.each([
  ["character", {}, "Text", ["body"]],
  [
    "map",
    { pins: [{ id: "p", label: "Keep", notes: "Cold", position }] },
    "Text",
    ["body", "pins.p.label", "pins.p.notes"],
  ],
  [
    "narrative-planner",
    { graph: { nodes: [{ id: "a", position }] } },
    "<!-- beat: a -->\nText",
    ["nodes.a.body"],
  ],
  [
    "dialogue",
    {
      graph: {
        nodes: [
          { id: "a", type: "dialogue-line", position, data: { speaker: "Ann", text: "Hi" } },
          {
            id: "b",
            type: "choice",
            position,
            data: { options: [{ id: "o", label: "Go" }, { label: "Stay" }] },
          },
        ],
        edges: [{ id: "e", source: "a", target: "b", label: "then" }],
      },
    },
    "",
    [
      "body",
      "graph.nodes.a.data.text",
      "graph.nodes.a.data.speaker",
      "graph.nodes.b.data.options.o.label",
      "graph.edges.e.label",
    ],
  ],
])("names are looked for in these fields of a %s", (type, entry, body, fields) => {
  // The order of the fields counts as well. The option "Stay" has no id and gives no field, while
  // an empty body still gives one.
  expect(entryTextFields({ type, entry, body }).map(({ field }) => field)).toEqual(fields);
});
