// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { afterEach, assert, beforeEach, expect, test, vi } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import type { AccountService } from "../../test/services/account-state.ts";
import { accountStandIn } from "../../test/services/account.ts";
import { type Account, PEOPLE } from "../../test/services/frame/accounts.ts";
import { type StandIns, startStandIns } from "../../test/services/frame/stand-ins.ts";
import { type StoreAccountService, storeAccountStandIn } from "../../test/services/store-account.ts";
import { signIn } from "../../test/signed-in.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useWorldStore } from "../store/world-store.ts";
import { useAccountStore } from "./account-store.ts";

let standIns: StandIns;
let service: AccountService;
let store: StoreAccountService;
let ada: Account;

beforeEach(async () => {
  standIns = await startStandIns();
  service = await standIns.use(accountStandIn);
  store = await standIns.use(storeAccountStandIn);
  ada = standIns.accounts.byEmail(PEOPLE.ada.email) ?? assert.fail();
  useNotificationStore.setState(useNotificationStore.getInitialState());
});

afterEach(async () => {
  vi.restoreAllMocks();
  await standIns[Symbol.asyncDispose]();
});

const signedOutAt = (route: string) => pageOnCore({ env: standIns.env, route });
const signedInAt = (route: string) => pageOnCore({ env: standIns.env, route, prepare: signIn });
const field = (label: string) => screen.findByLabelText<HTMLInputElement>(label, { selector: "input" });
const type = async (label: string, value: string) =>
  fireEvent.change(await field(label), { target: { value } });
const pressEnter = async (label: string) => fireEvent.keyDown(await field(label), { key: "Enter" });
const follow = async (name: string) => fireEvent.click(await screen.findByRole("link", { name }));
const notices = () => useNotificationStore.getState().events.map(({ message }) => message);

async function enter(label: string, value: string): Promise<void> {
  await type(label, value);
  await pressEnter(label);
}

test("signing in explains each failure, keeps what was typed, and leads back to the work", async () => {
  await using tavro = await signedOutAt("/settings?topic=account");
  await follow("Sign in");
  await type("Email address", ` ${ada.email} `);
  await enter("Password", "not the password");
  await screen.findByText("That email address and password do not match an account.");

  service.server.fault({ kind: "drop", times: 1 });
  await enter("Password", ada.password);
  await press("Contact support");
  await expect.poll(() => tavro.calls.at(-1)?.with).toContain("SIGNIN-NETWORK");
  await press("Try again");
  await screen.findByText(`Signed in as ${ada.email}`);
  expect(tavro.address()).toBe("/settings?topic=account");
  expect((await screen.findByRole("img", { name: "Ada Fenwick" })).dataset["initials"]).toBe("AF");
});

test("a new account is confirmed by a typed code, after a wrong one and a second mail", async () => {
  await using _tavro = await signedOutAt("/account/create");
  await type("Email address", "nell@tavro.test");
  await enter("Password", "lanterns");
  await screen.findByText("This password does not meet the requirements below.");
  fireEvent.click(screen.getByRole("checkbox", { name: /Email me news/ }));
  await enter("Password", "seven lanterns");

  await field("Code sent to nell@tavro.test");
  const first = service.lastMail("nell@tavro.test").code;
  await press("Send a new code");
  await screen.findByText("A new code is on its way");
  await enter("Code sent to nell@tavro.test", first);
  await screen.findByText("That code did not work");
  await enter("Code sent to nell@tavro.test", service.lastMail("nell@tavro.test").code);
  await follow("Open your account");
  await expect.poll(() => screen.queryByRole<HTMLInputElement>("switch")?.checked).toBe(true);

  service.server.fault({ kind: "drop", on: "set_my_marketing_consent" });
  fireEvent.click(screen.getByRole("switch"));
  await screen.findByText(/could not read or save this choice/);
  expect(screen.getByRole("switch")).toMatchObject({ checked: true, disabled: true });
});

test("a choice that could not be read is neither On nor Off, and can be asked for again", async () => {
  service.server.fault({ kind: "drop", on: "my_marketing_consent", times: 1 });
  await using _tavro = await signedInAt("/account");
  await screen.findByText(/could not read or save this choice/);
  expect(screen.queryByRole("switch")).toBeNull();
  await press("Try again");
  await screen.findByRole("switch");
});

test("a mailed code signs in without a password", async () => {
  await using tavro = await signedOutAt("/account");
  await type("Email address", ada.email);
  await follow("Email me a code instead");
  await press("Email me a code");
  await field(`Code sent to ${ada.email}`);
  await enter(`Code sent to ${ada.email}`, service.lastMail(ada.email).code);
  await screen.findByRole("link", { name: "Your account" });
  expect(tavro.address()).toBe("/browser");
});

