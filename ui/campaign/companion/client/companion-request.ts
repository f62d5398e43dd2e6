/** One request of a browser to the campaign service. Nothing is repeated, and no sentence is taken from an answer. */
import { codeOf, isRuling, unreachable } from "../../../../common/campaign/hosted/outcome-rule.ts";
import type { Refused, Unreachable, WireAnswer } from "../../../../common/campaign/hosted/table-calls.ts";
import { shapeAnswer } from "../../../../common/campaign/hosted/table-operations.ts";
import type { TableRequest } from "../../../../common/campaign/hosted/table-routes.ts";
import { isFilledText, mappingOrEmpty } from "../../../../common/unknown-values.ts";

/**
 * What a request needs to know about its table. `accessToken` has two ways to give nothing: null
 * is reported as not signed in, a rejection as out of reach.
 */
export interface CompanionTableTarget {
  baseUrl: string;
  sessionUid: string;
  accessToken(): Promise<string | null>;
  /** The service did not believe a token that had not run out. */
  onTokenRefused?(): void;
  /**
   * Stands in for the global `fetch` when given.
   */
  fetch?: typeof fetch;
}

/**
 * Keyed by refusal code, except "session-not-live/expired": that key is put together in `refusal`
 * and is not passed on as a code.
 */
const REFUSAL_TEXTS = new Map([
  ["unauthenticated", "You are not signed in any more. Sign in again to rejoin the table."],
  ["not-authorised", "You are not at this table."],
  ["session-not-live", "This session has ended."],
  ["session-not-live/expired", "This session timed out."],
  ["already-here", "You are already at this table."],
  ["movement-disabled", "The GM has not opened the map for moving pieces."],
  ["nothing-staged", "The GM has not put a Scene on the table yet."],
  ["stale-controls", "The GM changed what is on the table. These controls are out of date."],
  ["not_implemented", "This part of playing together is not built yet."],
  ["malformed_request", "Tavro sent something this service could not read."],
]);

export function companionRefusalText(code: string): string {
  return (
    REFUSAL_TEXTS.get(code) ?? "Tavro’s sharing service refused, and did not say why in a way Tavro knows."
  );
}

/** `ending` says how a session that is no longer live came to its end. */
export type CompanionRefusal = Refused & { ending?: string };

/**
 * `refusal("session-not-live", "expired")` takes the sentence "This session timed out." but keeps
 * the code "session-not-live", so callers compare one code for both endings. An ending that is not
 * filled text is left out.
 */
export function refusal(code: string, ending?: unknown): CompanionRefusal {
  const timedOut = code === "session-not-live" && ending === "expired";
  const reason = companionRefusalText(timedOut ? `${code}/expired` : code);
  return { outcome: "refused", code, reason, ...(isFilledText(ending) && { ending }) };
}

export const OUT_OF_REACH = unreachable("Tavro could not reach its sharing service.");

/**
 * Only an answer that `isRuling` accepts becomes a refusal; the rest says nothing about the table
 * and counts as out of reach. The body may be undefined, as `jsonOf` gives it.
 */
export function failureOfStatus(status: number, body: unknown): CompanionRefusal | Unreachable {
  return isRuling(status, body) ? refusal(codeOf(body), mappingOrEmpty(body)["ending"]) : OUT_OF_REACH;
}

/** A phone that changes networks leaves a request hanging, and nothing else would be asked behind it. */
const ANSWER_LIMIT_MS = 15_000;

/** Answers the service's own answer when its status is 2xx. The limit covers the reading of the body too. */
export async function companionRequest(
  target: CompanionTableTarget,
  request: TableRequest,
  limitMs = ANSWER_LIMIT_MS,
): Promise<WireAnswer<Response>> {
  // Fetched before the time limit starts, so waiting for a renewal does not shorten the time for
  // the request.
  let token: string | null;
  try {
    token = await target.accessToken();
  } catch {
    // The token ran out and could not be renewed. That is no proof of being signed out, so it must
    // not read as "unauthenticated".
    return OUT_OF_REACH;
  }
  if (!token) return refusal("unauthenticated");
  try {
    // By the rules of URLs, a path that begins with a slash replaces any path in `baseUrl`.
    const address = new URL(request.path, target.baseUrl);
    const isRead = request.method === "GET";
    // The session goes into the address for every method; a request's own query is added for GET
    // alone, and other methods carry their data in the body.
    const query = { session: target.sessionUid, ...(isRead && request.query) };
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
    const answer = await (target.fetch ?? fetch)(address, {
      method: request.method,
      headers: {
        authorization: `Bearer ${token}`,
        ...(isRead ? request.headers : { "content-type": "application/json" }),
      },
      ...(!isRead && { body: JSON.stringify(request.body) }),
      cache: "no-store",
      signal: AbortSignal.timeout(limitMs),
    });
    if (answer.ok) return { outcome: "ok", value: answer };
    // The refused request is not sent again. The doubt makes the next one renew its token first.
    if (answer.status === 401) target.onTokenRefused?.();
    return failureOfStatus(answer.status, await jsonOf(answer));
  } catch {
    // Takes in a lost connection, the time limit and an address that cannot be built.
    return OUT_OF_REACH;
  }
}

/**
 * Undefined stands for a body that was not JSON or broke off; JSON itself has no such value, so
 * the two cannot be confused. A body can be read once only.
 */
export const jsonOf = (answer: Response): Promise<unknown> => answer.json().catch(() => undefined);

export async function companionExchange<Value>(
  target: CompanionTableTarget,
  request: TableRequest,
  shape: (answer: Record<string, unknown>) => Value | null,
): Promise<WireAnswer<Value>> {
  const answer = await companionRequest(target, request);
  if (answer.outcome !== "ok") return answer;
  const json = await jsonOf(answer.value);
  const value = shapeAnswer(json, shape);
  // Compared with null, so that a shaped value such as false or 0 still counts as an answer.
  if (value !== null) return { outcome: "ok", value };
  const failure = unreachable("Tavro’s sharing service answered with something Tavro could not read.");
  // `isUnknownForm` is set only when JSON did arrive and did not fit the shape; a body that could
  // not be parsed is a plain failure.
  return json === undefined ? failure : { ...failure, isUnknownForm: true };
}
