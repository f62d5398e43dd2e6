// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import { accountStandIn } from "../../test/services/account.ts";
import { communityStandIn } from "../../test/services/community.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { supportOperations } from "../../test/services/owner-community.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn, signInAs } from "../../test/signed-in.ts";
import { useAccountStore } from "../account/account-store.ts";
import { unsavedWork } from "../services/close-guard.ts";
import { useFeedbackStore } from "./model/feedback-store.ts";
import { useBadgesStore, useScoreStore, useSupportThreadsStore } from "./model/readings.ts";
import { useCommunitySupportStore } from "./model/support-store.ts";

/**
 * Waits for the field and fails if several match, so each use also checks that there is exactly
 * one.
 */
const field = (name: string | RegExp) => screen.findByRole<HTMLTextAreaElement>("textbox", { name });
/**
 * A fired change event reaches even a read-only field. The check keeps a test from typing where a
 * person could not.
 */
async function type(name: string | RegExp, value: string): Promise<void> {
  const input = await field(name);
  expect(input.readOnly).toBe(false);
  fireEvent.change(input, { target: { value } });
}

test("nothing typed goes astray or twice, and the next person sees nothing of it", async () => {
  // Only the interval functions are faked, so that whatever repeats by interval can be moved on by
  // a minute while timeouts run in real time. `shouldAdvanceTime` lets the fake clock follow the
  // real one in between.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const aMinuteLater = () => act(() => void vi.advanceTimersByTime(60_000));
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const { server, state } = await standIns.use(communityStandIn);
  await using tavro = await pageOnCore({
    env: standIns.env,
    route: "/community?tab=support",
    // Seeds one conversation and one report. The report's summary names Ada, so that it would be
    // noticed if it showed up for the next person.
    async prepare(bridge) {
      await signIn(bridge);
      await bridge.communitySupportOpen("Billing", "About my bill");
      await bridge.communitySubmitFeedback("bug", "Ada's report", "", "");
    },
  });

  await screen.findByText("Billing");
  await press("New conversation");
  // The line break has to come out as a single space: the heading looked for after sending is
  // "Lost map".
  await type("Subject", "Lost\r\nmap");
  // 4001 characters are too many to send, yet the field must keep them all and not cut the text
  // short. Only the button is disabled.
  await type("Message", "x".repeat(4001));
  expect((await field("Message")).value).toHaveLength(4001);
  expect(screen.getByRole("button", { name: "Send to Fernhollow" })).toHaveProperty("disabled", true);
  await type("Message", "Where is it?");
  // Leaving a begun conversation asks first. Subject and message must survive "Keep editing",
  // because they are what is sent next.
  await press("Cancel");
  await press("Keep editing");
  // The first attempt fails and the text has to stay for the second. The comparison of
  // `state.threads` further down shows that "Where is it?" was stored once in spite of both
  // faults.
  server.fault({ kind: "drop", on: "POST", times: 1 });
  await press("Send to Fernhollow");
  await screen.findByText(/Nothing you wrote has been lost/);
  // Whatever arrives although its answer is lost was sent, and is not sent again.
  server.fault({ kind: "lose-answer", on: "POST", times: 1 });
  await press("Send to Fernhollow");
  await screen.findByRole("heading", { name: "Lost map" });

  // While a reply is on its way, the person goes on to another conversation.
  await type("Your reply", "Found it");
  // The POST is held until `letThrough()` is called, which leaves time to change conversations and
  // type there.
  const letThrough = server.fault({ kind: "stall", on: "POST" });
  await press("Send the reply");
  await press(/^Billing/);
  await screen.findByText("About my bill");
  await type("Your reply", "Half a thought");
  // The button is disabled at this point, so the store is called directly. A second reply must not
  // go out while the first is under way.
  await act(() => useCommunitySupportStore.getState().reply());
  const send = await screen.findByRole("button", { name: "Send the reply" });
  expect(send).toHaveProperty("disabled", true);
  letThrough();
  await expect.poll(() => send).toHaveProperty("disabled", false);
  // "Found it" landed in the conversation it was written for, although Billing was open when it
  // got through. "Half a thought" is in neither list, as it is still a draft.
  expect(state.threads.map(({ messages }) => messages.map(({ body }) => body))).toEqual([
    ["About my bill"],
    ["Where is it?", "Found it"],
  ]);
  expect((await field("Your reply")).value).toBe("Half a thought");

  // An answer that came while the list was on screen is read, and is not called new later.
  const billing = state.threads[0]!;
  // Writes the answer into the service's state behind the page's back, so the page learns of it
  // only by reading again.
  supportOperations(state)["support-reply"]({ ref: billing.ref, body: "Paid twice?" });
  await press(/^Billing/);
  await screen.findByText("Paid twice?");
  await expect.poll(() => billing.unread).toBe(false);
  // One that comes while somebody sits and writes there leaves them where they are, and so does an outage.
  const hasNews = () => useSupportThreadsStore.getState().value?.some(({ unread }) => unread);
  await expect.poll(hasNews).toBe(false);
  const reply = await field("Your reply");
  supportOperations(state)["support-reply"]({ ref: billing.ref, body: "We have paid it back." });
  // Nobody presses anything here. The interval alone has to bring in the new answer, and mark it
  // as read.
  aMinuteLater();
  await screen.findByText("We have paid it back.");
  await expect.poll(hasNews).toBe(false);
  // With neither `on` nor `times`, the fault is not tied to one kind of request or to a count. It
  // stays until `comeBack()` lifts it.
  const comeBack = server.fault({ kind: "drop" });
  aMinuteLater();
  await screen.findByText(/could not reach the Community service/);
  screen.getByRole("button", { name: /^Billing/ });
  // It must be the same element as before. A form mounted anew with the same text would pass a
  // check of the value alone, but the person writing would have lost focus and caret.
  expect([reply.isConnected, reply.value]).toEqual([true, "Half a thought"]);
  comeBack();
  await press("Try again");
  await expect.poll(() => screen.queryByText(/could not reach the Community service/)).toBeNull();

  // A refusal that arrives elsewhere waits in the conversation that it is about.
  const account = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  const answerAbsent = server.fault({ kind: "stall", on: "POST" });
  await press("Send the reply");
  await press(/^Lost map/);
  // The account is suspended while the reply is held up, so the service refuses it once it is let
  // through. By then "Lost map" is open.
  account.standing = "suspended";
  answerAbsent();
  await screen.findByText("Not sent");
  // Waits for the open conversation's form, so that the missing refusal is not merely one that has
  // yet to be drawn.
  await field("Your reply");
  expect(screen.queryByText(/^This account is not active/)).toBeNull();
  await press(/^Billing/);
  await screen.findByText(/^This account is not active/);
  account.standing = "active";
  server.fault({ kind: "lose-answer", on: "POST", times: 1 });
  await press("Send the reply");
  await expect.poll(async () => (await field("Your reply")).value).toBe("");
  // The opening message, two answers from support and "Half a thought" make four. A reply sent
  // twice after its lost answer would make five.
  expect(billing.messages).toHaveLength(4);
  // Left unsent on purpose: it must be hidden from Bram and be back for Ada at the end.
  await type("Your reply", "Half a thought");

  // The answer about Ada's reports arrives after Bram has signed in.
  const answerLate = server.fault({ kind: "stall-after", bytes: 0, on: "GET /community/feedback", times: 1 });
  // Earlier requests are cleared from the log, so the poll below waits for the one that this visit
  // to the tab makes.
  server.received.length = 0;
  await tavro.go("/community?tab=feedback");
  // It is there again at the next start.
  expect(unsavedWork().dirty).toBe(false);
  await type("Summary", "Ada's draft");
  await expect.poll(() => server.received.map(({ path }) => path)).toContain("/community/feedback");
  // Ada's request has to be out before Bram signs in, or there would be no late answer to put to
  // the test.
  await signInAs(PEOPLE.bram)(tavro.bridge);
  // The sign-in went through the bridge, so the account store has to load before the page follows
  // it.
  await act(() => useAccountStore.getState().load());
  await screen.findByText(/^Nothing yet/);
  answerLate();
  expect((await field("Summary")).value).toBe("");
  await tavro.go("/community?tab=support");
  await screen.findByText("No conversations yet");
  // With every answer held up, the tab can show only what the page itself still holds, and no
  // fresh data covers what Ada may have left behind.
  server.fault({ kind: "stall" });
  await tavro.go("/community?tab=feedback");
  expect(document.body.textContent).not.toContain("Ada");
  expect(useCommunitySupportStore.getState().replyDrafts).toEqual({});
  expect(unsavedWork().dirty).toBe(false);

  // Her own session may only have run out while she wrote.
  await signIn(tavro.bridge);
  await act(() => useAccountStore.getState().load());
  // The draft was out of sight while Bram was signed in, and not erased. It returns with the
  // account that wrote it.
  expect((await field("Summary")).value).toBe("Ada's draft");
  expect(Object.values(useCommunitySupportStore.getState().replyDrafts)).toContain("Half a thought");
});

