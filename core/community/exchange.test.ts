/*
 * Checks that the short phase limit ends a stalled call, long before the ten-minute deadline given
 * beside it. The server stalls one route before its head and the other after three bytes of body.
 */
import { expect, test } from "vitest";

import { startServer } from "../../test/services/frame/server.ts";
import { exchange } from "./exchange.ts";

test("neither a head that never comes nor a body that never ends is waited for", async () => {
  const server = await startServer();
  server.route("GET /:part", () => ({ json: { ok: true } }));
  server.fault({ kind: "stall-after", bytes: 3, on: "/body" });
  server.fault({ kind: "stall", on: "/head" });
  const ask = (part: string) =>
    exchange({ endpoint: { ok: true, url: `${server.url}/${part}` }, deadlineMs: 600_000 }, 300);
  expect(await ask("body")).not.toHaveProperty("body.ok");
  expect(await ask("head")).toEqual({ kind: "unreachable" });
  await server.close();
});
