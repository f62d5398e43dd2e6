/** The races of the link, on a fake clock. Its ordinary life is tried through the channels. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { FakeChild, SOUND_HELLO } from "../bridge/bridge-testing.ts";
import type { DiscordTokens } from "../bridge/protocol.ts";
import { DiscordBridgeSupervisor } from "../bridge/supervisor.ts";
import { DiscordService } from "./discord-service.ts";
import type { TokenExchange } from "./token-exchange.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const HOUR = 3_600_000;
const SERVICE_TAKES_MS = 10_000;
/**
 * Runs the timers that fall due and lets promises settle in between, so `pass(0)` just finishes
 * work that is already pending.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Holds a service call open for ten fake seconds, the window into which the races below step.
 */
const slowly = () => new Promise((done) => setTimeout(done, SERVICE_TAKES_MS));

/** With a stored grant that has so many hours left, or none. */
function linked(hoursLeft: number | null) {
  // The grants that the pretend service still honours, as opposed to `world.stored`, which is what
  // lies on disk. A test that checks both sees a grant that was dropped here but never revoked
  // there.
  const living = new Set<string>();
  let issued = 0;
  // Names count up: a grant stored at the start is `grant-1`, and the first renewal gives
  // `grant-2`. Both tokens share the name, so revoking by either one finds the same entry.
  const issue = (hours: number): DiscordTokens => {
    const name = `grant-${++issued}`;
    living.add(name);
    return { accessToken: name, refreshToken: name, expiresAt: Date.now() + hours * HOUR, scope: "openid" };
  };
  const world = {
    stored: hoursLeft === null ? null : issue(hoursLeft),
    isOffline: false,
    hasKeyring: true,
    isFileLocked: false,
  };
  const exchange: TokenExchange = {
    // The grant comes into being only after the ten seconds, so one that arrives after a
    // Disconnect has to be revoked then.
    exchange: () => slowly().then(() => ({ kind: "ok", value: issue(168) })),
    async refresh(token) {
      if (world.isOffline) return { kind: "unreachable" };
      // The refresh token is spent before the wait, not after it. A second renewal with the same
      // token gets `invalid-grant` even while the first is still running.
      const isAlive = living.delete(token);
      if (!isAlive) return { kind: "error", code: "invalid-grant" };
      await slowly();
      return { kind: "ok", value: issue(168) };
    },
    async revoke(token) {
      living.delete(token);
      return { kind: "ok", value: true };
    },
  };
  const children: FakeChild[] = [];
  // Looked up by command type when a command arrives, so a test can change a reply midway. A type
  // that is not listed gets an empty object.
  const results: Record<string, object | string> = {
    hello: SOUND_HELLO,
    "auth.authorize": { code: "c", codeVerifier: "v".repeat(43), redirectUri: "r" },
    "auth.restore": { user: { id: "1", username: "ada", displayName: "Ada" } },
  };
  // `push` answers the new length, so one less is the index of the child just added.
  const spawn = () =>
    children[children.push(new FakeChild(({ type }) => results[type] ?? {})) - 1] as FakeChild;
  const service = new DiscordService({
    availability: () => ({ ok: true, applicationId: "1", bridgePath: "" }),
    createSupervisor: () =>
      new DiscordBridgeSupervisor({ executablePath: "", applicationId: "1", spawn, log() {} }),
    eligibility: async () => ({ eligible: true }),
    exchange,
    log() {},
    tokens: {
      canPersist: async () => world.hasKeyring,
      async load() {
        if (!world.hasKeyring) return { kind: "storage-unavailable" };
        return world.stored ? { kind: "ok", tokens: world.stored } : { kind: "absent" };
      },
      // The assignment stores the tokens and is itself truthy, so saving succeeds here each time.
      save: async (tokens) => ({ ok: Boolean((world.stored = tokens)) }),
      async clear() {
        if (world.isFileLocked) throw new Error("EBUSY");
        world.stored = null;
      },
    },
  });
  // `child` is a function because a restart adds a process: it has to be called again to reach the
  // newest.
  return { service, world, living, results, children, child: () => children.at(-1) as FakeChild };
}

