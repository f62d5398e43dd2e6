/*
 * Tries presets from end to end on real files: a preset is saved from one world, previewed against
 * another and applied there. Each test gets a fresh temporary folder that holds both the worlds
 * and the library's data folder, so nothing carries over between tests. The usual path is to save
 * the source world's types, write a target world, take a preview and hand its token to the apply.
 * The later tests run git in a world, and throw a preset away and bring it back.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { PresetApplyPreview } from "../../common/schema-presets.ts";
import type { Schema } from "../../common/schemas.ts";
import { createDeviceBin } from "../world/bin/device-bin.ts";
import { applyPreset, planPresetApply, savePresetFromWorld } from "./preset-apply.ts";
import { createPresetLibrary } from "./preset-library.ts";
import type { PresetLibrary } from "./preset-library.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "../formats/entry-types/schema-format.ts";

let folder: string;
let library: PresetLibrary;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "presets-"));
  const dataFolder = path.join(folder, "data");
  // The library gets the bin's functions spread into its options, over the same data folder, so
  // another bin made for that folder can find what the library threw away.
  library = createPresetLibrary({ dataFolder, ...createDeviceBin(dataFolder) });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const SHIP: Schema = {
  id: "ship",
  name: "Ship",
  folder: "ships",
  sort_order: 5,
  custom: true,
  fields: [
    { id: "crew", name: "Crew", type: "number" },
    { id: "rig", name: "Rig", type: "enum", source: "rigs" },
  ],
};
const PORT: Schema = { id: "port", name: "Port", folder: "ports", sort_order: 6, custom: true, fields: [] };
const RIGS = `id: rigs
name: Rigs
values: [{ id: a, value: Sloop }]
created_at: "2026-01-01T00:00:00.000Z"
updated_at: "2026-01-01T00:00:00.000Z"
`;

/** Each file of the world, below its root. */
async function world(name: string, files: Record<string, string>): Promise<string> {
  const root = path.join(folder, name);
  await mkdir(root, { recursive: true });
  for (const [file, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(root, file)), { recursive: true });
    await writeFile(path.join(root, file), text);
  }
  return root;
}

const typeFile = (schema: Schema): Record<string, string> => ({
  [`_schemas/${schema.id}.yaml`]: serialiseSchemaYaml(schema),
});

/**
 * The order of `typeIds` is the order of the types in the preset, which the expected order of
 * blocked types further down relies on. The fixed day keeps the preset's text independent of the
 * clock.
 */
async function ships(): Promise<string> {
  const source = await world("source", { ...typeFile(SHIP), ...typeFile(PORT), "_enums/rigs.yaml": RIGS });
  const wish = { name: "Ships", description: "", typeIds: ["ship", "port"] };
  return (await savePresetFromWorld(library, source, wish, "2026-12-26")).id;
}

async function previewOf(root: string, id: string): Promise<PresetApplyPreview> {
  const plan = await planPresetApply(library, root, id);
  // A refusal carries no token, so a test that needs a preview stops here with the refusal's own
  // words.
  if (plan.status !== "ready") throw new Error(plan.detail);
  return plan;
}

const readType = async (root: string, id: string): Promise<Schema> =>
  parseSchemaYaml(await readFile(path.join(root, `_schemas/${id}.yaml`), "utf8"));

