import { mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { removeFolder } from "./remove-folder.ts";

export interface WorldOnDisk extends AsyncDisposable {
  /** Holds the next two, and whatever else a test needs; removed at its end. */
  readonly folder: string;
  readonly world: string;
  /** Give it to `launchTavro`, and that opens the world. */
  readonly dataFolder: string;
  /** The text of a file of the world. */
  readonly read: (path: string) => Promise<string>;
  /** As another program would. */
  readonly write: (path: string, text: string) => Promise<void>;
}

/** A world of these files, by their paths in it: `await using home = await worldOnDisk({ … })`. */
export async function worldOnDisk(files: Readonly<Record<string, string>>): Promise<WorldOnDisk> {
  const folder = await mkdtemp(join(tmpdir(), "tavro-world-"));
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  await mkdir(world);
  async function write(path: string, text: string): Promise<void> {
    await mkdir(dirname(join(world, path)), { recursive: true });
    await writeFile(join(world, path), text);
  }
  for (const [path, text] of Object.entries(files)) await write(path, text);
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  return {
    folder,
    world,
    dataFolder,
    read: (path) => readFile(join(world, path), "utf8"),
    write,
    [Symbol.asyncDispose]: () => removeFolder(folder),
  };
}
