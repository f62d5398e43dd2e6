/** What other features rely on, in this process: the two readers and the notices. */
import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import tls from "node:tls";

import { afterEach, assert, beforeEach, expect, test, vi } from "vitest";

import { createSecureStrings } from "../../runtime/system/secure-strings.ts";
import type { AccountService } from "../../test/services/account-state.ts";
import { accountStandIn } from "../../test/services/account.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { type StandIns, startStandIns } from "../../test/services/frame/stand-ins.ts";
import { getCurrentAccessToken, readAuthActivation } from "./access-token.ts";
import { resolveSupabaseConfig } from "./backend-config.ts";
import { afterAuthTransition } from "./channel-follow-ups.ts";
import { sendSignInCode, verifyEmailCode } from "./credentials.ts";
import { configureSecureStores, hasAccountSession } from "./secure-store.ts";
import { ANSWER_LIMIT_MS, noAnswer } from "./service-transport.ts";
import { startAuthEventSubscription, stopAuthEventSubscription } from "./session-events.ts";
import {
  currentSignInEpoch,
  onAuthDiscontinuity,
  onAuthSettled,
  withAuthDiscontinuity,
} from "./session-notices.ts";
import { readLocalAccountId, restoreSession, signInWithPassword, signOut } from "./sessions.ts";
import { createAuthClient, dropAuthClient } from "./sign-in-client.ts";

/**
 * beforeEach sets these four afresh, so no test sees another's service or notices. A test that
 * subscribes to something pushes the stop function onto `stops`, and afterEach calls it.
 */
let standIns: StandIns;
let service: AccountService;
let heard: string[];
let stops: (() => void)[];

const signIn = () => signInWithPassword(PEOPLE.ada.email, PEOPLE.ada.password);
const renewals = () =>
  service.server.received.filter(({ query }) => query.get("grant_type") === "refresh_token");

beforeEach(async () => {
  standIns = await startStandIns();
  service = await standIns.use(accountStandIn);
  for (const name of ["HALVEK_SUPABASE_URL", "HALVEK_SUPABASE_PUBLISHABLE_KEY"])
    vi.stubEnv(name, standIns.env[name]);
  // A running process cannot be given another certificate through its environment.
  const ca = await readFile(standIns.env["NODE_EXTRA_CA_CERTS"] ?? "");
  // Taken before the spy is set. Looked up inside the replacement, `tls.connect` would be the
  // replacement itself, and the call would never end.
  const { connect } = tls;
  vi.spyOn(tls, "connect").mockImplementation((options: unknown) => connect({ ...(options as object), ca }));
  // Each read gives the same key, so a session stored under it can still be read after the client
  // was dropped.
  const key = randomBytes(32);
  const secureStrings = createSecureStrings({ read: async () => key, write: async () => {} });
  configureSecureStores({ dataFolder: standIns.folder, secureStrings });
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  heard = [];
  stops = [onAuthDiscontinuity(() => heard.push("moving")), onAuthSettled(() => heard.push("settled"))];
});

afterEach(async () => {
  // Subscriptions and the client go first, while the service still runs. Real timers come back
  // before the disposal, which could otherwise wait on a frozen clock.
  for (const stop of [...stops, stopAuthEventSubscription, dropAuthClient]) stop();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await standIns[Symbol.asyncDispose]();
  vi.restoreAllMocks();
});

test("the activation is what the service vouches for; the token alone is not verified", async () => {
  expect([await getCurrentAccessToken(), await readAuthActivation()]).toEqual([null, null]);
  await signIn();
  const accessToken = await getCurrentAccessToken();
  const { account } = standIns.accounts.sessionOf(accessToken ?? "") ?? assert.fail();
  expect(await readAuthActivation()).toEqual({ accountId: account.id, accessToken });

  // None of these is a verdict on the token. Both 425 and 403 lie in the range that
  // readAuthActivation takes for a refusal, so passed on unchanged they would give null, as if
  // nobody were signed in.
  for (const answer of [
    { status: 503 },
    { status: 425, json: {} },
    { status: 403, text: "<h1>Blocked</h1>" },
  ]) {
    const lift = service.server.fault({ kind: "refuse", on: "/user", ...answer });
    await expect(readAuthActivation()).rejects.toEqual(noAnswer());
    lift();
  }
  // The sessions end at the service alone. The activation asks there and turns to null, while the
  // token and the account id are read locally and stay until signOut.
  standIns.accounts.endSessionsOf(account);
  expect(await readAuthActivation()).toBeNull();
  expect([await getCurrentAccessToken(), await readLocalAccountId()]).toEqual([accessToken, account.id]);
  await signOut();
  expect([await getCurrentAccessToken(), await readLocalAccountId()]).toEqual([null, null]);
});

