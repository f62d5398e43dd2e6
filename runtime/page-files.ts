import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, sep } from "node:path";
import { pipeline } from "node:stream/promises";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
};

/** The end of a name that the build makes from the file's content, as in `chunk-7XJU65Q3.js`. */
const NAMED_BY_CONTENT = /-[0-9A-Z]{8}\.\w+$/;

/** Answers a file; false, and no answer yet, when there is none. */
export async function serveFile(
  file: string,
  request: IncomingMessage,
  response: ServerResponse,
  headers: Record<string, string> = {},
): Promise<boolean> {
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile()) return false;
  // The browser asks each time whether the file is still the same. Thus it keeps the compiled scripts,
  // and a new build shows at once. The page's many parts it need not ask for: a changed one has another name.
  const lifetime = NAMED_BY_CONTENT.test(file) ? "max-age=31536000, immutable" : "no-cache";
  const tag = `"${found.mtimeMs.toString(36)}-${found.size.toString(36)}"`;
  const common = { "Cache-Control": lifetime, ETag: tag, ...headers };
  if (request.headers["if-none-match"] === tag) {
    response.writeHead(304, common).end();
    return true;
  }
  response.writeHead(200, {
    ...common,
    "Content-Type": CONTENT_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
    "Content-Length": found.size,
    "X-Content-Type-Options": "nosniff",
  });
  // A page that is gone wants no more of its file.
  await pipeline(createReadStream(file), response).catch(() => undefined);
  return true;
}

/** The file that a path of the page names, or undefined when the path leaves the folder. */
export function fileInside(folder: string, path: string): string | undefined {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path.split("?", 1)[0] ?? "");
  } catch {
    return undefined;
  }
  if (decoded.includes("\0")) return undefined;
  const file = join(folder, decoded);
  return file.startsWith(folder.endsWith(sep) ? folder : folder + sep) ? file : undefined;
}
