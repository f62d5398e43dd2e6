/**
 * Chooses the entries that bear on a question. Seeds come from the names in it, from family phrases, from years and,
 * failing all those, from its words; then they are widened by one step along links.
 */
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { giveWay } from "../../base/quick-work.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";
import { extractCandidateNames } from "./candidate-names.ts";
import { detectDateRange, eventsInDateRange } from "./dated-events.ts";
import { neighboursOf } from "./entry-links.ts";
import { kinAskedFor } from "./family-ties.ts";
import { searchByKeyword } from "./keyword-search.ts";
import { type AmbiguityMatch, detectAmbiguity, searchByName } from "./name-search.ts";
import { entriesNamedIn } from "./names-in-question.ts";
import { detectQuestionType } from "./question-kind.ts";

/** The most entries that reach one prompt. */
export const RETRIEVAL_CAP = 30;
const HITS_FOR_A_NAME = 5;
const KEYWORD_HITS = 100;
const NEIGHBOURS_IN_A_COMPARISON = 5;

export interface RetrievalOptions {
  cap?: number;
  /** In place of what the question's kind decides. There is never more than one step. */
  expansionHops?: number;
  calendar?: CalendarDefinition | undefined;
}

export interface RetrievalPlan {
  /** Seeds first. */
  entries: RetrievalEntry[];
  /** The characters whose family was walked. */
  expandedFrom: string[];
  detectedAmbiguity: AmbiguityMatch[] | null;
  /** Before the cap. */
  totalMatched: number;
  capped: boolean;
}

export async function planRetrieval(
  question: string,
  entries: readonly RetrievalEntry[],
  { cap = RETRIEVAL_CAP, expansionHops, calendar = GREGORIAN_DEFINITION }: RetrievalOptions = {},
): Promise<RetrievalPlan> {
  const gathered = new Set<RetrievalEntry>();
  const gather = (found: readonly RetrievalEntry[], most = Infinity) => {
    const full = gathered.size + most;
    for (const entry of found) {
      if (gathered.size < full) gathered.add(entry);
    }
  };
  const expandedFrom: string[] = [];
  const ambiguities: AmbiguityMatch[] = [];
  const plan = (): RetrievalPlan => ({
    entries: [...gathered].slice(0, cap),
    expandedFrom,
    detectedAmbiguity: ambiguities.length > 0 ? ambiguities : null,
    totalMatched: gathered.size,
    capped: gathered.size > cap,
  });

  const shape = detectQuestionType(question);
  if (shape.kind === "broad-scan") {
    gather(entries.filter(({ type }) => type === shape.targetType));
    return plan();
  }

  const noteAmbiguity = (name: string) => {
    const found = detectAmbiguity(entries, name);
    if (found && !ambiguities.some(({ candidates }) => candidates === found.candidates))
      ambiguities.push(found);
  };
  for (const candidate of extractCandidateNames(question)) {
    noteAmbiguity(candidate);
    gather(searchByName(entries, candidate, { limit: HITS_FOR_A_NAME }));
    // A pasted page may hold hundreds of names, and saves must go on meanwhile.
    await giveWay();
  }

  const named = entriesNamedIn(question, entries);
  named.otherScripts.forEach(noteAmbiguity);
  gather(named.entries);

  const kinOf = kinAskedFor(question, entries);
  if (kinOf) {
    for (const { id } of [...gathered].filter(({ type }) => type === "character")) {
      gather(kinOf(id));
      expandedFrom.push(id);
    }
  }

  const span = detectDateRange(question, calendar);
  if (span) gather(eventsInDateRange(entries, span.from, span.to, calendar));
  if (gathered.size === 0) {
    gather(searchByKeyword(entries, question, { limit: KEYWORD_HITS }));
  }

  const hops = expansionHops ?? (shape.kind === "single-fact" ? 0 : 1);
  if (hops > 0 && gathered.size > 0) {
    const most = shape.kind === "comparison" ? NEIGHBOURS_IN_A_COMPARISON : Infinity;
    for (const neighbours of neighboursOf([...gathered], entries)) gather(neighbours, most);
  }
  return plan();
}
