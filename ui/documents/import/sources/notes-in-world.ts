import type { MigrationFile } from "../../../../common/documents/migration.ts";
import { WORLD_README } from "../../../store/world-readme.ts";

/** Where a world keeps what is no entry. */
const WORLD_FOLDERS = /^(?:_[^/]*|calendars|languages|relationships)\//;

/**
 * Somebody may open the folder of their notes as a world, and then import the notes from there. What Tavro keeps beside
 * them must not come in a second time.
 */
export function withoutOwnFiles(
  files: readonly MigrationFile[],
  folder: string,
  world: { path: string; entries: readonly { relativePath: string }[] },
): MigrationFile[] {
  const root = `${plain(world.path)}/`;
  const entries = new Set(world.entries.map(({ relativePath }) => relativePath));
  return files.filter(({ path, text }) => {
    const place = `${plain(folder)}/${path}`;
    if (!place.startsWith(root)) return true;
    const inWorld = place.slice(root.length);
    return !entries.has(inWorld) && !WORLD_FOLDERS.test(inWorld) && text !== WORLD_README;
  });
}

const plain = (path: string): string => path.replaceAll("\\", "/").replace(/\/+$/, "");
