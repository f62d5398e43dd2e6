/** Reads a transcript for a summary and for entries worth suggesting. Nothing here writes to the world. */
import { describeBrokerFailure } from "../../../common/ai/ai-failures.ts";
import type {
  CandidateType,
  ExtractionErrorKind,
  ExtractionRequest,
  ExtractionResult,
} from "../../../common/ai/proposals/extraction.ts";
import type {
  SessionAnalysisRequest,
  SessionAnalysisResult,
  SessionSummaryPoint,
} from "../../../common/ai/proposals/session-analysis.ts";
import type { SessionTranscript, TranscriptSegment } from "../../../common/capture/transcript.ts";
import { type ConsolidatedEntity, consolidateDiscoveries } from "../../ai/extraction/consolidation.ts";
import {
  type Excerpt,
  runDocumentExtraction,
  type RunOptions,
  unlessLeft,
} from "../../ai/extraction/extraction-run.ts";
import { locateQuote, type QuoteMatch, renderTranscriptForAnalysis } from "./transcript-rendering.ts";

/**
 * One sentence for each way an analysis can fail, shown in place of any result. FailureKind is
 * taken from the keys, so a new kind cannot be added without its sentence.
 */
const FAILURE_SENTENCES = {
  "not-available":
    "Tavro AI isn’t available here, so the transcript was not analysed. It is still here to read.",
  "sign-in": "Sign in to your Tavro account to analyse a transcript.",
  busy: "Tavro AI can’t take more just now, so the transcript was not analysed. Try again later.",
  network: "Tavro AI couldn’t be reached. Check your connection, then try again.",
  timeout: "Tavro AI took too long to answer. Try again.",
  unreadable: "Tavro AI’s answer couldn’t be read. Try again.",
  failed: "The transcript couldn’t be analysed this time. Try again.",
};
type FailureKind = keyof typeof FAILURE_SENTENCES;

/**
 * A kind that is missing here ends as "failed" in classifyAnalysisFailure, which is why the record
 * may be partial.
 */
const FAILURE_KINDS: Partial<Record<ExtractionErrorKind, FailureKind>> = {
  "no-key": "sign-in",
  "rate-limit": "busy",
  network: "network",
  timeout: "timeout",
  "bad-json": "unreadable",
};

/**
 * Kept as text because an unconfigured broker is recognised below by its message, not by its kind.
 */
const NOT_CONFIGURED = describeBrokerFailure({ kind: "not-configured" }).message;

/**
 * The message is compared first and wins over the kind. Otherwise the table decides: "rate-limit"
 * becomes "busy", and an unlisted kind becomes "failed".
 */
function classifyAnalysisFailure({ kind, message }: { kind: ExtractionErrorKind; message: string }) {
  const failure = message === NOT_CONFIGURED ? "not-available" : (FAILURE_KINDS[kind] ?? "failed");
  return { kind: failure, sentence: FAILURE_SENTENCES[failure] };
}

export interface SummaryPoint {
  key: string;
  text: string;
  warning: string | null;
  /** Who said it is looked up when it is shown: a speaker may be renamed meanwhile. */
  saidIn: TranscriptSegment[];
}

/**
 * Test failure first: only when it is null do the other fields exist. locate is bound to the text
 * and passages of this one run, so it must not be given excerpts from another.
 */
export type AnalysisOutcome =
  | { failure: { kind: FailureKind; sentence: string } }
  | {
      failure: null;
      notes: string[];
      summary: SummaryPoint[];
      entities: ConsolidatedEntity[];
      locate: (excerpt: Excerpt) => QuoteMatch;
    };

type Propose = (request: SessionAnalysisRequest) => Promise<SessionAnalysisResult>;
/**
 * The passage number stays with the point because its quotes are later sought in that passage
 * alone.
 */
type PassagePoint = SessionSummaryPoint & { chunkIndex: number };

/** Null when it could not be done. */
async function combine(points: readonly PassagePoint[], propose: Propose) {
  // Only ids and texts are sent. Quotes and support stay behind and are found again through the
  // ids in mergedFrom.
  const answer = await propose({
    mode: "reduce",
    points: points.map(({ pointId, text }) => ({ pointId, text })),
  }).catch(() => null);
  // A rejected call, a refusal, an answer in another mode and an empty summary all count as not
  // done, and the caller then shows the uncombined points.
  return answer?.ok && answer.mode === "reduce" && answer.summary.length > 0 ? answer.summary : null;
}

