/*
 * Exercises the channels for a world's small settings files against real files in a temporary
 * world. Most tests follow one path: put a text on disk, read it with its token, save with that
 * token, then compare the file itself. The token ties a save to the state that was read, so a test
 * that wants a refusal for another reason first fetches a fresh one. The rule that returns
 * throughout is that a save must not lose what the reader could not understand.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { oneFileCalls as calls } from "../../common/bridge/one-file.ts";
import type { SingletonFamily } from "../../common/one-file.ts";
import { DEFAULT_EVENT_TYPES } from "../../common/world-settings.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerOneFileChannels } from "./one-file-channels.ts";
import { createTestBridge } from "./registry-testing.ts";
import type { TestBridge } from "./registry-testing.ts";
import { registerSettingsFilesChannels } from "./settings-files-channels.ts";

let world: string;
let bridge: TestBridge;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "settings-files-"));
  setActiveWorld(world);
  bridge = createTestBridge();
  // Both groups of channels share one bridge, so that a test can read through one and save through
  // the other.
  registerOneFileChannels(bridge.registry);
  registerSettingsFilesChannels(bridge.registry);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  setActiveWorld(null);
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

const fileOf = (family: SingletonFamily): string => path.join(world, singletonPath(family));
const textOf = (family: SingletonFamily): Promise<string> => readFile(fileOf(family), "utf8");
/**
 * Writes past the channels, as another program would. The parent folder is made first because a
 * fresh world may not have it.
 */
async function put(family: SingletonFamily, text: string): Promise<void> {
  await mkdir(path.dirname(fileOf(family)), { recursive: true });
  await writeFile(fileOf(family), text);
}
/**
 * Gives the readable items together with the token for that state of the file; for a missing file
 * the token is "absent".
 */
const read = (family: SingletonFamily) => bridge.ask(calls.singletonsListWithToken, family);

const noValues = { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} };
const gold = { name: "gold", type: "integer", scope: "global", default: 10 };
/**
 * With an empty id, the save makes one from the name: "Élan Vital" becomes `elan-vital` in the
 * expected text below.
 */
const start = { id: "", name: "Élan Vital", values: noValues, relationships: {} };
/**
 * The list step carries a `note` that the expected text below lacks: a key unknown to a step is
 * not written.
 */
const steps = [
  { kind: "text", text: "of " },
  { kind: "list", culture: "elves", label: "Towns", note: "dropped" },
];

// One save for each of the YAML files, and the text it makes of a world that has none.
const yamlFiles: [SingletonFamily, (token?: string) => Promise<unknown>, string][] = [
  [
    "variables",
    (token) => bridge.ask(calls.variablesSave, gold, token),
    "version: 1\nvariables:\n  - name: gold\n    type: integer\n    scope: global\n    default: 10\n",
  ],
  [
    "sim-presets",
    (token) => bridge.ask(calls.simPresetsSave, start, token),
    "version: 1\npresets:\n  - id: elan-vital\n    name: Élan Vital\n    values:\n      global: {}\n      perCharacter: {}\n      perFaction: {}\n      perPlace: {}\n    relationships: {}\n",
  ],
  [
    "name-patterns",
    (token) => bridge.ask(calls.namePatternsSet, "elves", steps, token),
    "version: 1\npatterns:\n  elves:\n    - kind: text\n      text: 'of '\n    - kind: list\n      culture: elves\n      label: Towns\n",
  ],
  [
    "world-profile",
    (token) =>
      bridge.ask(
        calls.worldProfileSet,
        { world_type: "rpg", genre: "other", genre_name: " Gaslamp fantasy " },
        token,
      ),
    "version: 1\nworld_type: rpg\ngenre: other\ngenre_name: Gaslamp fantasy\n",
  ],
];