test("of two people who sign in at once, the last one is signed in, however late the first is answered", async () => {
  // With `times: 1` one password request is held and the next goes through. The held one is let go
  // after 300 ms, when its late answer could overwrite the newer sign-in.
  const answer = service.server.fault({ kind: "stall", on: "grant_type=password", times: 1 });
  const both = [signIn(), signInWithPassword(PEOPLE.bram.email, PEOPLE.bram.password)];
  setTimeout(answer, 300);
  const [, last] = await Promise.all(both);
  expect(last).toMatchObject({ ok: true, value: { userId: await readLocalAccountId() } });
});

test("many readers of an expired token share one renewal, and observers hear of it", async () => {
  // The second call is made before the first has finished, so it must already find a subscription
  // under way.
  expect(await Promise.all([startAuthEventSubscription(), startAuthEventSubscription()])).toEqual([
    { outcome: "subscribed" },
    { outcome: "already-subscribed" },
  ]);
  await signIn();
  const old = await getCurrentAccessToken();
  // The sign-in gave notices of its own. Without this the list checked below would not be the
  // renewal's alone.
  heard.length = 0;
  const signedIn = currentSignInEpoch();
  // Moves the clock 7,200,000 ms ahead, past the token's end. Only Date is faked, so the timers
  // that real requests depend on keep running.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  // Equal strings collapse in a Set, so one entry for three readers shows that they all got the
  // same token.
  const tokens = new Set(await Promise.all([1, 2, 3].map(getCurrentAccessToken)));
  expect([...tokens]).toEqual([expect.any(String)]);
  expect(tokens.has(old)).toBe(false);
  expect(renewals()).toHaveLength(1);
  expect(heard).toEqual(["moving", "settled"]);
  // A new token for the same person is no new sign-in, so the epoch stays. The sign-out below
  // raises it by one.
  expect(currentSignInEpoch()).toBe(signedIn);
  await signOut();
  expect(currentSignInEpoch()).toBe(signedIn + 1);
});

test("on a computer whose clock is ahead a token lasts as long as elsewhere", async () => {
  // The service now stamps times 7200 seconds in the past. An expiry compared directly with this
  // computer's clock could look overdue at once, and each reading would then ask for a renewal.
  service.clockIsBehindBy = 2 * 3600;
  await signIn();
  expect(await getCurrentAccessToken()).toBe(await getCurrentAccessToken());
  expect(renewals()).toEqual([]);
});

test("what waits for somebody to sign in hears of a sign-in by a mail's code too", async () => {
  const { email } = PEOPLE.ada;
  // Subscribed before the code is even sent, so the notice cannot be missed. `resolve` is given a
  // promise, so `signedIn` becomes the account id itself, and a null id fails the check.
  const signedIn = new Promise((resolve) =>
    stops.push(afterAuthTransition(() => resolve(readLocalAccountId()))),
  );
  await sendSignInCode(email);
  await verifyEmailCode(email, service.lastMail(email).code, "sign-in");
  expect(await signedIn).toEqual(expect.any(String));
});

test("observers are told before and after a change, whatever they or the change do", async () => {
  // This observer removes itself and throws while the observers are being told. The one added
  // after it must still hear, in this round and the next.
  const leave = onAuthDiscontinuity(() => {
    leave();
    throw new Error("a careless observer");
  });
  stops.push(onAuthDiscontinuity(() => heard.push("last")));
  const change = withAuthDiscontinuity(async () => {
    heard.push("change");
    throw new Error("no luck");
  });
  await expect(change).rejects.toThrow("no luck");
  // "moving" and "last" are heard before the change and again after it, then "settled" once. The
  // change's own error takes none of these away, and it still reaches the caller.
  expect(heard).toEqual(["moving", "last", "change", "moving", "last", "settled"]);
});

test.each([
  { kind: "stall" },
  { kind: "drop" },
  { kind: "refuse", status: 429, json: { error_code: "over_request_rate_limit" } },
  { kind: "refuse", status: 507, json: {} },
  { kind: "refuse", status: 403, text: "<h1>Blocked by your network</h1>" },
] as const)("a renewal that meets %j signs nobody out and keeps nobody waiting", async (mishap) => {
  await signIn();
  // With the client gone, restoreSession has to begin from the stored session.
  dropAuthClient();
  service.server.fault({ ...mishap, on: "refresh_token" });
  // setTimeout is faked as well, so the answer limit can be run through without really waiting for
  // it.
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], now: Date.now() + 2 * 3_600_000 });
  const restored = restoreSession();
  // A second try shows that the first answer was taken for an outage.
  await vi.waitUntil(() => renewals().length >= (mishap.kind === "stall" ? 1 : 2), {
    timeout: 60_000,
    interval: 20,
  });
  // All three must be under way before the clock is advanced; awaited first, they would wait on
  // timers that stand still. allSettled keeps the two rejections as values to compare.
  const answers = Promise.allSettled([restored, getCurrentAccessToken(), readAuthActivation()]);
  await vi.advanceTimersByTimeAsync(ANSWER_LIMIT_MS);
  const cannotTell = { status: "rejected", reason: noAnswer() };
  expect(await answers).toEqual([
    {
      status: "fulfilled",
      value: { status: "backend-unavailable", hasStoredSession: true, userId: expect.any(String) },
    },
    cannotTell,
    cannotTell,
  ]);
  expect(await hasAccountSession()).toBe(true);
});

