// Asked before an export writes to a place that the person chose. Inside the open world it could replace an entry, or load
// as a new one; a tree of files in a folder above the world could do the same.

import { realpath } from "node:fs/promises";
import path from "node:path";

import { codeOrMessage } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { isSameOrInside } from "../base/folder-relations.ts";
import { resolveReal } from "./outside-world.ts";

export const EXPORT_DESTINATION_REFUSAL = {
  folder:
    "Choose a folder outside this world. Exporting here could overwrite your world's own files. Nothing was written.",
  file: "Choose a location outside this world. Saving here could overwrite your world's own files. Nothing was written.",
} as const;

/** The sentence that refuses the one file, or the folder for a tree of files; null when it may be used. Never throws. */
export async function exportDestinationProblem(
  worldRoot: string,
  destination: unknown,
  shape: keyof typeof EXPORT_DESTINATION_REFUSAL,
): Promise<string | null> {
  if (typeof destination !== "string" || destination.trim() === "" || destination.includes("\0")) {
    return "No destination was chosen. Nothing was written.";
  }
  if (!path.isAbsolute(destination)) {
    return "The destination must be a full folder path. Nothing was written.";
  }
  let targets: string[];
  let worlds: string[];
  try {
    // As the system will go there, and as it was written: either may lead into the world.
    targets = [await placeOfWrite(destination), path.resolve(destination)];
    worlds = [await realpath(worldRoot), path.resolve(worldRoot)];
  } catch (error) {
    return `Tavro could not check that destination (${codeOrMessage(error)}). Nothing was written.`;
  }
  const isTooNear = (target: string, world: string): boolean =>
    isSameOrInside(target, world) || (shape === "folder" && isSameOrInside(world, target));
  const isRefused = targets.some((target) => worlds.some((world) => isTooNear(target, world)));
  return isRefused ? EXPORT_DESTINATION_REFUSAL[shape] : null;
}

/** For each file of a tree: a folder in the destination may be a link back into the world. Never throws. */
export async function outputFileProblem(worldRoot: string, file: string): Promise<string | null> {
  try {
    const isInside = isSameOrInside(await placeOfWrite(file), await realpath(worldRoot));
    return isInside ? EXPORT_DESTINATION_REFUSAL.folder : null;
  } catch (error) {
    return `Tavro could not check where ${path.basename(file)} would be written (${codeOrMessage(error)}).`;
  }
}

/** Where a write to the file will end up. Throws when that cannot be looked at. */
async function placeOfWrite(file: string): Promise<string> {
  await realpath(file).catch((error: unknown) => {
    if (!isNotFound(error)) throw error;
  });
  return resolveReal(file);
}
