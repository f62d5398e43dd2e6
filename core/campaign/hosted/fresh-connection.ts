/** One request on a connection of its own. A pool whose idle connections all died at once would hand out another dead one. */
import { request as plainRequest } from "node:http";
import { request as secureRequest } from "node:https";
import { buffer } from "node:stream/consumers";

/** The same for the pooled client. */
export const LONGEST_SILENCE_MS = 300_000;

/**
 * `Response` throws when one of these statuses comes with a body, even an empty one.
 */
const WITHOUT_BODY = [204, 205, 304];

export async function freshConnectionFetch(address: string, init: RequestInit = {}): Promise<Response> {
  const { protocol } = new URL(address);
  if (protocol !== "https:" && protocol !== "http:")
    throw new Error(`fresh connection: unsupported protocol ${protocol}`);
  const body = init.body ?? undefined;
  if (body !== undefined && typeof body !== "string")
    throw new Error("fresh connection: only a string body is supported");
  // A signal that has already fired will not fire again, so the listener below would never cancel
  // this request.
  if (init.signal?.aborted) throw new Error("aborted");

  // `Headers` puts names in lower case, so the two set here replace the caller's instead of
  // standing beside them. The length counts bytes: "é" is two.
  const headers = {
    ...Object.fromEntries(new Headers(init.headers)),
    connection: "close",
    ...(body !== undefined && { "content-length": Buffer.byteLength(body) }),
  };
  const send = protocol === "https:" ? secureRequest : plainRequest;
  const request = send(address, { method: init.method ?? "GET", headers, agent: false });
  const cancel = () => request.destroy(new Error("aborted"));
  init.signal?.addEventListener("abort", cancel);
  // Activity on the socket restarts this timer, so a long answer that keeps flowing is not cut
  // off.
  request.setTimeout(LONGEST_SILENCE_MS, () => request.destroy(new Error("fresh connection: no answer")));
  try {
    return await new Promise<Response>((answered, failed) => {
      request.on("error", failed).end(body);
      request.on("response", (answer) => {
        const status = answer.statusCode ?? 0;
        // Repeated headers, such as `set-cookie`, stay separate pairs.
        const pairs = Object.entries(answer.headersDistinct).flatMap(([name, values = []]) =>
          values.map((value): [string, string] => [name, value]),
        );
        // The promise settles after the whole body is read, which keeps the abort listener in
        // place until then.
        buffer(answer)
          .then(
            (bytes) => new Response(WITHOUT_BODY.includes(status) ? null : bytes, { status, headers: pairs }),
          )
          .then(answered, failed);
      });
    });
  } finally {
    init.signal?.removeEventListener("abort", cancel);
  }
}
