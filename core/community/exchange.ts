/** One hosted call for a client that reads the status itself, and the body whatever the status. */
import { buffer } from "node:stream/consumers";

import type { Said } from "../../common/community/outcomes.ts";
import { type HostedRequest, hostedStream } from "../base/hosted-call.ts";

export interface Reply {
  kind: "reply";
  status: number;
  headers?: Headers;
  /** Undefined when it is no JSON, or did not come to its end. */
  body: unknown;
}

export type Exchanged = Reply | Said<"not-configured" | "signed-out" | "unreachable">;

/** `phaseMs` bounds the wait for the head, and then once more the wait for the body. */
export async function exchange(
  request: Omit<HostedRequest, "signal">,
  phaseMs = request.deadlineMs,
): Promise<Exchanged> {
  const patience = new AbortController();
  const timer = setTimeout(() => patience.abort(), phaseMs);
  const outcome = await hostedStream({ ...request, signal: patience.signal }, async (chunks) => {
    timer.refresh();
    return { body: await jsonOf(chunks) };
  });
  clearTimeout(timer);
  if (outcome.kind === "answered")
    return { kind: "reply", status: outcome.status, headers: outcome.headers, body: outcome.value.body };
  if (outcome.kind === "refused") return { ...outcome, kind: "reply" };
  // A redirect is not followed, so it is a status like any other.
  if (outcome.kind === "unreachable" && outcome.status !== undefined)
    return { kind: "reply", status: outcome.status, body: undefined };
  return { kind: outcome.kind };
}

async function jsonOf(chunks: AsyncIterable<Uint8Array>): Promise<unknown> {
  try {
    return JSON.parse((await buffer(chunks)).toString("utf8"));
  } catch {
    return undefined;
  }
}
