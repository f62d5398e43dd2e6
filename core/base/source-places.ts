/** Turns the places of a stack, which lie in the bundles, into places in our own files. */
import { readFileSync } from "node:fs";
import { SourceMap, type SourceMapPayload } from "node:module";
import { basename, join } from "node:path";

/** Only these names are ever read from the build, whatever a page prints. */
const BUNDLE_PLACE = /[^\s(]*?(?:[\\/](core)[\\/]|\.localhost\/((?:chunks\/)?))([\w-]+\.c?js):(\d+):(\d+)/g;

/** The maps are large, so one is read only for a text that names its bundle, and let go afterwards. */
export function inSourcePlaces(text: string, buildFolder: string): string {
  if (!/js:\d/.test(text)) return text;
  const maps = new Map<string, SourceMap | null>();
  return text
    .slice(0, LONGEST_TEXT)
    .replace(BUNDLE_PLACE, (place, core?: string, chunks = "", name = "", line = "", column = "") => {
      const file = join(buildFolder, core ?? `ui/${chunks}`, `${name}.map`);
      if (!maps.has(file)) maps.set(file, readMap(file));
      const found = maps.get(file)?.findEntry(Number(line) - 1, Number(column) - 1);
      // The name alone: the log takes a longer path for somebody's secret.
      return found && "originalSource" in found
        ? `${basename(found.originalSource)}:${found.originalLine + 1}`
        : place;
    });
}

/** Far more than a line of the log keeps. */
const LONGEST_TEXT = 4000;

function readMap(file: string): SourceMap | null {
  try {
    return new SourceMap(JSON.parse(readFileSync(file, "utf8")) as SourceMapPayload);
  } catch {
    return null;
  }
}
