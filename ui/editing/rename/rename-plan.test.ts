import { expect, test } from "vitest";

import type { InstalledPackRecord } from "../../../common/packs/installed.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { fakeSchema } from "../../store/testing/fake-bridge.ts";
import { validateNewFileName } from "./new-file-name.ts";
import { planEntryRename } from "./rename-plan.ts";
import { planWorldFiles, type WorldFiles } from "./world-files.ts";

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
    body: "[here](#/entries/mill) and [there](/entries/mill-pond), entries/mill",
    after: { body: "[here](#/entries/old-mill) and [there](/entries/mill-pond), entries/mill" },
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
  const before = row("character", "ann", fields, body);
  const { edits, leftAlone } = planEntryRename(mill, "old-mill", [mill, before], schemas, []);
  const edited = edits[0]?.after;
  expect(edited?.entry).toEqual({ ...before.entry, ...after.fields });
  expect(edited?.body).toBe(after.body ?? body);
  expect(leftAlone).toEqual([]);
});

test("plans the entry under its new name, and everything else that names it", () => {
  const untouched = row("character", "bob", { home: "[[inn]]" }, "[[inn]]");
  const plan = planEntryRename(mill, "old-mill", [mill, untouched], schemas, [edge]);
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
  expect(plan.entryTypeEdits[0]?.after.fields[2]).toMatchObject({ allowed_entries: ["old-mill", "inn"] });
});

test("where two entries share a file name, only what surely means the renamed one follows", () => {
  const namesake = row("character", "mill");
  const ann = row(
    "character",
    "ann",
    { home: "[[mill]]", friend: "[[mill]]", motto: "[[mill]]" },
    "[[mill]] [[mill]]",
  );
  const plan = planEntryRename(mill, "old-mill", [mill, namesake, ann], schemas, [edge]);
  expect(plan.edits.map(({ after, links }) => [after.entry, after.body, links])).toEqual([
    [{ ...ann.entry, home: "[[old-mill]]" }, ann.body, 1],
  ]);
  expect(plan.edgeEdits).toEqual([]);
  expect(plan.leftAlone).toEqual(
    [
      { kind: "entry", type: "character", id: "ann", name: "ANN", links: 3 },
      { kind: "entry-type", type: "character", id: "character", name: "Character", links: 1 },
      { kind: "relationship", type: "near", id: "e1", name: "mill → inn", links: 1 },
      { kind: "entry", type: "place", id: "mill", name: "MILL", links: 1 },
    ].toSorted((one, other) => new Intl.Collator().compare(one.name, other.name)),
  );
});

test("a damaged file is left alone and holds up nothing", () => {
  const damaged = { ...row("character", "ann", {}, "[[mill]]"), parseErrors: ["no YAML"] };
  const plan = planEntryRename(mill, "old-mill", [mill, damaged], schemas, []);
  expect(plan.edits).toEqual([]);
  expect(plan.leftAlone).toMatchObject([{ id: "ann", links: 1 }]);
});

