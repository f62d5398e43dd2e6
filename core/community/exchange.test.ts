import { expect, test } from "vitest";

import { startServer } from "../../test/services/frame/server.ts";
import { exchange } from "./exchange.ts";

test("neither a head that never comes nor a body that never ends is waited for", async () => {
  const server = await startServer();
  server.route("GET /", () => ({ json: { ok: true } }));
  const ask = () => exchange({ endpoint: { ok: true, url: server.url }, deadlineMs: 600_000 }, 300);
  server.fault({ kind: "stall-after", bytes: 3, times: 1 });
  expect(await ask()).not.toHaveProperty("body.ok");
  server.fault({ kind: "stall" });
  expect(await ask()).toEqual({ kind: "unreachable" });
  await server.close();
});