test("an answer is told although the service has come back, or the person has gone elsewhere, meanwhile", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const { server, state } = await standIns.use(communityStandIn);
  await using tavro = await pageOnCore({
    env: standIns.env,
    route: "/community?tab=support",
    prepare: signIn,
  });
  const { load, setSession } = useAccountStore.getState();
  const loseService = () => act(() => setSession({ status: "backend-unavailable", hasStoredSession: true }));
  // The order matters: the request goes out, the account is loaded while it is held, and only then
  // does its answer arrive. The answer thus meets another session state than the one it was sent
  // under.
  async function pressAsServiceReturns(name: string): Promise<void> {
    const letThrough = server.fault({ kind: "stall", on: "POST" });
    await press(name);
    await act(load);
    letThrough();
  }
  await act(load);
  loseService();
  await press("New conversation");
  await type("Subject", "Lost map");
  await type("Message", "Where is it?");
  await pressAsServiceReturns("Send to Fernhollow");
  await screen.findByRole("heading", { name: "Lost map" });
  expect(state.threads).toHaveLength(1);
  await type("Your reply", "Found it");

  await tavro.go("/community?tab=feedback");
  loseService();
  // No core has prepared these. That they are missed shows that they were to go along.
  const preview = { draftId: "gone", schemaVersion: 1, byteLength: 0, digest: "", rows: [] };
  act(() => useFeedbackStore.setState({ diagnostics: { kind: "previewed", preview } }));
  await type("Summary", "It hangs");
  await pressAsServiceReturns("Send with diagnostics");
  // The missing diagnostics do not hold back the report. Both the thanks and the notice have to
  // appear.
  await screen.findByText(/^Thank you/);
  await screen.findByText(/^The prepared diagnostics are no longer available/);

  state.issues.set("slow-map", {
    issueUid: "slow-map",
    title: "Slow map",
    summary: null,
    status: "planned",
    state: "published",
    displayOrder: 0,
    affectedAccounts: new Set(),
  });
  await tavro.go("/community?tab=issues");
  // The press is held while the person leaves the tab, and is refused because the account is
  // suspended meanwhile. The refusal must still be there on return.
  const refuseLate = server.fault({ kind: "stall", on: "POST" });
  await press("This affects me");
  await tavro.go("/community?tab=feedback");
  standIns.accounts.byEmail(PEOPLE.ada.email)!.standing = "suspended";
  refuseLate();
  await tavro.go("/community?tab=issues");
  await screen.findByText("This account can’t do that right now.");
});