test("variables, presets and name patterns follow, each under the token it was read with", () => {
  const files: WorldFiles = {
    "installed-packs": { token: "absent", items: [] },
    "pack-registry": { token: "absent", items: [] },
    variables: {
      token: "v",
      items: [
        { name: "home", type: "entry-reference", target_type: "place", scope: "global", default: "mill" },
        { name: "word", type: "string", scope: "global", default: "mill" },
      ],
    },
    "sim-presets": {
      token: "p",
      items: [
        {
          id: "one",
          name: "One",
          values: {
            global: { home: "mill", word: "mill" },
            perCharacter: { mill: { home: "mill" } },
            perFaction: {},
            perPlace: { mill: { word: "wet" } },
          },
          relationships: { "mill::inn": { type: "near", score: 1 } },
        },
      ],
    },
    "name-patterns": { token: "n", items: { mill: [] } },
    "ignores:lore-review": { token: "l", items: [] },
    "ignores:rule-integrity": { token: "r", items: [] },
  };
  const rename = { fromId: "mill", toId: "old-mill", renamedType: "place", clashTypes: [] };
  const { changes, leftAlone } = planWorldFiles(files, rename);
  expect(leftAlone).toBe(0);
  expect(changes).toMatchObject([
    {
      family: "variables",
      expected: "v",
      action: { action: { variables: [{ name: "home", default: "old-mill" }] } },
    },
    { family: "sim-presets", expected: "p" },
  ]);
  const [preset] = (changes[1]!.action as unknown as { action: { presets: unknown[] } }).action.presets;
  expect(preset).toMatchObject({
    values: {
      global: { home: "old-mill", word: "mill" },
      perCharacter: { mill: { home: "old-mill" } },
      perPlace: { "old-mill": { word: "wet" } },
    },
    relationships: { "old-mill::inn": { type: "near", score: 1 } },
  });

  const ofPack = (entry_type: string) => {
    const items = [{ entries: [{ key: "k", entry_type, entry_id: "mill" }] } as InstalledPackRecord];
    return planWorldFiles({ ...files, "installed-packs": { token: "i", items } }, rename).changes.at(-1);
  };
  expect(ofPack("place")).toMatchObject({
    action: { family: "installed-packs", renameEntry: { type: "place", from: "mill", to: "old-mill" } },
    expected: "i",
  });
  expect(ofPack("character")?.family).toBe("sim-presets");

  const ambiguous = planWorldFiles(files, { ...rename, clashTypes: ["character"] });
  expect(ambiguous.leftAlone).toBe(1);
  const culture = planWorldFiles(files, { ...rename, renamedType: "culture" });
  expect(culture.changes.at(-1)?.action).toEqual({
    family: "name-patterns",
    renameCulture: { from: "mill", to: "old-mill" },
  });
});

test("what was ignored about an entry stays ignored under its new name", () => {
  const none = { token: "absent", items: [] };
  const ignoring = (...ids: string[]) => ({
    token: "t",
    items: ids.map((id) => ({ kind: "finding" as const, finding_id: id, ignored_at: "now" })),
  });
  const files: WorldFiles = {
    "installed-packs": { token: "absent", items: [] },
    "pack-registry": { token: "absent", items: [] },
    variables: none,
    "sim-presets": none,
    "name-patterns": { token: "absent", items: {} },
    "ignores:lore-review": ignoring("body-cross-entry::law::near::law", "body-cross-entry::inn::law"),
    "ignores:rule-integrity": ignoring(
      "law::rule-references-missing-entity::law",
      "rule-contra:law:law:0",
      "rule-contra:law:0",
    ),
  };
  const moved = (renamedType: string, clashTypes: string[] = []) => {
    const plan = planWorldFiles(files, { fromId: "law", toId: "old-law", renamedType, clashTypes });
    const rekeyed = plan.changes.flatMap(
      ({ action }) => (action["action"] as { changes: { to: string }[] }).changes,
    );
    return { to: rekeyed.map(({ to }) => to), leftAlone: plan.leftAlone };
  };
  const lore = "body-cross-entry::old-law::near::law";
  expect(moved("rule")).toEqual({
    to: [lore, "old-law::rule-references-missing-entity::law", "rule-contra:old-law:old-law:0"],
    leftAlone: 0,
  });
  expect(moved("place")).toEqual({ to: [lore, "rule-contra:law:old-law:0"], leftAlone: 0 });
  expect(moved("place", ["rule"])).toEqual({ to: [], leftAlone: 2 });
});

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
  expect(check.ok ? undefined : check.problem).toBe(problem);
});

test("a file whose name came with capitals can have it in lower case", () => {
  const gate = row("place", "North-Gate");
  expect(validateNewFileName(gate, "north-gate", [gate, mill], "place")).toEqual({ ok: true });
});
