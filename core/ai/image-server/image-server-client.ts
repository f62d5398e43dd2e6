/**
 * The client of an image server that the person runs themselves. It is no hosted service: it may be anywhere on their
 * network, takes no token, and its own error texts are wanted. One request an operation; nothing throws or is repeated.
 */
import type { ComfyFailure, ComfyResult } from "../../../common/ai/pictures/image-candidates.ts";
import { isFilledText, isMapping, isText, listOrNone, messageOf } from "../../../common/unknown-values.ts";
import { boundedAnswer } from "../../base/bounded-answer.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { namedImageServer } from "../../base/named-image-server.ts";
import { failure } from "./image-server-failure.ts";

/**
 * Used when neither the caller nor `namedImageServer` names a host.
 */
const DEFAULT_COMFY_HOST = "127.0.0.1:8188";
/**
 * For questions that the server answers from what it knows: its health and its history.
 */
const QUICK_MS = 5000;
/**
 * For the requests that carry a workflow or a picture.
 */
const SLOW_MS = 30_000;
const MAX_DETAIL_CHARS = 500;
/** No picture of a usual size comes near it. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;
/** One transparent pixel. */
const STUB_PNG_BYTES = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=",
  "base64",
);

/**
 * `undefined` is allowed in so many words, so that callers can hand on their own optional settings
 * without first removing the empty ones.
 */
export interface ComfyClientOptions {
  host?: string | undefined;
  timeoutMs?: number | undefined;
}

/**
 * The three values by which `/view` finds a picture. They come from the history and go back as
 * they are.
 */
export interface ComfyImageRef {
  filename: string;
  subfolder: string;
  type: string;
}

/**
 * The list of a complete prompt has at least one member by its type, so a caller may take the
 * first without a check.
 */
type Progress =
  | { status: "pending" }
  | { status: "complete"; imageRefs: [ComfyImageRef, ...ComfyImageRef[]] };

/**
 * With the switch on, none of the four operations reaches the network. It is asked at each call
 * and not once at loading.
 */
const isStubbed = () => testSwitchOn("DEVADIDOV_COMFY_STUB");

/**
 * The status alone decides, and the body is not read.
 */
export async function checkHealth(options: ComfyClientOptions = {}): Promise<ComfyResult> {
  if (isStubbed()) return { ok: true };
  const request = { route: "/system_stats", usualMs: QUICK_MS, late: "ComfyUI did not respond in time." };
  return exchange(request, options, async ({ ok, status }) =>
    ok ? { ok } : badStatus(`ComfyUI health endpoint returned HTTP ${status}.`, status),
  );
}

export async function submitPrompt(
  workflow: object,
  options: ComfyClientOptions = {},
): Promise<ComfyResult<{ promptId: string }>> {
  if (isStubbed()) return { ok: true, promptId: "stub-prompt-id" };
  const late = "ComfyUI did not accept the workflow in time.";
  const request = { route: "/prompt", json: { prompt: workflow }, usualMs: SLOW_MS, late };
  return exchange<{ promptId: string }>(request, options, async (response) => {
    const { ok, status } = response;
    // This comes before the general check of the status, because the body of a 400 says what is
    // wrong with the workflow. A body that is not JSON counts as none, and the refusal is still
    // reported.
    if (status === 400) return refusalOfWorkflow(await response.json().catch(() => undefined));
    if (!ok) return badStatus(`ComfyUI returned HTTP ${status} on prompt submit.`, status);
    const read = await readObject(response, "prompt submit");
    if (!read.ok) return read;
    const promptId = read.body["prompt_id"];
    return isFilledText(promptId)
      ? { ok: true, promptId }
      : failure("bad-response", "ComfyUI response did not include a prompt_id.");
  });
}

/**
 * Sorts a refusal into a missing model, which the person can put right, and everything else.
 */
