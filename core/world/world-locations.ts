// Where on this computer each world lives. The list only helps to tell a moved world from a copied one, and
// no world's data depends on it, so a damaged list is read as an empty one.

import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";

import type { WorldLocation } from "../../common/world.ts";
import { isNotFound } from "../base/file-presence.ts";
import { withStateFile } from "../base/state-files.ts";

export const WORLD_LOCATIONS_FILENAME = "halvek-world-locations.json";

export interface WorldLocations {
  /** The record written last comes first. */
  listWorldLocations(): Promise<WorldLocation[]>;
  getWorldLocation(worldUid: string): Promise<WorldLocation | undefined>;
  /** Makes a folder the one home of a world. Fails when the list cannot be written. */
  rememberWorldLocation(worldUid: string, folder: string): Promise<WorldLocation>;
  /** Whether there was a record to remove. */
  forgetWorldLocation(worldUid: string): Promise<boolean>;
}

/** Links are not followed and letter case counts: two folders are one place only when they are written alike. */
export function normalizeWorldPath(folder: string): string {
  return path.resolve(folder);
}

export function createWorldLocations(dataFolder: string): WorldLocations {
  const file = path.join(dataFolder, WORLD_LOCATIONS_FILENAME);

  async function listWorldLocations(): Promise<WorldLocation[]> {
    try {
      const stored: unknown = JSON.parse(await readFile(file, "utf8"));
      return Array.isArray(stored) ? stored.filter(isLocation) : [];
    } catch (error) {
      if (!isNotFound(error)) console.warn("[devadidov] could not read world locations:", error);
      return [];
    }
  }

  /** Replaces the list by what `change` makes of it; null leaves the file alone. */
  function changeList(change: (locations: WorldLocation[]) => WorldLocation[] | null): Promise<boolean> {
    return withStateFile(file, async (held) => {
      const next = change(await listWorldLocations());
      if (next === null) return false;
      await mkdir(dataFolder, { recursive: true });
      await held.write(JSON.stringify(next, null, 2));
      return true;
    });
  }

  return {
    listWorldLocations,
    async getWorldLocation(worldUid) {
      return (await listWorldLocations()).find((location) => location.world_uid === worldUid);
    },
    async rememberWorldLocation(worldUid, folder) {
      const location: WorldLocation = { world_uid: worldUid, path: normalizeWorldPath(folder) };
      await changeList((known) => [location, ...known.filter((other) => other.world_uid !== worldUid)]);
      return location;
    },
    forgetWorldLocation: (worldUid) =>
      changeList((known) => {
        const others = known.filter((location) => location.world_uid !== worldUid);
        return others.length === known.length ? null : others;
      }),
  };
}

function isLocation(value: unknown): value is WorldLocation {
  if (typeof value !== "object" || value === null) return false;
  const { world_uid: worldUid, path: folder } = value as Partial<Record<keyof WorldLocation, unknown>>;
  return typeof worldUid === "string" && worldUid !== "" && typeof folder === "string" && folder !== "";
}
