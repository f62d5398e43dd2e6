/** How the sign-in library reaches its service. By itself it would wait for ever, read without end and follow any redirect. */
import { ASK_AGAIN_LATER } from "../../common/campaign/hosted/outcome-rule.ts";
import { boundedAnswer } from "../base/bounded-answer.ts";

/** How long a person waits for an account operation before being told that the service is not answering. */
export const ANSWER_LIMIT_MS = 10_000;
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
/** Rows of a table can be the files of a world, a hundred at once. */
const TABLE_LIMIT_MS = 120_000;
const MAX_TABLE_BYTES = 500 * 1024 * 1024;
const GIVES_SESSION = /\/auth\/v1\/(token|signup|verify|factors\/[^/]+\/verify)$/;

export async function fetchFromService(
  input: string | URL | Request,
  init: RequestInit = {},
): Promise<Response> {
  const url = new URL(input instanceof Request ? input.url : input);
  const isTable = /\/rest\/v1\/(?!rpc\/|accounts$)/.test(url.pathname);
  const deadline = AbortSignal.timeout(isTable ? TABLE_LIMIT_MS : ANSWER_LIMIT_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, deadline]) : deadline;
  let response;
  try {
    const answer = await fetch(input, { ...init, signal, redirect: "error" });
    response = boundedAnswer(answer, isTable ? MAX_TABLE_BYTES : MAX_ANSWER_BYTES);
    if (response.ok && GIVES_SESSION.test(url.pathname)) response = await endingByOurClock(response);
  } catch {
    throw noAnswer();
  }
  const isRenewal = url.searchParams.get("grant_type") === "refresh_token";
  const asksWhoItIs = url.pathname.endsWith("/auth/v1/user") && (init.method ?? "GET") === "GET";
  if (!(isRenewal || asksWhoItIs) || !isHiccup(response)) return response;
  // Any other failure counts as the end of the session: the library drops it, or we take its person for signed out.
  void response.body?.cancel().catch(() => undefined);
  return new Response(null, { status: 503 });
}

/**
 * The service also tells when a token ends by its own clock, which the library would believe: on a computer whose clock is
 * ahead it would renew the token at every reading. Without that, it counts the token's time from now.
 */
async function endingByOurClock(response: Response): Promise<Response> {
  const dropEnd = (name: string, value: unknown) => (name === "expires_at" ? undefined : value);
  return Response.json(JSON.parse(await response.text(), dropEnd));
}

/** The library prints what its transport throws, and the true error can carry the request with its token. */
export function noAnswer(): Error {
  const error = new Error("no answer from the account service");
  error.name = "FetchError";
  error.stack = `${error.name}: ${error.message}`;
  return error;
}

/** A refusal that is no verdict on the session: too many requests, a fault, or the page of some proxy on the way. */
function isHiccup(response: Response): boolean {
  if (response.ok) return false;
  const isFromService = response.headers.get("content-type")?.includes("json") === true;
  return ASK_AGAIN_LATER.includes(response.status) || response.status >= 500 || !isFromService;
}

/** Rejects as an unanswered request once the limit has passed. The work itself goes on. */
export function withinAnswerLimit<Result>(work: PromiseLike<Result>): Promise<Result> {
  let timer: NodeJS.Timeout;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(noAnswer()), ANSWER_LIMIT_MS).unref();
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
