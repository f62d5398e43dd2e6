import type { LoadedEntry } from "../store/loaded-entry.ts";
import { stripSpoilerBlocks, type SpoilerThreshold } from "../store/rules/spoilers.ts";
import { isScreenplay } from "./books.ts";

/** A document's text without the passages above the threshold. */
export function shownBody(
  document: Pick<LoadedEntry, "entry" | "body">,
  threshold: SpoilerThreshold,
): string {
  // In a screenplay, a hidden passage of one line is written behind a "!".
  const text = isScreenplay(document) ? document.body.replace(/^!(?=>\s*\[spoiler:)/gm, "") : document.body;
  return stripSpoilerBlocks(text, threshold);
}

export function hidesPassages(
  document: Pick<LoadedEntry, "entry" | "body">,
  threshold: SpoilerThreshold,
): boolean {
  return document.body.includes("[spoiler:") && shownBody(document, threshold) !== shownBody(document, "all");
}