test.each(yamlFiles)(
  "%s: makes the file, and later keeps what a newer version wrote",
  async (family, save, text) => {
    // "absent" is true for this first save and false for the one after it, which finds the file
    // just made.
    await save("absent");
    expect(await textOf(family)).toBe(text);
    await expect(save("absent")).rejects.toThrow("created by something else");

    // Nothing at all, or nothing but a comment, is nothing to keep; a key is.
    for (const nothing of ["", "# empty\n"]) {
      await put(family, nothing);
      await save((await read(family)).token);
      // The result equals that for a world without the file, so the comment is not carried over.
      expect(await textOf(family)).toBe(text);
    }
    // One text serves the four families: each knows at most one of these lists, and the other keys
    // are as foreign to it as `from_the_future`. The flow list comes back in block form, which is
    // why the expected text has one item to a line.
    await put(family, "version: 1\nvariables: []\npresets: []\npatterns: {}\nfrom_the_future: [1, 2]\n");
    await save((await read(family)).token);
    expect(await textOf(family)).toContain("from_the_future:\n  - 1\n  - 2\n");
    // Without a token there is no claim to compare, so the save goes through although the file
    // exists.
    await save();
  },
);

test.each(yamlFiles)("%s: never writes over a file it does not understand", async (family, save) => {
  // In turn: a higher version, broken YAML, a list where a mapping belongs, and a version written
  // as text instead of a number.
  for (const text of ["version: 2\nvariables: []\npresets: []\n", "a: [", "- 1\n", "version: '1'\n"]) {
    await put(family, text);
    // The token is current, so the refusal can only come from the content of the file.
    const { token } = await read(family);
    await expect(save(token)).rejects.toThrow("The existing file is unchanged");
    expect(await textOf(family)).toBe(text);
  }
});

test.each([
  [{ name: "Gold" }, "name must match"],
  [{ type: "number" }, 'unknown type "number"'],
  [{ scope: "everywhere" }, 'unknown scope "everywhere"'],
  [{ default: 3.5 }, "default value does not match type integer"],
  [{ default: null }, "default value does not match type integer"],
  [{ type: "float", default: "3" }, "default value does not match type float"],
  [{ type: "enum", values: ["a", " "] }, "a choice variable needs at least one choice, none blank"],
  [{ type: "enum", values: ["a"], default: "b" }, "default value does not match type enum"],
  [{ type: "set", element_type: "entry-reference" }, "requires element_target_type: string"],
  [{ category: "" }, "category must be a non-empty string when set"],
])("a variable with %j is checked before the file is", async (parts, problem) => {
  // `default: undefined` takes away the 10 of `gold`, so a row that changes the type is not
  // refused for a leftover default. The row's own parts come last and can set a default again.
  const saving = bridge.ask(calls.variablesSave, { ...gold, default: undefined, ...parts });
  await expect(saving).rejects.toThrow(problem);
});

test("the elements of a variable's default are not judged", async () => {
  // "maybe" is no boolean, yet the variable is stored and returned as it was sent.
  const variable = { ...gold, type: "list", element_type: "boolean", default: ["maybe"] };
  expect(await bridge.ask(calls.variablesSave, variable)).toEqual([variable]);
});

test("one bad variable hides itself and keeps the others from being rewritten", async () => {
  const text =
    "version: 1\nvariables:\n  - {name: a, type: string, scope: global, values: [x]}\n  - {name: B}\n";
  await put("variables", text);
  expect(await read("variables")).toMatchObject({
    items: [{ name: "a", type: "string", scope: "global" }],
    isReadOnly: true,
  });
  // Deleting `a` means writing the whole file again, and `B`, which the reader left out, would be
  // lost with it.
  await expect(bridge.ask(calls.variablesDelete, "a")).rejects.toThrow("safely rewrite");
  expect(await textOf("variables")).toBe(text);
});

test("a deleted variable takes its unknown keys along; its neighbours keep theirs", async () => {
  await put(
    "variables",
    "version: 1\nvariables:\n  - {name: a, type: string, scope: global, colour: red}\n  - {name: b, type: string, scope: global, colour: blue}\n",
  );
  await bridge.ask(calls.variablesDelete, "a");
  // The new `b` says nothing of a colour. Its type is replaced, while the unknown key already in
  // the file stays.
  await bridge.ask(calls.variablesSave, { name: "b", type: "boolean", scope: "global" });
  const text = await textOf("variables");
  expect(text).not.toContain("red");
  expect(text).toContain("type: boolean\n    scope: global\n    colour: blue\n");
});

