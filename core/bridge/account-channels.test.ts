import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { afterAll, afterEach, assert, beforeAll, beforeEach, expect, test } from "vitest";

import type { AuthCallbackOutcome } from "../../common/account/account.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { authenticatorCode } from "../../test/services/account-authenticator.ts";
import type { AccountService } from "../../test/services/account-state.ts";
import { accountStandIn } from "../../test/services/account.ts";
import type { Account } from "../../test/services/frame/accounts.ts";
import type { Fault } from "../../test/services/frame/faults.ts";
import type { StandInServer } from "../../test/services/frame/server.ts";
import { type StandIns, startStandIns } from "../../test/services/frame/stand-ins.ts";
import { type StoreAccountService, storeAccountStandIn } from "../../test/services/store-account.ts";
import { startWindowlessCore, type WindowlessCore } from "../../test/windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "../../test/world-on-disk.ts";
import { SESSION_FILENAME } from "../account/secure-store.ts";

const PASSWORD = "tide and lantern 7";

let standIns: StandIns;
let service: AccountService;
let store: StoreAccountService;
let home: WorldOnDisk;
let core: WindowlessCore;
/** The core's bridge; everything that comes through it is noted in `crossed`. */
let bridge: Devadidov;
let nell: Account;
const crossed: unknown[] = [];

const sessionFile = () => join(home.dataFolder, SESSION_FILENAME);
const signIn = () => bridge.accountSignIn(nell.email, nell.password);
const once = (server: StandInServer, fault: Fault) => server.fault({ ...fault, times: 1 });

function open(link: string): Promise<AuthCallbackOutcome> {
  return new Promise((resolve) => {
    core.bridge.onAccountCallback((outcome) => {
      crossed.push(outcome);
      resolve(outcome);
    });
    core.openLink(link);
  });
}

beforeAll(async () => {
  standIns = await startStandIns();
  service = await standIns.use(accountStandIn);
  store = await standIns.use(storeAccountStandIn);
  home = await worldOnDisk({});
  core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const noting =
    (name: string | symbol) =>
    async (...args: unknown[]) => {
      const answer = await (Reflect.get(core.bridge, name) as (...given: unknown[]) => Promise<unknown>)(
        ...args,
      );
      crossed.push(answer);
      return answer;
    };
  bridge = new Proxy({} as Devadidov, { get: (_nothing, name) => noting(name) });
});

beforeEach(() => {
  nell = standIns.accounts.add({
    email: `nell${standIns.accounts.all.length}@tavro.test`,
    password: PASSWORD,
  });
});

afterEach(async () => {
  await bridge.accountSignOut();
  const told = JSON.stringify(crossed) + core.output();
  const leaked = [...service.secrets, PASSWORD].filter((secret) => told.includes(secret));
  if (leaked.length > 0) throw new Error(`These reached the page or the log: ${leaked.join(", ")}`);
});

afterAll(async () => {
  await core.kill();
  await Promise.all([home[Symbol.asyncDispose](), standIns[Symbol.asyncDispose]()]);
});

// The first, because a session goes on asking for a moment after its end.
test("arguments are judged before the service hears of them", async () => {
  const before = service.server.received.length;
  await expect(bridge.accountSignUp("  ", PASSWORD)).rejects.toThrow(
    "account: email must be a non-empty string",
  );
  await expect(bridge.accountUpdatePassword({} as never)).rejects.toThrow("account: newPassword must be");
  expect(await bridge.accountVerifyEmailCode("", "", "reset" as never)).toEqual({
    status: "rejected",
    reason: "unknown-purpose",
  });
  expect(await bridge.accountVerifyEmailCode(nell.email, "12345", "confirm")).toMatchObject({
    code: "recovery-required",
  });
  expect(await bridge.accountMfaVerify("12345")).toEqual({ ok: false, code: "invalid-code" });
  expect(await bridge.accountProfileUpdate("", "ab")).toEqual({ kind: "refused", refusal: "signed-out" });
  expect(await bridge.accountExportData()).toEqual({ kind: "signed-out" });
  expect(await bridge.accountSnapshot()).toEqual({ userId: "", accountStatus: "active", platformRoles: [] });
  expect(service.server.received).toHaveLength(before);
});

