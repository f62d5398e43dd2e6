/** Reads a transcript's summary points. Their ids are ours, and their quotes are the transcript's. */
import { type FactSupport, SUPPORT_RANK } from "../../../common/ai/proposals/extraction.ts";
import type {
  MergedSummaryPoint,
  PassageAnalysis,
  PassageRequest,
  ReduceRequest,
  SessionSummary,
  SessionSummaryPoint,
} from "../../../common/ai/proposals/session-analysis.ts";
import { isMapping, isText, listOrNone } from "../../../common/unknown-values.ts";
import { parseProposedEntities } from "./extraction-answer.ts";
import {
  decodeObject,
  keepUpTo,
  type Reading,
  sameIgnoringCase,
} from "../../../common/ai/proposals/model-json.ts";
import {
  collapseWhiteSpace,
  normaliseForSourceMatch,
  type QuoteEvidence,
  verifyQuote,
} from "./source-grounding.ts";

/**
 * The limit on merge input in the session analysis is reckoned from this twelve, so raising it
 * here calls for a look there.
 */
const MAX_SUMMARY_POINTS_PER_PASSAGE = 12;
const MAX_QUOTES_PER_POINT = 4;
const MAX_POINT_TEXT_CHARS = 600;
const MAX_REDUCE_POINTS = 40;

/**
 * One of the two arrays is enough. A missing one counts as empty, so small talk without points can
 * still give entities and the other way round.
 */
export function parsePassageResponse(answer: string, request: PassageRequest): Reading<PassageAnalysis> {
  const decoded = decodeObject(answer);
  if (!decoded.ok) return decoded;
  const { summary, proposedEntities } = decoded.value;
  if (!Array.isArray(summary) && !Array.isArray(proposedEntities)) {
    return { ok: false, reason: 'Model response had neither a "summary" nor a "proposedEntities" array.' };
  }
  return {
    ok: true,
    mode: "passage",
    summary: parseSummaryPoints(summary, request),
    entities: parseProposedEntities(proposedEntities, request),
  };
}

function parseSummaryPoints(
  list: unknown,
  { text: source, chunkPosition }: PassageRequest,
): SessionSummaryPoint[] {
  // Computed once, because verifyQuote needs it for every quote of every point.
  const normalised = normaliseForSourceMatch(source);
  const readQuote = (claimed: unknown, kept: readonly QuoteEvidence[]) => {
    const evidence = verifyQuote(isText(claimed) ? claimed : "", undefined, source, normalised);
    // Compares the quote as found in the source and not as claimed, since two differently worded
    // claims can lead to the same sentence.
    const isNew = !kept.some(({ quote }) => sameIgnoringCase(quote, evidence.quote));
    return evidence.support !== "unverified" && isNew ? evidence : undefined;
  };
  return keepUpTo<SessionSummaryPoint>(MAX_SUMMARY_POINTS_PER_PASSAGE, list, (item, kept) => {
    // A bare string is taken as a point with text but no quotes.
    const point: Record<string, unknown> = isMapping(item) ? item : { text: item };
    const text = cleanPointText(point["text"]);
    if (text === "" || kept.some((one) => sameIgnoringCase(one.text, text))) return undefined;
    // Quotes that fail are dropped, but their point stays. Its support is that of its best quote,
    // so "inferred" and "stated" give "stated", and no quotes give "unverified".
    const quotes = keepUpTo(MAX_QUOTES_PER_POINT, point["quotes"], readQuote);
    // Numbered by what is kept, so dropped items leave no gaps. The passage number keeps ids from
    // different passages apart when they are merged; a request without a position counts as
    // passage 1.
    return {
      pointId: `p${chunkPosition?.index ?? 1}.${kept.length + 1}`,
      text,
      quotes: quotes.map(({ quote }) => quote),
      support: quotes.reduce<FactSupport>(
        (best, { support }) => (SUPPORT_RANK[support] > SUPPORT_RANK[best] ? support : best),
        "unverified",
      ),
    };
  });
}

/**
 * Stricter than the passage reader: items must be objects, and each must cite at least one id from
 * the request.
 */
export function parseReduceResponse(answer: string, { points }: ReduceRequest): Reading<SessionSummary> {
  const decoded = decodeObject(answer);
  if (!decoded.ok) return decoded;
  const list = decoded.value["summary"];
  if (!Array.isArray(list)) return { ok: false, reason: 'Model response had no "summary" array.' };
  const known = new Set(points.map(({ pointId }) => pointId));
  const summary = keepUpTo<MergedSummaryPoint>(MAX_REDUCE_POINTS, list, (item, kept) => {
    if (!isMapping(item)) return undefined;
    const text = cleanPointText(item["text"]);
    const cited = listOrNone(item["mergedFrom"])
      .filter(isText)
      .map((id) => id.trim());
    // The set removes repeated ids and keeps the order of first mention. Unknown ids are dropped
    // without losing the point as long as one known id remains.
    const mergedFrom = [...new Set(cited)].filter((id) => known.has(id));
    // A point that cites none rests on no passage.
    return text === "" || mergedFrom.length === 0
      ? undefined
      : { pointId: `s${kept.length + 1}`, text, mergedFrom };
  });
  return { ok: true, mode: "reduce", summary };
}

/**
 * White space is collapsed before measuring, so padding does not use up the limit. The ellipsis
 * counts towards it: 700 characters become 599 plus one, exactly 600. Something that is not a text
 * gives an empty string, which both readers drop.
 */
function cleanPointText(value: unknown): string {
  const text = isText(value) ? collapseWhiteSpace(value) : "";
  return text.length > MAX_POINT_TEXT_CHARS ? `${text.slice(0, MAX_POINT_TEXT_CHARS - 1)}…` : text;
}
