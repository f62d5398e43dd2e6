/**
 * For a flow that writes a copy of something outside the open world, and is to stop with an error when the place lies in
 * it. No flow asks here yet: exports ask `export-destination.ts`, which also refuses a folder that holds the world.
 */
import path from "node:path";

import { isSameOrInside } from "../base/folder-relations.ts";
import { realPlaceOf } from "../disk/real-place.ts";

export const INSIDE_WORLD_MESSAGE =
  "That location is inside the world you have open, so saving there could overwrite your own entries. Nothing was written. Please choose a folder outside this world (for example your Documents or Desktop folder) and try again.";

export class DestinationInsideWorldError extends Error {
  override name = "DestinationInsideWorldError";

  constructor() {
    super(INSIDE_WORLD_MESSAGE);
  }
}

export function assertOutsideWorld(worldRoot: string, destination: string): void {
  if (isInsideOrEqual(worldRoot, destination)) throw new DestinationInsideWorldError();
}

export function isInsideOrEqual(root: string, candidate: string): boolean {
  return isSameOrInside(resolveReal(candidate), resolveReal(root));
}

/** Where a write to the path will end up: links are followed as far as the path exists, and ".." after them. */
export function resolveReal(place: string): string {
  const absolute = path.isAbsolute(place) ? place : path.resolve(place);
  return realPlaceOf(absolute) ?? absolute;
}
