/*
 * These tests cover how template folders are read, checked, composed into a set of types and
 * listed, and how a world's record of its template is written and read. Most of them lay out small
 * folders with `put` under a fresh temporary root; the last one uses that same root as the world
 * too. The root and the cache of outcomes are module state, so the hooks set the root before each
 * test and clear it afterwards. Files must therefore be put before the first load of their
 * template, as a later change would not be seen.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { BUNDLED_SCHEMAS, withArtifactWording } from "./built-in-schemas.ts";
import {
  parseGameSystemConfig,
  readGameSystemState,
  serialiseGameSystemConfig,
} from "./game-system-config.ts";
import {
  configureSystemTemplatesRoot,
  DEFAULT_TEMPLATE,
  listBundledTemplates,
  loadOfferedTemplate,
  loadTemplate,
  resolveTemplateSchemaSet,
} from "./system-templates.ts";
import { parseTemplateManifest } from "./template-manifest.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "templates-"));
  configureSystemTemplatesRoot(root);
});
afterEach(async () => {
  // Null also empties the cache, so nothing refers to the folder that the next line removes.
  configureSystemTemplatesRoot(null);
  await rm(root, { recursive: true, force: true });
});

/**
 * Keys are paths below the root, and parent folders are made as needed. Putting the same path
 * again replaces the file, as the last test does.
 */
async function put(files: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(root, name)), { recursive: true });
    await writeFile(path.join(root, name), text);
  }
}
/**
 * Enough to load with no other file, which yields the built-in types alone. The final line break
 * lets a test append further keys.
 */
const MANIFEST = "id: dungeon\nname: Dungeon\nversion: 1\nlicence: none\n";
/**
 * Different ids get different folders by default, "quest" giving "quests", so a folder clash has
 * to be asked for with the third argument.
 */
const schemaText = (id: string, name = id, folder = `${id}s`): string =>
  `id: ${id}\nname: ${name}\nfolder: ${folder}\nsort_order: 1\nfields: []\n`;
const problemsOf = async (id: string): Promise<string[]> => {
  const outcome = await loadTemplate(id);
  return outcome.ok ? [] : outcome.problems;
};

test("a manifest's problems are all told at once, in order", () => {
  // The faults need no disk to be found. Quoted "1" is text and not a number, a name of one space
  // counts as empty, and the second 300 does not rise above the first.
  const parsed = parseTemplateManifest(`
id: dungeon
name: " "
version: "1"
licence: none
attribution_line: Thanks
colour: red
replaces_bundled: [character, character, Monster, monster]
adds: [place]
encounter: { type: monster, hp_max: hp, ac: ac, speed: 1 }
condition_list:
xp_levels: [0, 300, 300]
`);
  // The order is that of the checks and not of the lines: `colour` comes first although four keys
  // stand before it.
  expect(parsed).toEqual({
    ok: false,
    problems: [
      'unknown key "colour"',
      "name must be a non-empty string",
      "version must be a whole number of 1 or more",
      'licence "none" must not carry an attribution_line',
      'replaces_bundled lists "character" twice',
      'replaces_bundled has an invalid type id "Monster"',
      'replaces_bundled names "monster", which is not a bundled type',
      'adds names "place", which is already a bundled type (use replaces_bundled)',
      'encounter has an unknown key "speed"',
      "encounter needs initiative_bonus",
      "condition_list must name a pick list id",
      "xp_levels must be 2 to 30 whole numbers, starting at 0 and rising",
    ],
  });
});

test("one fault makes the whole template unusable, and is told beside the templates that load", async () => {
  // `default` holds text that is no manifest, which does no harm because Default comes from the
  // code. In `shared` each file is sound by itself; it fails only when hero's folder meets that of
  // the built-in character.
  await put({
    "default/template.yaml": "never read",
    "dungeon/template.yaml": `${MANIFEST}adds: [monster, trap]\ncondition_list: states\n`,
    "dungeon/_schemas/monster.yaml": "id: monster\n",
    "dungeon/_schemas/ghost.yaml": `object_uid: x\n${schemaText("spirit")}`,
    "dungeon/_enums/states.yaml": "no list",
    "dungeon/ATTRIBUTION.md": "",
    "fine/template.yaml": MANIFEST.replace("id: dungeon", "id: fine"),
    "shared/template.yaml": `${MANIFEST.replace("dungeon", "shared")}adds: [hero]\n`,
    "shared/_schemas/hero.yaml": schemaText("hero", "Hero", "characters"),
    "My System/template.yaml": MANIFEST,
  });
  // Files are told in name order, then declared types without a usable file. The monster file
  // appears in both groups because a file that does not parse does not count as present. An empty
  // ATTRIBUTION.md still counts as shipped.
  expect(await problemsOf("dungeon")).toEqual([
    "_schemas/ghost.yaml carries an object_uid; a template must not carry world identity",
    '_schemas/ghost.yaml has id "spirit"; it must match its filename',
    "_schemas/ghost.yaml is not listed in replaces_bundled or adds",
    "_schemas/monster.yaml does not parse: schema [monster] at name: must be a string",
    '"monster" is declared but _schemas/monster.yaml is missing',
    '"trap" is declared but _schemas/trap.yaml is missing',
    "_enums/states.yaml is not a valid pick list",
    'condition_list names "states" but _enums/states.yaml is missing',
    'licence "none" must not ship an ATTRIBUTION.md',
  ]);
  // The listing goes on past each refused folder. Upper case sorts before lower case by code
  // units, so "My System" leads.
  const { templates, problems } = await listBundledTemplates();
  expect(templates.map(({ id }) => id)).toEqual(["default", "fine"]);
  expect(problems).toEqual([
    'My System: "My System" is not a template id',
    expect.stringMatching(/^dungeon: /),
    'shared: "hero" and "character" share the entry folder "characters"',
  ]);
});

