import type { FrontMatter } from "../../common/entries.ts";

/**
 * The fields in which the copy of an entry has to differ: a map gets a drawing of its own, for whoever draws on the copy
 * would change the original.
 */
export async function ownFilesOfCopy(type: string, entry: FrontMatter, copyId: string): Promise<FrontMatter> {
  return type === "map" ? (await import("./files/map-files.ts")).copyMapFiles(entry, copyId) : {};
}