test("removing a relationship that a newer version extended does not lock the presets", async () => {
  // `since` is the key that a preset's reader does not know; the row around it is otherwise
  // complete.
  const row = "{type: ally, score: 5, since: 1204}";
  const text = `version: 1\npresets:\n  - {id: a, name: A, values: {global: {}, perCharacter: {}, perFaction: {}, perPlace: {}}, relationships: {x::y: ${row}}}\n`;
  await put("sim-presets", text);
  // `start` has no relationships, so saving it as `a` would drop the row `x::y` and its `since`
  // with it.
  await expect(bridge.ask(calls.simPresetsSave, { ...start, id: "a" })).rejects.toThrow("could read back");
  expect(await textOf("sim-presets")).toBe(text);
  // Whoever wants the whole preset gone can have that, and another preset can be added.
  await bridge.ask(calls.simPresetsSave, start);
  // The empty id of `start` makes this a second preset, `elan-vital`, so the row in `a` is not
  // touched.
  expect(await textOf("sim-presets")).toContain("since: 1204");
  expect(await bridge.ask(calls.simPresetsDelete, "a")).toMatchObject([{ id: "elan-vital" }]);
});

test.each([
  [{ ...start, name: "  " }, "name is required"],
  [{ ...start, values: { global: {} } }, "could read back"],
  [{ id: "a", name: "A" }, "could read back"],
])("a preset that could not be read again is not written: %j", async (preset, problem) => {
  await expect(bridge.ask(calls.simPresetsSave, preset)).rejects.toThrow(problem);
  // The token still says "absent", so the refused save has not left even an empty file behind.
  expect((await read("sim-presets")).token).toBe("absent");
});

test.each([
  ["of.elves", steps],
  ["elves", [{ kind: "text", text: " " }]],
  ["elves", [{ kind: "text", text: "x".repeat(201) }]],
  ["elves", Array.from({ length: 33 }, () => steps[0])],
])("refuses a name structure it could not read again (%#)", async (culture, structure) => {
  // In turn: a dot in the culture's name, a text of nothing but a space, a text of 201 characters,
  // and 33 steps.
  await expect(bridge.ask(calls.namePatternsSet, culture, structure)).rejects.toThrow(
    "not one Tavro can save",
  );
});

test("a culture without steps leaves the file, whatever it is called", async () => {
  // Every plain object inherits a property called `constructor`, so a lookup that did not ask for
  // own keys would find something under this name before anything was saved.
  await bridge.ask(calls.namePatternsSet, "constructor", steps);
  await bridge.ask(calls.namePatternsSet, "elves", steps);
  // A value that is no list counts as having no steps, and therefore removes the culture.
  await bridge.ask(calls.namePatternsSet, "constructor", "no list");
  expect(Object.keys((await read("name-patterns")).items as object)).toEqual(["elves"]);
});

const kind = (id: string, more = {}) => ({ id, name: id, fill: "#DDCC77", stroke: "#885500", ...more });

test("event types save one after the other, each over the version before", async () => {
  const first = await bridge.ask(calls.readEventTypes);
  expect(first.types).toEqual(DEFAULT_EVENT_TYPES);
  const save = (types: unknown, token: unknown) => bridge.ask(calls.writeEventTypes, { types, token });

  const saved = await save([kind("duel")], first.token);
  // Throwing here narrows the answer to the successful kind, so that `saved.token` can be used
  // below.
  if (!saved.ok) throw new Error(saved.reason);
  expect(await save([kind("duel"), kind("siege")], saved.token)).toMatchObject({ ok: true });
  // `first.token` belongs to the state before two saves, so this older list must not replace the
  // newer one.
  expect(await save([kind("old")], first.token)).toMatchObject({ ok: false });
  expect(JSON.parse(await textOf("event-types"))).toEqual([kind("duel"), kind("siege")]);

  // As a text editor on Windows leaves it.
  await put("event-types", `\uFEFF${JSON.stringify([kind("joust")])}`);
  // `JSON.parse` refuses a leading byte order mark, so the reader has to take it off. The token
  // must fit the file with its mark as well, or the save below would be refused.
  const edited = await bridge.ask(calls.readEventTypes);
  expect(edited.types).toEqual([kind("joust")]);
  expect(await save([kind("joust"), kind("feast")], edited.token)).toMatchObject({ ok: true });

  const { token } = await bridge.ask(calls.readEventTypes);
  // The file changes between the read and the save, so a token that was right a moment ago is
  // refused.
  await put("event-types", "[]");
  expect(await save([kind("duel")], token)).toMatchObject({
    ok: false,
    reason: expect.stringContaining("changed on disk") as string,
  });
});

