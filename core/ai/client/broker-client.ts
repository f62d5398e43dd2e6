/**
 * The one client of the hosted AI broker. It names an operation and never a model, keeps nothing between calls, logs
 * nothing and never throws.
 *
 * Each call first asks for a ticket. The broker runs an action at most once for a ticket, which is what makes it safe to
 * send the request a second time when the line breaks.
 */
import type { AiMessage, AiOperation, BrokerStatus, PictureShape } from "../../../common/ai/ai-call.ts";
import type { BrokerFailure } from "../../../common/ai/ai-failures.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { getCurrentAccessToken } from "../../account/access-token.ts";
import { AI_STUBS, testSwitch } from "../../base/development-switches.ts";
import { resolveEndpoint } from "../../base/hosted-call.ts";
import {
  BAD_RESPONSE,
  type BrokerAttempt,
  type BrokerOutcome,
  type BrokerPictureOutcome,
  parseBrokerFailure,
  parseBrokerSuccess,
  parsePictureSuccess,
} from "./broker-answers.ts";
import { type StreamListener, tellListener } from "./broker-event-stream.ts";
import { type BrokerLine, type BrokerReply, type BrokerRequest, requestOnce } from "./broker-request.ts";

const BROKER_AI_TICKET_PATH = "/ai/ticket";
const BROKER_AI_PATH = "/ai";
const BROKER_AI_PICTURE_PATH = "/ai/picture";
const BROKER_STATUS_PATH = "/status";
const PICTURE_OPERATION = "generate-picture";

const SHORT_TIMEOUT_MS = 30_000;
const DEFAULT_TIMEOUT_MS = 300_000;
/** The broker itself waits about 150 seconds for a picture. */
const PICTURE_TIMEOUT_MS = 200_000;
const MAX_PICTURE_ANSWER_BYTES = 48 * 1024 * 1024;

export interface BrokerCallOptions {
  /** Of each attempt, in place of the route's own. */
  timeoutMs?: number | undefined;
  getAccessToken?: (() => Promise<string | null> | string | null) | undefined;
  env?: Readonly<Record<string, string | undefined>> | undefined;
}

export interface TextCallOptions extends BrokerCallOptions {
  /** Giving one asks for a streamed answer. */
  onStreamEvent?: StreamListener | undefined;
}

export interface BrokerTextRequest {
  operation: AiOperation;
  system: string;
  messages: readonly AiMessage[];
  maxOutputTokens?: number | undefined;
  sharedContext?: boolean | undefined;
}

export function callBrokerAi(
  request: BrokerTextRequest,
  options: TextCallOptions = {},
): Promise<BrokerOutcome> {
  const { operation, system, messages, maxOutputTokens, sharedContext } = request;
  const { timeoutMs = DEFAULT_TIMEOUT_MS, onStreamEvent } = options;
  // Field by field: nothing else that a caller's records hold may leave the computer.
  const json = {
    operation,
    system: inWholeCharacters(system),
    messages: messages.map(({ role, content }) => ({ role, content: inWholeCharacters(content) })),
    ...(typeof maxOutputTokens === "number" && { maxOutputTokens }),
    ...(sharedContext === true && { sharedContext }),
  };
  return runAction(
    { path: BROKER_AI_PATH, json, timeoutMs, idleMs: DEFAULT_TIMEOUT_MS, onStreamEvent },
    options,
    (reply) => (reply.kind === "streamed" ? reply.attempt : attemptOf(reply, parseBrokerSuccess)),
  );
}

/** An excerpt can end within an emoji, and for half a character a strict reader of JSON refuses the whole request. */
const inWholeCharacters = (text: string): string => text.replace(/\p{Surrogate}/gu, "\ufffd");

/** The description and the shape are sent as they are given. */
export function callBrokerPicture(
  { prompt, shape }: { prompt: string; shape: PictureShape },
  options: BrokerCallOptions = {},
): Promise<BrokerPictureOutcome> {
  const { timeoutMs = PICTURE_TIMEOUT_MS } = options;
  return runAction(
    {
      path: BROKER_AI_PICTURE_PATH,
      json: { operation: PICTURE_OPERATION, prompt, shape },
      timeoutMs,
      idleMs: timeoutMs,
      timeoutCoversBody: true,
      maxBytes: MAX_PICTURE_ANSWER_BYTES,
    },
    options,
    (reply) => attemptOf(reply, parsePictureSuccess),
  );
}

