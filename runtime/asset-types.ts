import type { Readable } from "node:stream";

export interface AssetRequest {
  readonly method: string;
  /** As the page wrote it, such as `halvek-asset://world/images/a.png`; nothing decoded or resolved. */
  readonly url: string;
  /** The `Range` header, when there is one. */
  readonly range: string | undefined;
}

export interface AssetAnswer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string | number>>;
  readonly body?: Readable | Uint8Array;
}

export type AssetHandler = (request: AssetRequest) => AssetAnswer | Promise<AssetAnswer>;

/**
 * Files that a page loads through a scheme of the application's own. The same handler answers
 * `halvek-asset://world/a.png`, which suits pictures and style sheets, and `/halvek-asset/world/a.png`
 * of the page's origin, which audio, video, masks and a canvas that is read back need.
 */
export interface Assets {
  /** A second handler for one scheme is an error. */
  handle(scheme: string, handler: AssetHandler): () => void;
}
