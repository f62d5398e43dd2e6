/*
 * Tests the rename plan and the file name check as plain functions, with entries, schemas and
 * relationships passed in and no store or bridge set up. Most cases rename the place `mill` to
 * `old-mill` and compare what the plan edits with what it leaves alone. The fixtures are shared
 * between tests, so a test that needs a variant spreads one into a new object instead of changing
 * it.
 */
import { expect, test } from "vitest";

import type { RelationshipEdge } from "../../../common/relationships.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { fakeSchema } from "../../store/testing/fake-bridge.ts";
import { validateNewFileName } from "./new-file-name.ts";
import { planEntryRename } from "./rename-plan.ts";

/**
 * The path and the entry's id are both built from `id`, so they agree unless a test overrides one.
 * The name is the id in capitals, which is why `ANN` and `MILL` turn up in expected results.
 */
function row(type: string, id: string, fields: object = {}, body = ""): LoadedEntry {
  return {
    type,
    relativePath: `${type}s/${id}.md`,
    entry: { id, name: id.toUpperCase(), entry_type: type, ...fields },
    body,
    rawFrontmatter: {},
    parseErrors: [],
    byteHash: `${type}-${id}`,
  };
}

/**
 * The three fields cover the ways a field limits its targets: `home` can only mean a place,
 * `friend` only a character, and `near`, in `entries` mode, any type. `near` also names `mill` in
 * its own settings, so the schema itself holds a reference.
 */
const schemas = [
  fakeSchema("character", {
    fields: [
      { id: "home", name: "Home", type: "link", target_type: "place" },
      { id: "friend", name: "Friend", type: "link", target_type: "character" },
      {
        id: "near",
        name: "Near",
        type: "link_list",
        source_mode: "entries",
        allowed_entries: ["mill", "inn"],
      },
    ],
  }),
  fakeSchema("place"),
];
const edge = { id: "e1", from_entry_id: "mill", to_entry_id: "inn", type: "near" } as RelationshipEdge;

/**
 * The motto links to the mill itself, which gives the plan a link inside the renamed entry.
 */
const mill = row("place", "mill", { motto: "[[mill]] turns" });

/** The fields and the text of an entry before and after the mill is called `old-mill`. */
test.each<{ name: string; fields?: object; body?: string; after: { fields?: object; body?: string } }>([
  {
    name: "links in running text, with the words they show and around other links",
    body: "From [[mill]] to [[inn]], past [[ mill |the old mill]]; not [[mill-pond]].",
    after: { body: "From [[old-mill]] to [[inn]], past [[old-mill|the old mill]]; not [[mill-pond]]." },
  },
  {
    name: "markdown links to the entry's page",
    body: "[here](#/entries/mill), [here][1] and [there](/entries/mill-pond), entries/mill\n\n[1]: #/entries/mill",
    after: {
      body: "[here](#/entries/old-mill), [here][1] and [there](/entries/mill-pond), entries/mill\n\n[1]: #/entries/old-mill",
    },
  },
  {
    name: "link fields, also when the brackets were left out by hand",
    fields: { home: "mill", near: ["[[inn]]", "mill"], title: "mill" },
    after: { fields: { home: "old-mill", near: ["[[inn]]", "old-mill"], title: "mill" } },
  },
  {
    name: "rows of a relationship list, the entries of a beat and the speaker of a line, but no edge of a graph",
    fields: {
      ties: [{ id: "e1", target: "mill", type: "near", score: 0 }],
      graph: {
        nodes: [{ data: { entry_refs: ["mill", "inn"] } }, { data: { speaker: "mill" } }],
        edges: [{ type: "step", target: "mill" }],
      },
    },
    after: {
      fields: {
        ties: [{ id: "e1", target: "old-mill", type: "near", score: 0 }],
        graph: {
          nodes: [{ data: { entry_refs: ["old-mill", "inn"] } }, { data: { speaker: "old-mill" } }],
          edges: [{ type: "step", target: "mill" }],
        },
      },
    },
  },
  {
    name: "pins of a map, pictures and the steps of a graph",
    fields: {
      pins: [{ id: "p", linked_entry: "mill", linked_entries: ["inn", "mill"] }],
      images: [{ path: "images/mill.png", caption: "[[mill]]" }],
      graph: {
        nodes: [
          { data: { kind: "tag-mutate", entry: "mill", tags: ["mill"] } },
          { data: { kind: "quest-state", quest: "mill" } },
          { data: { from: "mill", to: "inn", field: "score" } },
        ],
        edges: [{ from: "mill", to: "inn" }],
      },
    },
    after: {
      fields: {
        pins: [{ id: "p", linked_entry: "old-mill", linked_entries: ["inn", "old-mill"] }],
        images: [{ path: "images/mill.png", caption: "[[old-mill]]" }],
        graph: {
          nodes: [
            { data: { kind: "tag-mutate", entry: "old-mill", tags: ["mill"] } },
            { data: { kind: "quest-state", quest: "mill" } },
            { data: { from: "old-mill", to: "inn", field: "score" } },
          ],
          edges: [{ from: "mill", to: "inn" }],
        },
      },
    },
  },
])("rewrites $name", ({ fields = {}, body = "", after }) => {
  // The whole entry is compared, so words that must stay are checked too. `quest: "mill"` stays
  // because that key can only mean a quest and the mill is a place. The graph edge with `from` and
  // `to` stays because it has no `field`, and so is no comparison.
  const before = row("character", "ann", fields, body);
  const { edits, leftAlone } = planEntryRename(mill, "old-mill", [mill, before], schemas, []);
  const edited = edits[0]?.after;
  expect(edited?.entry).toEqual({ ...before.entry, ...after.fields });
  expect(edited?.body).toBe(after.body ?? body);
  expect(leftAlone).toEqual([]);
});

