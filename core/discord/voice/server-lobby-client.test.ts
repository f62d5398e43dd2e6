/*
 * Runs the real client against a local server with one canned reply, so parsing, the status
 * fallback and the narrowing to a join's answer are checked together. Each table row is asked
 * twice, first through `syncServerLobby` for the full answer, then through `serverLobbySource` for
 * the reason a join would see.
 */
import { expect, onTestFinished, test } from "vitest";

import { type Reply, startServer } from "../../../test/services/frame/server.ts";
import { serverLobbySource, syncServerLobby } from "./server-lobby-client.ts";

/**
 * In capitals, so that the lower-casing on the way out shows in the received body.
 */
const context = { product: "campaign", contextId: "AAAAAAAA-0000-4000-8000-000000000001" } as const;
const lobbyId = "900000000000000001";

async function answering(reply: Reply) {
  const server = await startServer();
  onTestFinished(() => server.close());
  server.route("POST /discord/lobby/sync", () => reply);
  // The path in the configured address is dropped: requests still arrive at the route above.
  return {
    server,
    options: { env: { HALVEK_DISCORD_AUTH_URL: `${server.url}/ignored` }, accessToken: async () => "t" },
  };
}

test.each<[Reply, object, string | undefined]>([
  [{ json: { joined: true, lobbyId } }, { kind: "ok" }, undefined],
  [{ json: { joined: false, lobbyId: null, reason: "context-ended" } }, { kind: "ok" }, "not-admitted"],
  [{ json: { joined: true, lobbyId, reason: "not-linked" } }, { kind: "bad-response" }, "not-available"],
  [{ body: "<html>" }, { kind: "bad-response" }, "not-available"],
  [{ status: 204 }, { code: "discord-unavailable" }, "unreachable"],
  [{ status: 403, json: { error: "odd" } }, { code: "not-admitted" }, "not-admitted"],
  [
    { status: 429, json: { retryAfterSeconds: 0.2 } },
    { code: "rate-limited", retryAfterSeconds: 1 },
    "unreachable",
  ],
  [{ status: 307, headers: { location: "/discord/lobby/sync" } }, { kind: "unreachable" }, "unreachable"],
])("%j is %j, and to a join %s", async (reply, answer, reason) => {
  const { server, options } = await answering(reply);
  expect(await syncServerLobby(context, options)).toMatchObject(answer);
  // An array must match in length too, so the 307 row also proves that the redirect was not
  // followed.
  expect(server.received).toMatchObject([
    { json: { contextId: context.contextId.toLowerCase() }, bearer: "t" },
  ]);
  expect(await serverLobbySource(options).ensure(context)).toEqual(
    reason ? { ok: false, reason } : { ok: true, lobbyId },
  );
});

// Both refusals come before any request, hence the empty list at the end.
test("nothing is sent for an odd context, or to an address with a user name", async () => {
  const { server, options } = await answering({});
  expect(await syncServerLobby({ ...context, contextId: "x" }, options)).toMatchObject({
    code: "bad-request",
  });
  const env = { HALVEK_DISCORD_AUTH_URL: server.url.replace("//", "//me@") };
  expect(await syncServerLobby(context, { ...options, env })).toEqual({ kind: "not-configured" });
  expect(server.received).toEqual([]);
});
