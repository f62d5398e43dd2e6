/**
 * The network is often back before a proposal's next try is due, and nothing would announce it again. One more pass makes
 * up for that. It brings no third: an outage must not use up the tries of what waits.
 */
import type { DrainReport } from "./outbox-drain.ts";
import { listSubmissionOutbox } from "./outbox-listing.ts";
import { type OutboxSources, REAL_OUTBOX_SOURCES } from "./outbox-sources.ts";

let secondPass: NodeJS.Timeout | undefined;

export async function passOnceMoreWhenDue(
  { items }: Pick<DrainReport, "items">,
  pass: () => void,
  sources: OutboxSources = REAL_OUTBOX_SOURCES,
): Promise<void> {
  if (!items.some(({ result }) => result === "waiting-backoff")) return;
  const outbox = await listSubmissionOutbox(sources);
  const waiting = outbox.outcome === "ok" ? outbox.items : [];
  const dueTimes = waiting.flatMap(({ standing, nextAttemptAt }) =>
    standing === "waiting-backoff" && nextAttemptAt ? Date.parse(nextAttemptAt) : [],
  );
  clearTimeout(secondPass);
  secondPass = setTimeout(pass, Math.max(0, ...dueTimes) - sources.nowMs()).unref();
}
