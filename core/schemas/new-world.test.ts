/*
 * Tests how a chosen folder is classed and how a world is made in it, on real folders below the
 * system's temporary directory. The hooks give `folder` a new directory for each test and remove
 * it afterwards. Trees are laid out below it, and the returned outcomes are compared, in places
 * together with the names then on disk. The preset test hands in a stubbed library.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { worldFolderNameFor } from "../../common/world-folder-name.ts";
import { createWorldWithTemplate, inspectNewWorldFolder } from "./new-world.ts";
import type { NewWorldPresets } from "./new-world.ts";

let folder: string;
// The search for a surrounding world climbs from here to the drive's top, so the expected states
// hold only while no folder above contains a marker name.
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "new-world-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const at = (...names: string[]): string => path.join(folder, ...names);
/**
 * Files stay empty because markers and notes are recognised by name.
 */
async function put(...files: string[]): Promise<void> {
  for (const file of files) {
    await mkdir(path.dirname(at(file)), { recursive: true });
    await writeFile(at(file), "");
  }
}

test("a folder is a world by its system folders or by notes near its top", async () => {
  const name = path.basename(folder);
  expect(await inspectNewWorldFolder(folder)).toEqual({ state: "new", folderName: name, empty: true });
  // The probe counts the folder itself as depth 0 and stops after depth 3. 1/2/3/4 is depth 4, so
  // deep.md goes unseen, while Near.MD one level up counts, capitals and all.
  await put(".hidden/a.md", "node_modules/a.md", "1/2/3/4/deep.md");
  expect(await inspectNewWorldFolder(folder)).toEqual({ state: "new", folderName: name, empty: false });
  await put("1/2/3/Near.MD");
  expect(await inspectNewWorldFolder(folder)).toEqual({ state: "doverodiz" });
  // One of the computer's own folders is no world for a stray note, but one that is a world opens.
  const own = { protectedPaths: [`${folder}${path.sep}`] };
  expect(await inspectNewWorldFolder(folder, own)).toMatchObject({ ownFolderRequired: true, empty: false });
  // A plain file will do as a marker, and markers are looked for before protected paths.
  await put("_config");
  expect(await inspectNewWorldFolder(folder, own)).toEqual({ state: "doverodiz" });

  expect(await inspectNewWorldFolder("worlds")).toMatchObject({ state: "unreadable" });
  expect(await inspectNewWorldFolder(at("gone"))).toMatchObject({ detail: "the folder does not exist" });
});

test("the folder where a person keeps their worlds is not one itself", async () => {
  // First is passed over whole because of its _schemas, so its README.md does not turn the parent
  // into a world.
  await put("First/_schemas/place.yaml", "First/README.md", "First/places/mill.md");
  expect(await inspectNewWorldFolder(folder)).toMatchObject({ state: "new", ownFolderRequired: true });
  const second = await createWorldWithTemplate(folder, path.basename(folder), "default");
  expect(second).toMatchObject({ path: at(path.basename(folder)) });
  await put("notes.md");
  expect(await inspectNewWorldFolder(folder)).toEqual({ state: "doverodiz" });
});

test("a folder inside a world belongs to it, but not all that lies in a folder of the computer's own", async () => {
  await put("World/_schemas/place.yaml", "World/characters/ann.md", "World/exports/old/a.txt");
  const inside = { state: "part-of-world", world: at("World") };
  expect(await inspectNewWorldFolder(at("World", "characters"))).toEqual(inside);
  expect(await inspectNewWorldFolder(at("World", "exports", "old"))).toEqual(inside);
  // The climb from exports ends at the protected World before its names are read, so no world is
  // found around it.
  const own = { protectedPaths: [at("World")] };
  expect(await inspectNewWorldFolder(at("World", "exports"), own)).toMatchObject({ state: "new" });
  const made = await createWorldWithTemplate(at("World", "characters"), "New", "default");
  expect(made).toMatchObject({ reason: "not-new" });
});

test("notes that the world around them does not read open as a world of their own", async () => {
  // Taking the folder's own name makes `folder` itself the world. None of its types uses "Campaign
  // B", so the note there counts. Handouts holds no Markdown and falls back to the world around
  // it.
  await createWorldWithTemplate(folder, path.basename(folder), "default");
  await put("Campaign B/Session 1.md", "characters/ann.md", "Handouts/map.txt");
  expect(await inspectNewWorldFolder(at("Campaign B"))).toEqual({ state: "doverodiz" });
  for (const part of ["characters", "Handouts"])
    expect(await inspectNewWorldFolder(at(part))).toEqual({ state: "part-of-world", world: folder });
});

