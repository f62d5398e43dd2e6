/*
 * Tests the owner gate against a local server that answers yes, with a token and a clock that the
 * tests can change. One helper builds the gate; a test then asks it for decisions and reads from
 * the server's received requests whether the service was asked.
 */
import { afterEach, expect, test, vi } from "vitest";

import { ownerFailure } from "../../common/owner/failures.ts";
import { startServer } from "../../test/services/frame/server.ts";

afterEach(() => vi.unstubAllEnvs());

/** Whether the build is installed is decided once a process, so each test loads the modules afresh. */
async function gateOfAYesService({ installed }: { installed: boolean }) {
  vi.resetModules();
  (await import("../base/development-switches.ts")).enterDesktopShell(() => installed);
  const server = await startServer();
  server.route("POST /operate", () => ({ json: { owner: true } }));
  vi.stubEnv("HALVEK_OWNER_CONTROL_PLANE_URL", `${server.url}/operate`);
  // The gate reads both through closures, so a test moves the clock or swaps the token by
  // assigning to this object.
  const moment = { token: "first", now: 0 };
  const gate = (await import("./owner-gate.ts")).createOwnerGate(
    async () => moment.token,
    () => moment.now,
  );
  return { ...gate, moment, server, [Symbol.asyncDispose]: () => server.close() };
}

test("an installed build ignores the switch, and an address from the environment", async () => {
  vi.stubEnv("HALVEK_OWNER_GATE_STUB", "owner");
  await using installed = await gateOfAYesService({ installed: true });
  expect(await installed.ownerGateDecision()).toEqual({ ok: false, reason: "unavailable" });
  await using fromSource = await gateOfAYesService({ installed: false });
  expect(await fromSource.ownerGateDecision()).toEqual({ ok: true });
  // The stub answers before a token is read, and the installed gate takes no address from the
  // environment, so neither server hears anything.
  expect([...installed.server.received, ...fromSource.server.received]).toEqual([]);
});

test("a yes holds for a minute, for its token, and until the service refuses the account", async () => {
  await using gate = await gateOfAYesService({ installed: false });
  async function asksAfter(change: () => unknown): Promise<boolean> {
    change();
    await gate.ownerGateDecision();
    // Emptying the list leaves the next step with only its own requests.
    return gate.server.received.splice(0).length > 0;
  }
  expect(await asksAfter(() => undefined)).toBe(true);
  // The first yes was asked for at 0 and ends at 60,000: 59,999 still uses it, 60,000 asks again.
  expect(await asksAfter(() => (gate.moment.now = 59_999))).toBe(false);
  expect(await asksAfter(() => (gate.moment.now = 60_000))).toBe(true);
  expect(await asksAfter(() => (gate.moment.token = "second"))).toBe(true);
  expect(await asksAfter(() => gate.noteOwnerResult(ownerFailure("network-unavailable")))).toBe(false);
  expect(await asksAfter(() => gate.noteOwnerResult(ownerFailure("forbidden")))).toBe(true);
});