test("a link that does not work says so, and its own words are never shown", async () => {
  await using tavro = await signedOutAt("/browser");
  tavro.openLink("halvek://auth/recovery?error_code=otp_expired");
  expect((await screen.findByRole("link", { name: "Ask for a new code" })).getAttribute("href")).toBe(
    "#/account/forgot",
  );
  tavro.openLink("halvek://auth/email-change?message=Call+the+thief");
  await screen.findByText("One more to go.");
  expect(document.body.textContent).not.toContain("thief");
});

test("a password change is checked first and sent once, however often Enter is pressed", async () => {
  await using _tavro = await signedInAt("/account?tab=security");
  await pressEnter("New password");
  await screen.findByText("This password does not meet the requirements below.");
  await type("New password", "seven lanterns");
  await enter("New password again", "seven lantern");
  await screen.findByText("The two passwords do not match.");

  const lift = service.server.fault({ kind: "stall", on: "PUT" });
  await enter("New password again", "seven lanterns");
  await pressEnter("New password again");
  lift();
  await screen.findByText("Password updated");
  expect(service.server.received.filter(({ method }) => method === "PUT")).toHaveLength(1);
  expect([(await field("New password")).value, notices()]).toEqual(["", ["Your password was changed."]]);
});

test("a sign-out everywhere cannot be left half-way, and admits when it reached nobody", async () => {
  await using tavro = await signedInAt("/account?tab=security");
  const lift = service.server.fault({ kind: "stall", on: "logout" });
  await press("Sign out everywhere…");
  await press("Sign out everywhere");
  fireEvent.keyDown(screen.getByRole("alertdialog"), { key: "Escape" });
  within(screen.getByRole("alertdialog")).getByText("Signing out everywhere…");
  standIns.accounts.endSessionsOf(ada);
  lift();
  await expect.poll(tavro.address).toBe("/browser");
  expect(notices()).toEqual([expect.stringContaining("Tavro could not reach your other devices")]);
  expect(useAccountStore.getState().identity).toBeNull();
});

test("a shared world holds up the deletion; a scheduled one can be cancelled", async () => {
  const world = { world_uid: "w-1", label: "The Tessmark", other_members: 2, pending_offer: false };
  service.ownedWorlds = () => [world];
  await using tavro = await signedInAt("/account/delete");
  await follow("Hand it over");
  await screen.findByText("The Tessmark is not the world that is open");
  await follow("Back to deleting your account");
  await screen.findByText(/after 30 days/);
  expect(screen.getByRole("button", { name: "Delete my account…" })).toHaveProperty("disabled", true);

  world.other_members = 0;
  await tavro.go("/account?tab=data");
  await follow("Delete your account…");
  await screen.findByText(/Nobody else is in it/);
  await screen.findByText(/after 30 days/);
  await press("Delete my account…");
  await press("Delete my account");
  await screen.findByText(/scheduled to be deleted on \d+ \w+ \d{4}\./);

  store.server.fault({ kind: "drop", on: "cancel", times: 1 });
  await press("Cancel account deletion");
  await screen.findByText(/The cancellation could not be made just now/);
  await press("Cancel account deletion");
  await expect.poll(() => screen.queryByText("Scheduled for deletion")).toBeNull();
  expect(ada.standing).toBe("active");
});

test("what could not be changed is told wherever the person is by then", async () => {
  const longAgo = new Date(0).toISOString();
  ada.standing = "pending_deletion";
  store.deletions.set(ada, { requestedAt: longAgo, scheduledFor: longAgo });
  await using tavro = await signedInAt("/account");
  const lift = store.server.fault({ kind: "stall", on: "cancel" });
  await press("Cancel account deletion");
  await tavro.go("/browser");
  lift();
  await expect.poll(notices).toEqual([expect.stringContaining("can no longer be cancelled")]);

  await tavro.go("/account?tab=security");
  const findAnswer = service.server.fault({ kind: "lose-answer", on: "PUT" });
  await type("New password", "six lanterns");
  await enter("New password again", "six lanterns");
  await screen.findByText("Tavro cannot tell whether your password was changed");
  findAnswer();
  const liftNext = service.server.fault({ kind: "stall", on: "PUT" });
  service.server.received.length = 0;
  await type("New password", "seven lanterns");
  await enter("New password again", "seven lanterns");
  await expect.poll(() => service.server.received.map(({ method }) => method)).toContain("PUT");
  standIns.accounts.endSessionsOf(ada);
  await tavro.go("/browser");
  liftNext();
  await expect.poll(notices).toContainEqual(expect.stringContaining("Your password was not changed."));
});

