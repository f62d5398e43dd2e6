/** What a planner amounts to: its counts, and the entries that its beats name. */
import { slugify } from "../../../common/new-ids.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { PlannerGraph, PlannerNode } from "../../store/rules/graphs/planner-graph.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { wasHidden } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, wikiLinkTarget, type WikiLink } from "../../store/rules/wiki-links.ts";

export interface LinkedEntry {
  id: string;
  label: string;
  exists: boolean;
}

export interface PlannerStats {
  beats: number;
  /** The beats from which the story can go more than one way. */
  branches: number;
  linked: LinkedEntry[];
  /** The beats that have become an entry. */
  committed: number;
}

export const beatTitle = ({ id, data }: PlannerNode): string => data.title.trim() || id;

export const referencedId = (reference: string): string => (wikiLinkTarget(reference) ?? reference).trim();

/** The links of its text, then its linked entries. */
export function beatLinks({ data }: PlannerNode, text = ""): WikiLink[] {
  const references = (data.entry_refs ?? []).map((reference) => ({ id: referencedId(reference) }));
  return [...extractWikiLinks(text), ...references].filter(({ id }) => id !== "");
}

/** Each entry once, as it was first mentioned. One that was hidden when it was removed is not unwritten, and not named. */
export function distinctLinks(
  links: readonly WikiLink[],
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): LinkedEntry[] {
  const found = new Map<string, LinkedEntry>();
  for (const { id, display } of links) {
    if (found.has(id)) continue;
    const row = findEntryById(entries, id);
    found.set(id, {
      id,
      label: (row ? row.entry.name : display) || id,
      exists: row !== undefined || wasHidden(id, threshold),
    });
  }
  return [...found.values()];
}

/** The entry that the beat has become: the one whose file name its title gives. */
export function committedEntry(
  beat: PlannerNode,
  entries: readonly LoadedEntry[],
  plannerId: string,
): LoadedEntry | undefined {
  const id = slugify(beatTitle(beat));
  return id === "" || id === plannerId ? undefined : findEntryById(entries, id);
}

export function plannerStats(
  { nodes, edges }: PlannerGraph,
  texts: ReadonlyMap<string, string>,
  entries: readonly LoadedEntry[],
  plannerId: string,
  threshold: SpoilerThreshold = "all",
): PlannerStats {
  const outgoing = new Map<string, number>();
  for (const { source } of edges) outgoing.set(source, (outgoing.get(source) ?? 0) + 1);
  const links = nodes.flatMap((beat) => beatLinks(beat, texts.get(beat.id)));
  return {
    beats: nodes.length,
    branches: [...outgoing.values()].filter((count) => count >= 2).length,
    linked: distinctLinks(links, entries, threshold),
    committed: nodes.filter((beat) => committedEntry(beat, entries, plannerId)).length,
  };
}
