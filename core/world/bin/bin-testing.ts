/** A small world on the disk for tests of the Bin, changed only by the road that the application takes. */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { entryByteHash } from "../../disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../saving/cross-family-types.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";

export const WORLD_TYPES: FolderMap = { character: "characters", place: "places", asset: "assets" };

/** A member without what every removal by hand has in common. */
export type Asked = Omit<CrossFamilyMember, "derivation"> & Record<string, unknown>;

export interface BinTestWorld extends AsyncDisposable {
  root: string;
  /** May be changed by a test: an entry type that is gone is missing here. */
  types: Record<string, string>;
  folderToType: () => FolderMap;
  put: (path: string, content: string | Uint8Array) => Promise<void>;
  /** Null when there is no file. */
  bytes: (path: string) => Promise<Buffer | null>;
  text: (path: string) => Promise<string | null>;
  tokenOf: (path: string) => Promise<string>;
  /** Every file outside the Bin, sorted. */
  live: () => Promise<string[]>;
  persist: (intent: CrossFamilyIntent) => ReturnType<typeof persistCrossFamilyIntent>;
  change: (...members: Asked[]) => ReturnType<typeof persistCrossFamilyIntent>;
}

export async function createBinTestWorld(files: Record<string, string | Uint8Array>): Promise<BinTestWorld> {
  const root = await mkdtemp(join(tmpdir(), "tavro-bin-"));
  const types = { ...WORLD_TYPES };
  const bytes = (path: string) => readFile(join(root, path)).catch(() => null);
  const world: BinTestWorld = {
    root,
    types,
    folderToType: () => Object.fromEntries(Object.entries(types).map(([type, folder]) => [folder, type])),
    async put(path, content) {
      await mkdir(dirname(join(root, path)), { recursive: true });
      await writeFile(join(root, path), content);
    },
    bytes,
    text: async (path) => (await bytes(path))?.toString("utf8") ?? null,
    tokenOf: async (path) => entryByteHash((await bytes(path))!.toString("utf8")),
    async live() {
      const found = await readdir(root, { recursive: true, withFileTypes: true });
      return found
        .filter((item) => item.isFile())
        .map((item) => join(item.parentPath, item.name).slice(root.length + 1))
        .filter((path) => !path.startsWith(".trash"))
        .sort();
    },
    persist: (intent) => persistCrossFamilyIntent(root, intent, types),
    change: (...members) =>
      world.persist({
        intent: "Test the Bin",
        subsystem: "test",
        members: members.map((member) => ({ derivation: "authored", ...member }) as CrossFamilyMember),
      }),
    [Symbol.asyncDispose]: () => rm(root, { recursive: true, force: true }),
  };
  for (const [path, content] of Object.entries(files)) await world.put(path, content);
  return world;
}