test("plans the entry under its new name, and everything else that names it", () => {
  // Names only the inn, so it must not turn up among the edits.
  const untouched = row("character", "bob", { home: "[[inn]]" }, "[[inn]]");
  const plan = planEntryRename(mill, "old-mill", [mill, untouched], schemas, [edge]);
  // The renamed entry stands apart from `edits`, and its own link is counted in `selfLinks`. It
  // has a new path but keeps the `byteHash` of the old one.
  expect(plan).toMatchObject({
    renamed: {
      relativePath: "places/old-mill.md",
      byteHash: "place-mill",
      entry: { id: "old-mill", name: "MILL", motto: "[[old-mill]] turns" },
    },
    selfLinks: 1,
    edits: [],
    edgeEdits: [{ after: { from_entry_id: "old-mill", to_entry_id: "inn" } }],
    entryTypeEdits: [{ after: { id: "character" }, fields: 1 }],
    leftAlone: [],
  });
  // Index 2 is `near`; the order of the allowed entries is kept.
  expect(plan.entryTypeEdits[0]?.after.fields[2]).toMatchObject({ allowed_entries: ["old-mill", "inn"] });
});

// The clash is with a character. `home` can only mean a place, so it follows. `friend` can only
// mean a character, so it is neither changed nor counted. The motto and the two links in the body
// could mean either, which makes the 3 left alone for `ann`.
test("where two entries share a file name, only what surely means the renamed one follows", () => {
  const namesake = row("character", "mill");
  const ann = row(
    "character",
    "ann",
    { home: "[[mill]]", friend: "[[mill]]", motto: "[[mill]]" },
    "[[mill]] [[mill]]",
  );
  const plan = planEntryRename(mill, "old-mill", [mill, namesake, ann], schemas, [edge]);
  // The same entry is in both lists: one link is rewritten here, and its other three are reported
  // below.
  expect(plan.edits.map(({ after, links }) => [after.entry, after.body, links])).toEqual([
    [{ ...ann.entry, home: "[[old-mill]]" }, ann.body, 1],
  ]);
  // The edge names its ends by id alone, with nothing to say which `mill` is meant.
  expect(plan.edgeEdits).toEqual([]);
  // The plan lists these by name, so the expected items are sorted the same way and can be written
  // here in any order.
  expect(plan.leftAlone).toEqual(
    [
      { kind: "entry", type: "character", id: "ann", name: "ANN", links: 3 },
      { kind: "entry-type", type: "character", id: "character", name: "Character", links: 1 },
      { kind: "relationship", type: "near", id: "e1", name: "mill → inn", links: 1 },
      { kind: "entry", type: "place", id: "mill", name: "MILL", links: 1 },
    ].toSorted((one, other) => new Intl.Collator().compare(one.name, other.name)),
  );
});

// The link in the damaged file is still counted, so that the user can be told of it, but no edit
// is planned for that file.
test("a damaged file is left alone and holds up nothing", () => {
  const damaged = { ...row("character", "ann", {}, "[[mill]]"), parseErrors: ["no YAML"] };
  const plan = planEntryRename(mill, "old-mill", [mill, damaged], schemas, []);
  expect(plan.edits).toEqual([]);
  expect(plan.leftAlone).toMatchObject([{ id: "ann", links: 1 }]);
});

// 129 characters is one over the limit. `hall` is taken by the place `Hall`, as case is ignored,
// while `inn` belongs to a character and stays free for a place.
test.each([
  ["", "empty"],
  ["A", "format"],
  ["a--b", "format"],
  ["-a", "format"],
  ["a".repeat(129), "too-long"],
  ["mill", "same"],
  ["hall", "taken"],
  ["inn", undefined],
])("the file name %j is refused as %s", (name, problem) => {
  const check = validateNewFileName(
    mill,
    name,
    [mill, row("place", "Hall"), row("character", "inn")],
    "place",
  );
  // `undefined` in the table stands for a name that is accepted.
  expect(check.ok ? undefined : check.problem).toBe(problem);
});

// The lowercased id of the gate equals the new name, but its own row is skipped by its path, so it
// does not block itself.
test("a file whose name came with capitals can have it in lower case", () => {
  const gate = row("place", "North-Gate");
  expect(validateNewFileName(gate, "north-gate", [gate, mill], "place")).toEqual({ ok: true });
});

test("a file that another program renamed can have the name back that its entry gives itself", () => {
  // Only the path moves; the entry inside still says `mill`. The current file name is read from
  // the path, so `old-mill` is refused as the same and `mill` is accepted.
  const moved = { ...mill, relativePath: "places/old-mill.md" };
  expect(validateNewFileName(moved, "old-mill", [moved], "place")).toMatchObject({ problem: "same" });
  expect(validateNewFileName(moved, "mill", [moved], "place")).toEqual({ ok: true });
  const plan = planEntryRename(moved, "mill", [moved, row("character", "ann", { home: "mill" })], schemas, [
    edge,
  ]);
  expect(plan.renamed.relativePath).toBe("places/mill.md");
  // The links say `mill` already, so the file moves and no reference needs an edit, not even Ann's
  // `home`.
  expect([plan.edits, plan.edgeEdits, plan.selfLinks]).toEqual([[], [], 0]);
});
