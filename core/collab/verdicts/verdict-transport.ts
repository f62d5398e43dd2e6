/**
 * Posts the owner's verdicts. A transport belongs to the one session that it was built under, so a queue that is sent
 * after a change of worlds can never file one world's decisions under another.
 */
import { ASK_AGAIN_LATER } from "../../../common/campaign/hosted/outcome-rule.ts";
import type { VerdictSendOutcome, VerdictTransport } from "../../../common/collab/verdict-report.ts";
import { isMapping, isOneOf } from "../../../common/unknown-values.ts";
import { createObservers } from "../../account/observers.ts";
import {
  errorCodeOf,
  type HostedClientConfig,
  PROPOSALS_ROUTE,
  unanswered,
  unreachable,
} from "../proposals/proposal-routes.ts";
import { isInScope } from "../proposals/staged-files.ts";
import { callVodezizEviz } from "../session/service-call.ts";
import type { SessionActivation, SessionScope } from "../session/session-authority.ts";

export const VERDICT_ROUTE = `${PROPOSALS_ROUTE}/verdict/granular`;
export const SEND_TIMEOUT_MS = 10_000;

const busyService = createObservers("verdict-service-busy");

/** The service took no report, because it was asked too often. */
export const onServiceBusy = busyService.add;

const ownRefusal = (code: string, reason: string) =>
  ({ outcome: "refused", code, reason, hasNotLeft: true }) as const;
const OWN_REFUSALS = {
  noSession: ownRefusal("session-invalid", "there is no live collaboration session to report through"),
  otherSession: ownRefusal("session-invalid", "this connection does not match the session it was built for"),
  otherWorld: ownRefusal("world-mismatch", "that decision belongs to a different world than this connection"),
  changed: ownRefusal(
    "session-invalid",
    "the collaboration session changed while Tavro was preparing this report",
  ),
};

export interface VerdictTransportConfig extends HostedClientConfig {
  sessionAuthority: { currentActivation(): SessionActivation | null };
}

/** One unbroken period in one world, as one account, with one role. */
export function sameActivation(one: SessionActivation | null, other: SessionActivation | null): boolean {
  if (!one || !other) return false;
  return isInScope(one, other) && one.role === other.role && one.generation === other.generation;
}

export function hostedVerdictTransport(
  session: SessionScope,
  { endpoint, accessToken, sessionAuthority }: VerdictTransportConfig,
): VerdictTransport {
  const held = sessionAuthority.currentActivation();
  // A copy: an authority that changed its record in place would otherwise be compared with itself.
  const bound = held && { ...held };
  const isOfSession = bound !== null && isInScope(bound, session);
  return {
    async send(worldUid, verdict) {
      if (!bound) return OWN_REFUSALS.noSession;
      if (!isOfSession) return OWN_REFUSALS.otherSession;
      if (worldUid !== bound.worldUid) return OWN_REFUSALS.otherWorld;
      const token = await accessToken();
      // Nothing may wait between this look and the request. That is why the token goes in as a ready header.
      if (!sameActivation(bound, sessionAuthority.currentActivation())) return OWN_REFUSALS.changed;
      if (!token) return unreachable("not signed in");
      const answer = await callVodezizEviz({
        endpoint,
        path: VERDICT_ROUTE,
        headers: { authorization: `Bearer ${token}` },
        json: { worldUid: bound.worldUid, verdict },
        deadlineMs: SEND_TIMEOUT_MS,
      });
      if (answer.kind === "timeout")
        return unreachable(`the server did not answer within ${SEND_TIMEOUT_MS}ms`);
      return answer.kind === "answer"
        ? readAnswer(answer.status, answer.body)
        : unanswered(answer, SEND_TIMEOUT_MS);
    },
  };
}

function readAnswer(status: number, body: unknown): VerdictSendOutcome {
  if (status === 200) {
    if (body === undefined) return unreachable("the server answered in a way Tavro could not read");
    const result = isMapping(body) && body["recorded"];
    return isOneOf(["recorded", "already-reported"], result)
      ? { outcome: "accepted", result }
      : unreachable("the server did not say what it recorded");
  }
  if (status === 429) {
    busyService.tell();
    return { ...unreachable("the server is asked too often just now"), isBusy: true };
  }
  // A page that is no JSON comes from something in between, and the collaborator would never hear of the decision.
  if (status >= 500 || [401, ...ASK_AGAIN_LATER].includes(status) || body === undefined)
    return unreachable(`the server answered ${status}`);
  const code = errorCodeOf(body);
  return {
    outcome: "refused",
    code: code ?? `http-${status}`,
    reason: code ?? `the server refused with ${status}`,
  };
}
