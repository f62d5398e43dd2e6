/**
 * The network is often back before a proposal's next try is due, and nothing would announce it again. One more pass makes
 * up for that. It brings no third: an outage must not use up the tries of what waits.
 */
import type { DrainReport } from "./outbox-drain.ts";
import { listSubmissionOutbox } from "./outbox-listing.ts";
import type { OutboxSources } from "./outbox-sources.ts";

/** To be told of each pass that something has triggered. */
export function secondPasses(sources: OutboxSources, pass: () => void) {
  let timer: NodeJS.Timeout | undefined;
  return async ({ items }: Pick<DrainReport, "items">): Promise<void> => {
    if (!items.some(({ result }) => result === "waiting-backoff")) return;
    const outbox = await listSubmissionOutbox(sources);
    const waiting = outbox.outcome === "ok" ? outbox.items : [];
    const dueTimes = waiting.flatMap(({ standing, nextAttemptAt }) =>
      standing === "waiting-backoff" && nextAttemptAt ? Date.parse(nextAttemptAt) : [],
    );
    clearTimeout(timer);
    timer = setTimeout(pass, Math.max(0, ...dueTimes) - sources.nowMs()).unref();
  };
}
