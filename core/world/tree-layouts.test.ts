/*
 * Runs the store of tree arrangements against a real folder and checks both what its methods
 * answer and what then lies on disk. Before each test a new temporary folder and a store on top of
 * it are made, so no arrangement passes from one test to the next. Most steps change a layout
 * through the store and then read the file or list the folder directly. The tests of
 * `sanitiseLayout` and `junctionAcceptsConnection` work on plain values and leave the folder
 * alone.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { emptyTreeLayout, junctionAcceptsConnection, type TreeLayout } from "../../common/tree-layouts.ts";
import { createTreeLayouts, LAYOUT_DIRNAME, sanitiseLayout, type TreeLayouts } from "./tree-layouts.ts";

let dataFolder: string;
let layouts: TreeLayouts;
const fileAt = (name: string) => join(dataFolder, LAYOUT_DIRNAME, name);
/**
 * Parses without sanitising, so a test sees what was written and not what the store would make of
 * it on reading.
 */
const stored = async (name: string) => JSON.parse(await readFile(fileAt(name), "utf8")) as TreeLayout;
beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "tree-layouts-"));
  // Making the store touches no disk: the layout folder appears with the first write, which is why
  // a test can expect an empty data folder.
  layouts = createTreeLayouts(dataFolder);
});
afterEach(() => rm(dataFolder, { recursive: true, force: true }));

test("places saved at the same time are all kept", async () => {
  // Keys such as `n0` are not integer-like, so an object keeps them in the order of insertion.
  // Comparing the stored keys with `ids` therefore also proves that the changes ran in the order
  // of the calls.
  const ids = Array.from({ length: 40 }, (_, index) => `n${index}`);
  const answers = await Promise.all(
    ids.map((id, index) => layouts.updateNodePosition("family", "ann", id, { x: index, y: -index })),
  );
  await layouts.updateRolePosition("family", "ann", "role_ab12cd", { x: 1, y: 2 });
  const { nodePositions, rolePositions } = await stored("family-ann.json");
  expect(Object.keys(nodePositions)).toEqual(ids);
  // The last answer was built on the file left by the 39 changes before it. Index 0 gives a `y` of
  // -0, which JSON writes as 0, so both sides hold 0 for `n0`.
  expect(answers.at(-1)?.nodePositions).toEqual(nodePositions);
  expect(rolePositions).toEqual({ role_ab12cd: { x: 1, y: 2 } });
  expect((await layouts.clearRolePositions("family", "ann")).nodePositions).toEqual(nodePositions);
});

test("the file is the one that older versions and renames know", async () => {
  // Twelve characters and 130 more make 142. The slash and the space become underscores, and the
  // cut at 120 leaves the twelve and 108 of the `x`.
  const focus = `house/vey of${"x".repeat(130)}`;
  await layouts.addPinnedCharacter("faction", focus, "ann");
  await layouts.addPinnedCharacter("faction", focus, "ann");
  const name = `faction-house_vey_of${"x".repeat(108)}.json`;
  expect(await readdir(fileAt("."))).toEqual([name]);
  // Compares the text itself, so the indentation and the order of the keys count: `sanitiseLayout`
  // must list its keys in the order of `emptyTreeLayout`.
  expect(await readFile(fileAt(name), "utf8")).toBe(
    JSON.stringify({ ...emptyTreeLayout(), pinnedCharacters: ["ann"] }, null, 2),
  );
});

test("a kind of tree that could lead elsewhere reads and writes nothing", async () => {
  // The first two fail on their dots, the empty one because at least one letter is needed, the
  // last on its capital.
  for (const kind of ["../family", "family.x", "", "Family"]) {
    await expect(layouts.loadLayout(kind, "ann")).rejects.toThrow("Not a kind of tree");
    await expect(layouts.clearNodePositions(kind, "ann")).rejects.toThrow("Not a kind of tree");
  }
  expect(await readdir(dataFolder)).toEqual([]);
});

test("a damaged file reads as empty and is kept aside before a change replaces it", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  await mkdir(fileAt("."));
  await writeFile(fileAt("place-sea.json"), '{"nodePositions": {');
  expect(await layouts.loadLayout("place", "sea")).toEqual(emptyTreeLayout());
  expect(warn).toHaveBeenCalledWith("[devadidov] could not read tree layout:", expect.any(SyntaxError));
  // Reading alone leaves the damaged file under its own name; the move waits for a change.
  expect(await readdir(fileAt("."))).toEqual(["place-sea.json"]);

  await layouts.updateNodePosition("place", "sea", "isle", { x: 1, y: 1 });
  const [aside, ...others] = (await readdir(fileAt("."))).filter((name) => name.includes("unreadable"));
  expect(others).toEqual([]);
  expect(await readFile(fileAt(aside!), "utf8")).toBe('{"nodePositions": {');
  warn.mockRestore();
});

