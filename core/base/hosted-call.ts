/**
 * What every client of a hosted service shares. Each client keeps its own sentences and its own reading of statuses.
 *
 * - The address and the token are read at each call. Without either, nothing is sent.
 * - The token goes into `authorization` and nowhere else. Nothing is renewed or repeated here.
 * - No redirect is followed: it would carry the request to a host that nobody configured.
 * - Every call has a deadline, and every body a size bound and an idle limit.
 * - Nothing throws, and nothing is logged. A transport's own error can quote an address or a header, so it stays here.
 */

export type Endpoint = { ok: true; url: string } | { ok: false; reason: "missing" | "invalid" };

export interface EndpointRules {
  /** What of the address counts: `origin` by default, `path` without its closing slashes, or the `whole` of it. */
  keep?: "origin" | "path" | "whole";
}

const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** Give it the variable as it is now: `resolveEndpoint(process.env["HALVEK_BROKER_URL"])`. */
export function resolveEndpoint(raw: string | undefined, { keep = "origin" }: EndpointRules = {}): Endpoint {
  const text = raw?.trim() ?? "";
  if (text === "") return { ok: false, reason: "missing" };
  const url = URL.parse(text);
  const isLocal = url?.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname);
  if (!url || (url.protocol !== "https:" && !isLocal)) return { ok: false, reason: "invalid" };
  if (keep === "origin") return { ok: true, url: url.origin };
  const path = keep === "path" ? url.pathname.replace(/\/+$/, "") : url.pathname + url.search;
  return { ok: true, url: url.origin + path };
}

export interface HostedRequest {
  endpoint: Endpoint;
  /** Begins with a slash; its parts are encoded by the caller. */
  path?: string;
  /** By default POST with a body and GET without. */
  method?: "GET" | "HEAD" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Reads the account's access token; throws when it cannot tell. Absent for a route that takes none. */
  bearer?: () => Promise<string | null> | string | null;
  /** The route also answers somebody who is signed out. */
  bearerOptional?: boolean;
  headers?: Readonly<Record<string, string>>;
  json?: unknown;
  body?: Uint8Array<ArrayBuffer>;
  /** From the first byte sent to the last byte read. */
  deadlineMs: number;
  /** The longest silence before the answer begins. What still leaves this computer is none, however slowly it does. */
  silenceMs?: number;
  /** The longest silence once the answer has begun. */
  idleMs?: number;
  maxBytes?: number;
  /** Stops the call; it then answers `cancelled`. */
  signal?: AbortSignal | undefined;
  /** For public files only: a request with a token never follows one. */
  followRedirects?: boolean;
  /** In place of the pooled client, for a call that needs a connection of its own. */
  fetch?: (address: string, init: RequestInit) => Promise<Response>;
}

export interface AnswerHead {
  status: number;
  headers: Headers;
}

export type UnreachableReason =
  | "network"
  | "timeout"
  | "stalled"
  | "redirected"
  | "too-large"
  | "unreadable"
  | "cancelled";

export type HostedFailure =
  | { kind: "not-configured"; reason: "missing" | "invalid" }
  | { kind: "signed-out" }
  /** Any status from 400 up. `body` is its JSON, or undefined: take a code from it, never a text to show. */
  | ({ kind: "refused"; body: unknown } & AnswerHead)
  /** With a `status`, the answer had begun, so the service may have acted. */
  | { kind: "unreachable"; reason: UnreachableReason; status?: number };

export type HostedOutcome<Value> = ({ kind: "answered"; value: Value } & AnswerHead) | HostedFailure;

const USUAL_IDLE_MS = 60_000;
const USUAL_MAX_BYTES = 8 * 1024 * 1024;
const MAX_REFUSAL_BYTES = 256 * 1024;

/** `read` is given the answer's JSON (undefined for an empty body), and answers null for what it does not understand. */
export function hostedJson<Value>(
  request: HostedRequest,
  read: (json: unknown) => Value | null,
): Promise<HostedOutcome<Value>> {
  return hostedStream(request, async (chunks) => {
    const bytes = await collect(chunks);
    return read(bytes.length === 0 ? undefined : parseJson(bytes));
  });
}

export function hostedBytes(request: HostedRequest): Promise<HostedOutcome<Buffer>> {
  return hostedStream(request, collect);
}

/**
 * Hands a successful answer to `consume` as it arrives. It may stop reading early. When it throws or answers null, the
 * answer counts as unreadable; a failure of its own, such as a full disk, is for it to answer as a value.
 */
