/** What a development build may note about one attempt. Nothing in it names a person, a session or a host. */
import { CAMPAIGN_HTTP_PATHS, type TableRequest } from "../../../common/campaign/hosted/table-routes.ts";
import { type FailureSummary, safeFetchError } from "./failure-summary.ts";

export interface AttemptEnd {
  result:
    | "ok"
    | "refused"
    | "non-settled"
    | "unreadable"
    | "body-lost"
    | "token-failed"
    | "no-token"
    | "thrown";
  status?: number;
  bodyParseFailed?: true;
  retrying?: true;
  thrown?: unknown;
}

export interface CampaignHttpObservation extends Omit<AttemptEnd, "thrown"> {
  /** In the order in which attempts start; they are reported as they finish. */
  seq: number;
  method: string;
  path: string;
  elapsedMs: number;
  attempt: 1 | 2;
  error?: FailureSummary;
}

export type ExchangeObserver = (observation: CampaignHttpObservation) => void;

const LISTED_PATHS: readonly string[] = Object.values(CAMPAIGN_HTTP_PATHS);

let attemptsObserved = 0;

/** Starts the clock, and answers the way to report the attempt's end. */
export function observeAttempt(
  observe: ExchangeObserver | undefined,
  { method, path }: TableRequest,
  attempt: 1 | 2,
): (end: AttemptEnd) => void {
  if (!observe) return () => {};
  const seq = ++attemptsObserved;
  const started = performance.now();
  return ({ thrown, ...end }) => {
    try {
      observe({
        seq,
        method,
        path: LISTED_PATHS.includes(path) ? path : "<unlisted>",
        elapsedMs: performance.now() - started,
        attempt,
        ...end,
        ...((end.result === "thrown" || end.result === "token-failed") && { error: safeFetchError(thrown) }),
      });
    } catch {
      // Watching a call must never change its answer.
    }
  };
}
