/*
 * Turns a pack's data into short texts for the screen: a word for its status, a line of facts, and
 * a complaint about its version.
 */
import { counted } from "../../../common/display-words.ts";
import type { PackStatus, PackSummary } from "../../../common/studio/registry.ts";
import { ARCHETYPE_OFFERS } from "./archetypes.ts";

export const PACK_STATUS_WORDS: Readonly<Record<PackStatus, string>> = {
  "in-progress": "In progress",
  "awaiting-review": "Awaiting review",
  finalised: "Finalised",
  exported: "Exported",
  archived: "Archived",
};

/**
 * Assets are left out of the count, and without a manifest the count stands alone.
 */
export function packFactsLine({ manifest, entry_ids: members }: PackSummary): string {
  const entries = counted(members.filter(({ type }) => type !== "asset").length, "entry", "entries");
  return manifest
    ? `${ARCHETYPE_OFFERS[manifest.pack_archetype].title} · ${manifest.pack_version} · ${entries}`
    : entries;
}

/**
 * Blanks around it are ignored: " 1.0.0 " passes, while 1.0 and 1.02.0 do not.
 */
export const versionProblem = (version: string): string | undefined =>
  /^(0|[1-9]\d*)(\.(0|[1-9]\d*)){2}$/.test(version.trim())
    ? undefined
    : "A version is three numbers, such as 1.0.0.";
