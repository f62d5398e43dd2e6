/** A world and a data folder on the disk, for tests of packs. */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { PackImportAction } from "../../common/packs/import.ts";
import type { PackSupportChoices } from "../../common/packs/support.ts";
import { yamlCompat } from "../../common/yaml.ts";
import {
  buildPack,
  type PackFiles,
  putInCache,
  readPackFolder,
  TEST_PACK,
} from "../../test/packs/build-pack.ts";
import { loadAssetManifest } from "../formats/asset-manifest.ts";
import { serialiseCalendarYaml } from "../formats/calendar-format.ts";
import { ensureSchemasMigrated } from "../schemas/schema-migration.ts";
import { commitPackImport } from "./import/import-landing.ts";
import { installPackFromCache } from "./install/install.ts";

export type PackTestWorld = Awaited<ReturnType<typeof packTestWorld>>;

/** A `fresh` world was never opened, and has no entry types yet. */
export async function packTestWorld(files: PackFiles = {}, { fresh = false } = {}) {
  // The world, the data folder and the chosen archive share one temporary parent, so one snapshot
  // covers them and one removal clears them.
  const folder = await mkdtemp(join(tmpdir(), "tavro-packs-"));
  const root = join(folder, "world");
  const dataFolder = join(folder, "data");
  const put = async (path: string, content: string | Uint8Array) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  };
  /** Null when there is no file. */
  const text = (path: string) => readFile(join(root, path), "utf8").catch(() => null);
  await mkdir(root);
  // The entry types come before the given files, so a given file at the same path replaces the one
  // written here.
  if (!fresh) await ensureSchemasMigrated(root);
  for (const [path, content] of Object.entries(files)) await put(path, content);

  // Each call writes to the same path, so a second archive replaces the first; use the returned
  // path before asking for another.
  async function fileOf(archive: Buffer): Promise<string> {
    const path = join(folder, "chosen.halvekpack");
    await writeFile(path, archive);
    return path;
  }
  // `manifest` is spread last and can override `pack_version`, while the cache still files the
  // archive under `version`.
  async function download(version: string, content: PackFiles, manifest: Record<string, unknown> = {}) {
    await putInCache(
      dataFolder,
      TEST_PACK,
      version,
      await buildPack(content, { pack_version: version, ...manifest }),
    );
  }
  // Shared by the calls to `options` in one world: the first gets 09:00 UTC, the second 09:01.
  // Past 59, `Date.UTC` carries into the next hour, so the moments stay distinct.
  let minute = 0;
  /** Safety copies are named by their moment, and two must not share one. */
  const options = () => ({ dataFolder, now: new Date(Date.UTC(2026, 9, 8, 9, minute++)) });
  return {
    folder,
    root,
    dataFolder,
    put,
    text,
    fileOf,
    download,
    options,
    // Without `force`, removing a file that is not there rejects, so a mistyped path fails the
    // test.
    remove: (path: string) => rm(join(root, path)),
    append: async (path: string, words: string) => put(path, `${await text(path)}${words}`),
    // A missing file is parsed as empty text here and in `yaml`; use `text` to tell the two apart.
    entry: async (path: string) => parseMarkdownUncached((await text(path)) ?? ""),
    yaml: async (path: string) => yamlCompat.load((await text(path)) ?? ""),
    async assets() {
      const manifest = await loadAssetManifest(root);
      // A manifest in any state but valid gives an empty list, so an empty result alone does not
      // prove that the manifest is sound.
      return manifest.state === "valid" ? manifest.assets : [];
    },
    /** Every file in the world and beside it. */
    async snapshot() {
      const all = Object.entries(await readPackFolder(folder));
      // Latin-1 turns each byte into one character, so pictures and archives compare exactly;
      // UTF-8 would replace invalid bytes and could hide a difference.
      return Object.fromEntries(all.map(([path, bytes]) => [path, Buffer.from(bytes).toString("latin1")]));
    },
    // Goes through a real archive file and the import itself, without the cache that `install`
    // uses.
    async importPack(
      content: PackFiles,
      action: PackImportAction = "skip-all",
      supportChoices?: PackSupportChoices,
    ) {
      return commitPackImport(root, await fileOf(await buildPack(content)), { action, supportChoices });
    },
    /** Downloads and installs it as version 1.0.0. */
    async install(content: PackFiles, action: PackImportAction = "skip-all") {
      // The installer reads from the cache, so the archive must be put there first.
      await download("1.0.0", content);
      return installPackFromCache(root, TEST_PACK, "1.0.0", action, options());
    },
    // Lets a test hold the world with `await using`; `force` keeps a folder that is already gone
    // from failing the clean-up.
    [Symbol.asyncDispose]: () => rm(folder, { recursive: true, force: true }),
  };
}

/**
 * Fixed, so that the support files have the same bytes in each run.
 */
const STAMP = "2026-01-01T00:00:00.000Z";

export function entryTypeFile(id: string, folder: string, fields: object[] = []): string {
  return yamlCompat.dump({ id, name: `The ${id}`, folder, sort_order: 900, fields });
}

/** One of each kind. */
export const SUPPORT_FILES = {
  "_schemas/boat.yaml": entryTypeFile("boat", "boats"),
  "calendars/tides.yaml": serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "tides", name: "Tides" }),
  "_support/event-types.yaml": yamlCompat.dump({
    types: [{ id: "flood", name: "Flood", fill: "#123456", stroke: "#654321" }],
  }),
  "_support/relationship-types.yaml": yamlCompat.dump({
    types: ["allied", "ferries"].map((id) => ({
      id,
      label: `Pack ${id}`,
      default_score: 10,
      colour: "#123456",
      line_style: "solid",
      category: "political",
      custom: true,
    })),
  }),
  "_enums/fish.yaml": yamlCompat.dump({
    id: "fish",
    name: "Fish",
    values: [{ id: "eel", value: "Eel" }],
    created_at: STAMP,
    updated_at: STAMP,
  }),
  "_worldbuilder/questions.yaml": "library: pack:river\nversion: 1\nquestions: []\n",
};