test("a deletion, a choice and a new address that came to nothing are told elsewhere too", async () => {
  await using tavro = await signedInAt("/account/delete");
  const lifts = [
    store.server.fault({ kind: "stall", on: "deletion/request" }),
    service.server.fault({ kind: "stall", on: "set_my_marketing_consent" }),
    service.server.fault({ kind: "stall", on: "PUT" }),
  ];
  const hasArrived = ({ server }: Pick<AccountService, "server">, what: string) =>
    expect
      .poll(() => server.received.map(({ method, path }) => `${method} ${path}`))
      .toContainEqual(expect.stringContaining(what));
  for (const known of [/after 30 days/, /^You host no worlds/]) await screen.findByText(known);
  await press("Delete my account…");
  await press("Delete my account");
  await hasArrived(store, "deletion/request");
  await tavro.go("/account");
  fireEvent.click(await screen.findByRole("switch"));
  await hasArrived(service, "set_my_marketing_consent");
  await tavro.go("/account?tab=security");
  await enter("New email address", "ada.elsewhere@tavro.test");
  await hasArrived(service, "PUT");
  standIns.accounts.endSessionsOf(ada);
  await tavro.go("/browser");
  for (const lift of lifts) lift();
  for (const what of [
    "account was not scheduled",
    "news from Tavro was not saved",
    "address was not changed",
  ])
    await expect.poll(notices).toContainEqual(expect.stringContaining(what));
});

test("the page of an account that was deleted says that the session has ended", async () => {
  await using _tavro = await signedInAt("/account");
  const json = { code: "user_not_found", message: "User from sub claim in JWT does not exist" };
  service.server.fault({ kind: "refuse", status: 403, json, on: "GET /auth/v1/user" });
  standIns.accounts.endSessionsOf(ada);
  await act(useAccountStore.getState().refreshAccount);
  expect(useAccountStore.getState().session).toEqual({ status: "revoked" });
});

test("somebody invited signs in before any world, and finds the invitation once there is one", async () => {
  await using tavro = await signedOutAt("/browser");
  await act(useWorldStore.getState().closeWorld);
  tavro.openLink(`halvek://invite/accept/${"a".repeat(64)}`);
  await screen.findByText(/^You opened an invitation link/);
  await follow("Sign in to your account");
  await type("Email address", ada.email);
  await enter("Password", ada.password);
  await screen.findByText(/^You opened an invitation link/);
  await follow("Your account");
  await press("Back");
  await act(() => useWorldStore.getState().loadInto(tavro.world, { activate: true }));
  expect(tavro.address()).toBe("/vodeziz-eviz?tab=room");
});

test("a suspension is announced once, an outage is no change of standing, and an ended session is noticed", async () => {
  ada.role = "owner";
  await using _tavro = await signedInAt("/account");
  const refresh = () => act(useAccountStore.getState().refreshAccount);
  await screen.findByRole("link", { name: "Owner Console" });
  // The page's own first check may still be under way, and the core would share its answer with the next.
  await refresh();
  ada.standing = "suspended";
  await refresh();
  const lift = service.server.fault({ kind: "drop" });
  await refresh();
  await screen.findByText(/Tavro could not reach your account/);
  screen.getByText("This account is suspended");
  lift();
  standIns.accounts.endSessionsOf(ada);
  await press("Try again");
  await screen.findByText("You have been signed out. Please sign in again.");
  expect(notices()).toEqual(["This account has been suspended. Every world on this machine is unaffected."]);
});

test("offline there is no form to fill in, but a dropped connection takes none away", async () => {
  const online = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  await using _tavro = await signedOutAt("/account");
  await screen.findByText("You are offline.");
  online.mockReturnValue(true);
  fireEvent(window, new Event("online"));
  await type("Password", "half typed");
  online.mockReturnValue(false);
  fireEvent(window, new Event("offline"));
  expect((await field("Password")).value).toBe("half typed");
});

test("the development identity is drawn although no session stands behind it", async () => {
  const DEVADIDOV_ACCOUNT_IDENTITY_STUB = '{"email": "stub@tavro.test", "emailVerified": false}';
  await using tavro = await pageOnCore({
    route: "/account",
    env: { ...standIns.env, DEVADIDOV_ACCOUNT_IDENTITY_STUB },
  });
  await screen.findByText("This address has not been confirmed yet");
  await act(useAccountStore.getState().refreshAccount);
  expect(useAccountStore.getState().identity?.userId).toBe("stub-user");
  expect(await tavro.bridge.accountProfileGet()).toEqual({ kind: "signed-out" });
});

test("a build without the service says so instead of offering a form", async () => {
  await using _tavro = await pageOnCore({ route: "/account" });
  await screen.findByText("Reference SIGNIN-SETUP");
  expect(screen.queryByLabelText("Password")).toBeNull();
});