function refusalOfWorkflow(body: unknown): ComfyFailure {
  // The server's own words are the detail, cut to their first 500 characters. Without a body it is
  // just `HTTP 400`.
  const detail = body ? JSON.stringify(body).slice(0, MAX_DETAIL_CHARS) : "HTTP 400";
  // One matching record of any node is enough. With the message `Value not in list` the first test
  // finds nothing, and the details decide: `ckpt_name: 'sdxl.safetensors' not in []` matches.
  const lacksModel = listsUnder(isMapping(body) && body["node_errors"], "errors").some(
    ({ message, details }) =>
      (isText(message) && /model|checkpoint|lora|vae|not found|missing/i.test(message)) ||
      // "Value not in list", says the message of a model that the server does not have.
      (isText(details) && /^(?:ckpt|model)_name: .* not in /.test(details)),
  );
  return lacksModel
    ? failure("model-missing", "ComfyUI rejected the workflow because a required model is missing.", detail)
    : failure("bad-response", "ComfyUI rejected the workflow.", detail);
}

/** A prompt that the server ran and failed has no pictures either, and stays pending. */
export async function pollResult(
  promptId: string,
  options: ComfyClientOptions = {},
): Promise<ComfyResult<Progress>> {
  if (isStubbed()) {
    return {
      ok: true,
      status: "complete",
      imageRefs: [{ filename: "stub.png", subfolder: "", type: "output" }],
    };
  }
  const late = "ComfyUI did not respond to the history poll in time.";
  // `encodeURIComponent` throws on half of a surrogate pair, and this line runs before `exchange`
  // could catch it. Such halves are replaced first.
  const request = {
    route: `/history/${encodeURIComponent(promptId.replace(/\p{Surrogate}/gu, "\ufffd"))}`,
    usualMs: QUICK_MS,
    late,
  };
  return exchange<Progress>(request, options, async (response) => {
    const { ok, status } = response;
    if (!ok) return badStatus(`ComfyUI history endpoint returned HTTP ${status}.`, status);
    const read = await readObject(response, "history poll");
    if (!read.ok) return read;
    // Only an own key counts. An id such as `constructor` would otherwise find what every object
    // inherits. An id that the history does not hold yet gives `false`, and so ends as pending.
    const entry = Object.hasOwn(read.body, promptId) && read.body[promptId];
    // A number or text in place of the record is an error, while null and other empty values count
    // as not there yet.
    if (entry && typeof entry !== "object")
      return failure("bad-response", "ComfyUI history entry was not an object.");
    // A record without a file name is dropped, as it could not be downloaded. A missing subfolder
    // becomes an empty text and a missing type becomes `output`.
    const [first, ...others] = listsUnder(isMapping(entry) && entry["outputs"], "images").flatMap(
      ({ filename, subfolder, type }) =>
        isText(filename)
          ? { filename, subfolder: isText(subfolder) ? subfolder : "", type: isText(type) ? type : "output" }
          : [],
    );
    return first
      ? { ok: true, status: "complete", imageRefs: [first, ...others] }
      : { ok: true, status: "pending" };
  });
}

export async function downloadImage(
  { filename, subfolder, type }: ComfyImageRef,
  options: ComfyClientOptions = {},
): Promise<ComfyResult<{ data: Uint8Array }>> {
  if (isStubbed()) return { ok: true, data: STUB_PNG_BYTES };
  // `URLSearchParams` escapes the names, so an `&` or a space in a file name stays part of its
  // value.
  const route = `/view?${new URLSearchParams({ filename, subfolder, type }).toString()}`;
  const request = { route, usualMs: SLOW_MS, late: "ComfyUI did not deliver the image in time." };
  return exchange<{ data: Uint8Array }>(request, options, async (response) => {
    const { ok, status } = response;
    if (!ok) return badStatus(`ComfyUI returned HTTP ${status} on image download.`, status);
    // A body that breaks off or grows too large is caught here and reported as a bad response.
    // Left to `exchange`, it would be called a network failure. Running out of time still ends as
    // `timeout`, because `exchange` looks at that last.
    try {
      const data = new Uint8Array(await response.arrayBuffer());
      return data.length > 0
        ? { ok: true, data }
        : failure("bad-response", "ComfyUI returned an empty image body.");
    } catch (error) {
      return failure("bad-response", "Could not read the image bytes from ComfyUI.", messageOf(error));
    }
  });
}

