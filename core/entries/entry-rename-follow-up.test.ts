/*
 * Runs followEntryRename on real files in a temporary world and checks both its report and what is
 * left on disk. A test lays out files with put, calls follow, which renames the rule "old" to
 * "new" unless told otherwise, and reads the files back with documentIn. The world and its device
 * folder are made afresh before each test and removed after it, so no test sees the files of
 * another.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { drawingBlock, splitDrawingFile } from "../../common/maps/drawing-block.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { followEntryRename } from "./entry-rename-follow-up.ts";

let world: string;
let dataFolder: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "follow-up-"));
  // It lies inside the world, so one removal clears both. It is not created here: where a test
  // puts no layout, the follow-up finds no such folder and takes it as empty.
  dataFolder = path.join(world, "device");
});
afterEach(() => rm(world, { recursive: true, force: true }));

/**
 * The ending decides the format: JSON for .json, YAML for all else, even for a file named .png or
 * .svg.
 */
async function put(file: string, document: unknown): Promise<void> {
  await mkdir(path.dirname(path.join(world, file)), { recursive: true });
  const text = file.endsWith(".json") ? JSON.stringify(document) : yamlCompat.dump(document);
  await writeFile(path.join(world, file), text);
}
async function documentIn(file: string): Promise<unknown> {
  // Each YAML text these tests read is JSON too, or read as YAML.
  return yamlCompat.load(await readFile(path.join(world, file), "utf8"));
}
/**
 * What is passed in comes last and wins over the defaults, so a test names only the fields that it
 * changes.
 */
const follow = (more: object = {}) =>
  followEntryRename(
    world,
    { type: "rule", fromId: "old", toId: "new", ambiguous: false, ...more },
    dataFolder,
  );

const pins = "_world/halvek-pinned-context.yaml";

test("every file that names the entry follows, and keeps what else is in it", async () => {
  await put(pins, { version: 1, entries: [{ entry_id: "old", pinned_at: "x" }], newer: true });
  // The finding's own id is split at "::" and its second part replaced, so lore::old::1 becomes
  // lore::new::1. The plain text "kept" is no mapping and must survive in its place.
  await put("_world/lore-review-findings.yaml", {
    findings: [{ entry_id: "old", id: "lore::old::1", related_entry_ids: ["a", "old"] }, "kept"],
  });
  // This id has four parts between colons: the second is the rule, the third the entry. Only the
  // rule is "old" here, so "a" stays.
  await put("_world/rule-contradiction-findings.yaml", {
    findings: [{ rule_id: "old", entry_id: "a", id: "rule-contra:old:a:1" }],
  });
  await put("_packs/elves/_author/briefs/old.yaml", { entry_type: "rule", entry_id: "old", brief: "b" });
  // The first record is nested, since records are looked for at any depth. The second has the same
  // id but another type, so it must stay.
  await put("_author/writing.yaml", {
    done: [{ at: { entry_type: "rule", entry_id: "old" } }, { entry_type: "place", entry_id: "old" }],
  });
  const session = "_world/world-builder/sessions/wb-20261101-093000-abc123.yaml";
  // The answer names a place that is also called "old". It stays "old" in both the text before and
  // the one expected after.
  const asked = (id: string) => ({
    subject: { kind: "entry", type: "rule", id, name: "Old" },
    answers: { a: { entries: [{ type: "place", id: "old" }] } },
  });
  await put(session, { id: "wb", threads: [asked("old")] });
  const playTest = "_world/proving-ground-sessions/gate.yaml";
  await put(playTest, { version: 1, durableState: { activeRuleIds: ["a", "old"] } });
  // The old id stands in four places: a key of the positions, an end of a connection, the pinned
  // list and the file name itself.
  await put("device/halvek-tree-layout/family-old.json", {
    nodePositions: { old: 1, a: 2 },
    connections: [{ source: "a", target: "old" }],
    pinnedCharacters: ["old"],
  });

  // A moved brief reports two paths: the old file is first rewritten with the new id, then
  // renamed.
  const [brief, movedBrief] = ["old", "new"].map((id) => `_packs/elves/_author/briefs/${id}.yaml`);
  // The order counts: the world's own author files come before those of its packs. Tree layouts
  // appear under changed but add no path, as they belong to the computer and not to the world.
  expect(await follow()).toEqual({
    worldPaths: [
      pins,
      "_world/lore-review-findings.yaml",
      "_world/rule-contradiction-findings.yaml",
      "_author/writing.yaml",
      brief,
      movedBrief,
      session,
      playTest,
    ],
    changed: [
      "pinned Tavro context",
      "lore review findings",
      "rule contradiction findings",
      "the writing studio",
      "the author brief in _packs/elves",
      "World Builder sessions",
      "Proving Ground tables",
      "family-tree layouts",
    ],
    failed: [],
  });
  expect(await documentIn(pins)).toEqual({
    version: 1,
    entries: [{ entry_id: "new", pinned_at: "x" }],
    newer: true,
  });
  expect(await documentIn("_world/lore-review-findings.yaml")).toEqual({
    findings: [{ entry_id: "new", id: "lore::new::1", related_entry_ids: ["a", "new"] }, "kept"],
  });
  expect(await documentIn("_world/rule-contradiction-findings.yaml")).toEqual({
    findings: [{ rule_id: "new", entry_id: "a", id: "rule-contra:new:a:1" }],
  });
  expect(await documentIn(movedBrief!)).toEqual({ entry_type: "rule", entry_id: "new", brief: "b" });
  expect(await documentIn("_author/writing.yaml")).toEqual({
    done: [{ at: { entry_type: "rule", entry_id: "new" } }, { entry_type: "place", entry_id: "old" }],
  });
  expect(await documentIn(session)).toEqual({ id: "wb", threads: [asked("new")] });
  expect(await documentIn("device/halvek-tree-layout/family-new.json")).toEqual({
    nodePositions: { a: 2, new: 1 },
    connections: [{ source: "a", target: "new" }],
    pinnedCharacters: ["new"],
  });
  expect(await readdir(path.join(world, "_packs/elves/_author/briefs"))).toEqual(["new.yaml"]);
  // A second run finds no old id left, so it writes and reports nothing.
  expect(await follow()).toEqual({ worldPaths: [], changed: [], failed: [] });
});

