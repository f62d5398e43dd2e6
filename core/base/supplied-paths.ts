/**
 * The page says what it wants and never where. A place outside the open world it may name only after the core has
 * supplied it: because the person chose it in a dialog, dropped it on the window, or has it in the list of worlds.
 */
import { dirname, isAbsolute, resolve } from "node:path";

import type { Dialogs } from "../../runtime/index.ts";

const supplied = new Set<string>();

/** Call it with what is about to be told to the page. */
export function supplyPath<Path extends string | null>(path: Path): Path {
  if (path !== null) supplied.add(resolve(path));
  return path;
}

/** The page tells the person where something was saved, and shows it there. */
export function supplyingSavePlaces(dialogs: Dialogs): Dialogs {
  return {
    ...dialogs,
    showSave: async (options, attachedTo) => supplyPath(await dialogs.showSave(options, attachedTo)),
  };
}

/** True also below a folder that was supplied. */
export function wasSupplied(path: unknown): path is string {
  if (typeof path !== "string" || !isAbsolute(path)) return false;
  for (let place = resolve(path); ; place = dirname(place)) {
    if (supplied.has(place)) return true;
    if (place === dirname(place)) return false;
  }
}
