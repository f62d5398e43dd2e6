/** Reads a whole text, a passage at a time, telling each call the names that earlier ones found. */
import { addUsage, NO_USAGE, type UsageStats } from "../../../common/ai/ai-call.ts";
import type {
  CandidateType,
  ExtractionErrorKind,
  ExtractionRequest,
  ExtractionResult,
  FactSupport,
  ProposedEntity,
} from "../../../common/ai/proposals/extraction.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { type ChunkPlan, type ChunkPlanSetting, planPassages } from "./passage-planner.ts";

export interface Excerpt {
  quote: string;
  /** Of its passage, from 0. */
  chunkIndex: number;
}

export interface FoundFact {
  fieldId: string;
  value: string;
  support: FactSupport;
  /**
   * Empty when the model gave no quote; one at most until consolidation merges several mentions.
   */
  excerpts: Excerpt[];
}

/** One entity, as one passage tells of it. */
export interface Discovery {
  typeId: string;
  name: string;
  aliases: string[];
  facts: FoundFact[];
  excerpts: Excerpt[];
  chunkIndex: number;
  reasoning?: string;
}

export interface PassageFailure {
  chunkIndex: number;
  kind: ExtractionErrorKind;
  message: string;
}

export interface ExtractionRun {
  /**
   * In the order of the passages. An entity that three passages tell of is here three times;
   * consolidation joins them.
   */
  discoveries: Discovery[];
  plan: ChunkPlan;
  /**
   * Passages that were not reached are not listed, so a short list does not mean that the whole
   * text was read.
   */
  failures: PassageFailure[];
  usage: UsageStats;
  /**
   * True after a stop or a leave. A run that ended for want of a sign-in has false here and a
   * "no-key" failure instead.
   */
  cancelled: boolean;
}

export interface Extractor {
  extract(request: ExtractionRequest): Promise<ExtractionResult>;
}

export interface RunProgress {
  /**
   * Counts failed passages too.
   */
  completedChunks: number;
  totalChunks: number;
}

export interface RunOptions {
  chunkPlan?: ChunkPlanSetting | undefined;
  /** Heeded between passages: an answer that was asked for is waited for and kept. */
  signal?: { readonly aborted: boolean } | undefined;
  /** Heeded at once: the service may never answer. */
  leaving?: AbortSignal | undefined;
  onProgress?: ((progress: RunProgress) => void) | undefined;
}

/**
 * Bounds the list of names that goes along with a request, however long the text is.
 */
const MAX_KNOWN_NAMES = 120;

/** A passage that fails ends nothing, unless nobody is signed in. */
export async function runDocumentExtraction(
  text: string,
  candidateTypes: readonly CandidateType[],
  extractor: Extractor,
  { chunkPlan, signal, leaving, onProgress }: RunOptions = {},
): Promise<ExtractionRun> {
  const plan = planPassages(text, chunkPlan);
  const total = plan.chunks.length;
  const run: ExtractionRun = { discoveries: [], plan, failures: [], usage: NO_USAGE, cancelled: false };
  let knownNames: readonly string[] = [];
  for (const { index, text: passage } of plan.chunks) {
    // Checked before a passage is asked for, so a signal that is already aborted at the start
    // costs no call.
    if (signal?.aborted) return { ...run, cancelled: true };
    // The model is told positions from 1, while chunkIndex counts from 0. The names are left out
    // until some are found.
    const asked = ask(extractor, {
      text: passage,
      candidateTypes,
      chunkPosition: { index: index + 1, total },
      ...(knownNames.length > 0 && { knownNames }),
      ...(total > 1 && { sharedContext: true }),
    });
    const answer = await unlessLeft(asked, leaving);
    // The abandoned passage is in neither discoveries nor failures, and no progress is reported
    // for it.
    if (!answer) return { ...run, cancelled: true };
    if (answer.ok) {
      run.usage = addUsage(run.usage, answer.usage);
      run.discoveries.push(...answer.entities.map((entity) => discoveryFromEntity(entity, index)));
      knownNames = withNamesOf(answer.entities, knownNames);
    } else run.failures.push({ chunkIndex: index, ...answer.error });
    // Comes before the break, so that the passage that ends the run is counted: "no-key" on the
    // first of 3 reports 1 of 3.
    onProgress?.({ completedChunks: index + 1, totalChunks: total });
    // Without a sign-in the remaining passages would fail in the same way. Failures of another
    // kind let the loop go on.
    if (!answer.ok && answer.error.kind === "no-key") break;
  }
  return run;
}

/** Null once nobody waits for it any more. */
export function unlessLeft<Answer>(answer: Promise<Answer>, leaving?: AbortSignal): Promise<Answer | null> {
  if (!leaving) return answer;
  const left = new Promise<null>((leave) => {
    // An abort that has already happened sends no further event, so the listener alone would wait
    // for ever.
    if (leaving.aborted) leave(null);
    leaving.addEventListener("abort", () => leave(null), { once: true });
  });
  // The race does not cancel the call. An answer that comes after leaving is ignored.
  return Promise.race([answer, left]);
}

async function ask(extractor: Extractor, request: ExtractionRequest): Promise<ExtractionResult> {
  try {
    // The await is needed: without it a rejected promise would pass by the catch and end the whole
    // run.
    return await extractor.extract(request);
  } catch (error) {
    return { ok: false, error: { kind: "broker-failed", message: messageOf(error) } };
  }
}

/** The newest first, so that the cut drops those least likely to come again. */
function withNamesOf(entities: readonly ProposedEntity[], known: readonly string[]): string[] {
  const names = [...known];
  const seen = new Set(known.map((name) => name.toLowerCase()));
  for (const name of entities.flatMap((entity) => [entity.name, ...entity.aliases])) {
    // Case does not count, and a known name keeps its place. "Oda" with the alias "the Key" gives
    // ["the Key", "Oda"], as later names go in front.
    if (!seen.has(name.toLowerCase())) names.unshift(name);
    seen.add(name.toLowerCase());
  }
  return names.slice(0, MAX_KNOWN_NAMES);
}

function discoveryFromEntity(entity: ProposedEntity, chunkIndex: number): Discovery {
  const { type, name, aliases, fields, reasoning } = entity;
  // A missing or empty quote gives no excerpt, so it cannot count as evidence later.
  const excerptsOf = (quote: string | undefined): Excerpt[] => (quote ? [{ quote, chunkIndex }] : []);
  const facts = entity.facts.map(({ field, value, support, quote }): FoundFact => ({
    fieldId: field,
    value,
    support,
    excerpts: excerptsOf(quote),
  }));
  // Plain field values come without support or quote, so they start as "unverified". They are used
  // just when the entity has no facts.
  const unquoted = Object.entries(fields).map(([fieldId, value]): FoundFact => ({
    fieldId,
    value,
    support: "unverified",
    excerpts: [],
  }));
  return {
    typeId: type,
    name,
    aliases,
    facts: facts.length > 0 ? facts : unquoted,
    excerpts: excerptsOf(entity.quote),
    chunkIndex,
    ...(reasoning && { reasoning }),
  };
}