test("pictures that were painted for an entry are offered under its new name", async () => {
  await put("_assets/generated/rule/old/batch-0/candidate-00.png", "painted");
  // The whole folder is renamed and none of its paths reported, because no history is kept of
  // candidates.
  expect(await follow()).toEqual({ worldPaths: [], changed: ["picture candidates"], failed: [] });
  expect(await documentIn("_assets/generated/rule/new/batch-0/candidate-00.png")).toBe("painted");
});

test("the regions of a map lead to the entry under its new name, and its picture stays", async () => {
  const file = "images/maps/coast.map.svg";
  // The label holds the old id and "]]>", which closes a CDATA section in XML. Both must come
  // through unchanged, since only the link fields are followed.
  const drawing = (id: string) => ({
    layers: [{ items: [{ linked_entry: id, linked_entries: [id, "a"], label: "old ]]> coast" }] }],
  });
  // The title also says "old", but it lies outside the drawing block and is copied as it stands.
  const around = (block: string) => `<svg>${block}<title>old</title></svg>`;
  await mkdir(path.join(world, "images/maps"), { recursive: true });
  await writeFile(path.join(world, file), around(drawingBlock(drawing("old"))));
  expect(await follow()).toEqual({ worldPaths: [file], changed: ["map drawings"], failed: [] });
  const text = await readFile(path.join(world, file), "utf8");
  expect(text).toBe(around(drawingBlock(drawing("new"))));
  expect(JSON.parse(splitDrawingFile(text)!.json)).toEqual(drawing("new"));
});

test("an AI draft keeps its mark, and its sources, under its new name", async () => {
  const [facts, writing] = ["entry-facts", "writing"].map((name) => `_packs/elves/_author/${name}.yaml`);
  const draft = { writing: "draft", category: null };
  // Here the entry is named by a key of type and id: "rule/old" moves with its value, "place/old"
  // stays.
  await put(facts!, { categories: [], entries: { "place/old": {}, "rule/old": draft } });
  await put(writing!, { citations: { "rule/old": ["lays"] } });
  expect((await follow()).worldPaths).toEqual([writing, facts]);
  expect(await documentIn(facts!)).toEqual({
    categories: [],
    entries: { "place/old": {}, "rule/new": draft },
  });
  expect(await documentIn(writing!)).toEqual({ citations: { "rule/new": ["lays"] } });
});