test("what is malformed goes, each on its own", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  expect([[], null, 4].map(sanitiseLayout)).toEqual(Array(3).fill(emptyTreeLayout()));
  // The extra `note` survives because a sound junction is passed on whole, whereas an unknown key
  // of the layout itself, like `unknown` below, is dropped.
  const junction = { id: "j", type: "family", position: { x: 0, y: 0 }, note: "kept" };
  expect(
    sanitiseLayout({
      junctions: [junction, { ...junction, position: { x: "0", y: 0 } }],
      nodePositions: { good: { x: 1, y: 2 }, bad: { x: 1 } },
      connections: [
        { source: "a", target: "b", viaJunctions: [] },
        { source: "a", target: "c", viaJunctions: [1] },
      ],
      propagation_enabled: "yes",
      pinnedCharacters: ["ann", 5],
      filters: { kind: ["region"], one: "x", two: [1] },
      rolePositions: { "": { x: 1, y: 2 } },
      unknown: 1,
    }),
  ).toEqual({
    ...emptyTreeLayout(),
    junctions: [junction],
    nodePositions: { good: { x: 1, y: 2 } },
    connections: [{ source: "a", target: "b", viaJunctions: [] }],
    pinnedCharacters: ["ann"],
    filters: { kind: ["region"] },
  });
  // Malformed filters are the one loss that is reported, in a single warning for both categories.
  expect(warn.mock.calls).toEqual([
    ["[devadidov] tree-layout: dropped 2 malformed filter categories: one, two"],
  ]);
  warn.mockRestore();
});

test("junctions and the routes through them stay in step", async () => {
  const junction = { id: "j1", type: "family", position: { x: 0, y: 0 } };
  await layouts.addJunction("family", "ann", junction);
  await expect(layouts.addJunction("family", "ann", junction)).rejects.toThrow(
    "Junction id already exists: j1",
  );
  await expect(layouts.updateJunctionPosition("family", "ann", "j2", { x: 1, y: 1 })).rejects.toThrow(
    "Junction not found: j2",
  );
  await layouts.setConnectionRoute("family", "ann", "a", "b", ["j1"]);
  await layouts.setConnectionRoute("family", "ann", "a", "c", []);
  // The pair a and b counts as one whichever way it is drawn, so this replaces the earlier route
  // and goes to the end, behind the one to c.
  const turned = await layouts.setConnectionRoute("family", "ann", "b", "a", ["j1", "j3"]);
  expect(turned.connections).toEqual([
    { source: "a", target: "c", viaJunctions: [] },
    { source: "b", target: "a", viaJunctions: ["j1", "j3"] },
  ]);
  const removed = await layouts.removeJunction("family", "ann", "j1");
  expect(removed.connections.at(-1)).toEqual({ source: "b", target: "a", viaJunctions: ["j3"] });
  // Asked for a to b, it takes away the route stored as b to a; the one to c is left.
  expect((await layouts.removeConnectionRoute("family", "ann", "a", "b")).connections).toHaveLength(1);
});

test("clearing a place that was never saved writes nothing", async () => {
  await layouts.updateNodePosition("place", "sea", "isle", { x: 1, y: 1 });
  // A file put in place of this one would have another inode number, so an equal number shows that
  // nothing was replaced.
  const before = await stat(fileAt("place-sea.json"));
  expect((await layouts.clearNodePosition("place", "sea", "cape")).nodePositions).toHaveProperty("isle");
  expect((await stat(fileAt("place-sea.json"))).ino).toBe(before.ino);
  expect((await layouts.clearNodePosition("place", "sea", "isle")).nodePositions).toEqual({});
});

test("a junction takes the connections of its kind", () => {
  expect(junctionAcceptsConnection("family", "family")).toBe(true);
  expect(junctionAcceptsConnection("family", "bond-positive")).toBe(false);
  // The label is trimmed before it is compared, but its case counts, and a custom junction without
  // a label takes no unlabelled connection.
  expect(junctionAcceptsConnection("custom-Sworn", "custom", " Sworn ")).toBe(true);
  expect(junctionAcceptsConnection("custom-Sworn", "custom", "sworn")).toBe(false);
  expect(junctionAcceptsConnection("custom-", "custom")).toBe(false);
});
