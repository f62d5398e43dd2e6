/** Analyses a passage of a session's transcript, or merges the passages' points into one summary. Writes nothing. */
import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type {
  PassageRequest,
  ReduceRequest,
  SessionAnalysisRequest,
  SessionAnalysisResult,
} from "../../../common/ai/proposals/session-analysis.ts";
import { hasTexts, isMapping } from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { isListOf, passageProblem } from "./extraction-request.ts";
import { stubExtractionResponse, stubQuote } from "./extraction-stub.ts";
import { askForProposal, proposalFailure, STUB_SUCCESS, stubFailure } from "./proposal-call.ts";
import { parsePassageResponse, parseReduceResponse } from "./session-answer.ts";
import {
  buildPassageUserMessage,
  buildReduceUserMessage,
  PASSAGE_SYSTEM_PROMPT,
  REDUCE_SYSTEM_PROMPT,
} from "./session-prompt.ts";

/**
 * A passage gets twice the room of a merge, since its answer holds entities with facts and quotes
 * as well as summary points.
 */
const SESSION_ANALYSIS_MAX_TOKENS = 8192;
const SESSION_REDUCE_MAX_TOKENS = 4096;
const SESSION_ANALYSIS_TIMEOUT_MS = 210_000;
/** Twelve points from each of eighty passages. */
const MAX_REDUCE_INPUT_POINTS = 960;

/**
 * What both kinds of call have in common. Each adds its own system prompt, user message and token
 * limit.
 */
const CALL = { operation: "session-analysis", timeoutMs: SESSION_ANALYSIS_TIMEOUT_MS } as const;

/**
 * Validates first, then chooses by mode and switch. A bad request is therefore refused in a
 * development build too, and neither stub reaches send.
 */
export async function dispatchSessionAnalysisCall(
  sent: unknown,
  send: SendMessage = sendMessage,
): Promise<SessionAnalysisResult> {
  const problem = validateSessionAnalysisRequest(sent);
  if (problem) return proposalFailure("bad-json", problem);
  // The cast adds no check of its own; it rests on the validation just above, so the two must stay
  // in this order.
  const request = sent as SessionAnalysisRequest;
  const isStubbed = testSwitchOn("DEVADIDOV_SESSION_ANALYSIS_STUB");
  // Both branches return, which leaves only the passage form of the request for the code below.
  if (request.mode === "reduce") return isStubbed ? stubSummary(request) : mergePoints(request, send);
  if (isStubbed) return stubPassage(request);
  // The key sharedContext is added only for a strict true. Any other value leaves it out, so the
  // client sees no such option.
  return askForProposal(
    send,
    {
      ...CALL,
      system: PASSAGE_SYSTEM_PROMPT,
      user: buildPassageUserMessage(request),
      maxTokens: SESSION_ANALYSIS_MAX_TOKENS,
      ...(request.sharedContext === true && { sharedContext: true }),
    },
    (answer) => parsePassageResponse(answer, request),
  );
}

async function mergePoints(request: ReduceRequest, send: SendMessage): Promise<SessionAnalysisResult> {
  // With nothing to merge the answer is known, so no tokens are spent. The model name is empty
  // because none was asked.
  if (request.points.length === 0)
    return { ok: true, mode: "reduce", summary: [], usage: NO_USAGE, model: "" };
  return askForProposal(
    send,
    {
      ...CALL,
      system: REDUCE_SYSTEM_PROMPT,
      user: buildReduceUserMessage(request),
      maxTokens: SESSION_REDUCE_MAX_TOKENS,
    },
    (answer) => parseReduceResponse(answer, request),
  );
}

/**
 * Returns the reason for a refusal, or undefined for a good request. Something that is not an
 * object goes to passageProblem as well, which words the refusal. An empty list of points passes
 * and is handled by mergePoints.
 */
function validateSessionAnalysisRequest(request: unknown): string | undefined {
  if (!isMapping(request) || request["mode"] === "passage") return passageProblem(request);
  if (request["mode"] !== "reduce") return "Unknown session-analysis mode.";
  const { points } = request;
  if (!Array.isArray(points)) return "A reduce request needs points.";
  // Counted before the points are looked at one by one, so an oversized list is turned down
  // without being walked. 960 points pass and 961 do not.
  if (points.length > MAX_REDUCE_INPUT_POINTS) return "Too many summary points to merge.";
  return isListOf(points, (point) => hasTexts(point, "pointId", "text"))
    ? undefined
    : "Each summary point needs a pointId and text.";
}

// ---- A development build with its switch on ------------------------------------------------------------------

function stubSummary({ points }: ReduceRequest): SessionAnalysisResult {
  // Looks for a point whose whole trimmed text is the failure word. Only the broker failure can be
  // brought about this way; "stub-bad-json" is treated as an ordinary point.
  const failure = stubFailure(
    points.map(({ text }) => text.trim()).find((text) => text === "stub-broker-failure"),
  );
  if (failure) return failure;
  // Cites every point given, in keeping with the rule that a merged point must name its sources.
  const all = {
    pointId: "s1",
    text: `Stubbed session summary of ${points.length} point(s).`,
    mergedFrom: points.map(({ pointId }) => pointId),
  };
  return { ...STUB_SUCCESS, mode: "reduce", summary: points.length === 0 ? [] : [all] };
}

function stubPassage(request: PassageRequest): SessionAnalysisResult {
  // The entities come from the extraction stub, so its failures come out here unchanged, before a
  // summary is made.
  const extraction = stubExtractionResponse(request);
  if (!extraction.ok) return extraction;
  const passage = request.chunkPosition?.index ?? 1;
  // Turns are parted by blank lines, and the limit of 1 keeps just the first.
  const [turn = ""] = request.text.split(/\n{2,}/, 1);
  // The lazy pattern stops at the first colon and space, so "Jo: We go: now." leaves "We go:
  // now.". A turn without a colon and space stays whole.
  const quote = stubQuote(turn.replace(/^.*?: /s, ""));
  const point = { pointId: `p${passage}.1`, text: `Stubbed summary of passage ${passage}.` };
  return {
    ...extraction,
    mode: "passage",
    summary: [{ ...point, quotes: quote ? [quote] : [], support: quote ? "stated" : "unverified" }],
  };
}