test.each([
  [{ kind: "drop" }, "network-unavailable"],
  [{ kind: "refuse", status: 500 }, "server-error"],
  [{ kind: "refuse", status: 503 }, "network-unavailable"],
  [{ kind: "refuse", status: 429, json: {} }, "rate-limited"],
  [
    { kind: "refuse", status: 307, headers: { location: "/auth/v1/token?grant_type=password" } },
    "network-unavailable",
  ],
] as const)("trouble with the service is called what it is: %j", async (fault, code) => {
  once(service.server, fault);
  expect(await signIn()).toMatchObject({ ok: false, code });
  once(service.server, fault);
  expect(await bridge.accountRequestPasswordReset(nell.email)).toMatchObject({ ok: false, code });
  once(service.server, fault);
  // A fault of the service itself is kept quiet: only an address with an account gets as far as one.
  expect((await bridge.accountSendSignInCode(nell.email)).ok).toBe(code === "server-error");
});

test("a new account is confirmed by its code, and only a true tick is consent", async () => {
  const email = "new@tavro.test";
  expect(await bridge.accountSignUp(email, PASSWORD, "true" as never)).toEqual({
    ok: true,
    value: { status: "verification-required", email },
  });
  expect(await bridge.accountSignIn(email, PASSWORD)).toMatchObject({ code: "email-not-verified" });
  expect(await bridge.accountVerifyEmailCode(email, "000000", "confirm")).toMatchObject({
    status: "failed",
    code: "recovery-required",
  });
  await bridge.accountResendVerification(email);
  const spaced = service.lastMail(email).code.replace(/..../, "$& ");
  expect(await bridge.accountVerifyEmailCode(email, spaced, "confirm")).toMatchObject({
    status: "signed-in",
    identity: { email, emailVerified: true },
  });
  expect(await bridge.accountRecoveryPending()).toBeNull();
  expect(await bridge.accountMarketingConsent()).toMatchObject({
    value: { optedIn: false, version: "halvek-news-2026-10-11" },
  });
  expect(await bridge.accountSetMarketingConsent(true)).toMatchObject({ value: { optedIn: true } });
  expect(await bridge.accountSetMarketingConsent("true" as never)).toMatchObject({
    value: { optedIn: false },
  });
});

test("no answer tells whether an address has an account", async () => {
  const ask = (email: string) =>
    Promise.all([
      bridge.accountSignIn(email, "wrong"),
      bridge.accountRequestPasswordReset(email),
      bridge.accountSendSignInCode(email),
    ]);
  expect(await ask("nobody@tavro.test")).toEqual(await ask(nell.email));
  expect(standIns.accounts.byEmail("nobody@tavro.test")).toBeUndefined();

  expect(await bridge.accountSignUp(nell.email, "another password 1")).toMatchObject({
    value: { status: "verification-required" },
  });
  expect(
    await bridge.accountVerifyEmailCode(nell.email, service.lastMail(nell.email).code, "confirm"),
  ).toMatchObject({
    identity: { userId: nell.id },
  });
});

test("a token that the service echoes reaches neither the page nor the log", async () => {
  const token = standIns.accounts.issueToken(standIns.accounts.openSession(nell));
  service.secrets.push(token);
  once(service.server, { kind: "refuse", status: 400, json: { msg: `bad ${token}` }, on: "/token" });
  await signIn();
  await expect.poll(core.output).toContain("auth signIn: bad [redacted]");
  expect(JSON.stringify(crossed.at(-1))).not.toContain("bad");
});

test("a reset by link outlives a made-up link, and ends the other sessions only at its end", async () => {
  const elsewhere = standIns.accounts.openSession(nell);
  await bridge.accountRequestPasswordReset(nell.email);
  const mail = service.lastMail(nell.email);
  const link = mail.follow();
  expect(await open(`${link}&role=platform_owner`)).toEqual({
    status: "rejected",
    reason: "forbidden-parameter",
  });
  expect(await open("halvek://auth/recovery?code=made-up")).toMatchObject({ status: "failed" });
  expect(await open(link)).toMatchObject({ status: "signed-in", action: "recovery" });
  expect(await open(mail.follow())).toMatchObject({ status: "failed", code: "recovery-required" });

  expect(await bridge.accountUpdatePassword("short", "recovery")).toMatchObject({ code: "weak-password" });
  expect([await bridge.accountRecoveryPending(), elsewhere.ended]).toEqual([nell.id, false]);
  expect(await bridge.accountUpdatePassword("a new password 1", "recovery")).toMatchObject({
    value: { otherSessions: "revoked" },
  });
  expect([await bridge.accountRecoveryPending(), elsewhere.ended]).toEqual([null, true]);
  expect(await bridge.accountGetIdentity()).toMatchObject({ ok: true });
});

test("a password change claims no more than happened", async () => {
  const elsewhere = standIns.accounts.openSession(nell);
  await signIn();
  expect(await bridge.accountUpdatePassword("a new password 1")).toMatchObject({
    value: { otherSessions: "not-requested" },
  });
  once(service.server, { kind: "refuse", status: 403, json: {}, on: "logout" });
  expect(await bridge.accountUpdatePassword("a new password 2", "recovery")).toMatchObject({
    value: { otherSessions: "failed" },
  });
  expect([nell.password, elsewhere.ended]).toEqual(["a new password 2", false]);
});

