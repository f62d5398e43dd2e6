/*
 * Sends requests through a test bridge to the preset channels, with a real preset library and real
 * files in a temporary folder. A variable stands in for the person at the file dialogs, so each
 * step sets it before asking. The main test saves a preset from a world, exports it, imports it
 * again and then tries the refusals; its steps share the library and the exported file, so their
 * order matters.
 */
import { link, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { schemaCalls as calls } from "../../common/bridge/schemas.ts";
import { BUNDLED_SCHEMAS } from "../formats/entry-types/built-in-schemas.ts";
import { createPresetLibrary } from "../schemas/preset-library.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerPresetChannels } from "./preset-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

let folder: string;
/** What the person chooses in the next file dialog. */
let chosen: string | null;
let ask: ReturnType<typeof createTestBridge>["ask"];
// Gives each test its own folder, with a world that holds one bundled entry type and a separate
// place for the library's data. No world is made active here, which the first save relies on.
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "preset-channels-"));
  await mkdir(path.join(folder, "world/_schemas"), { recursive: true });
  const [type] = BUNDLED_SCHEMAS;
  await writeFile(path.join(folder, "world/_schemas", type!.filename), type!.yaml);
  const bridge = createTestBridge();
  ask = bridge.ask;
  registerPresetChannels(bridge.registry, {
    library: createPresetLibrary({
      dataFolder: path.join(folder, "data"),
      trashDeviceFiles: async () => null,
    }),
    dialogs: { showOpen: async () => (chosen === null ? [] : [chosen]), showSave: async () => chosen },
  });
});
afterEach(async () => {
  // The active world is shared by the whole module, so it is cleared before its folder disappears.
  setActiveWorld(null);
  await rm(folder, { recursive: true, force: true });
});

test("a preset goes out to a file and comes back, but never into the open world", async () => {
  const save = (...args: unknown[]) => ask(calls.schemaPresetsSaveFromWorld, ...args);
  const wish = ["Mine", "", [BUNDLED_SCHEMAS[0]!.id]];
  // The missing world throws inside the handler, and the page still gets an ordinary answer with a
  // sentence.
  expect(await save(...wish)).toEqual({
    ok: false,
    problem: "Tavro could not do that (no doverodiz folder is configured).",
  });
  setActiveWorld(path.join(folder, "world"));
  // The world is open now, so this refusal is due to the list of 51 type ids and not to a missing
  // world.
  expect(
    await save(
      "Mine",
      "",
      Array.from({ length: 51 }, () => "place"),
    ),
  ).toMatchObject({ ok: false });
  expect(await save(...wish)).toMatchObject({ ok: true, preset: { id: "mine" } });

  chosen = path.join(folder, "world/mine.halvekpreset");
  expect(await ask(calls.schemaPresetsExport, "mine")).toMatchObject({
    problem: expect.stringContaining("Choose a location outside this world.") as string,
  });
  // Only the folder made during setup is there, so the refused export wrote nothing into the
  // world.
  expect(await readdir(path.join(folder, "world"))).toEqual(["_schemas"]);
  chosen = path.join(folder, "mine.halvekpreset");
  await writeFile(chosen, "earlier");
  // A hard link shares the content of the earlier file. Writing into that file would change what
  // both names show, while putting a new file in its place leaves "earlier" under the second name.
  await link(chosen, path.join(folder, "second name"));
  expect(await ask(calls.schemaPresetsExport, "mine")).toEqual({ ok: true, path: chosen });
  // Replaced whole and never written over, so a full disk leaves the earlier one.
  expect(await readFile(path.join(folder, "second name"), "utf8")).toBe("earlier");
  expect(await readFile(chosen, "utf8")).toContain("halvek_preset: 1");
  // The dialog still answers with the file just exported. The id mine is taken, so the copy comes
  // in as mine-2 and the first preset is kept.
  expect(await ask(calls.schemaPresetsImport)).toMatchObject({ ok: true, preset: { id: "mine-2" } });

  chosen = folder;
  expect(await ask(calls.schemaPresetsImport)).toEqual({ ok: false, problem: "That is not a file." });
  chosen = null;
  expect(await ask(calls.schemaPresetsImport)).toEqual({ ok: false, cancelled: true });
  // The number 7 is not a usable token, and the request is refused with the same reason as an
  // unknown preset.
  expect(await ask(calls.schemaPresetsApply, "mine", {}, 7)).toMatchObject({ reason: "unknown-preset" });
});