export async function analyseTranscript(
  transcript: SessionTranscript,
  candidateTypes: readonly CandidateType[],
  propose: Propose,
  options: RunOptions,
): Promise<AnalysisOutcome> {
  // The rendering gets the same chunk plan as the extraction below, so that its paragraphs are cut
  // to fit the passages.
  const rendering = renderTranscriptForAnalysis(transcript, options.chunkPlan);
  const points: PassagePoint[] = [];
  let [asked, answered] = [0, 0];
  async function extract(request: ExtractionRequest): Promise<ExtractionResult> {
    // Taken before the wait, so numbers follow the order of the calls. They match the plan's
    // passages as long as the runner asks once for each passage, in plan order.
    const chunkIndex = asked++;
    const answer = await propose({ ...request, mode: "passage" });
    // Counts refusals too, but not a call that throws.
    answered += 1;
    if (!answer.ok) return answer;
    if (answer.mode !== "passage") return { ok: false, error: { kind: "bad-json", message: "" } };
    // The runner returns discoveries but no summary points, so these are gathered on the side.
    points.push(...answer.summary.map((point) => ({ ...point, chunkIndex })));
    return answer;
  }
  const { plan, failures, discoveries, cancelled } = await runDocumentExtraction(
    rendering.text,
    candidateTypes,
    { extract },
    options,
  );
  // A failure becomes the whole outcome only when no entry and no point was found. Otherwise it is
  // merely counted in the notes.
  if (failures[0] && discoveries.length + points.length === 0)
    return { failure: classifyAnalysisFailure(failures[0]) };

  // Points from passages 0, 0 and 2 make a set of two and are combined; points from a single
  // passage are left as they are.
  const needsCombining = !cancelled && new Set(points.map(({ chunkIndex }) => chunkIndex)).size > 1;
  const combined = needsCombining ? await unlessLeft(combine(points, propose), options.leaving) : null;
  const locate = (excerpt: Excerpt) => locateQuote(rendering, plan, excerpt);
  // Without a combined summary each point names itself as its only source, so both forms take the
  // same path.
  const summary = (combined ?? points.map((point) => ({ ...point, mergedFrom: [point.pointId] }))).map(
    ({ pointId, text, mergedFrom }) => {
      // An id that matches no point yields no source, and a point without sources gets the
      // warning.
      const sources = points.filter((point) => mergedFrom.includes(point.pointId));
      const matches = sources.flatMap(({ quotes, chunkIndex }) =>
        quotes.map((quote) => locate({ quote, chunkIndex })),
      );
      // Words that were said more than once are nobody's in particular.
      const cited = matches.flatMap(({ kind, readings }) => (kind === "exact" ? readings.flat() : []));
      // One source with support is enough to spare a merged point the warning.
      const isBacked = sources.some(({ support }) => support !== "unverified");
      return {
        key: pointId,
        text,
        warning: isBacked ? null : "Tavro found no words in the transcript that back this up.",
        saidIn: cited.map(({ segment }) => segment),
      };
    },
  );

  const figure = (count: number) => count.toLocaleString("en-GB");
  // The filter drops only false, so every condition must be a real boolean: a bare failures.length
  // of 0 would stay in the list.
  const notes = [
    plan.truncated &&
      `This transcript is very long, so Tavro read the first ${figure(plan.includedWords)} words of ${figure(plan.totalWords)}.`,
    answered < plan.chunks.length && `Tavro stopped after ${answered} of ${plan.chunks.length} passages.`,
    failures.length > 0 &&
      `${failures.length} of ${plan.chunks.length} passages couldn’t be read this time. Everything found in the others is below.`,
    needsCombining &&
      !combined &&
      "Tavro couldn’t combine the summary this time, so its points are shown passage by passage.",
  ].filter((note) => note !== false);
  return { failure: null, notes, summary, entities: consolidateDiscoveries(discoveries), locate };
}