test("a template with an Item of its own leaves the built-in one its earlier name", async () => {
  expect(resolveTemplateSchemaSet(DEFAULT_TEMPLATE).schemas).toEqual(BUNDLED_SCHEMAS);
  // The name counts as Item despite upper case and the plural s.
  await put({
    "dungeon/template.yaml": `${MANIFEST}adds: [loot]\nreplaces_bundled: [quest]\n`,
    "dungeon/_schemas/loot.yaml": schemaText("loot", " ITEMS "),
    "dungeon/_schemas/quest.yaml": schemaText("quest"),
  });
  const outcome = await loadTemplate("dungeon");
  if (!outcome.ok) throw new Error(outcome.problems.join());
  const { schemas } = resolveTemplateSchemaSet(outcome.template);
  // The replaced quest keeps its built-in place, while the added loot goes to the end.
  expect(schemas.map(({ id }) => id)).toEqual([...BUNDLED_SCHEMAS.map(({ id }) => id), "loot"]);
  const textOf = (id: string): string | undefined => schemas.find((schema) => schema.id === id)?.yaml;
  const builtIn = BUNDLED_SCHEMAS.find((schema) => schema.id === "artifact")!.yaml;
  expect(textOf("artifact")).toBe(withArtifactWording(builtIn));
  expect(textOf("quest")).toBe(schemaText("quest"));
});

test("a hidden template serves the worlds that have it and is offered to no other", async () => {
  await put({ "dungeon/template.yaml": `${MANIFEST}available: false\n` });
  expect((await loadTemplate("dungeon")).ok).toBe(true);
  // This and the next expectation need the switch for unreleased templates to be off, since
  // neither call passes the choice itself.
  expect(await loadOfferedTemplate("dungeon")).toMatchObject({ problems: ["Dungeon is not available yet"] });
  expect((await listBundledTemplates()).templates).toHaveLength(1);
  expect((await listBundledTemplates({ includeUnreleased: true })).templates[1]).toMatchObject({
    available: false,
  });
});

test("a world's recorded game system reads back as it was written, or is refused", () => {
  const config = { template: "dungeon", template_version: 2, applied: "2024-05-06" };
  const text = serialiseGameSystemConfig(config);
  expect(text).toBe("template: dungeon\ntemplate_version: 2\napplied: 2024-05-06\n");
  expect(() => serialiseGameSystemConfig({ ...config, template: "123" })).toThrow(
    "refusing to write an invalid game-system.yaml: template must be a template id",
  );

  // Gives the date or the reason for refusal, so that either can be compared as plain text.
  const applied = (value: string): string => {
    const parsed = parseGameSystemConfig(text.replace("2024-05-06", value));
    return parsed.ok ? parsed.config.applied : parsed.reason;
  };
  expect(applied("'2024-02-30'")).toBe("2024-02-30");
  // A timestamp becomes its day in UTC: 23:30 at five hours behind is 04:30 on the 7th.
  expect(applied("2024-05-06T23:30:00-05:00")).toBe("2024-05-07");
  expect(applied("'06-05-2024'")).toBe("applied must be a date (YYYY-MM-DD)");
});

test("a world whose template is unknown still shows what it recorded", async () => {
  expect(await readGameSystemState(root)).toMatchObject({
    source: "default-implicit",
    config: null,
    template: { id: "default", name: "Default", version: 1, licence: "none" },
  });
  // The record itself is well formed, so it is kept in `config` although no folder `gone` exists
  // to load.
  await put({ "_config/game-system.yaml": "template: gone\ntemplate_version: 1\napplied: 2024-05-06\n" });
  expect(await readGameSystemState(root)).toEqual({
    source: "invalid",
    config: { template: "gone", template_version: 1, applied: "2024-05-06" },
    template: null,
    problem: `template "gone": no template.yaml in ${path.join(root, "gone")}`,
  });
  // Empty YAML is null and no mapping, so here there is no record to show either.
  await put({ "_config/game-system.yaml": "" });
  expect(await readGameSystemState(root)).toMatchObject({
    config: null,
    problem: "_config/game-system.yaml: the file must be a mapping",
  });
});
