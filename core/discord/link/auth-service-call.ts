/** One request to the Discord auth service. Its bodies hold codes and tokens, so nothing here is logged. */
import { json } from "node:stream/consumers";

import { isMapping, isOneOf } from "../../../common/unknown-values.ts";
import { getCurrentAccessToken } from "../../account/access-token.ts";
import { type Endpoint, hostedStream, resolveEndpoint } from "../../base/hosted-call.ts";
import type { Environment } from "../../base/public-config.ts";

export const DISCORD_AUTH_ENDPOINT_ENV_VAR = "HALVEK_DISCORD_AUTH_URL";
const DEFAULT_TIMEOUT_MS = 20_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

/**
 * `error` carries a code from the caller's own set. The kinds without a payload come from the call
 * layer, and `bad-response` also from a 200 whose body `parse` did not accept.
 */
export type AuthServiceAnswer<Value, Code> =
  | { readonly kind: "ok"; readonly value: Value }
  | { readonly kind: "not-configured" | "signed-out" | "unreachable" | "bad-response" }
  | { readonly kind: "error"; readonly code: Code; readonly retryAfterSeconds?: number };

export interface AuthServiceOptions {
  readonly env?: Environment;
  readonly accessToken?: () => Promise<string | null>;
  readonly timeoutMs?: number;
}

/** The codes that a family of routes knows, and the one that a status implies when the body names none of them. */
export interface ErrorCodes<Code> {
  readonly known: readonly Code[];
  readonly statusFallback: (status: number) => Code;
}

/**
 * `URL.parse` gives null where the constructor would throw, so unset or malformed text goes on to
 * `resolveEndpoint` for its verdict. An address with a user name or password in it is refused
 * here.
 */
export function resolveDiscordAuthEndpoint(env: Environment = process.env): Endpoint {
  const raw = env[DISCORD_AUTH_ENDPOINT_ENV_VAR];
  const url = URL.parse(raw?.trim() ?? "");
  return url?.username || url?.password ? { ok: false, reason: "invalid" } : resolveEndpoint(raw);
}

/**
 * `parse` answers null for a body it does not accept, so null can never be a successful value. A
 * body that is not JSON becomes undefined and is not parsed at all.
 */
export async function callAuthService<Value, Code>(
  request: { method: "GET" | "POST" | "DELETE"; path: string; json: object | undefined },
  parse: (body: unknown) => Value | null,
  codes: ErrorCodes<Code>,
  { env, accessToken = getCurrentAccessToken, timeoutMs = DEFAULT_TIMEOUT_MS }: AuthServiceOptions = {},
): Promise<AuthServiceAnswer<Value, Code>> {
  const outcome = await hostedStream(
    {
      ...request,
      endpoint: resolveDiscordAuthEndpoint(env),
      bearer: accessToken,
      headers: { accept: "application/json" },
      deadlineMs: timeoutMs,
      maxBytes: MAX_ANSWER_BYTES,
    },
    async (chunks) => ({ body: await json(chunks).catch(() => undefined) }),
  );
  if (outcome.kind === "refused") return refusal(outcome.status, outcome.body, codes);
  if (outcome.kind !== "answered") return { kind: outcome.kind };
  const { body } = outcome.value;
  // An answered status other than 200 is a refusal, 204 included. Its body may be undefined, and
  // then the code comes from the status alone.
  if (outcome.status !== 200) return refusal(outcome.status, body, codes);
  const value = body === undefined ? null : parse(body);
  return value === null ? { kind: "bad-response" } : { kind: "ok", value };
}

function refusal<Code>(
  status: number,
  body: unknown,
  codes: ErrorCodes<Code>,
): AuthServiceAnswer<never, Code> {
  const said: Record<string, unknown> = isMapping(body) ? body : {};
  const { error, retryAfterSeconds: seconds } = said;
  // A wait is rounded up to whole seconds and capped at an hour: 0.2 becomes 1 and 7200 becomes
  // 3600. For zero, a negative number or text the field is left out.
  const asksToWait = typeof seconds === "number" && Number.isFinite(seconds) && seconds > 0;
  return {
    kind: "error",
    code: isOneOf(codes.known, error) ? error : codes.statusFallback(status),
    ...(asksToWait && { retryAfterSeconds: Math.min(3600, Math.ceil(seconds)) }),
  };
}