test("applying a preset adds what is missing, and merges only where the person said so", async () => {
  const id = await ships();
  // Shares the id `crew` with the preset but gives it another name and type, has `motto` of its
  // own and lacks `rig`.
  const mine: Schema = {
    ...SHIP,
    name: "Vessel",
    fields: [
      { id: "crew", name: "Hands", type: "text" },
      { id: "motto", name: "Motto", type: "text" },
    ],
  };
  const root = await world("target", typeFile(mine));
  const preview = await previewOf(root, id);
  expect(preview).toMatchObject({
    added: [{ id: "port", name: "Port" }],
    different: [{ id: "ship", name: "Vessel", missingFields: ["Rig"], keptYours: ["Crew"] }],
    enums: { added: ["Rigs"], kept: [] },
    backup: "no-history",
  });

  expect(await applyPreset(library, root, id, {}, preview.token)).toMatchObject({
    status: "applied",
    paths: ["_enums/rigs.yaml", "_schemas/port.yaml"],
  });
  expect((await readType(root, "ship")).fields).toEqual(mine.fields);

  // The first apply wrote files, so the old token no longer fits and even a valid choice is
  // refused.
  expect(await applyPreset(library, root, id, { ship: "merge" }, preview.token)).toMatchObject({
    reason: "stale",
  });
  const next = await previewOf(root, id);
  // With the port type and the list in place and no merge chosen, there is nothing left to write.
  // This refusal writes nothing either, so the same token still serves the next call.
  expect(await applyPreset(library, root, id, {}, next.token)).toMatchObject({ reason: "nothing-to-do" });
  expect(await applyPreset(library, root, id, { ship: "merge" }, next.token)).toMatchObject({
    schemasWritten: ["ship"],
  });
  const merged = await readType(root, "ship");
  expect(merged).toMatchObject({ name: "Vessel", fields: [...mine.fields, SHIP.fields[1]] });
});

test("a type is never added into another's folder, nor over a file that cannot be read", async () => {
  const id = await ships();
  // Harbour holds the folder `ports` under another id, and the ship file is broken YAML: present,
  // but without a readable type.
  const root = await world("target", {
    ...typeFile({ ...PORT, id: "harbour", name: "Harbour" }),
    "_schemas/ship.yaml": "id: [",
  });
  expect((await previewOf(root, id)).blocked).toEqual([
    {
      id: "ship",
      name: "Ship",
      reason: "This world's version of it could not be read, so Tavro leaves it alone.",
    },
    { id: "port", name: "Port", reason: 'Its folder "ports" already belongs to Harbour.' },
  ]);
});

test("a world in git can go back to what it was before the preset", async () => {
  const id = await ships();
  const root = await world("target", typeFile({ ...SHIP, fields: [] }));
  const git = (...args: string[]): string =>
    execFileSync("git", args, { cwd: root, encoding: "utf8" }).trim();
  git("init", "-q");
  git("config", "user.name", "Ida");
  git("config", "user.email", "ida@example.org");
  const { token, backup } = await previewOf(root, id);
  expect(backup).toBe("git");
  const applied = await applyPreset(library, root, id, { ship: "merge" }, token);
  // The world has no commit yet, so the backup becomes the first commit and the preset the second;
  // that is why `HEAD~1` names the backup.
  expect(applied).toMatchObject({ status: "applied", backupCommit: git("rev-parse", "HEAD~1") });
  expect(git("log", "--format=%s")).toBe("Apply the preset Ships\nBackup before applying the preset Ships");
  expect(git("status", "--porcelain")).toBe("");
});

test("the library never replaces a preset, and what it throws away can come back", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const id = await ships();
  const text = (await library.exportPreset(id))!;
  // The id is taken, so the import gets the next free one and the first preset stays.
  expect((await library.importPreset(text)).id).toBe("ships-2");
  await library.renamePreset("ships-2", " Boats ", "For rivers");
  await writeFile(path.join(folder, "data/halvek-schema-presets/broken.halvekpreset"), "a: [");
  expect((await library.listPresets()).map((preset) => [preset.id, preset.name])).toEqual([
    ["ships-2", "Boats"],
    ["ships", "Ships"],
  ]);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("broken.halvekpreset"));

  await library.deletePreset(id);
  expect(await library.getPreset(id)).toBeNull();
  const bin = createDeviceBin(path.join(folder, "data"));
  const [row] = await bin.listDeviceTrash();
  expect(row).toMatchObject({ kind: "schema-preset", label: "Preset: Ships" });
  await bin.restoreDeviceTrashItem(row!.id);
  expect(await library.exportPreset(id)).toBe(text);
  await expect(library.getPreset("../settings")).rejects.toThrow("That preset name cannot be used.");
  // The restored preset, its renamed copy and the broken file, which was passed over in the list
  // but not removed.
  expect(await readdir(path.join(folder, "data/halvek-schema-presets"))).toHaveLength(3);
});
