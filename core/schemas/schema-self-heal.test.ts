/*
 * Runs the heal and the two backfills against real folders on disk. Before each test a first pass
 * fills an empty temporary world with its entry types and marker, so the next pass takes the heal
 * path instead. The tests then delete or rewrite type files, run a pass or a backfill, and compare
 * results, file text and collected warnings. A heal runs once per world root until it is
 * forgotten, which is why some tests call `forgetSchemaSelfHeal` between passes.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { BUNDLED_SCHEMAS, withArtifactWording } from "../formats/entry-types/built-in-schemas.ts";
import { parseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import { ensureSchemasMigrated } from "./schema-migration.ts";
import { backfillAssetKindField, backfillItemLabels, forgetSchemaSelfHeal } from "./schema-self-heal.ts";

let world: string;
let warnings: string[];
beforeEach(async () => {
  warnings = [];
  vi.spyOn(console, "warn").mockImplementation((line: string) => warnings.push(line));
  world = await mkdtemp(path.join(tmpdir(), "self-heal-"));
  // This first fire does not note the root as healed, so the first pass inside a test still heals
  // without any forgetting.
  await ensureSchemasMigrated(world);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

const file = (name: string): string => path.join(world, "_schemas", name);
const read = (id: string): Promise<string> => readFile(file(`${id}.yaml`), "utf8");
const builtIn = (id: string): string => BUNDLED_SCHEMAS.find((schema) => schema.id === id)!.yaml;
/**
 * A backfill that finds its marker leaves the types alone, so the marker must go before a test can
 * see it work.
 */
const rearm = async (marker: "asset-kind-field-added" | "item-labels-applied"): Promise<void> =>
  rm(file(`.do-not-delete-${marker}`), { force: true });

test("missing types come back at the next start, but never over another type's file", async () => {
  await rm(file("rule.yaml"));
  await rm(file("class.yaml"));
  // The file keeps the name class.yaml but now holds the id chart, so class is missing while its
  // place is taken.
  await writeFile(file("class.yaml"), builtIn("map").replace("id: map", "id: chart"));
  const healed = await ensureSchemasMigrated(world);
  expect(healed).toMatchObject({ applied: true, schemasWritten: ["rule"] });
  expect(parseSchemaYaml(await read("class")).id).toBe("chart");
  expect(warnings).toEqual([
    "[ensureSchemasMigrated] bundled schema class was not re-seeded: class.yaml holds another entry type",
  ]);

  // The root was noted by the heal above, so this second loss stays until the note is forgotten.
  await rm(file("rule.yaml"));
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  forgetSchemaSelfHeal(world);
  expect(await ensureSchemasMigrated(world)).toMatchObject({ schemasWritten: ["rule"] });
});

test("in a world with a history only the types of its entries come back", async () => {
  await mkdir(path.join(world, ".halvek/uid"), { recursive: true });
  await writeFile(path.join(world, ".halvek/uid/lineage-activation.json"), '{"minimum_reader":2}');
  await mkdir(path.join(world, "places"));
  await writeFile(path.join(world, "places/mill.md"), "");
  // The first round keeps the migration marker and goes through the heal. The second loses it with
  // the whole folder, so the pass reaches the guard, which refuses a first fire, and only types in
  // use are restored. Both must give place alone, since mill.md is the only entry.
  for (const lost of [[file("place.yaml"), file("rule.yaml")], [path.join(world, "_schemas")]]) {
    for (const gone of lost) await rm(gone, { recursive: true });
    forgetSchemaSelfHeal(world);
    expect(await ensureSchemasMigrated(world)).toMatchObject({ schemasWritten: ["place"] });
  }
});

test("a type that comes in later leaves the person's own type its folder", async () => {
  await rm(file("rule.yaml"));
  // Rules differs from rules only in case, yet it counts as taken, so the returning type gets
  // rules-2.
  const own = builtIn("map").replace("id: map", "id: custom-law").replace("folder: maps", "folder: Rules");
  await writeFile(file("custom-law.yaml"), own);
  await ensureSchemasMigrated(world);
  expect(parseSchemaYaml(await read("rule")).folder).toBe("rules-2");
});

test("assets gain their kind field once, and keep all else", async () => {
  // Cuts the kind field out: its list line and the deeper-indented lines that follow.
  const old = builtIn("asset").replace(/ {2}- id: kind\n( {4}.*\n)+/, "");
  await writeFile(file("asset.yaml"), `${old}future: 1\n`);
  await rearm("asset-kind-field-added");
  expect(await backfillAssetKindField(world)).toBe(true);
  const updated = await read("asset");
  expect(parseSchemaYaml(updated).fields.at(-1)).toMatchObject({ id: "kind", type: "choice" });
  expect(updated).toContain("future: 1");
  expect(updated).not.toContain("object_uid");

  // The marker from the successful run is back, so the same old text is now left as it is.
  await writeFile(file("asset.yaml"), old);
  expect(await backfillAssetKindField(world)).toBe(false);
  expect(await read("asset")).toBe(old);

  await writeFile(file("asset.yaml"), "]broken");
  await rearm("asset-kind-field-added");
  expect(await backfillAssetKindField(world)).toBe(false);
  // No marker after unreadable text means that a later run can still add the field.
  expect(await readdir(path.join(world, "_schemas"))).not.toContain(".do-not-delete-asset-kind-field-added");
});

test("the new wording reaches unedited types only", async () => {
  // An added object_uid does not count as an edit, whereas the changed word in faction does.
  const artifact = withArtifactWording(builtIn("artifact")).replace("name:", "object_uid: mine\nname:");
  const edited = withArtifactWording(builtIn("faction")).replace("Ideology", "Creed");
  await writeFile(file("artifact.yaml"), artifact);
  await writeFile(file("faction.yaml"), edited);
  await rearm("item-labels-applied");
  expect(await backfillItemLabels(world)).toBe(true);
  expect(parseSchemaYaml(await read("artifact"))).toEqual({
    ...parseSchemaYaml(builtIn("artifact")),
    object_uid: "mine",
  });
  expect(await read("faction")).toBe(edited);
  expect(await backfillItemLabels(world)).toBe(false);
});
