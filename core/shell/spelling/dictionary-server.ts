/**
 * Where the browser layer takes dictionaries from: the shipped ones lie in a folder, any other is asked
 * for at the public place of Chromium's dictionaries and passed on.
 */
import { readdir, readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { boundedAnswer } from "../../base/bounded-answer.ts";

/** Answers the bytes, or null when there are none to be had. */
export type FetchDictionary = (address: string) => Promise<Uint8Array | null>;

export interface DictionaryCounters {
  /** Answered from the shipped files. */
  local: number;
  /** Fetched and passed on. */
  remote: number;
  missed: number;
}

export interface DictionaryServer {
  readonly address: string;
  readonly counters: Readonly<DictionaryCounters>;
}

const PUBLIC_DICTIONARY_HOST = "redirector.gvt1.com";
const DICTIONARY_NAME = /^[a-z]{2,3}(?:-[a-z0-9]{1,12}){0,3}-\d{1,3}-\d{1,3}\.bdic$/i;

export async function startDictionaryServer(
  folder: string,
  fetchMissing: FetchDictionary | null,
): Promise<DictionaryServer> {
  const counters = { local: 0, remote: 0, missed: 0 };
  const server = createServer((request, response) => {
    answer(request, folder, fetchMissing, counters).then(
      (found) => send(request, response, found),
      () => send(request, response, 500),
    );
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  // It serves the window, and is no reason to stay when that is gone.
  server.unref();
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, counters };
}

/** The bytes, or the status that says why there are none. */
async function answer(
  { method, url = "" }: IncomingMessage,
  folder: string,
  fetchMissing: FetchDictionary | null,
  counters: DictionaryCounters,
): Promise<Uint8Array | number> {
  if (method !== "GET" && method !== "HEAD") return 405;
  const name = dictionaryFileFor(url);
  if (name === null) return 404;

  const shipped = await findDictionaryFile(folder, name);
  if (shipped !== null) {
    counters.local++;
    return readFile(join(folder, shipped));
  }
  const address = `https://${PUBLIC_DICTIONARY_HOST}/edgedl/chrome/dict/${name.toLowerCase()}`;
  const fetched = await fetchMissing?.(address).catch(() => null);
  counters[fetched ? "remote" : "missed"]++;
  return fetched ?? 404;
}

function send(request: IncomingMessage, response: ServerResponse, found: Uint8Array | number): void {
  if (typeof found === "number") return void response.writeHead(found).end();
  response.writeHead(200, { "Content-Type": "application/octet-stream", "Content-Length": found.length });
  response.end(request.method === "HEAD" ? undefined : found);
}

/** The dictionary that a request names, or null. Only the last part of its path counts. */
export function dictionaryFileFor(requestPath: string): string | null {
  let path: string;
  try {
    path = decodeURIComponent(requestPath.replace(/\?.*$/s, ""));
  } catch {
    return null;
  }
  const name = path.slice(path.lastIndexOf("/") + 1);
  return DICTIONARY_NAME.test(name) ? name : null;
}

/** The file as it is written on the disk, whatever the letter case of the name asked for. */
export async function findDictionaryFile(folder: string, name: string): Promise<string | null> {
  const files = await readdir(folder).catch(() => []);
  return files.find((file) => file.toLowerCase() === name.toLowerCase()) ?? null;
}

/** In bytes. The largest public ones have a few million. */
const LARGEST_DICTIONARY = 50_000_000;

/** Fetches over the network; an answer that is no success counts as none. */
export async function fetchPublicDictionary(address: string): Promise<Uint8Array | null> {
  const response = await fetch(address, { signal: AbortSignal.timeout(30_000) });
  return response.ok ? new Uint8Array(await boundedAnswer(response, LARGEST_DICTIONARY).arrayBuffer()) : null;
}
