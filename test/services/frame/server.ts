/** A small real server on the loopback address: routes, a list of what it received, and faults on demand. */
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import { buffer } from "node:stream/consumers";

import type { Certificate } from "./certificate.ts";
import { createFaults, type Fault } from "./faults.ts";

export interface ServiceRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  /** The parts of the path that the route names with a colon, decoded. */
  params: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** The token of `authorization: Bearer …`. */
  bearer: string | undefined;
  bytes: Buffer;
  /** Undefined unless the body is JSON. */
  json: unknown;
}

export interface Reply {
  /** 200 by default. */
  status?: number;
  /**
   * Spread in after the defaults, so a `content-type` given here replaces the one for JSON.
   */
  headers?: Record<string, string>;
  /**
   * Wins over `body` when both are given. Null counts as JSON, undefined does not.
   */
  json?: unknown;
  /** Each piece of an iterable leaves by itself. */
  body?: string | Uint8Array | AsyncIterable<string | Uint8Array>;
}

export type Handler = (request: ServiceRequest) => Reply | Promise<Reply>;

/** Thrown by a handler, or by a check that it calls, to answer at once. */
export class Refusal extends Error {
  readonly reply: Reply;

  constructor(status: number, json?: unknown) {
    super(`refused with ${status}`);
    this.reply = { status, json };
  }
}

export interface StandInServer {
  /** Without a closing slash. */
  readonly url: string;
  /** For a service that also speaks WebSocket. */
  readonly http: Server;
  /** Such as `route("GET /v1/packs/:id", …)`. The first route that fits answers. */
  route(pattern: string, handler: Handler): void;
  /** Answers the way to lift the fault. */
  fault(fault: Fault): () => void;
  readonly received: ServiceRequest[];
  close(): Promise<void>;
}

/**
 * Each request is read whole, recorded, checked for a fault, handed to the first fitting route and
 * answered. Routes and faults may be added while the server runs, as both are looked up per
 * request.
 */
