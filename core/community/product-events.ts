/*
 * Posts one outbox event to the community service and reduces the reply to a single word. Words in
 * `SETTLING_OUTCOMES` are final for the row; the others describe the session, the account, the
 * connection or an unreadable answer.
 */
import { memberOf, oneOf } from "../../common/readers.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import type { AchievementOutboxEvent } from "./achievement-outbox.ts";
import type { Reply } from "./exchange.ts";
import { callCommunity } from "./service-request.ts";

/** The service's last word on a row. */
export const SETTLING_OUTCOMES = [
  "recorded",
  "already-recorded",
  "no-matching-challenge",
  "refused",
  "event-type-mismatch",
] as const;

export type ProductEventOutcome =
  | (typeof SETTLING_OUTCOMES)[number]
  | "session-invalid"
  | "account-not-active"
  | "not-configured"
  | "unreachable"
  | "bad-response";

/** The token names the account. It is the caller's, because the caller chose the row for it. */
export async function postProductEvent(
  { eventUid, eventType, thingToken }: AchievementOutboxEvent,
  accessToken: string,
): Promise<ProductEventOutcome> {
  const reply = await callCommunity("/community/product-events", {
    bearer: () => accessToken,
    json: { eventUid, eventType, thingToken },
  });
  if (reply.kind === "reply") return toProductEventOutcome(reply);
  // A call that ends signed out is reported like a 401, so callers handle one word for both.
  return reply.kind === "signed-out" ? "session-invalid" : reply.kind;
}

function toProductEventOutcome({ status, body }: Reply): ProductEventOutcome {
  if (status === 401) return "session-invalid";
  if (status === 200)
    return (
      oneOf("recorded", "already-recorded", "no-matching-challenge")(memberOf(body, "outcome")) ??
      "bad-response"
    );
  // Only 400 and 409 are searched for an `error` word. A 403 or a 500, for example, becomes
  // "unreachable", which settles nothing.
  if (status !== 400 && status !== 409) return "unreachable";
  const error = memberOf(body, "error");
  // Three different complaints about the event itself collapse into one final word.
  if (isOneOf(["thing-token-invalid", "thing-token-unexpected", "event-type-not-reportable"], error))
    return "refused";
  return oneOf("account-not-active", "event-type-mismatch")(error) ?? "bad-response";
}
