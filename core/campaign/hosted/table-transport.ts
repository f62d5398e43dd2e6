/**
 * One request to the campaign service, and the rule that makes one of three outcomes of whatever comes back.
 *
 * The sign-in is read at every attempt. A read that got no answer at all is sent once more, on a new connection; a
 * write never is, because the service may have acted on it.
 */
import { failureFrom, refusedWith, unreachable } from "../../../common/campaign/hosted/outcome-rule.ts";
import type { WireAnswer } from "../../../common/campaign/hosted/table-calls.ts";
import { type Exchange, shapeAnswer } from "../../../common/campaign/hosted/table-operations.ts";
import {
  CAMPAIGN_HTTP_PATHS,
  type TableRequest,
  type TableRoute,
} from "../../../common/campaign/hosted/table-routes.ts";
import { type AnswerHead, hostedBytes, resolveEndpoint } from "../../base/hosted-call.ts";
import { type AttemptEnd, type ExchangeObserver, observeAttempt } from "./exchange-observation.ts";
import { freshConnectionFetch, LONGEST_SILENCE_MS } from "./fresh-connection.ts";

type Fetch = (address: string, init: RequestInit) => Promise<Response>;

export interface WireConfig {
  /** Empty when no service is configured. */
  baseUrl: string;
  accessToken(): Promise<string | null>;
  fetch?: Fetch;
  /** For the second attempt. */
  freshFetch?: Fetch;
  observe?: ExchangeObserver | undefined;
}

export type Verdict<Value> =
  | { result: "ok"; value: Value }
  | { result: "unreadable" | "body-lost"; bodyParseFailed?: true };

/** Judges a 2xx answer. `body` is null when it did not all arrive. */
export type Judge<Value> = (body: Buffer | null, head: AnswerHead) => Verdict<Value>;

export interface TableTransport {
  send<Value>(request: TableRequest, judge: Judge<Value>): Promise<WireAnswer<Value>>;
  exchange: Exchange;
}

const NO_CONNECTION = "Tavro could not reach the session service.";

const FAULTS = {
  unreadable: "The session service answered with something Tavro could not read.",
  "body-lost": "The session service stopped mid-answer.",
};

/** A computer that changes networks leaves a call hanging, and the stage and the postbox wait behind it. */
const ANSWER_LIMIT_MS = 30_000;
/** These may take long on a thin line. What ends a dead one is silence, and the deadline only bounds a hostile one. */
const CARRY_FILES = (
  ["stage", "media", "mediaUploadChunk", "mediaUploadFinish", "mediaBytes"] satisfies TableRoute[]
).map((route) => CAMPAIGN_HTTP_PATHS[route] as string);
const FILE_LIMIT_MS = 60 * 60_000;
/** In letters a millisecond. */
const THINNEST_LINE = 4;

/** Every press at the table waits behind a share, so one on a dead line is given up as soon as its size allows. */
function longestSilence(request: TableRequest): number {
  if (request.path !== CAMPAIGN_HTTP_PATHS.stage || request.method !== "POST") return LONGEST_SILENCE_MS;
  const { length } = JSON.stringify(request.body);
  return Math.min(LONGEST_SILENCE_MS, ANSWER_LIMIT_MS + length / THINNEST_LINE);
}

const MAX_ANSWER_BYTES = 1024 * 1024 * 1024;

export function tableTransport(config: WireConfig): TableTransport {
  const endpoint = resolveEndpoint(config.baseUrl);

  async function attempt<Value>(
    request: TableRequest,
    judge: Judge<Value>,
    number: 1 | 2,
  ): Promise<WireAnswer<Value>> {
    const report = observeAttempt(config.observe, request, number);
    const end = (how: AttemptEnd, answer: WireAnswer<Value>) => {
      report(how);
      return answer;
    };

    let token: string | null;
    try {
      token = await config.accessToken();
    } catch (thrown) {
      return end({ result: "token-failed", thrown }, unreachable("Tavro could not reach your account."));
    }
    if (!token) return end({ result: "no-token" }, refusedWith("unauthenticated"));
    if (!endpoint.ok) return unreachable(NO_CONNECTION);

    const connect: Fetch =
      number === 1 ? (config.fetch ?? fetch) : (config.freshFetch ?? config.fetch ?? freshConnectionFetch);
    let thrown: unknown;
    const outcome = await hostedBytes({
      endpoint,
      bearer: () => token,
      ...(request.method === "POST"
        ? { path: request.path, json: request.body }
        : {
            path: `${request.path}?${new URLSearchParams(request.query).toString()}`,
            headers: request.headers ?? {},
          }),
      ...(CARRY_FILES.includes(request.path)
        ? { deadlineMs: FILE_LIMIT_MS, silenceMs: longestSilence(request) }
        : { deadlineMs: ANSWER_LIMIT_MS }),
      idleMs: LONGEST_SILENCE_MS,
      maxBytes: MAX_ANSWER_BYTES,
      fetch: (address, init) =>
        connect(address, init).catch((error: unknown) => {
          thrown = error;
          throw error;
        }),
    });

    const status = "status" in outcome ? outcome.status : undefined;
    if (status === undefined) {
      if (request.method === "POST" || number === 2)
        return end({ result: "thrown", thrown }, unreachable(NO_CONNECTION));
      report({ result: "thrown", thrown, retrying: true });
      return attempt(request, judge, 2);
    }
    if (status >= 300) {
      const body = outcome.kind === "refused" ? outcome.body : undefined;
      const failure = failureFrom(status, body);
      const result = failure.outcome === "refused" ? "refused" : "non-settled";
      return end({ result, status, ...(body === undefined && { bodyParseFailed: true }) }, failure);
    }
    const verdict =
      outcome.kind === "answered"
        ? judge(outcome.value, outcome)
        : judge(null, { status, headers: new Headers() });
    if (verdict.result === "ok")
      return end({ result: "ok", status }, { outcome: "ok", value: verdict.value });
    const isUnknownForm = verdict.result === "unreadable" && !verdict.bodyParseFailed;
    const failure = { ...unreachable(FAULTS[verdict.result]), ...(isUnknownForm && { isUnknownForm }) };
    return end({ ...verdict, status }, failure);
  }

  return {
    send: (request, judge) => attempt(request, judge, 1),
    exchange: (request, shape) => attempt(request, (body) => judgeJson(body, shape), 1),
  };
}

function judgeJson<Value>(
  body: Buffer | null,
  shape: (answer: Record<string, unknown>) => Value | null,
): Verdict<Value> {
  let json: unknown;
  try {
    json = JSON.parse(body?.toString("utf8") ?? "");
  } catch {
    return { result: "unreadable", bodyParseFailed: true };
  }
  const value = shapeAnswer(json, shape);
  return value === null ? { result: "unreadable" } : { result: "ok", value };
}
