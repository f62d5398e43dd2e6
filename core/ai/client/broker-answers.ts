/** Reads what the broker answers. A streamed answer and one in a single piece are judged by these same rules. */
import { isPictureShape, type PictureShape } from "../../../common/ai/ai-call.ts";
import {
  type BrokerErrorCode,
  type BrokerFailure,
  KNOWN_ERROR_CODES,
} from "../../../common/ai/ai-failures.ts";
import { isFilledText, isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";

/**
 * Token counts of one answer. A count that is missing or unusable stands here as 0, so 0 does not
 * prove that nothing was used.
 */
export interface BrokerUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
}

export type BrokerOutcome =
  | { kind: "ok"; content: string; model: string; usage: BrokerUsage }
  | BrokerFailure;

/**
 * The bytes are decoded already and there is at least one of them.
 */
export type BrokerPictureOutcome =
  | { kind: "ok"; bytes: Uint8Array; format: "webp"; shape: PictureShape }
  | BrokerFailure;

/** How one request ended. Only a failure of the transport may be tried again. */
export type BrokerAttempt<Outcome = BrokerOutcome> =
  | { kind: "answered"; outcome: Outcome }
  | { kind: "transport-failed"; timedOut: boolean };

/**
 * Carries no detail: whatever is wrong with the form of an answer, the caller gets this same
 * value.
 */
export const BAD_RESPONSE = { kind: "bad-response" } as const;

/**
 * Strict about the content and the model, without which there is no answer, but lenient about the
 * usage.
 */
export function parseBrokerSuccess(body: unknown): BrokerOutcome {
  if (!isMapping(body) || body["ok"] !== true) return BAD_RESPONSE;
  const { content, model, usage } = body;
  if (!isText(content) || !isFilledText(model)) return BAD_RESPONSE;
  // A negative count, NaN or a number written as text becomes 0, so odd bookkeeping does not cost
  // the person the answer.
  const counter = (name: keyof BrokerUsage): number => {
    const value = isMapping(usage) ? usage[name] : 0;
    return isAmount(value) ? value : 0;
  };
  return {
    kind: "ok",
    content,
    model,
    usage: {
      inputTokens: counter("inputTokens"),
      outputTokens: counter("outputTokens"),
      cacheReadTokens: counter("cacheReadTokens"),
      cacheCreationTokens: counter("cacheCreationTokens"),
    },
  };
}

/**
 * Each check comes before the decoding, and an image that decodes to no bytes is a bad response
 * too.
 */
export function parsePictureSuccess(body: unknown): BrokerPictureOutcome {
  if (!isMapping(body) || body["ok"] !== true) return BAD_RESPONSE;
  const { image, format, shape } = body;
  if (!isText(image) || !isBase64(image) || format !== "webp" || !isPictureShape(shape)) return BAD_RESPONSE;
  const bytes = Buffer.from(image, "base64");
  return bytes.length === 0 ? BAD_RESPONSE : { kind: "ok", bytes, format, shape };
}

/** Node's decoder accepts any text, so the look comes first. */
function isBase64(text: string): boolean {
  // At most two closing signs are set aside: "QQ==" is judged by "QQ". An equals sign elsewhere
  // fails, as do "-" and "_" of the URL alphabet, which Node would decode.
  const padding = text.endsWith("==") ? 2 : Number(text.endsWith("="));
  return !/[^A-Za-z0-9+/]/.test(text.slice(0, text.length - padding));
}

/**
 * A known code in the body wins over the status. A body that is no mapping, such as a proxy's HTML
 * page, leaves the status alone to decide.
 */
export function parseBrokerFailure(body: unknown, status: number): BrokerFailure {
  const { error, retryAfterSeconds: wait } = isMapping(body) ? body : {};
  // The wait is rounded to whole seconds, 2.4 to 2, and the field is left out altogether when
  // there is no usable amount.
  return {
    kind: "error",
    code: isOneOf(KNOWN_ERROR_CODES, error) ? error : statusFallback(status),
    ...(isAmount(wait) && { retryAfterSeconds: Math.round(wait) }),
  };
}

/**
 * These are looked up before the general rule for 500 and above, so 503 means "not_configured"
 * while 502 becomes "provider_error".
 */
const CODE_OF_STATUS: ReadonlyMap<number, BrokerErrorCode> = new Map([
  [400, "validation_failed"],
  [401, "unauthenticated"],
  [413, "request_too_large"],
  [422, "picture_refused"],
  [429, "rate_limited"],
  [503, "not_configured"],
]);

/**
 * A status outside both the table and the server errors, such as 418, ends as "unknown-error".
 */
function statusFallback(status: number): BrokerErrorCode | "unknown-error" {
  return CODE_OF_STATUS.get(status) ?? (status >= 500 ? "provider_error" : "unknown-error");
}

/**
 * Zero passes. NaN and Infinity are numbers to typeof, so they need the second check.
 */
function isAmount(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value >= 0;
}