test.each([
  ["{", "not valid JSON"],
  ["{}", "not a list of event types"],
  ["[]", "no readable event type"],
])("the built-in types are never written over a damaged list: %s", async (text, reason) => {
  await put("event-types", text);
  const { types, token, problem } = await bridge.ask(calls.readEventTypes);
  // The reader falls back to the built-in types and reports the problem beside them. Sending that
  // answer straight back, as below, would replace the person's list if the save did not look at
  // the file again.
  expect(types).toEqual(DEFAULT_EVENT_TYPES);
  expect(problem).toContain(reason);
  const answer = await bridge.ask(calls.writeEventTypes, { types, token });
  expect(answer).toMatchObject({ ok: false, reason: expect.stringContaining(reason) as string });
  expect(await textOf("event-types")).toBe(text);
});

test("an event type keeps its unknown fields, and cannot be dropped with them", async () => {
  await put("event-types", JSON.stringify([kind("duel", { icon: "sword" }), kind("siege")]));
  const save = async (types: unknown) => {
    // A new token for each save, so that the refusals below are not caused by an outdated one.
    const { token } = await bridge.ask(calls.readEventTypes);
    return bridge.ask(calls.writeEventTypes, { types, token });
  };
  // `siege` is left out here and may go, as it has no unknown fields. `duel` gets its new name and
  // keeps the icon, which was not sent.
  expect(await save([kind("duel", { name: "Duels" })])).toMatchObject({ ok: true });
  expect(JSON.parse(await textOf("event-types"))).toEqual([kind("duel", { name: "Duels", icon: "sword" })]);
  // This list leaves out `duel`, and its icon would be lost with it.
  expect(await save([kind("siege")])).toMatchObject({ ok: false });
  // An empty list would be read back as damaged, as the `[]` row of the test above shows.
  expect(await save([])).toMatchObject({
    ok: false,
    reason: expect.stringContaining("must remain") as string,
  });
});

test("timeline anchors may be none, and unreadable ones are not written away", async () => {
  const save = async (anchors: unknown) => {
    const { token } = await bridge.ask(calls.readAnchors);
    return bridge.ask(calls.writeAnchors, { anchors, token });
  };
  const anchor = { id: "fall", year: 612, era: "AE", label: "The fall" };
  expect(await save([anchor])).toMatchObject({ ok: true });
  // Here an empty list is a valid state, unlike for event types.
  expect(await save([])).toMatchObject({ ok: true });
  await put("timeline-anchors", JSON.stringify([anchor, { id: "half" }]));
  expect((await bridge.ask(calls.readAnchors)).anchors).toEqual([anchor]);
  // `half` has nothing but an id, so the reader skips it; writing the readable anchor alone would
  // remove it from the file.
  expect(await save([anchor])).toMatchObject({ ok: false });
});

test.each([
  ["```yaml\nCurrent_Year: 1200 AE\n```", 1200, "AE"],
  ["current_year: 1200\nera: AE", 1200, null],
  ['current_year: "44 BC"', 44, "BC"],
  ["current_year: -3", null, null],
  ["year: 3", null, null],
])("the older calendar settings %j", async (text, currentYear, era) => {
  await writeFile(path.join(world, "CALENDAR.md"), text);
  // The rows show that the key is found in any case and inside a code fence, and that the era
  // comes from the year's own text, not from an `era` key. A negative year or another key gives
  // null for both.
  expect(await bridge.ask(calls.readCalendarConfig)).toEqual({ currentYear, era });
});
