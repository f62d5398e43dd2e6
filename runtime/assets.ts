import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";

import type { AssetHandler, Assets } from "./asset-types.ts";

/**
 * What a world holds may come from anywhere, and a page of it shown in a frame would stand on the
 * application's own origin. So it runs no script and counts as a stranger.
 */
const STRANGER = "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:";

export class AssetSchemes implements Assets {
  private readonly handlers = new Map<string, AssetHandler>();

  handle(scheme: string, handler: AssetHandler): () => void {
    if (this.handlers.has(scheme)) throw new Error(`The scheme "${scheme}" already has a handler.`);
    this.handlers.set(scheme, handler);
    return () => void this.handlers.delete(scheme);
  }

  /** Answers `/<scheme>/<host>/<path>`; false when the path is of no scheme. */
  async serve(path: string, request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const [, scheme = "", rest = ""] = /^\/([^/]+)\/(.*)$/s.exec(path) ?? [];
    const handler = this.handlers.get(scheme);
    if (!handler) return false;
    const { range } = request.headers;
    const answer = await handler({ method: request.method ?? "GET", url: `${scheme}://${rest}`, range });
    const headers = { ...answer.headers };
    // The browser shows documents of this kind in a viewer of its own, which a sandbox would keep out.
    if (headers["Content-Type"] !== "application/pdf") headers["Content-Security-Policy"] = STRANGER;
    response.writeHead(answer.status, headers);
    if (!answer.body) response.end();
    else if (answer.body instanceof Uint8Array) response.end(answer.body);
    // A player that seeks leaves the rest unread.
    else await pipeline(answer.body, response).catch(() => undefined);
    return true;
  }
}