test("a new address needs both links, and a renewal between them does no harm", async () => {
  const old = nell.email;
  await signIn();
  await bridge.accountUpdateEmail("moved@tavro.test");
  expect(await open(service.lastMail("moved@tavro.test").follow())).toMatchObject({
    status: "confirmation-pending",
  });
  expect(await bridge.accountRefreshSession()).toMatchObject({ value: { email: old } });
  expect(await open(service.lastMail(old).follow())).toMatchObject({
    status: "signed-in",
    action: "email-change",
    identity: { userId: nell.id, email: "moved@tavro.test" },
  });
});

test.each([
  ["local", null, { remoteRevoked: true, elsewhere: false }],
  ["global", null, { remoteRevoked: true, elsewhere: true }],
  ["global", { kind: "drop" }, { remoteRevoked: false, elsewhere: false }],
  ["global", { kind: "refuse", status: 401, json: {} }, { remoteRevoked: false, elsewhere: false }],
] as const)(
  "a %s sign-out that meets %j leaves nothing here and says what it reached",
  async (scope, fault, expected) => {
    const elsewhere = standIns.accounts.openSession(nell);
    await signIn();
    if (fault) once(service.server, { ...fault, on: "logout" });
    const { value } = await bridge.accountSignOut(scope);
    expect(value).toEqual({ scope, localCleared: true, remoteRevoked: expected.remoteRevoked });
    expect([elsewhere.ended, existsSync(sessionFile())]).toEqual([expected.elsewhere, false]);
    expect(await bridge.accountRestoreSession()).toEqual({ status: "signed-out" });
  },
);

test("a stored session is restored and renewed; a spent or damaged one is removed", async () => {
  standIns.accounts.tokenSeconds = -1;
  await signIn();
  const spent = await readFile(sessionFile());
  standIns.accounts.tokenSeconds = 3600;
  // Whatever else needs a token after the sign-in may have renewed the session first.
  expect(await bridge.accountRestoreSession()).toMatchObject({ identity: { userId: nell.id } });
  expect(await readFile(sessionFile())).not.toEqual(spent);
  // A renewal that was under way brings one more session that is over at once.
  await expect
    .poll(() => bridge.accountRestoreSession())
    .toMatchObject({ status: "authenticated", refreshed: false });
  for (const content of [spent, '{"halvek-account-auth": "ZGFtYWdlZA=="}']) {
    await writeFile(sessionFile(), content);
    expect(await bridge.accountRestoreSession()).toEqual({ status: "revoked" });
    expect(existsSync(sessionFile())).toBe(false);
  }
});

test("an authenticator is set up despite an abandoned try, and raises the next sign-in", async () => {
  await signIn();
  expect(await bridge.accountMfaVerify("123456")).toEqual({ ok: false, code: "no-factor" });
  await bridge.accountMfaEnrol();
  const enrolled = await bridge.accountMfaEnrol();
  const { secret, factorId, qrCodeDataUrl } = enrolled.ok ? enrolled.value : assert.fail();
  expect(qrCodeDataUrl).toMatch(/^data:image\/svg\+xml/);
  expect(await bridge.accountMfaVerify(authenticatorCode(secret, 0), factorId)).toEqual({
    ok: false,
    code: "wrong-code",
  });
  await bridge.accountMfaVerify("123456", "../logout?");
  expect(await bridge.accountMfaVerify(authenticatorCode(secret), factorId)).toEqual({
    ok: true,
    value: { level: "aal2" },
  });

  await signIn();
  expect(await bridge.accountMfaStatus()).toMatchObject({
    value: { currentLevel: "aal1", nextLevel: "aal2", hasVerifiedFactor: true },
  });
  await bridge.accountMfaVerify(authenticatorCode(secret));
  expect(await bridge.accountMfaStatus()).toMatchObject({ value: { currentLevel: "aal2" } });
  expect(core.output()).not.toContain(secret);
});