// After 26.5 of 48 hours 21.5 are left, so renewal has been due for 2.5 hours and has failed, and
// `grant-1` must still be there. The further hour leaves room for one more try and its ten
// seconds.
test("a grant is renewed a day before it ends, hourly while that fails, and handed to the program", async () => {
  const { service, world, child } = linked(48);
  await service.initialise();
  world.isOffline = true;
  await pass(26.5 * HOUR);
  expect([service.status.state, world.stored?.refreshToken]).toEqual(["connected", "grant-1"]);
  world.isOffline = false;
  await pass(HOUR);
  expect(world.stored?.refreshToken).toBe("grant-2");
  expect(child().received.at(-1)).toMatchObject({
    type: "auth.restore",
    accessToken: "grant-2",
    allowRefresh: false,
  });
});

test("a grant that ran low while the computer slept is renewed within the hour", async () => {
  const { service, world } = linked(168);
  await service.initialise();
  // Moves the clock without firing timers, as sleep does. Of 168 hours 18 are left, less than a
  // day, though a timer set for that moment would still have most of its wait ahead.
  vi.setSystemTime(Date.now() + 150 * HOUR);
  await pass(HOUR + SERVICE_TAKES_MS);
  expect(world.stored?.refreshToken).toBe("grant-2");
});

test("a crash during a slow renewal does not spend the refresh token twice and lose the link", async () => {
  const { service, world, child } = linked(24.5);
  await service.initialise();
  // The extra second is there so that the kill lands within the ten seconds of the renewal, when
  // `grant-1` is spent and `grant-2` does not exist yet. Sending `grant-1` again after the restart
  // would be refused.
  await pass(HOUR + 1000);
  child().kill();
  await pass(SERVICE_TAKES_MS);
  expect([service.status.state, world.stored?.refreshToken]).toEqual(["connected", "grant-2"]);
});

test.each([
  ["a renewal", 1, (service: DiscordService) => service.initialise()],
  ["a first Connect", null, (service: DiscordService) => service.initialise().then(() => service.connect())],
])("a Disconnect that overtakes %s leaves no grant, here or at Discord", async (_, hoursLeft, begin) => {
  const { service, world, living, children } = linked(hoursLeft);
  // Not awaited: it cannot finish until the clock moves, and the Disconnect has to come one second
  // into the service call.
  void begin(service);
  await pass(1000);
  await service.disconnect();
  await pass(SERVICE_TAKES_MS);
  // The second wait lets the overtaken call finish. `living.size` is 0 only if the grant it
  // brought was revoked as well, not merely left unsaved.
  expect([service.status, world.stored, living.size]).toEqual([{ state: "disconnected" }, null, 0]);
  expect(children.filter(({ isAlive }) => isAlive)).toEqual([]);
});

test("a link whose file cannot be deleted no longer counts as connected, and goes at the next Disconnect", async () => {
  const { service, world } = linked(100);
  await service.initialise();
  world.isFileLocked = true;
  // The failure reaches the caller and the grant is still on disk, so the status claims neither a
  // working link nor a finished Disconnect.
  await expect(service.disconnect()).rejects.toThrow("EBUSY");
  expect(service.status.state).toBe("reconnecting");
  world.isFileLocked = false;
  expect([await service.disconnect(), world.stored]).toEqual([{ state: "disconnected" }, null]);
});

// The columns are the wait before giving up, the hours left on the stored grant, and the grants
// that must remain. With 2 hours left the Connect starts a renewal that spends `grant-1`, so
// `grant-2` must be kept although it arrives after the cancel.
test.each([
  ["at once keeps the link that was stored before", 0, 48, ["grant-1"]],
  ["keeps the link that was stored before", SERVICE_TAKES_MS / 2, 2, ["grant-2"]],
  ["leaves none where there was none", SERVICE_TAKES_MS / 2, null, []],
])("a Connect that is given up %s", async (_, waits, hoursLeft, left) => {
  const { service, world, living } = linked(hoursLeft);
  // Without the keyring the stored grant cannot be loaded at launch. The service starts
  // disconnected with the grant still on disk, which leaves a Connect to give up.
  world.hasKeyring = false;
  await service.initialise();
  world.hasKeyring = true;
  void service.connect();
  if (waits > 0) await pass(waits);
  void service.cancelConnect();
  await pass(SERVICE_TAKES_MS);
  expect(service.status).toEqual({ state: "disconnected" });
  expect([[...living], world.stored?.refreshToken]).toEqual([left, left[0]]);
});

