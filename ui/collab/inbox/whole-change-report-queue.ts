/**
 * The owner's answers on whole change sets that a screen still has to send, in memory and at most one for each set: for a
 * service that takes one answer for a whole change. Today's takes the parts, and the core reports them from a queue on disk.
 */
import type { WholeChangeReport } from "./whole-change-verdict.ts";

const MOST_ATTEMPTS = 8;

export interface QueuedReport {
  readonly changesetUid: string;
  readonly request: WholeChangeReport;
  readonly attempts: number;
  readonly state: "pending" | "settled" | "abandoned";
  readonly lastReason?: string | undefined;
  readonly code?: string | undefined;
}

export class WholeChangeReportQueue {
  readonly #entries = new Map<string, QueuedReport>();

  queue(request: WholeChangeReport) {
    const { changesetUid } = request;
    const known = this.#entries.get(changesetUid);
    if (known?.request.state === request.state) return { outcome: "already-queued" } as const;
    if (known) {
      const reason = "this change has already been decided the other way";
      return { outcome: "refused", code: "verdict-would-change", reason } as const;
    }
    this.#entries.set(changesetUid, { changesetUid, request, attempts: 0, state: "pending" });
    return { outcome: "queued" } as const;
  }

  pending(): QueuedReport[] {
    return [...this.#entries.values()].filter(({ state }) => state === "pending");
  }

  get(changesetUid: string): QueuedReport | undefined {
    return this.#entries.get(changesetUid);
  }

  record(changesetUid: string, answer: Answer): "unknown-report" | "updated" {
    const entry = this.#entries.get(changesetUid);
    if (!entry) return "unknown-report";
    if (entry.state === "pending") this.#entries.set(changesetUid, answered(entry, answer));
    return "updated";
  }
}

interface Answer {
  readonly disposition: "settled" | "abandoned" | "retry";
  readonly reason?: string;
  readonly code?: string;
}

function answered(entry: QueuedReport, { disposition, reason: lastReason, code }: Answer): QueuedReport {
  if (disposition === "settled") return { ...entry, state: "settled", lastReason };
  if (disposition === "abandoned") return { ...entry, state: "abandoned", lastReason, code };
  const attempts = entry.attempts + 1;
  if (attempts < MOST_ATTEMPTS) return { ...entry, attempts, lastReason };
  return {
    ...entry,
    attempts,
    state: "abandoned",
    code: "too-many-attempts",
    lastReason: "Tavro stopped trying to tell the server about this change",
  };
}
