/*
 * Checks the fixes against a small world that records what would be saved and never changes its
 * own entries. One table pairs each action with the entries it should save, a second pairs refused
 * actions with a part of the error message and expects no save. The last tests cover the bulk run,
 * which must go on past failures, and the wording of the question before many names are ignored.
 */
import { afterEach, expect, test, vi } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { namingIssue, type NamingAction } from "../../store/rules/naming/naming-issues.ts";
import {
  acceptSuggestions,
  applyNamingAction,
  bulkIgnoreQuestion,
  type NamingWorld,
} from "./naming-fixes.ts";

/**
 * The id doubles as the name unless the fields give another one.
 */
const row = (type: string, id: string, fields: object = {}, body = "") =>
  ({ type, entry: { id, name: id, entry_type: type, ...fields }, body }) as LoadedEntry;

/**
 * Built anew for each test, so the saves of one can't show up in another. The two entries called
 * "ann" catch a fix that looks up the id without the type, and the pins "p" and "p.2" catch a path
 * that is cut at the wrong dot.
 */
function worldOf() {
  const saves: LoadedEntry[] = [];
  const world: NamingWorld = {
    entries: [
      row("character", "ann", { aliases: ["The Bell"] }, "To Merow."),
      // Ids are unique within a type only.
      row("place", "ann", {}, "To Merow."),
      row("map", "map", {
        pins: [
          { id: "p", label: "To Merow.", x: 3 },
          { id: "p.2", label: "To Merow." },
        ],
      }),
      row("narrative-planner", "plan", {}, "<!-- beat: a -->\nTo Merow.\n\n<!-- beat: b -->\nTo Merow.\n"),
    ],
    updateEntry: (next) => Promise.resolve(void saves.push(next)),
    createEntry(type, fields, body) {
      saves.push(row(type, fields.id, fields, body));
      return Promise.resolve(saves.at(-1)!);
    },
  };
  return { world, saves };
}
/**
 * "Merow" begins at 3 in "To Merow." and has five letters, hence the end at start + 5. A different
 * start makes the position miss the word.
 */
const replace = (entry_id: string, field: string, start = 3): NamingAction => ({
  kind: "replace-text",
  payload: {
    entry_type: { map: "map", plan: "narrative-planner" }[entry_id] ?? "character",
    entry_id,
    field,
    position: { start, end: start + 5 },
    oldText: "Merow",
    newText: "Merrow",
  },
});
const stub = (name: string): NamingAction => ({ kind: "create-stub", payload: { name } });
const alias = (text: string): NamingAction => ({
  kind: "add-alias",
  payload: { target_entry_type: "character", target_entry_id: "ann", alias: text },
});
const rename = (new_name: string): NamingAction => ({
  kind: "rename-entry",
  payload: { entry_type: "character", entry_id: "ann", new_name },
});
afterEach(() => void vi.restoreAllMocks());

// Expected objects are partial, but the number of saves must match, so an empty list means that
// nothing was saved. "bell" saves nothing because it equals "The Bell" once both are normalised.
test.each<[NamingAction, object[]]>([
  [replace("ann", "body"), [{ type: "character", body: "To Merrow." }]],
  [replace("map", "pins.p.label"), [{ entry: { pins: [{ label: "To Merrow.", x: 3 }, { id: "p.2" }] } }]],
  [replace("map", "pins.p.2.label"), [{ entry: { pins: [{ id: "p" }, { label: "To Merrow." }] } }]],
  [
    replace("plan", "nodes.b.body"),
    [{ body: "<!-- beat: a -->\nTo Merow.\n\n<!-- beat: b -->\nTo Merrow.\n" }],
  ],
  [
    stub("Old Tom"),
    [{ type: "character", entry: { id: "old-tom", needs_followup: true }, body: "_stub: to fill in._\n" }],
  ],
  [alias("Nan"), [{ entry: { aliases: ["The Bell", "Nan"] } }]],
  [alias("bell"), []],
  [rename(" Anne "), [{ entry: { id: "ann", name: "Anne" } }]],
  [rename("ann"), []],
])("the fix %j saves just that", async (action, expected) => {
  // Keeps the log line of the alias that is already there out of the test output.
  vi.spyOn(console, "log").mockReturnValue();
  const { world, saves } = worldOf();
  await applyNamingAction(action, world);
  expect(saves).toMatchObject(expected);
});

// From 2 to 7, "To Merow." reads " Mero", one letter too early. "constructor.name" must not reach
// what every object inherits, and "Ann" is taken because its slug is the id of the character.
test.each<[NamingAction, string]>([
  [replace("ann", "body", 2), 'position-drift: expected "Merow", found " Mero" at body[2..7]'],
  [replace("map", "pins.q.label"), 'field "pins.q.label" not found'],
  [replace("map", "pins.p.x"), 'field "pins.p.x" is not text'],
  [replace("map", "constructor.name"), "not found"],
  [replace("plan", "nodes.c.body"), "not found"],
  [replace("gone", "body"), 'target entry "gone" not found'],
  [stub("?!"), "slugifies to empty"],
  [stub("Ann"), "is taken"],
  [rename("  "), "new name is empty"],
])("the fix %j is refused and saves nothing", async (action, reason) => {
  const { world, saves } = worldOf();
  await expect(applyNamingAction(action, world)).rejects.toThrow(reason);
  expect(saves).toEqual([]);
});

test("accepting many goes on past failures, and makes a placeholder once", async () => {
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  const { world, saves } = worldOf();
  // The issue without an action is skipped and the first Tom is made. The second Tom is refused as
  // taken, and the text is replaced: two applied, two skipped.
  const issues = [null, stub("Tom"), stub("Tom"), replace("ann", "body")].map((action) =>
    namingIssue(
      "unresolved-reference",
      "info",
      { entry_type: "character", entry_id: "ann", field: "body" },
      [],
      action,
    ),
  );
  expect(await acceptSuggestions(issues, world)).toEqual({ applied: 2, skipped: 2 });
  expect(saves.map(({ entry }) => entry.id)).toEqual(["tom", "ann"]);
});

// Five names less the three shown leave "+2 more".
test("the question before ignoring many gives three examples", () => {
  expect(bulkIgnoreQuestion(["A", "B", "C", "D", "E"])).toContain(
    "these 5 names in the naming check? For example: A, B, C, +2 more.",
  );
});
