import { lstat, readdir } from "node:fs/promises";
import path from "node:path";

import { SETTINGS_FILE_PLACES } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { WrittenLately } from "../../common/world.ts";
import { inPortions } from "../base/in-portions.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { listMarkdownFiles } from "../disk/markdown-files.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { splitRelativePath } from "../formats/entry-file-format.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";

/** A change of their files shows in the folder's own time too when one of them goes. */
const OBJECT_FOLDERS = ["_schemas", "_enums", "calendars", "relationships"];

/**
 * What was written in a world since then, by whomever. The times are those of the disk: a program that keeps two computers
 * in step gives a file the time that it bears elsewhere.
 */
export async function writtenSince(root: string, sinceMs: number): Promise<WrittenLately> {
  const typeFolders = new Set((await listSchemaFolders(root)).map(({ folder }) => folder.toLowerCase()));
  const entryFiles = (await listMarkdownFiles(root)).filter((file) =>
    typeFolders.has(splitRelativePath(file)?.folder.toLowerCase() ?? ""),
  );
  const tokens = await inPortions(entryFiles, async (file): Promise<[string, ByteToken | null][]> => {
    if ((await changedMs(root, file)) < sinceMs) return [];
    const text = await readEntryFile(root, file).catch(() => null);
    return [[file.replaceAll(path.sep, "/"), text === null ? null : entryByteHash(text)]];
  });

  const listings = await Promise.all(
    OBJECT_FOLDERS.map(async (folder) => {
      const names = await readdir(path.join(root, folder)).catch(() => []);
      return [folder, ...names.map((name) => path.join(folder, name))];
    }),
  );
  const others = [...Object.values(SETTINGS_FILE_PLACES), ...listings.flat()];
  const times = await inPortions(others, (file) => changedMs(root, file));
  return {
    entries: entryFiles.length,
    tokens: Object.fromEntries(tokens.flat()),
    othersMs: times.reduce((newest, time) => Math.max(newest, time), 0),
  };
}

/** Zero for what is not there. */
function changedMs(root: string, relativePath: string): Promise<number> {
  return lstat(path.join(root, relativePath)).then(
    ({ ctimeMs }) => ctimeMs,
    () => 0,
  );
}