/**
 * Walks the whole chain up to the account's standing, and runs no model. For canned answers nobody need be signed in, or
 * no screen would ask for one.
 */
export async function fetchBrokerStatus(options: BrokerCallOptions = {}): Promise<BrokerStatus> {
  if (AI_STUBS.some(testSwitch)) return { kind: "eligible" };
  const line = await openLine(options);
  if (line.kind !== "open") return line;
  const { timeoutMs = SHORT_TIMEOUT_MS } = options;
  const reply = await requestOnce(line, { path: BROKER_STATUS_PATH, timeoutMs, idleMs: SHORT_TIMEOUT_MS });
  if (reply.kind !== "replied") return { kind: "unreachable" };
  if (reply.status !== 200) return { kind: reply.status === 401 ? "signed-out" : "not-configured" };
  const { configured, aiEligible, reason } = isMapping(reply.body) ? reply.body : {};
  if (configured !== true) return BAD_RESPONSE;
  if (aiEligible === true) return { kind: "eligible" };
  const isKnownReason = reason === "account_not_active" || reason === "email_unverified";
  return aiEligible === false && isKnownReason ? { kind: "ineligible", reason } : BAD_RESPONSE;
}

/** The token is read once, so that a retry is the very same request. */
async function openLine({
  env = process.env,
  getAccessToken = getCurrentAccessToken,
}: BrokerCallOptions): Promise<BrokerLine | { kind: "not-configured" | "signed-out" | "unreachable" }> {
  const endpoint = resolveEndpoint(env["HALVEK_BROKER_URL"]);
  if (!endpoint.ok) return { kind: "not-configured" };
  try {
    const token = await getAccessToken();
    return token ? { kind: "open", endpoint, token } : { kind: "signed-out" };
  } catch {
    return { kind: "unreachable" };
  }
}

async function runAction<Outcome>(
  request: BrokerRequest & { json: { operation: string; [field: string]: unknown } },
  options: BrokerCallOptions,
  read: (reply: BrokerReply) => BrokerAttempt<Outcome | BrokerFailure>,
): Promise<Outcome | BrokerFailure> {
  const line = await openLine(options);
  if (line.kind !== "open") return line;
  const ticket = await obtainActionTicket(line, request.json.operation);
  if (ticket.kind !== "ticket" && ticket.kind !== "none") return ticket;

  const ticketed =
    ticket.kind === "ticket" ? { ...request, json: { ...request.json, ticket: ticket.value } } : request;
  let attempt = read(await requestOnce(line, ticketed));
  // Without a ticket the action might run twice, and after the deadline a retry would stretch the caller's limit.
  if (attempt.kind === "transport-failed" && ticket.kind === "ticket" && !attempt.timedOut) {
    tellListener(request.onStreamEvent, { type: "reset" });
    attempt = read(await requestOnce(line, ticketed));
  }
  return attempt.kind === "answered" ? attempt.outcome : { kind: "unreachable" };
}

/** `none`: a broker from before there were tickets. */
type TicketResult = { kind: "ticket"; value: string } | { kind: "none" } | BrokerFailure;

async function obtainActionTicket(line: BrokerLine, operation: string): Promise<TicketResult> {
  const reply = await requestOnce(line, {
    path: BROKER_AI_TICKET_PATH,
    json: { operation },
    timeoutMs: SHORT_TIMEOUT_MS,
    idleMs: SHORT_TIMEOUT_MS,
  });
  if (reply.kind !== "replied") return { kind: "unreachable" };
  if (reply.status === 404) return { kind: "none" };
  if (reply.status !== 200) return parseBrokerFailure(reply.body, reply.status);
  const { ok, ticket } = isMapping(reply.body) ? reply.body : {};
  return ok === true && isFilledText(ticket) ? { kind: "ticket", value: ticket } : BAD_RESPONSE;
}

function attemptOf<Outcome>(
  reply: BrokerReply,
  parseSuccess: (body: unknown) => Outcome,
): BrokerAttempt<Outcome | BrokerFailure> {
  if (reply.kind === "transport-failed") return reply;
  if (reply.kind === "streamed") return { kind: "answered", outcome: BAD_RESPONSE };
  const { status, body } = reply;
  return {
    kind: "answered",
    outcome: status === 200 ? parseSuccess(body) : parseBrokerFailure(body, status),
  };
}