test("an id that another entry has too is followed only where the type stands beside it", async () => {
  await put(pins, { entries: [{ entry_id: "old" }] });
  await put("_author/writing.yaml", { entry_type: "rule", entry_id: "old" });
  // The pins are skipped because they give no type, so "old" might mean the other entry. The list
  // must match in full, which also shows that no other step reported a change.
  expect(await follow({ ambiguous: true })).toMatchObject({ changed: ["the writing studio"] });
  expect(await documentIn(pins)).toEqual({ entries: [{ entry_id: "old" }] });
});

test("a pin of the new id stays, with its own date", async () => {
  const entries = ["old", "new"].map((id) => ({ entry_id: id, pinned_at: `of ${id}` }));
  await put(pins, { entries });
  expect(await follow()).toMatchObject({ changed: ["pinned Tavro context"] });
  // Renaming the old pin would leave two for one entry, so it is dropped and the present one kept.
  expect(await documentIn(pins)).toEqual({ entries: [entries[1]] });
});

test("a step that fails leaves its file, and the others still run", async () => {
  const briefs = "_author/briefs";
  // The type alone makes this brief the entry's own, so the move is tried and stops at the
  // existing new.yaml.
  await put(`${briefs}/old.yaml`, { entry_type: "rule" });
  await put(`${briefs}/new.yaml`, { entry_type: "rule", entry_id: "new" });
  await mkdir(path.join(world, "_world"));
  // Latin-1 writes \xff as the single byte ff, which never occurs in UTF-8. Written through put,
  // it would have become valid text.
  const broken = Buffer.from("entries: [{ entry_id: old, note: \xff }]", "latin1");
  await writeFile(path.join(world, pins), broken);
  await put("_author/writing.yaml", { entry_type: "rule", entry_id: "old" });
  expect(await follow()).toEqual({
    worldPaths: ["_author/writing.yaml"],
    changed: ["the writing studio"],
    failed: [
      { what: "pinned Tavro context", reason: expect.stringContaining("not UTF-8") },
      {
        what: "the author brief",
        reason: "a brief for new already exists, so this one was left where it is",
      },
    ],
  });
  expect(await readFile(path.join(world, pins))).toEqual(broken);
});

test("a damaged session or drawing is told of, and keeps no other from following", async () => {
  const sessions = ["a", "b"].map((name) => `_world/world-builder/sessions/${name}.yaml`);
  const drawings = ["a", "b"].map((name) => `images/maps/${name}.map.svg`);
  // This only creates the folders; all four files are overwritten below.
  for (const file of [...sessions, ...drawings]) await put(file, {});
  await writeFile(path.join(world, sessions[0]!), "threads: [");
  await put(sessions[1]!, { threads: [{ subject: { type: "rule", id: "old" } }] });
  // The broken JSON must contain the old id: a drawing without it is passed over before parsing,
  // and no failure would show.
  await writeFile(path.join(world, drawings[0]!), drawingBlock({}).replace("{}", "{ old"));
  await writeFile(path.join(world, drawings[1]!), drawingBlock({ linked_entry: "old" }));
  const { worldPaths, failed } = await follow();
  // The intact files are already in the list when the first failure is thrown at the end of their
  // step, so a step can fail and still report paths.
  expect(worldPaths).toEqual([sessions[1], drawings[1]]);
  expect(failed.map(({ what }) => what)).toEqual(["World Builder sessions", "map drawings"]);
});

// Each case replaces one id of the default rename; the first makes both "old". All are refused
// before any step runs.
test.each([{ toId: "old" }, { fromId: "../old" }, { fromId: "a..b" }, { toId: "" }])(
  "%o names no rename",
  async (ids) => {
    expect(await follow(ids)).toEqual({
      worldPaths: [],
      changed: [],
      failed: [{ what: "the follow-up", reason: "the file names are not ones Tavro can address" }],
    });
  },
);

test("a layout follows an id that its file name could not hold as it is", async () => {
  // The dot of "st.ann" stands as an underscore in the file name. The layout is empty, so the name
  // alone causes the change.
  await put("device/halvek-tree-layout/family-st_ann.json", {});
  await follow({ fromId: "st.ann", toId: "ann" });
  expect(await readdir(path.join(dataFolder, "halvek-tree-layout"))).toEqual(["family-ann.json"]);
});