export async function startServer(certificate?: Certificate): Promise<StandInServer> {
  const routes: { pattern: RegExp; handler: Handler }[] = [];
  const received: ServiceRequest[] = [];
  const faults = createFaults();

  async function replyTo(request: ServiceRequest): Promise<Reply> {
    for (const { pattern, handler } of routes) {
      const match = pattern.exec(`${request.method} ${request.path}`);
      if (!match) continue;
      for (const [name, part] of Object.entries(match.groups ?? {}))
        request.params[name] = decodeURIComponent(part);
      try {
        return await handler(request);
      } catch (error) {
        // A refusal is an ordinary answer. Any other error is printed and becomes a 500, so a
        // broken handler shows in the test's output.
        if (error instanceof Refusal) return error.reply;
        console.error(`The stand-in failed at ${request.method} ${request.path}:`, error);
        return { status: 500 };
      }
    }
    return { status: 404, json: { error: "not-found" } };
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const request = await readRequest(incoming);
    // Recorded before the fault is looked up, so dropped and refused requests are in the list as
    // well.
    received.push(request);
    // The fault is matched against the raw address with its query, while routes see the path
    // alone.
    const { mishap, lifted } = faults.take(`${request.method} ${incoming.url}`) ?? {};
    if (mishap?.kind === "drop") return response.destroy();
    if (mishap?.kind === "refuse") return send(response, { ...mishap, body: mishap.text ?? "" });
    // Once the fault is lifted, the request goes on to its handler as usual.
    if (mishap?.kind === "stall") await lifted;
    const reply = await replyTo(request);
    // The handler has already run, so its changes stand although the client sees a cut line.
    if (mishap?.kind === "lose-answer") return response.destroy();
    if (mishap?.kind !== "drop-after" && mishap?.kind !== "stall-after") return send(response, reply);
    // `destroySoon` lets the bytes already written leave before the line is cut. The other case
    // waits until the fault is lifted.
    const interrupt = mishap.kind === "drop-after" ? () => response.socket?.destroySoon() : () => lifted;
    return send(response, reply, { after: mishap.bytes, interrupt });
  }

  const http = certificate
    ? createSecureServer({ key: certificate.key, cert: certificate.cert })
    : createServer();
  // A failure while reading or sending, such as a client that hangs up, ends the response here
  // instead of becoming an unhandled rejection.
  http.on("request", (incoming, response) => void serve(incoming, response).catch(() => response.destroy()));
  const sockets = new Set<Socket>();
  http.on("connection", (socket: Socket) => sockets.add(socket.once("close", () => sockets.delete(socket))));
  // Port 0 lets the system pick a free one, so the address can be read only after this wait.
  await new Promise<void>((listening) => http.listen(0, "127.0.0.1", listening));

  return {
    url: `${certificate ? "https" : "http"}://127.0.0.1:${(http.address() as AddressInfo).port}`,
    http,
    received,
    fault: faults.add,
    route(pattern, handler) {
      // `GET /v1/packs/:id` becomes `^GET /v1/packs/(?<id>[^/]+)$`: `/v1/packs/a%20b` gives the id
      // "a b", and `/v1/packs/a/b` does not fit.
      const source = pattern.replaceAll(".", "\\.").replaceAll(/\/:(\w+)/g, "/(?<$1>[^/]+)");
      routes.push({ pattern: new RegExp(`^${source}$`), handler });
    },
    async close() {
      // Closing first stops new connections. It completes only when the open ones are gone, so
      // idle or stalled sockets are destroyed before the wait.
      const closed = new Promise((done) => http.close(done));
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}

async function readRequest(incoming: IncomingMessage): Promise<ServiceRequest> {
  const { method = "GET", headers } = incoming;
  // The base only makes a relative address parseable; its host is not used.
  const { pathname, searchParams } = new URL(incoming.url ?? "/", "http://stand-in");
  const bytes = await buffer(incoming);
  const bearer = /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1];
  return {
    method,
    path: pathname,
    query: searchParams,
    params: {},
    headers,
    bearer,
    bytes,
    json: jsonOf(bytes),
  };
}

function jsonOf(bytes: Buffer): unknown {
  try {
    // An empty body does not parse either, so it too gives undefined.
    return JSON.parse(bytes.toString("utf8"));
  } catch {
    return undefined;
  }
}

async function send(
  response: ServerResponse,
  reply: Reply,
  hitch?: { after: number; interrupt: () => unknown },
): Promise<void> {
  const isJson = reply.json !== undefined;
  const body = isJson ? JSON.stringify(reply.json) : (reply.body ?? "");
  // Only a whole body has a length to announce, which lets a client notice one that was cut short.
  // An iterable is sent without it.
  const isWhole = typeof body === "string" || body instanceof Uint8Array;
  response.writeHead(reply.status ?? 200, {
    ...(isJson && { "content-type": "application/json" }),
    ...(isWhole && { "content-length": Buffer.byteLength(body) }),
    ...reply.headers,
  });
  // Status and headers leave at once, even if the first piece is slow or the hitch comes at byte
  // 0.
  response.flushHeaders();
  const write = (bytes: Uint8Array) =>
    new Promise<void>((written, failed) =>
      response.write(bytes, (error) => (error ? failed(error) : written())),
    );
  let untilHitch = hitch?.after ?? Infinity;
  for await (const piece of isWhole ? [body] : body) {
    const bytes = Buffer.from(piece);
    // With `after` at 5 and pieces of 3 and 4 bytes, the first leaves whole and 2 remain; the
    // second is split into 2 and 2. A body of at most 5 bytes is never interrupted.
    const strikes = untilHitch < bytes.length;
    await write(strikes ? bytes.subarray(0, untilHitch) : bytes);
    if (strikes) {
      await hitch?.interrupt();
      await write(bytes.subarray(untilHitch));
    }
    // Infinity after the hitch keeps it to one per reply.
    untilHitch = strikes ? Infinity : untilHitch - bytes.length;
  }
  response.end();
}