interface ServerRequest {
  route: string;
  /**
   * With a value the request is a POST with JSON; without one it is a plain GET.
   */
  json?: unknown;
  /**
   * The time limit when the caller gives none.
   */
  usualMs: number;
  /** The sentence for running out of time. */
  late: string;
}

/** The time limit covers `read` too. */
async function exchange<What>(
  { route, json, usualMs, late }: ServerRequest,
  { host, timeoutMs = usualMs }: ComfyClientOptions,
  read: (response: Response) => Promise<ComfyResult<What>>,
): Promise<ComfyResult<What>> {
  // One controller serves two ends: the deadline aborts through it, and so does the release of an
  // unread body.
  const line = new AbortController();
  const deadline = setTimeout(() => line.abort(), timeoutMs);
  const post = {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(json),
  };
  // The `catch` stands after `read`, so an error thrown while reading also becomes a failure and
  // nothing rejects. With `manual` a redirect arrives as an answer with its own status, which the
  // readers treat as not ok.
  const result = await fetch(serverAddress(host) + route, {
    ...(json !== undefined && post),
    signal: line.signal,
    // The description of a picture is for the host that the person named.
    redirect: "manual",
  })
    .then((answer) => read(boundedAnswer(answer, MAX_ANSWER_BYTES)))
    .catch(transportFailure);
  clearTimeout(deadline);
  // An abort may have reached `result` as a network failure or as a body that could not be read,
  // so the signal is asked first and overrules both. This has to stay above the `abort` below,
  // which sets the same flag after every request.
  if (line.signal.aborted) return failure("timeout", late, `exceeded ${timeoutMs}ms`);
  // Lets go of a body that nobody read.
  line.abort();
  return result;
}

function serverAddress(given: string | undefined): string {
  // A host of spaces counts as none, and the next source is tried.
  const host = given?.trim() || namedImageServer() || DEFAULT_COMFY_HOST;
  return (/^https?:\/\//i.test(host) ? host : `http://${host}`).replace(/\/+$/, "");
}

function transportFailure(error: unknown): ComfyFailure {
  // When every address of a name refuses, the cause has a code but no text.
  const { cause } = error as { cause?: { message?: string; code?: string } };
  // The message of a failed `fetch` is general, and the reason lies in its cause. Both are joined,
  // since the test below looks for the code in the joined text.
  const detail = `${messageOf(error)} ${cause?.message || cause?.code || ""}`.trim();
  return /ECONNREFUSED|ENOTFOUND|EHOSTUNREACH|ENETUNREACH/i.test(detail)
    ? failure("offline", "ComfyUI is not reachable. Make sure it is running on the configured host.", detail)
    : failure("network", "Could not reach ComfyUI. Check your network and the configured host.", detail);
}

const badStatus = (message: string, status: number) => failure("bad-response", message, `HTTP ${status}`);

/**
 * A JSON list passes too, being an object. It has none of the keys that callers look for, so it
 * fails or counts as pending there.
 */
async function readObject(
  response: Response,
  step: string,
): Promise<ComfyResult<{ body: Record<string, unknown> }>> {
  try {
    const body: unknown = await response.json();
    return typeof body === "object" && body !== null
      ? { ok: true, body: body as Record<string, unknown> }
      : failure("bad-response", `ComfyUI returned an unexpected response shape on ${step}.`);
  } catch (error) {
    return failure("bad-response", `ComfyUI returned a non-JSON body on ${step}.`, messageOf(error));
  }
}

/** The records that the nodes of a graph list under a key, in the order of the nodes. */
function listsUnder(nodes: unknown, key: string): Record<string, unknown>[] {
  // Whatever is not of the expected shape is passed over at each level. Keys that are whole
  // numbers come in rising order, so node 9 is before node 12 however the server wrote them, and
  // this settles which picture is the first.
  return Object.values(isMapping(nodes) ? nodes : {})
    .filter(isMapping)
    .flatMap((node) => listOrNone(node[key]).filter(isMapping));
}
