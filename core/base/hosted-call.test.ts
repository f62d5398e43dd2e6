import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { Fault } from "../../test/services/frame/faults.ts";
import { type StandInServer, startServer } from "../../test/services/frame/server.ts";
import { type EndpointRules, hostedJson, type HostedRequest, resolveEndpoint } from "./hosted-call.ts";

test.each<[string | undefined, EndpointRules, string]>([
  [undefined, {}, "missing"],
  ["  ", {}, "missing"],
  ["api.example.com", {}, "invalid"],
  ["http://api.example.com", {}, "invalid"],
  ["http://localhost.example.com", {}, "invalid"],
  ["http://[::1]:8080/a", {}, "http://[::1]:8080"],
  [" https://me:secret@api.example.com/a/?b#c ", {}, "https://api.example.com"],
  ["https://api.example.com/a//?b", { keep: "path" }, "https://api.example.com/a"],
  ["https://api.example.com/a/?b", { keep: "whole" }, "https://api.example.com/a/?b"],
])("the address %j with %j is %s", (raw, rules, expected) => {
  const endpoint = resolveEndpoint(raw, rules);
  expect(endpoint.ok ? endpoint.url : endpoint.reason).toBe(expected);
});

let server: StandInServer;
beforeEach(async () => {
  server = await startServer();
  server.route("POST /echo", ({ json, bearer }) => ({ json: { json, bearer } }));
});
afterEach(() => server.close());

function call(more: Partial<HostedRequest> = {}) {
  const request = { endpoint: resolveEndpoint(server.url), path: "/echo", json: "tide", deadlineMs: 20_000 };
  return hostedJson({ ...request, bearer: () => "token", ...more }, (json) =>
    typeof json === "object" ? json : null,
  );
}

test("sends the token and the body, and hands over what the reader made of the answer", async () => {
  expect(await call()).toMatchObject({ kind: "answered", value: { json: "tide", bearer: "token" } });
});

test("sends nothing without an address or a token, unless the route needs none", async () => {
  expect(await call({ endpoint: resolveEndpoint("") })).toEqual({
    kind: "not-configured",
    reason: "missing",
  });
  expect(await call({ bearer: () => null })).toEqual({ kind: "signed-out" });
  const cannotTell = () => Promise.reject(new Error("the token ran out offline"));
  expect(await call({ bearer: cannotTell })).toEqual({ kind: "unreachable", reason: "network" });
  expect(server.received).toEqual([]);
  expect(await call({ bearer: () => null, bearerOptional: true })).toMatchObject({ kind: "answered" });
});

test.each<[string, Fault, Partial<HostedRequest>]>([
  ["network", { kind: "drop" }, {}],
  ["network", { kind: "drop-after", bytes: 5 }, {}],
  ["timeout", { kind: "stall" }, { deadlineMs: 50 }],
  ["timeout", { kind: "stall" }, { silenceMs: 50 }],
  ["stalled", { kind: "stall-after", bytes: 5 }, { idleMs: 50 }],
  ["cancelled", { kind: "stall" }, { signal: AbortSignal.abort() }],
  ["too-large", { kind: "refuse", status: 200, json: { a: "long" } }, { maxBytes: 5 }],
  ["unreadable", { kind: "refuse", status: 200, text: "<html>" }, {}],
  ["unreadable", { kind: "refuse", status: 200, json: 7 }, {}],
  [
    "redirected",
    { kind: "refuse", status: 307, headers: { location: "/echo" }, times: 1 },
    { followRedirects: true },
  ],
])("is unreachable (%s) after %j, and does not ask again", async (reason, fault, more) => {
  server.fault(fault);
  expect(await call(more)).toMatchObject({ kind: "unreachable", reason });
  expect(server.received.length).toBeLessThanOrEqual(1);
});

test("a refusal stays a refusal, whether or not its body can be read", async () => {
  server.fault({ kind: "refuse", status: 401, json: { code: "expired" }, times: 1 });
  server.fault({ kind: "refuse", status: 502, text: "<html>", times: 1 });
  expect(await call()).toMatchObject({ kind: "refused", status: 401, body: { code: "expired" } });
  expect(await call()).toMatchObject({ kind: "refused", status: 502, body: undefined });
});

test("a body that flows steadily is not cut off, however long it takes", async () => {
  const read = async (incoming: IncomingMessage, response: ServerResponse) => {
    let received = 0;
    for await (const chunk of incoming) {
      received += (chunk as Buffer).length;
      await pause(2);
    }
    response.end(JSON.stringify({ received, length: incoming.headers["content-length"] }));
  };
  // Of a caller that gave up, the test below hears from the caller.
  const http = createServer((incoming, response) => void read(incoming, response).catch(() => {}));
  await once(http.listen(0, "127.0.0.1"), "listening");
  const endpoint = resolveEndpoint(`http://127.0.0.1:${(http.address() as AddressInfo).port}`);
  const body = new Uint8Array(24 * 1024 * 1024);
  const began = performance.now();
  const answer = await call({ endpoint, json: undefined, body, silenceMs: 400 });
  expect(performance.now() - began).toBeGreaterThan(400);
  expect(answer).toMatchObject({ value: { received: body.length, length: String(body.length) } });
  http.close();
});
