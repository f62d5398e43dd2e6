/**
 * The only way of the page, and of the whole browser, to anything: an HTTP proxy on this machine that
 * serves one made-up host and refuses every other. Three things keep others out. A request must name
 * that host, must come as a browser with this proxy sends it, and must carry a secret that is made anew
 * at every start and reaches the browser over its debugging pipe alone.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer } from "node:http";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";

import { WebSocketServer } from "ws";
import type { WebSocket } from "ws";

export const SECRET_COOKIE = "gate";

export interface GatewayOptions {
  /** Such as `http://tavro.localhost`. */
  readonly origin: string;
  /** Answers a request that was let in. The path is as the browser sent it, its query included. */
  readonly answer: (path: string, request: IncomingMessage, response: ServerResponse) => Promise<void>;
  /** Whether this path may be what a window shows. */
  readonly isPage: (path: string) => boolean;
  /** Resolves when every window that waits for its page is ready to run it. */
  readonly whenWindowsAreReady: () => Promise<unknown>;
  /** Whether somebody of ours made this token; it may be known only a moment later. */
  readonly acceptSocket: (token: string) => Promise<((socket: WebSocket) => void) | undefined>;
}

export interface Gateway {
  readonly port: number;
  readonly secret: string;
  close(): void;
}

export async function startGateway(options: GatewayOptions): Promise<Gateway> {
  const secret = randomBytes(32).toString("hex");
  const { host } = new URL(options.origin);

  const server = createServer((request, response) => {
    void respond(request, response).catch((error: unknown) => {
      console.error("[runtime] a request of the page failed:", error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
  server.on("upgrade", (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    void upgrade(request, connection, head).catch(() => connection.destroy());
  });
  // Sockets of the page ask the proxy for a tunnel. It leads back into this very server.
  server.on("connect", (request: IncomingMessage, connection: Duplex) => {
    connection.on("error", () => connection.destroy());
    if (request.url !== `${host}:80`) return void connection.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    connection.write("HTTP/1.1 200 Connected\r\n\r\n");
    server.emit("connection", connection);
  });
  // No limit of size (0): a recording may be larger than the 100 MiB that sockets take by themselves.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 0, perMessageDeflate: false });

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = pathOf(request, options.origin, host);
    const isWindowPage = request.headers["sec-fetch-dest"] === "document";
    if (path === undefined) return end(response, 403);
    if (isWindowPage) {
      // An empty answer leaves the window with the page that it has.
      if (!options.isPage(path)) return end(response, 204);
      await options.whenWindowsAreReady();
      // A browser that just started asks before it got the secret. Asked to ask again, it has it; anybody
      // else is sent round in circles.
      if (!knowsSecret(request, secret)) {
        return end(response, 307, { Location: path, "Cache-Control": "no-store" });
      }
    }
    if (!knowsSecret(request, secret)) return end(response, 403);
    await options.answer(path, request, response);
  }

  async function upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): Promise<void> {
    const path = pathOf(request, options.origin, host);
    const isOurs = request.headers.origin === options.origin && knowsSecret(request, secret);
    const token = path?.startsWith(SOCKET_PATH) ? path.slice(SOCKET_PATH.length + 1) : undefined;
    const take = isOurs && token ? await options.acceptSocket(token) : undefined;
    if (!take) return void connection.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    sockets.handleUpgrade(request, connection, head, take);
  }

  await listen(server);
  return {
    port: (server.address() as AddressInfo).port,
    secret,
    close: () => {
      for (const socket of sockets.clients) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}

export const SOCKET_PATH = "/.runtime/socket";

/** Plain requests come to a proxy with the whole address, those through a tunnel with the path alone. */
function pathOf(request: IncomingMessage, origin: string, host: string): string | undefined {
  if (request.headers.host !== host) return undefined;
  const url = request.url ?? "";
  if (url.startsWith(`${origin}/`)) return url.slice(origin.length);
  return url.startsWith("/") ? url : undefined;
}

function knowsSecret(request: IncomingMessage, secret: string): boolean {
  const cookies = (request.headers.cookie ?? "").split("; ");
  const given = cookies.find((cookie) => cookie.startsWith(`${SECRET_COOKIE}=`)) ?? "";
  const expected = `${SECRET_COOKIE}=${secret}`;
  return given.length === expected.length && timingSafeEqual(Buffer.from(given), Buffer.from(expected));
}

function end(response: ServerResponse, status: number, headers: Record<string, string> = {}): void {
  response.writeHead(status, headers).end();
}

function listen(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
}
