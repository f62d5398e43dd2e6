/** What a pack's writing rests on: its brief and its sources. */
import { entryFactsKey } from "../../../common/studio/registry.ts";
import type { WritingBrief, WritingSource, WritingState } from "../../../common/studio/writing.ts";

export type GroundingMode = "sources-only" | "general";

/**
 * Used both for the source list in the prompt and for the citations in a merged draft, so a source
 * reads the same in both. A blank author leaves the title alone, without a dangling "by".
 */
export const citationText = ({ title, author }: { title: string; author: string }): string =>
  author.trim() === "" ? title : `${title} by ${author}`;

/**
 * groundingRules lists whatever it is given and does not look at `on`, so switched-off sources
 * have to be removed beforehand.
 */
export const sourcesInUse = (sources: readonly WritingSource[]): WritingSource[] =>
  sources.filter(({ on }) => on);

/** General by default: with sources only, a pack that has none would pay for empty answers. */
export function groundingRules(sources: readonly WritingSource[], mode: GroundingMode = "general"): string {
  return [
    "Grounding rules for this pack:",
    "- Never contradict the pack's existing entries, and never add new facts about an entry in this pack that the sources below do not support.",
    mode === "sources-only"
      ? "- Write ONLY from the research sources below, the pack's brief and its existing entries. Where they do not cover something, leave it empty: reply with an empty value rather than filling it from general knowledge."
      : "- Draw first on the research sources below, the pack's brief and its existing entries; where they are silent you may use well-established general knowledge. Everything you write is an AI draft the author reviews.",
    sources.length === 0
      ? "This pack lists no research sources yet."
      : "Research sources for this pack. Keep what you write consistent with them, and never cite any other source:",
    ...sources.map(
      (source) => `- ${citationText(source)}${source.kind ? `, ${source.kind.toLowerCase()}` : ""}`,
    ),
  ].join("\n");
}

/**
 * Each level pairs a number with the words that ask for a matching length. detailBudget hands out
 * the number and packBriefText the words, so change the two together.
 */
const DETAILS = {
  Brief: { max: 1024, words: "Keep it short: only what matters most." },
  Standard: { max: 2048, words: "Give the main facts and a few telling details." },
  Thorough: { max: 4096, words: "Be thorough: cover all that the material supports, without padding." },
};

/**
 * The keys are the style values of a WritingBrief, which packBriefText uses directly for the
 * lookup.
 */
const STYLES = {
  "Field guide": "Write as a field guide: practical, observed, in the present tense.",
  "Naturalist's journal": "Write as a naturalist's journal: curious, precise, in the first person.",
  "Game-ready": "Write for a game master at the table: short, vivid, with something to act on.",
  Encyclopaedic: "Write as an encyclopaedia: even, exact, in the third person.",
};

/**
 * A brief without a detail level is treated as "Standard", which gives 2048.
 */
export const detailBudget = (detail: WritingBrief["detail"] = "Standard"): number => DETAILS[detail].max;

/**
 * Blank instructions drop their line altogether, so the model is not shown an empty brief.
 */
export function packBriefText({ instructions, style, detail }: WritingBrief): string {
  const own = instructions.trim();
  return [own && `The pack's brief: ${own}`, STYLES[style], DETAILS[detail].words].filter(Boolean).join("\n");
}

/**
 * The particular request comes first, then the pack's brief, then the grounding rules, parted by
 * blank lines. A blank request leaves no gap at the top.
 */
export function composeFieldInstruction(ask: string, brief: WritingBrief, grounding: string): string {
  return [ask.trim(), packBriefText(brief), grounding].filter(Boolean).join("\n\n");
}

export interface EntrySourceUse {
  source: WritingSource;
  /** Those whose accepted suggestions cited it. */
  fields: string[];
  /**
   * True when the entry's own citations name the source, false when only accepted suggestions do.
   */
  drafted: boolean;
}

/**
 * Gathers the sources behind one entry from two places, with one result per source however often
 * it was used.
 */
export function entrySourceCitations(writing: WritingState, type: string, id: string): EntrySourceUse[] {
  const uses = new Map<string, EntrySourceUse>();
  function noteUse(sourceId: string, field?: string): void {
    // A citation may outlive its source. An id that is no longer listed is passed over.
    const source = writing.sources.find((one) => one.id === sourceId);
    if (!source) return;
    // `drafted` is fixed when a source is first met. The entry's own citations must therefore be
    // walked before the proposals, or a source found in both would be marked as not drafted.
    const use = uses.get(sourceId) ?? { source, fields: [], drafted: field === undefined };
    if (field !== undefined && !use.fields.includes(field)) use.fields.push(field);
    uses.set(sourceId, use);
  }
  for (const sourceId of writing.citations[entryFactsKey({ type, id })] ?? []) noteUse(sourceId);
  for (const { status, entry_type, entry_id, sources, field } of writing.proposals) {
    // Pending and rejected proposals have not shaped the entry, so their sources do not count as
    // used.
    if (status !== "accepted" || entry_type !== type || entry_id !== id) continue;
    for (const sourceId of sources) noteUse(sourceId, field);
  }
  // A Map keeps insertion order, so sources cited by the entry itself come before those known only
  // from suggestions.
  return [...uses.values()];
}