test("a profile comes back as it was stored, or with the word for its refusal", async () => {
  service.detailsOf(standIns.accounts.add({ email: "other@tavro.test", password: PASSWORD })).handle =
    "taken";
  await signIn();
  expect(await bridge.accountProfileGet()).toMatchObject({
    profile: { displayName: null, hasProfile: false },
  });
  expect(await bridge.accountProfileUpdate(" Nell Ashdown ", " @@Quill_Maker ")).toMatchObject({
    profile: { displayName: "Nell Ashdown", handle: "quill_maker" },
  });
  for (const [name, handle, refusal] of [
    ["n".repeat(61), "", "display-name-too-long"],
    ["a\tb", "", "display-name-invalid"],
    ["", "@", "handle-invalid"],
    ["", "Admin", "handle-reserved"],
    ["", "taken", "handle-taken"],
  ] as const) {
    expect(await bridge.accountProfileUpdate(name, handle)).toEqual({ kind: "refused", refusal });
  }
  expect(await bridge.accountProfileUpdate(7 as never, " ")).toMatchObject({
    profile: { displayName: null, handle: null, hasProfile: true },
  });
  standIns.accounts.endSessionsOf(nell);
  expect(await bridge.accountProfileGet()).toEqual({ kind: "session-invalid" });
});

test("the snapshot tells standing and roles, and claims neither when it cannot ask", async () => {
  Object.assign(nell, { role: "owner", standing: "suspended" });
  await signIn();
  expect(await bridge.accountSnapshot()).toEqual({
    userId: nell.id,
    accountStatus: "suspended",
    platformRoles: ["platform_owner"],
  });
  once(service.server, { kind: "refuse", status: 200, json: [], on: "/accounts" });
  expect(await bridge.accountSnapshot()).toEqual({
    userId: nell.id,
    accountStatus: "missing",
    platformRoles: [],
  });
  once(service.server, { kind: "drop", on: "/accounts" });
  expect(await bridge.accountSnapshot()).toEqual({ userId: "", accountStatus: "active", platformRoles: [] });
});

test("a deletion is scheduled once, and can be cancelled until its date", async () => {
  await signIn();
  expect(await bridge.accountCancelDeletion()).toMatchObject({ outcome: "not_pending" });
  expect(await bridge.accountRequestDeletion()).toMatchObject({ outcome: "scheduled" });
  expect(await bridge.accountRequestDeletion()).toMatchObject({ outcome: "already_scheduled" });
  expect(await bridge.accountDeletionStatus()).toMatchObject({
    accountStatus: "pending_deletion",
    deletionScheduledFor: store.deletions.get(nell)?.scheduledFor,
  });
  store.deletions.set(nell, { requestedAt: "2020-01-01", scheduledFor: "2020-01-31" });
  expect(await bridge.accountCancelDeletion()).toEqual({ kind: "too-late" });
});

test.each([
  [409, { error: "owns_shared_worlds" }, "owns-shared-worlds"],
  [409, { error: "platform_owner" }, "platform-owner"],
  [409, { error: "something_new" }, "unreachable"],
  [403, { error: "email_unverified" }, "email-unverified"],
  [403, undefined, "not-permitted"],
  [401, {}, "signed-out"],
  [404, {}, "account-missing"],
  [202, { outcome: "scheduled" }, "unreachable"],
  [200, { outcome: "maybe" }, "bad-response"],
  [200, undefined, "bad-response"],
])("a deletion that is answered %d %j is %s", async (status, json, kind) => {
  await signIn();
  once(store.server, { kind: "refuse", status, json });
  expect(await bridge.accountRequestDeletion()).toEqual({ kind });
});

test("the export is saved where the person says, but never into the world", async () => {
  await signIn();
  expect(await bridge.accountExportData()).toEqual({ kind: "cancelled" });
  once(store.server, { kind: "refuse", status: 200, json: { schemaVersion: "1" } });
  expect(await bridge.accountExportData()).toEqual({ kind: "bad-response" });
  expect(core.calls.filter(({ what }) => what === "showSave")).toHaveLength(1);

  for (const path of [join(home.world, "account.json"), join(home.folder, "missing", "account.json")]) {
    core.choose(path);
    expect([await bridge.accountExportData(), existsSync(path)]).toEqual([{ kind: "write-failed" }, false]);
  }
  const path = join(home.folder, "account.json");
  core.choose(path);
  expect(await bridge.accountExportData()).toEqual({ kind: "ok", path });
  expect(await readFile(path, "utf8")).toContain(`\n    "email": "${nell.email}"`);
});

test("the page chooses nothing of a support mail but its reference", async () => {
  for (const reference of ["signin-network", "AB", "ABC&cc=thief@outside.invalid"]) {
    expect(await bridge.contactSupport(reference)).toEqual({ ok: false });
  }
  expect(await bridge.contactSupport("SIGNIN-NETWORK")).toEqual({ ok: true });
  expect(core.calls.filter(({ what }) => what === "openAddress").map((call) => call.with)).toEqual([
    "mailto:support@tavro.example?subject=Tavro%20sign-in%20problem%20(SIGNIN-NETWORK)&body=Reference%3A%20SIGNIN-NETWORK%0A%0AWhat%20were%20you%20doing%20when%20it%20happened%3F%0A",
  ]);
});
