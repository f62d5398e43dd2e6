/** One request to the broker. Once an answer has begun, only a stream still counts as a failure of the transport. */
import { json as readJson } from "node:stream/consumers";
import { type Endpoint, hostedStream } from "../../base/hosted-call.ts";
import type { BrokerAttempt } from "./broker-answers.ts";
import { readBrokerEventStream, type StreamListener } from "./broker-event-stream.ts";

export interface BrokerLine {
  kind: "open";
  endpoint: Endpoint;
  token: string;
}

export interface BrokerRequest {
  path: string;
  /** Absent for a GET. */
  json?: unknown;
  /** Until the answer begins: a model may write for longer than it took to start. */
  timeoutMs: number;
  timeoutCoversBody?: boolean;
  idleMs: number;
  maxBytes?: number;
  onStreamEvent?: StreamListener | undefined;
}

export type BrokerReply =
  /** `body` is undefined when it could not be read as JSON. */
  | { kind: "replied"; status: number; body: unknown }
  | { kind: "streamed"; attempt: BrokerAttempt }
  | { kind: "transport-failed"; timedOut: boolean };

/** Ends an answer that trickles on for ever. */
const LONGEST_BODY_MS = 60 * 60_000;
/** Node's own client gives up on a silent server after five minutes, and makes that look like a broken line. */
const NODE_GIVES_UP_MS = 298_000;

export async function requestOnce(
  { endpoint, token }: BrokerLine,
  request: BrokerRequest,
): Promise<BrokerReply> {
  const { path, json, timeoutMs, idleMs, maxBytes, onStreamEvent } = request;
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(), timeoutMs);
  const began = performance.now();
  const outcome = await hostedStream<BrokerReply>(
    {
      endpoint,
      path,
      json,
      bearer: () => token,
      headers: { accept: onStreamEvent ? "text/event-stream, application/json" : "application/json" },
      signal: deadline.signal,
      deadlineMs: timeoutMs + LONGEST_BODY_MS,
      idleMs,
      ...(maxBytes !== undefined && { maxBytes }),
    },
    async (chunks, { status, headers }) => {
      if (!request.timeoutCoversBody) clearTimeout(timer);
      const isStream = headers.get("content-type")?.toLowerCase().includes("text/event-stream");
      return status === 200 && onStreamEvent && isStream
        ? { kind: "streamed", attempt: await readBrokerEventStream(chunks, onStreamEvent) }
        : { kind: "replied", status, body: await readJson(chunks) };
    },
  );
  clearTimeout(timer);

  if (outcome.kind === "answered") return outcome.value;
  if (outcome.kind === "refused") return { kind: "replied", status: outcome.status, body: outcome.body };
  if (deadline.signal.aborted) return { kind: "transport-failed", timedOut: true };
  if (outcome.kind === "unreachable" && outcome.status !== undefined) {
    return { kind: "replied", status: outcome.status, body: undefined };
  }
  return { kind: "transport-failed", timedOut: performance.now() - began >= NODE_GIVES_UP_MS };
}
