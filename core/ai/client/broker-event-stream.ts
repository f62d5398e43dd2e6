/** Reads a streamed answer. Its pieces are a preview; the outcome comes from the closing event alone. */
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import {
  BAD_RESPONSE,
  type BrokerAttempt,
  type BrokerOutcome,
  parseBrokerFailure,
  parseBrokerSuccess,
} from "./broker-answers.ts";
import { type SseEvent, SseParser } from "./server-sent-events.ts";

export type BrokerStreamEvent =
  /** The next piece of what the model writes. */
  | { type: "delta"; text: string }
  /** The call is tried again: what was previewed no longer counts. */
  | { type: "reset" };

export type StreamListener = (event: BrokerStreamEvent) => void;

/** Never throws. Leaving the loop early closes the rest of the stream. */
export async function readBrokerEventStream(
  chunks: AsyncIterable<Uint8Array>,
  listener: StreamListener,
): Promise<BrokerAttempt> {
  try {
    for await (const event of eventsOf(chunks)) {
      const outcome = handleEvent(event, listener);
      if (outcome) return { kind: "answered", outcome };
    }
  } catch {
    // The line broke. What the failure says is not kept: it might quote the request.
  }
  return { kind: "transport-failed", timedOut: false };
}

export function tellListener(listener: StreamListener | undefined, event: BrokerStreamEvent): void {
  try {
    listener?.(event);
  } catch {
    // A faulty preview must not cost the answer.
  }
}

async function* eventsOf(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<SseEvent> {
  const parser = new SseParser();
  const decoder = new TextDecoder();
  for await (const chunk of chunks) yield* parser.push(decoder.decode(chunk, { stream: true }));
  yield* parser.push(decoder.decode());
  yield* parser.end();
}

function handleEvent({ event, data }: SseEvent, listener: StreamListener): BrokerOutcome | null {
  let body: unknown;
  try {
    body = JSON.parse(data);
  } catch {
    return event === "done" || event === "error" ? BAD_RESPONSE : null;
  }
  const { text, status } = isMapping(body) ? body : {};
  if (event === "done") return parseBrokerSuccess(body);
  if (event === "error") return parseBrokerFailure(body, typeof status === "number" ? status : 0);
  if (event === "delta" && isFilledText(text)) tellListener(listener, { type: "delta", text });
  return null;
}