test("a profile is edited and shows the badges that the service stored", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(accountStandIn);
  const { server: community, state } = await standIns.use(communityStandIn);
  // The bronze badges and the score of 40 looked for below come from these four counted actions.
  for (const action of ["entry_created", "character_created", "place_recorded", "relationship_created"]) {
    state.count(standIns.accounts.byEmail(PEOPLE.ada.email)!, action);
  }
  // Set before the page opens, so that the very first reading of the profile fails and "Try again"
  // has something to mend.
  const lift = server.fault({ kind: "drop", on: "my_account_profile" });
  await using tavro = await pageOnCore({
    env: standIns.env,
    route: "/community?tab=profile",
    prepare: signIn,
  });
  await act(() => useAccountStore.getState().load());
  const card = within(await screen.findByRole("region", { name: "Your profile" }));
  await card.findByText("Tavro could not read your profile.");
  lift();
  fireEvent.click(card.getByRole("button", { name: "Try again" }));
  await card.findByText("Ada Fenwick");

  // Three badges fill the card. The fourth press after the loop must bring the message about the
  // limit.
  for (const name of ["Bronze Weaver", "Bronze Surveyor", "Bronze Chronicler"]) {
    await press(new RegExp(name));
    await card.findByText(name);
  }
  await press(/Bronze Portraitist/);
  await screen.findByText("You can show up to 3 badges.");

  await press("Edit profile");
  await type(/^Handle/, "a");
  await press("Save profile");
  await screen.findByText(/^Handles are 3 to 24 characters/);
  await type(/^Handle/, "@Ferry_Ada");
  await press("Save profile");
  await card.findByText("@ferry_ada");
  expect(await tavro.bridge.communityScore()).toEqual({ kind: "ok", totalPoints: 40 });

  // Only the score is cut off, so its notice has to appear within a card that otherwise still
  // works.
  const bringScoreBack = community.fault({ kind: "drop", on: "GET /community/score" });
  await act(() => useScoreStore.getState().reload());
  await card.findByText(/Worldbuilder Score can’t be reached/);
  bringScoreBack();
  fireEvent.click(card.getByRole("button", { name: "Try again" }));
  await card.findByText("40");

  // One press brings back all that an outage took from the screen.
  const comeBack = community.fault({ kind: "drop" });
  await tavro.go("/community");
  await screen.findByText(/could not reach the Community service/);
  // The badges must have failed too before the service returns. Were their reading still under
  // way, it could succeed by itself and the single press would prove nothing.
  await expect.poll(() => useBadgesStore.getState().availability).toBe("unavailable");
  comeBack();
  await press("Try again");
  await screen.findByText("Newly earned");
});

test("without the service the screen says so, and does not look empty", async () => {
  await using tavro = await pageOnCore({ route: "/community?tab=announcements" });
  await screen.findByText("Announcements can’t be reached");
  // The text for an empty list would claim that there is no news, when nothing could be read.
  expect(screen.queryByText("Nothing posted yet")).toBeNull();
  await tavro.go("/community");
  await screen.findByText(/The Community is not set up in this copy of Tavro/);
  await tavro.go("/community?tab=feedback");
  await screen.findByRole("heading", { name: "Tell us" });
  await screen.findByText(/The Community is not set up in this copy of Tavro/);
});