test("a world's name becomes a folder name that every system takes", () => {
  // The run *?* becomes one hyphen, and trailing dots and spaces go. In "../../etc" the leading
  // dots go and both slashes turn into hyphens, which leaves a single path segment.
  const cases: [name: string, folderName: string | null][] = [
    ["  Ærø: the *?* isle/. ", "Ærø- the - isle-"],
    ["a".repeat(130), "a".repeat(120)],
    [" . .. ", null],
    ["../../etc", "-..-etc"],
  ];
  for (const [name, folderName] of cases) expect(worldFolderNameFor(name)).toBe(folderName);
});

test("a new world gets a folder of its own, or the chosen one when it keeps its name", async () => {
  const inside = await createWorldWithTemplate(folder, "Aria", "default", { applied: "2024-05-06" });
  expect(inside).toMatchObject({ status: "created", path: at("Aria"), apply: { template: "default" } });
  expect((await readdir(at("Aria"))).toSorted()).toEqual(["_config", "_schemas"]);

  // Here the chosen folder is itself the target, so the check for an occupied target does not run.
  await mkdir(at("Bree"));
  expect(await createWorldWithTemplate(at("Bree"), "Bree", "default")).toMatchObject({ path: at("Bree") });
});

test("a refused world writes nothing", async () => {
  await put("Taken/notes.txt", "World/_schemas/x");
  await mkdir(at("Documents"));
  // A protected folder is reported with `empty: false`, which is why even the bare Documents is
  // refused as a target.
  const own = { protectedPaths: [folder, at("Documents")] };
  const cases: [folder: string, name: string, template: string, detail: string][] = [
    [folder, "...", "default", "the world needs a name made of letters or numbers"],
    [folder, "Taken", "default", 'a folder called "Taken" is already there'],
    // An empty Documents folder must not become the world itself.
    [folder, "Documents", "default", 'a folder called "Documents" is already there'],
    [at("World"), "New", "default", "this folder already holds a world"],
    [folder, "New", "gone", "no system-templates folder is configured"],
  ];
  for (const [chosen, name, template, detail] of cases) {
    expect(await createWorldWithTemplate(chosen, name, template, own)).toMatchObject({ detail });
  }
  // Without a library the preset lookup fails before the folder is inspected.
  const lost = await createWorldWithTemplate(folder, "New", "default", { presetId: "mine" });
  expect(lost).toMatchObject({ reason: "preset-refused" });
  expect((await readdir(folder)).toSorted()).toEqual(["Documents", "Taken", "World"]);
  expect(await readdir(at("Documents"))).toEqual([]);
});

test("a preset is laid over the template, and its trouble leaves the world standing", async () => {
  let answer: Awaited<ReturnType<NewWorldPresets["applyPreset"]>> = { status: "applied" };
  const presets: NewWorldPresets = {
    getPreset: async () => ({ name: "Ships" }),
    planPresetApply: async () => ({ status: "ready", different: [{ id: "place" }], token: "t" }),
    // The one differing type must come back as "merge", with the plan's token. A mismatch throws,
    // and nothing in between catches it, so the creation rejects.
    applyPreset: async (_root, _id, choices, token) => {
      expect([choices, token]).toEqual([{ place: "merge" }, "t"]);
      return answer;
    },
  };
  const create = (name: string): ReturnType<typeof createWorldWithTemplate> =>
    createWorldWithTemplate(folder, name, "default", { presetId: "ships", presets });
  expect(await create("One")).toMatchObject({ preset: { name: "Ships", problem: null } });
  // This one reason counts as no problem. Other refusals pass on their detail while the status
  // stays "created".
  answer = { status: "refused", reason: "nothing-to-do", detail: "-" };
  expect(await create("Two")).toMatchObject({ preset: { problem: null } });
  answer = { status: "refused", reason: "write-failed", detail: "The disk is full." };
  expect(await create("Three")).toMatchObject({
    status: "created",
    preset: { problem: "The disk is full." },
  });
});
