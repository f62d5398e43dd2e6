/*
 * Strips a body down to what a spoiler threshold shows, and tells whether that hides anything.
 */
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { stripSpoilerBlocks, type SpoilerThreshold } from "../store/rules/spoilers.ts";

/** A document's text without the passages above the threshold. */
export function shownBody({ body }: Pick<LoadedEntry, "body">, threshold: SpoilerThreshold): string {
  return stripSpoilerBlocks(body, threshold);
}

export function hidesPassages(document: Pick<LoadedEntry, "body">, threshold: SpoilerThreshold): boolean {
  // The cheap search spares most bodies from being stripped twice.
  return document.body.includes("[spoiler:") && shownBody(document, threshold) !== shownBody(document, "all");
}
