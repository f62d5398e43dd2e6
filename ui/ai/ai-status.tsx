/** Whether Tavro AI can be used, and the notice that says why not. */
import { useCallback, useEffect, useRef, useState } from "react";

import type { BrokerStatus } from "../../common/ai/ai-call.ts";
import { describeBrokerFailure } from "../../common/ai/ai-failures.ts";
import { OpenAccountLink } from "../account/account-links.tsx";
import { useAccountStore } from "../account/account-store.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useEachMinute } from "../services/each-minute.ts";
import { ServiceNotice } from "../widgets/service-notice.tsx";

export interface AiAvailability {
  /** Null until the first answer. */
  status: BrokerStatus | null;
  /** False only where a call is sure to fail. After a failed check the network may be back, so the person may try. */
  canUse: boolean;
  recheck: () => Promise<void>;
}

/**
 * Asks when the screen opens, and again when the account changes or the network comes and goes. Until it can be used it
 * is asked again each minute: a service that was away does not say that it is back.
 */
export function useAiStatus(): AiAvailability {
  const [status, setStatus] = useState<BrokerStatus | null>(null);
  const identity = useAccountStore((account) => account.identity);
  const newestCheck = useRef(0);
  const recheck = useCallback(async () => {
    const check = ++newestCheck.current;
    const answer = await bridge()
      .halvekAiStatus()
      .catch((): BrokerStatus => ({ kind: "unreachable" }));
    if (check === newestCheck.current) setStatus(answer);
  }, []);

  useEffect(() => {
    const listening = new AbortController();
    for (const event of ["online", "offline"])
      window.addEventListener(event, () => void recheck(), { signal: listening.signal });
    void recheck();
    return () => listening.abort();
  }, [recheck, identity]);

  const kind = status?.kind;
  useEachMinute(() => kind !== "eligible" && void recheck());
  return {
    status,
    recheck,
    canUse: kind !== "not-configured" && kind !== "signed-out" && kind !== "ineligible",
  };
}

/** Nothing while Tavro AI can be used. */
export function AiStatusNotice({ ai, stillWorks }: { ai: AiAvailability; stillWorks?: string }) {
  const { status, recheck } = ai;
  if (!status || status.kind === "eligible") return null;
  const common = { stillWorks, onRetry: recheck, "data-testid": "halvek-ai-status" };
  if (status.kind === "ineligible") {
    const action =
      status.reason === "email_unverified" ? (
        <OpenAccountLink label="Confirm your email" />
      ) : (
        <OpenAccountLink />
      );
    return (
      <ServiceNotice {...common} why="signed-out" action={action}>
        {describeBrokerFailure({ kind: "error", code: status.reason }).message}
      </ServiceNotice>
    );
  }
  return (
    <ServiceNotice {...common} why={status.kind === "bad-response" ? "unreachable" : status.kind}>
      {status.kind === "signed-out" ? "Sign in to use Tavro AI." : describeBrokerFailure(status).message}
    </ServiceNotice>
  );
}
