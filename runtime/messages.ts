/*
 * Carries messages between the core and its pages. Handlers and listeners are kept by channel and
 * shared by the connections, while `connect` ties one socket to them: a request gets an answer
 * under its id, a send goes to the listeners, and what remains is a report for the runtime. A long
 * list may go ahead of its answer in portions, paced by what the socket still has to send.
 */
import type { WebSocket } from "ws";

import { decodeMessage, encodeMessage } from "../common/message-codec.ts";
import type { CoreToPage, PageToCore } from "../common/page-messages.ts";
import type { MessageSender, Messages, RequestHandler, SendListener } from "./message-types.ts";
import { isMapping, messageOf } from "../common/unknown-values.ts";

/** What a page tells the runtime itself, and not the application. */
export type PageReport = Exclude<PageToCore, readonly ["request" | "send", ...unknown[]]>;

/** The socket of one loaded page. */
export interface PageConnection {
  post(message: CoreToPage): void;
  close(): void;
}

export class MessageCentre implements Messages {
  private readonly handlers = new Map<string, RequestHandler>();
  private readonly listeners = new Map<string, Set<SendListener>>();
  private readonly pushToAll: (channel: string, payload: unknown) => void;

  constructor(pushToAll: (channel: string, payload: unknown) => void) {
    this.pushToAll = pushToAll;
  }

  handle(channel: string, handler: RequestHandler): () => void {
    if (this.handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler.`);
    this.handlers.set(channel, handler);
    return () => {
      // Compares first, so taking back an old handler a second time leaves a different successor
      // in place.
      if (this.handlers.get(channel) === handler) this.handlers.delete(channel);
    };
  }

  listen(channel: string, listener: SendListener): () => void {
    // A wrapper of its own for each registration: the same function added twice is heard twice,
    // and undoing one leaves the other.
    const heard: SendListener = (...message) => listener(...message);
    const set = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, set);
    set.add(heard);
    return () => void set.delete(heard);
  }

  sendToAll(channel: string, payload?: unknown): void {
    this.pushToAll(channel, payload);
  }

  /** Carries the messages of a page until its socket closes. */
  connect(
    socket: WebSocket,
    sender: MessageSender,
    hearReport: (report: PageReport) => void,
  ): PageConnection {
    const post = (message: CoreToPage) => {
      if (socket.readyState === socket.OPEN) socket.send(encodeMessage(message));
    };
    // Runs up to the handler's call without a pause, so handlers start in the order of arrival.
    // Answers may overtake each other; the id tells them apart.
    const answer = async (id: number, channel: string, args: readonly unknown[]) => {
      try {
        const handler = this.handlers.get(channel);
        if (!handler) throw new Error(`Nothing answers the channel "${channel}".`);
        // Recognised by identity and not by content: in `{ none: [], all: standIn }` the key found
        // is "all", though both lists are empty.
        const standIn: never[] = [];
        const sendAhead = async (portions: AsyncIterable<readonly unknown[]>) => {
          for await (const items of portions) await sendPaced(socket, ["portion", id, items]);
          return standIn;
        };
        const value: unknown = await handler({ ...sender, sendAhead }, ...args);
        // Null means that the list is the whole answer, undefined that no portions belong to it.
        const key = value === standIn ? null : keyHolding(value, standIn);
        // Encoding happens inside the `try` as well, so a value that cannot be sent reaches the
        // page as an error.
        post(key === undefined ? ["answer", id, value] : ["answer-with-portions", id, value, key]);
      } catch (error) {
        post(["error", id, messageOf(error)]);
      }
    };
    const hear = (channel: string, args: readonly unknown[]) => {
      // Goes through a copy, so listeners that come or go during the round do not change it.
      for (const listener of Array.from(this.listeners.get(channel) ?? [])) {
        try {
          listener(sender, ...args);
        } catch (error) {
          console.error(`[runtime] a listener of "${channel}" failed:`, error);
        }
      }
    };
    // The socket tells of the failure in "close" too; unheard, "error" would end the process.
    socket.on("error", () => undefined);
    socket.on("message", (data: Buffer, isBinary) => {
      const message = decodeMessage(isBinary ? data : data.toString("utf8")) as PageToCore;
      if (message[0] === "request") void answer(message[1], message[2], message[3]);
      else if (message[0] === "send") hear(message[1], message[2]);
      else hearReport(message);
    });
    return { post, close: () => socket.close() };
  }
}

/** As much as may wait for a page that is busy. */
const MOST_UNSENT_BYTES = 4 * 1024 * 1024;

/** Throws once the page is gone, which ends the work for it. */
async function sendPaced(socket: WebSocket, message: CoreToPage): Promise<void> {
  if (socket.readyState !== socket.OPEN) throw new Error("The page that asked is gone.");
  const encoded = encodeMessage(message);
  // A failed send also settles this promise; the next portion then finds the socket closed and
  // throws. Up to 4 MiB unsent, the next portion is read without waiting.
  const sent = new Promise((done) => socket.send(encoded, done));
  if (socket.bufferedAmount > MOST_UNSENT_BYTES) await sent;
}

/**
 * Looks at the top fields only, so a list nested deeper is not found.
 */
function keyHolding(record: unknown, field: unknown): string | undefined {
  return isMapping(record) ? Object.keys(record).find((key) => record[key] === field) : undefined;
}
