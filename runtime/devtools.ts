import type { Readable, Writable } from "node:stream";

export type Json = Record<string, unknown>;
type EventListener = (params: never) => void;

interface Waiting {
  resolve(result: Json): void;
  reject(error: Error): void;
}

/** The part of the browser that one session speaks with: the browser as a whole, or one page. */
export interface DevToolsSession {
  send(method: string, params?: Json): Promise<Json>;
  /** One listener an event is all that the runtime needs. */
  on<Params>(method: string, listener: (params: Params) => void): void;
}

/**
 * The browser's debugging protocol over a pair of pipes that only its parent process holds. Each
 * message is JSON and ends with a zero byte.
 */
export class DevTools implements DevToolsSession {
  private nextId = 1;
  private closed = false;
  private readonly waiting = new Map<number, Waiting>();
  private readonly listeners = new Map<string, EventListener>();
  private unfinished: Buffer[] = [];
  private readonly toBrowser: Writable;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.toBrowser = toBrowser;
    // A browser that ends while we write breaks the pipe; `close` tells those who wait.
    toBrowser.on("error", () => this.close());
    fromBrowser.on("error", () => this.close());
    fromBrowser.on("close", () => this.close());
    fromBrowser.on("data", (chunk: Buffer) => this.receive(chunk));
  }

  send(method: string, params: Json = {}): Promise<Json> {
    return this.sendTo(undefined, method, params);
  }

  on<Params>(method: string, listener: (params: Params) => void): void {
    this.listeners.set(`:${method}`, listener);
  }

  session(sessionId: string): DevToolsSession {
    return {
      send: (method, params = {}) => this.sendTo(sessionId, method, params),
      on: (method, listener) => void this.listeners.set(`${sessionId}:${method}`, listener),
    };
  }

  forget(sessionId: string): void {
    for (const key of this.listeners.keys()) if (key.startsWith(`${sessionId}:`)) this.listeners.delete(key);
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const { reject } of this.waiting.values()) reject(new Error("The browser has ended."));
    this.waiting.clear();
  }

  private sendTo(sessionId: string | undefined, method: string, params: Json): Promise<Json> {
    if (this.closed) return Promise.reject(new Error("The browser has ended."));
    const id = this.nextId++;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  private receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const message = Buffer.concat([...this.unfinished, chunk.subarray(start, end)]);
      this.unfinished = [];
      start = end + 1;
      this.dispatch(JSON.parse(message.toString("utf8")) as Incoming);
    }
    if (start < chunk.length) this.unfinished.push(chunk.subarray(start));
  }

  private dispatch(message: Incoming): void {
    if (message.id === undefined) {
      const listener = this.listeners.get(`${message.sessionId ?? ""}:${message.method}`);
      listener?.((message.params ?? {}) as never);
      return;
    }
    const waiting = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(message.error.message));
    else waiting?.resolve(message.result ?? {});
  }
}

interface Incoming {
  readonly id?: number;
  readonly sessionId?: string;
  readonly method?: string;
  readonly params?: Json;
  readonly result?: Json;
  readonly error?: { readonly message: string };
}