export async function hostedStream<Value>(
  request: HostedRequest,
  consume: (chunks: AsyncIterable<Uint8Array>, head: AnswerHead) => Promise<Value | null>,
): Promise<HostedOutcome<Value>> {
  const { endpoint, bearer, idleMs = USUAL_IDLE_MS, maxBytes = USUAL_MAX_BYTES } = request;
  if (!endpoint.ok) return { kind: "not-configured", reason: endpoint.reason };
  let token: string | null | undefined;
  try {
    token = await bearer?.();
  } catch {
    if (!request.bearerOptional) return { kind: "unreachable", reason: "network" };
  }
  if (bearer && !token && !request.bearerOptional) return { kind: "signed-out" };

  const line = openLine(request);
  let response: Response | undefined;
  const unreachable = (reason: UnreachableReason): HostedFailure => ({
    kind: "unreachable",
    reason: line.cutFor() ?? reason,
    ...(response && { status: response.status }),
  });
  try {
    const send = request.fetch ?? fetch;
    response = await send(endpoint.url + (request.path ?? ""), fetchOptions(request, token, line));
    line.answers();
    const head = { status: response.status, headers: response.headers };
    if (head.status >= 400) {
      const chunks = boundedChunks(response, line, idleMs, MAX_REFUSAL_BYTES);
      return {
        kind: "refused",
        ...head,
        body: await collect(chunks)
          .then(parseJson)
          .catch(() => undefined),
      };
    }
    if (head.status >= 300) return unreachable("redirected");
    const value = await consume(boundedChunks(response, line, idleMs, maxBytes), head);
    return value === null ? unreachable("unreadable") : { kind: "answered", ...head, value };
  } catch {
    return unreachable(response ? "unreadable" : "network");
  } finally {
    line.close();
  }
}

function fetchOptions(request: HostedRequest, token: string | null | undefined, line: Line): RequestInit {
  const isJson = request.json !== undefined;
  const body = isJson ? JSON.stringify(request.json) : (request.body ?? null);
  const watched = body !== null && request.silenceMs !== undefined ? Buffer.from(body) : null;
  return {
    method: request.method ?? (body === null ? "GET" : "POST"),
    headers: {
      ...(isJson && { "content-type": "application/json" }),
      ...request.headers,
      ...(token && { authorization: `Bearer ${token}` }),
      ...(watched && { "content-length": String(watched.length) }),
    },
    ...(watched ? { body: inPieces(watched, line.moves), duplex: "half" } : { body }),
    redirect: request.followRedirects && !token ? "follow" : "manual",
    ...patientConnections(),
    signal: line.signal,
  };
}

let connections: object | undefined;

/**
 * Left to itself, Node's client gives up after 300 s, also while a file is still on its way out. How long a call may take,
 * and be silent, the call says itself.
 */
function patientConnections(): object {
  if (connections) return connections;
  // Node loads its client with the first of these, and only the client in use tells of which kind it is.
  new Headers();
  const usual = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1")) as object | undefined;
  if (!usual) return (connections = {});
  const Connections = usual.constructor as new (limits: object) => object;
  return (connections = { dispatcher: new Connections({ headersTimeout: 0, bodyTimeout: 0 }) });
}

const PIECE_BYTES = 64 * 1024;

/** Each piece is asked for once the line has taken the one before it. */
function inPieces(bytes: Uint8Array<ArrayBuffer>, onAsked: () => void): ReadableStream {
  let sent = 0;
  return new ReadableStream(
    {
      pull(controller) {
        onAsked();
        if (sent < bytes.length) controller.enqueue(bytes.subarray(sent, (sent += PIECE_BYTES)));
        else controller.close();
      },
    },
    { highWaterMark: 0 },
  );
}

type Line = ReturnType<typeof openLine>;

/** The connection of one call. It remembers the first reason for which it was cut. */
function openLine({ deadlineMs, silenceMs, signal }: HostedRequest) {
  const connection = new AbortController();
  let reason: UnreachableReason | undefined;
  const cut = (why: UnreachableReason) => {
    reason ??= why;
    connection.abort();
  };
  const cancel = () => cut("cancelled");
  const deadline = setTimeout(cut, deadlineMs, "timeout");
  const silence = silenceMs === undefined ? undefined : setTimeout(cut, silenceMs, "timeout");
  if (signal?.aborted) cancel();
  signal?.addEventListener("abort", cancel);
  return {
    signal: connection.signal,
    cut,
    cutFor: () => reason,
    moves: () => silence?.refresh(),
    answers: () => clearTimeout(silence),
    close() {
      clearTimeout(deadline);
      clearTimeout(silence);
      signal?.removeEventListener("abort", cancel);
      // Lets go of a body that nobody read to its end.
      connection.abort();
    },
  };
}

async function* boundedChunks(
  response: Response,
  line: Line,
  idleMs: number,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  const reader = response.body?.getReader();
  for (let received = 0; reader;) {
    // Only the wait for the service counts as silence, not the time that the consumer takes.
    const silence = setTimeout(line.cut, idleMs, "stalled");
    let chunk: Uint8Array | undefined;
    try {
      chunk = (await reader.read()).value;
    } catch (error) {
      line.cut("network");
      throw error;
    } finally {
      clearTimeout(silence);
    }
    if (!chunk) return;
    received += chunk.length;
    if (received > maxBytes) {
      line.cut("too-large");
      throw new RangeError(`an answer of more than ${maxBytes} bytes`);
    }
    yield chunk;
  }
}

async function collect(chunks: AsyncIterable<Uint8Array>): Promise<Buffer> {
  const all: Uint8Array[] = [];
  for await (const chunk of chunks) all.push(chunk);
  return Buffer.concat(all);
}

function parseJson(bytes: Uint8Array): unknown {
  return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
}