test("during an outage nobody waits twice, and once it is over the next reading asks afresh", async () => {
  await signIn();
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  const lift = service.server.fault({ kind: "drop", on: "refresh_token" });
  // The catch is attached at once and turns the rejection into a value, so it does not count as
  // unhandled while the test waits for other things.
  const token = getCurrentAccessToken().catch((error: unknown) => error);
  await vi.waitUntil(() => renewals().length > 0, { timeout: 60_000 });
  // The library gives up when half a minute has passed.
  vi.setSystemTime(Date.now() + 30_000);
  expect(await token).toEqual(noAnswer());

  // Counted after the first reader gave up. The next one may add exactly one request before it
  // throws, instead of going through the whole series of retries again.
  const tried = renewals().length;
  await expect(getCurrentAccessToken()).rejects.toEqual(noAnswer());
  expect(renewals()).toHaveLength(tried + 1);
  lift();
  expect(await getCurrentAccessToken()).toEqual(expect.any(String));
});

test("a session that was refused before anybody asked is reported as revoked, once", async () => {
  // Tokens are issued already expired, so the first reading needs a renewal. Clearing the refresh
  // tokens below makes the service refuse it.
  standIns.accounts.tokenSeconds = -1;
  await signIn();
  dropAuthClient();
  service.refreshTokens.clear();
  expect(await getCurrentAccessToken()).toBeNull();
  // The elements are awaited in turn. The refusal was met earlier, by getCurrentAccessToken, yet
  // the first restore must still report it, and the second must not repeat it.
  expect([await restoreSession(), await restoreSession()]).toEqual([
    { status: "revoked" },
    { status: "signed-out" },
  ]);
});

test("a renewal that was under way at a sign-out does not bring the session back", async () => {
  await signIn();
  const lift = service.server.fault({ kind: "stall", on: "refresh_token" });
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], now: Date.now() + 2 * 3_600_000 });
  // Not awaited yet: the token has expired, so the sign-out sets off a renewal, which the fault
  // holds open until the limit has passed.
  const signedOut = signOut();
  await vi.waitUntil(() => renewals().length === 1, { timeout: 60_000, interval: 20 });
  await vi.advanceTimersByTimeAsync(ANSWER_LIMIT_MS);
  expect((await signedOut).value).toEqual({ localCleared: true, remoteRevoked: false, scope: "local" });
  const { auth } = await currentClient();
  // The held renewal is answered only now, after the local session was cleared. Storing its result
  // would sign the person in again.
  lift();
  // Joins the renewal that is still open.
  await auth.refreshSession({ refresh_token: "any" });
  expect(await hasAccountSession()).toBe(false);
});

test("a missing keyring is not called a missing service, and only https is a service", async () => {
  // Reading and writing the key both fail, as on a machine without a keyring.
  const none = () => Promise.reject(new Error("no keyring"));
  configureSecureStores({
    dataFolder: standIns.folder,
    secureStrings: createSecureStrings({ read: none, write: none }),
  });
  expect(await startAuthEventSubscription()).toMatchObject({
    outcome: "unavailable",
    cause: "storage-unavailable",
  });
  expect(await signIn()).toMatchObject({ code: "secure-storage-unavailable" });
  vi.stubEnv("HALVEK_SUPABASE_URL", service.server.url.replace("https", "http"));
  expect(resolveSupabaseConfig()).toMatchObject({ detail: "HALVEK_SUPABASE_URL must use https (got http:)" });
  expect(await signIn()).toMatchObject({ code: "configuration-missing" });
  // Each failure above was decided on this computer: not one request was sent, neither without a
  // keyring nor to the http address.
  expect(service.server.received).toEqual([]);
});

/**
 * Ends the test with a failure when no client can be made, so callers need not check.
 */
async function currentClient() {
  const made = await createAuthClient();
  return made.ok ? made.client : assert.fail();
}
