/** Who still shows a picture or sound of the world. Besides entries, maps, games and covers of packs do, by its path. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { SESSIONS_DIRNAME } from "../../../common/campaign/proving-ground/session.ts";
import { isMapDrawingPath, MAPS_FOLDER } from "../../../common/maps/map-paths.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { giveWay } from "../../base/quick-work.ts";
import { readEntryFile, readEntryFiles } from "../../disk/world-file-access.ts";
import { WORLD_DIRNAME } from "../../formats/world-identity-file.ts";
import { AUTHOR_MARKER_FILES, PACKS_FOLDER } from "./authoring-removal.ts";

export interface MediaUsers {
  drawings: string[];
  /** Campaigns, play-tests and the manifests of packs that are authored here. */
  others: string[];
  /** False when a folder could not be listed: then nothing is proved unused. */
  isComplete: boolean;
}

export async function listMediaUsers(root: string): Promise<MediaUsers> {
  let isComplete = true;
  async function filesIn(folder: string): Promise<string[]> {
    const names = await readdir(join(root, folder)).catch((error: unknown) => {
      isComplete &&= isNothingThere(error);
      return [];
    });
    return names.map((name) => `${folder}/${name}`);
  }
  const drawings = (await filesIn(MAPS_FOLDER.slice(0, -1))).filter(isMapDrawingPath);
  const campaigns = await inPortions(await filesIn(".halvek"), (world) => filesIn(`${world}/campaigns`));
  const playTests = await filesIn(`${WORLD_DIRNAME}/${SESSIONS_DIRNAME}`);
  const packs = await inPortions(await filesIn(PACKS_FOLDER), (pack) => filesIn(`${pack}/_config`));
  const others = [...campaigns.flat(), ...playTests, ...packs.flat(), ...AUTHOR_MARKER_FILES];
  return { drawings, others: others.filter((path) => /\.(?:json|yaml)$/.test(path)), isComplete };
}

/** With its paths in one piece: YAML breaks a long one at its blanks, and doubles an apostrophe in quotes. */
const withWholePaths = (file: string, text: string | null): string =>
  (file.endsWith(".yaml") ? text?.replaceAll(/\r?\n +/g, " ").replaceAll("''", "'") : text) ?? "";

/** What all of them say; null unless each could be read. */
export async function readMediaUsers(root: string): Promise<string[] | null> {
  const { drawings, others, isComplete } = await listMediaUsers(root);
  const texts = await inPortions([...drawings, ...others], async (file) =>
    withWholePaths(file, await readEntryFile(root, file)),
  ).catch(() => null);
  return isComplete ? texts : null;
}

/** How a drawing or a campaign may write a path. A drawing is XML, which spells one sign otherwise. */
export const spellingsOf = (path: string): string[] => [path, path.replaceAll("&", "&amp;")];

const FILES_IN_A_PORTION = 64;

/** Any mention in any of the texts counts. Unless every text could be read, nothing is proved unused. */
export async function findMentions<Media>(
  root: string,
  media: readonly Media[],
  files: readonly string[],
  namesOf: (one: Media) => string[],
): Promise<{ inUse: ReadonlySet<Media>; isComplete: boolean }> {
  let isComplete = true;
  const inUse = new Set<Media>();
  for (let first = 0; first < files.length; first += FILES_IN_A_PORTION) {
    const portion = files.slice(first, first + FILES_IN_A_PORTION);
    const texts = await readEntryFiles(root, portion).catch(() => null);
    if (!texts) isComplete = false;
    const text = texts?.map((one, index) => withWholePaths(portion[index]!, one)).join("\n") ?? "";
    for (const one of media) {
      if (!inUse.has(one) && namesOf(one).some((name) => text.includes(name))) inUse.add(one);
    }
    await giveWay();
  }
  return { inUse, isComplete };
}