test("an expired grant is kept while the service is away, and deleted when it is refused", async () => {
  // Minus one hour makes a grant that ended an hour ago.
  const { service, world, living } = linked(-1);
  world.isOffline = true;
  await service.initialise();
  expect([service.status, world.stored?.refreshToken]).toMatchObject([{ lastError: "offline" }, "grant-1"]);
  world.isOffline = false;
  // Now the service refuses `grant-1` instead of being out of reach, and only a refusal may delete
  // it.
  living.clear();
  expect([await service.connect(), world.stored]).toMatchObject([{ lastError: "session-expired" }, null]);
});

test("no program outlives the link, for it could hold a call and its microphone", async () => {
  const { service, world, child } = linked(48);
  await service.initialise();
  world.isOffline = true;
  // One hour longer than the grant lasts, with the service away all the while.
  await pass(49 * HOUR);
  expect([service.status, child().isAlive]).toMatchObject([{ lastError: "offline" }, false]);
  world.isOffline = false;
  void service.connect();
  await pass(SERVICE_TAKES_MS);
  expect([service.status.state, child().isAlive]).toEqual(["connected", true]);
  child().say({ type: "event", event: "connection", state: "disconnected", error: "invalid-token" });
  await pass(0);
  expect([service.status, child().isAlive]).toMatchObject([{ lastError: "session-expired" }, false]);
});

test("opening the device picker while a restart is waited for still brings the link back", async () => {
  const { service, child } = linked(100);
  await service.initialise();
  child().kill();
  // Too short for the restart to have happened; the tests that need the new process wait 500 ms.
  await pass(100);
  expect([service.status.state, await service.ensureDeviceBridge()]).toEqual(["reconnecting", true]);
  await pass(0);
  expect(service.status.state).toBe("connected");
});

test("a restart that cannot sign in again does not go on reconnecting as somebody", async () => {
  const { service, results, child } = linked(100);
  await service.initialise();
  results["auth.restore"] = "offline";
  child().kill();
  await pass(500);
  // A late event from the new process must not turn the status back to `reconnecting`, which
  // `#hear` does while the link still has a user.
  child().say({ type: "event", event: "connection", state: "disconnected" });
  await pass(0);
  expect(service.status).toEqual({ state: "disconnected", lastError: "offline" });
});

test("a restart without the keyring says so, and keeps the grant", async () => {
  const { service, world, child } = linked(100);
  await service.initialise();
  // The store then answers `storage-unavailable` and not `absent`: the grant may well exist, so it
  // must not be cleared.
  world.hasKeyring = false;
  child().kill();
  await pass(500);
  expect(service.status).toEqual({ state: "disconnected", lastError: "secure-storage-unavailable" });
  expect(world.stored).not.toBeNull();
});

test("other modules neither hear of a grant nor sign anybody in or out", async () => {
  const { service, world, child } = linked(100);
  await service.initialise();
  const heard = vi.fn<() => void>();
  service.onBridgeEvent(heard);
  // The scope has two spaces between its entries, and voice access must still be read from it.
  const tokens = { accessToken: "a", refreshToken: "r", expiresAt: 1, scope: "openid  sdk.social_layer" };
  child().say({ type: "event", event: "tokens", tokens });
  await pass(0);
  expect([heard.mock.calls, world.stored, service.status]).toMatchObject([
    [],
    tokens,
    { voiceAccess: "granted" },
  ]);
  await expect(service.requestConnected({ type: "auth.signOut", revoke: true })).rejects.toThrow(
    "belongs to",
  );
  await expect(service.requestDevices({ type: "presence.clear" })).rejects.toThrow("only audio device");
});
