// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import { communityStandIn } from "../../test/services/community.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns, type StandIns } from "../../test/services/frame/stand-ins.ts";
import { ownerStandIn } from "../../test/services/owner.ts";
import { speechModelStandIn } from "../../test/services/speech-model.ts";
import { signInAs } from "../../test/signed-in.ts";
import { signInOwner } from "../../test/signed-in-owner.ts";
import { useAccountStore } from "../account/account-store.ts";
import { useOwnerTwoStepStore } from "../account/owner-operation.ts";
import { unsavedWork } from "../services/close-guard.ts";
import { useOwnerStore } from "./model/account-store.ts";
import { useRoleLostStore } from "./model/owner-calls.ts";
import { useOwnerSupportStore } from "./model/support-store.ts";

const openTab = async (name: RegExp) => fireEvent.click(await screen.findByRole("tab", { name }));
/**
 * Sets the whole value in one change event, so it replaces what the field held.
 */
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } });

/**
 * Signs the owner in and loads the account before going to the route, then waits for the console's
 * navigation, so that a test starts with the console drawn.
 */
async function openConsole(standIns: StandIns, route: string) {
  const tavro = await pageOnCore({ env: standIns.env, prepare: signInOwner });
  await act(() => useAccountStore.getState().load());
  await tavro.go(route);
  await screen.findByRole("navigation", { name: "Owner Console" });
  return tavro;
}

test("a change of standing is told as the fresh read shows it, and hits only the account in the path", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  const [ada, bram] = [
    standIns.accounts.byEmail(PEOPLE.ada.email)!,
    standIns.accounts.byEmail(PEOPLE.bram.email)!,
  ];
  await using tavro = await openConsole(standIns, `/owner/account/${ada.id}/suspend`);
  await screen.findByRole("heading", { name: "Suspend Ada Fenwick" });
  const store = useOwnerStore.getState;

  /** The fault strikes the change itself, between the two reads. */
  async function suspendWith(mishap: Parameters<typeof server.fault>[0]) {
    // changeStanding reads the account before it sends the change. A fault set before the call
    // would be spent on that read, so it is set when the phase turns to "sending".
    const stop = useOwnerStore.subscribe(
      ({ mutation }) => mutation.phase === "sending" && server.fault({ ...mishap, times: 1 }),
    );
    await act(() => store().changeStanding(ada.id, "suspended", "Under review"));
    stop();
    return [store().mutation.phase, ada.standing];
  }
  // The service answers with status 200 but an empty body, and the account stays active. The store
  // may not call that a success.
  expect(await suspendWith({ kind: "refuse", status: 200, json: {} })).toEqual([
    "applied-unverified",
    "active",
  ]);
  expect(await suspendWith({ kind: "drop" })).toEqual(["failed", "active"]);
  // The change is made and its answer is lost. The read that follows finds the account suspended,
  // and that decides the phase.
  expect(await suspendWith({ kind: "lose-answer" })).toEqual(["success", "suspended"]);
  // The account is already suspended from the step before. The same dropped request that gave
  // "failed" on an active account now ends as "stale".
  expect(await suspendWith({ kind: "drop" })).toEqual(["stale", "suspended"]);

  const answerLate = server.fault({ kind: "stall", times: 1 });
  const asked = server.received.length;
  const slowRead = store().show(ada.id);
  // Waits until the read of Ada has reached the service, so that the single stall is spent on it
  // and not on the read that Bram's page makes.
  await expect.poll(() => server.received.length).toBe(asked + 1);
  await tavro.go(`/owner/account/${bram.id}/suspend`);
  await screen.findByRole("heading", { name: "Suspend Bram Oster" });
  answerLate();
  await act(() => slowRead);
  // Ada's answer arrived after Bram's page was opened and must not take his place.
  expect(store().account?.userId).toBe(bram.id);

  // The role is taken away while one more answer is on its way.
  standIns.accounts.byEmail(PEOPLE.owner.email)!.role = "person";
  const refuseLate = server.fault({ kind: "stall", times: 1 });
  const lateRead = store().show(bram.id);
  // Three requests since `asked` was taken: the slow read of Ada, the read made by Bram's page,
  // and this late one.
  await expect.poll(() => server.received.length).toBe(asked + 3);
  await tavro.go("/owner/community/support");
  await screen.findByText("This account no longer has access to the Owner Console");
  refuseLate();
  await lateRead;
  // The held answer arrives after the console has closed and the stores were reset. ownerCallsOf
  // compares its reset count before it looks for a lost role, so an answer from before the reset
  // does not raise `roleLost` again.
  expect([tavro.address(), useRoleLostStore.getState().roleLost, store().account]).toEqual([
    "/account",
    false,
    null,
  ]);
});

test("an answer that was read before a change does not take the place of the newer one", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  await standIns.use(communityStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  await using tavro = await openConsole(standIns, "/owner");
  await tavro.bridge.communitySupportOpen("Billing", "Help");
  const [account, support] = [useOwnerStore.getState, useOwnerSupportStore.getState];
  await act(() => Promise.all([account().show(ada.id), support().load()]));
  // A reply is sent only from a conversation that is ready, so it has to be opened first.
  await act(() => support().select(support().inbox![0]!.ref));

  // Asks for the read first, holds back its answer, lets the whole change run, and then releases
  // the answer. The older answer therefore arrives last, which is the order that could undo the
  // change on screen.
  async function startedBefore(read: () => Promise<void>, change: () => Promise<void>): Promise<void> {
    const asked = server.received.length;
    const answer = server.fault({ kind: "stall-after", bytes: 1, times: 1 });
    const slow = read();
    // Without this wait the change could reach the service before the read, and the read would
    // then tell the new state.
    await expect.poll(() => server.received.length).toBe(asked + 1);
    await act(change);
    answer();
    await act(() => slow);
  }
  await startedBefore(
    () => account().show(ada.id),
    () => account().changeStanding(ada.id, "suspended", "Under review"),
  );
  expect(account().account?.accountStatus).toBe("suspended");

  support().editDraft(support().inbox![0]!.ref, "Gladly");
  await startedBefore(support().load, support().reply);
  // The opening message and the reply make 2. The held inbox was read before the reply and would
  // say 1; it is dropped because the reply has loaded the inbox again meanwhile.
  expect(support().inbox).toMatchObject([{ messageCount: 2 }]);
});

test("a reply that was not sent is there again once the owner has signed in anew", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  await using tavro = await openConsole(standIns, "/owner/community/support");
  const drafts = () => useOwnerSupportStore.getState().drafts;
  // A draft is kept by reference alone, so no conversation has to exist for this one.
  act(() => useOwnerSupportStore.getState().editDraft("FH-1", "Half a thought"));
  await act(async () => {
    await tavro.bridge.accountSignOut();
    await useAccountStore.getState().load();
  });
  // While signed out, the text is neither shown nor counted as unsaved work.
  expect([drafts(), unsavedWork().dirty]).toEqual([{}, false]);
  await signInAs(PEOPLE.owner)(tavro.bridge);
  await act(() => useAccountStore.getState().load());
  expect(drafts()).toEqual({ "FH-1": "Half a thought" });
});

test("a reply that failed says so in its own conversation", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  await standIns.use(communityStandIn);
  await using tavro = await openConsole(standIns, "/owner");
  for (const subject of ["Billing", "Lost map"]) await tavro.bridge.communitySupportOpen(subject, "Help");
  await tavro.go("/owner/community/support");
  await press(/^Billing/);
  type(await screen.findByLabelText("Your reply"), "Paid twice?");
  server.fault({ kind: "drop", times: 1 });
  const { reply } = useOwnerSupportStore.getState();
  // The reply is called before the press, so it takes its reference from Billing while that is
  // still open, and the single dropped request is meant for it.
  await act(() => Promise.all([reply(), press(/^Lost map/)]));
  await screen.findByRole("heading", { name: "Lost map" });
  await screen.findByLabelText("Your reply");
  // The failure is stored under Billing's reference, so Lost map shows nothing of it.
  expect(screen.queryByText(/^Tavro could not connect/)).toBeNull();
  await press(/^Billing/);
  // Opening Billing again reads its thread, but the last message there is still the customer's, so
  // the draft and the failure both stay.
  await screen.findByText(/^Tavro could not connect/);

  // One that arrives although its answer is lost is not there to be sent again.
  server.fault({ kind: "lose-answer", times: 1 });
  // The draft is still there from the failed attempt. This time the reply arrives, the thread is
  // read again, and its last message equals the draft, which empties the field and removes the
  // failure.
  await press("Send the reply");
  // The selector looks inside the list of messages, because the reply field can hold the same
  // words.
  await screen.findByText("Paid twice?", { selector: "li *" });
  expect(screen.getByLabelText("Your reply")).toHaveProperty("value", "");
  expect(screen.queryByText(/^Tavro could not connect/)).toBeNull();
});

test("a new announcement does not replace an old one of the same short name", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  const { state } = await standIns.use(communityStandIn);
  const old = {
    announcementUid: "spring-news",
    title: "Last spring",
    body: "Old",
    category: "News",
    pinned: false,
    state: "published",
    publishedAt: null,
  };
  state.announcements.set("spring-news", old);
  await using _ = await openConsole(standIns, "/owner/community/announcements");
  await screen.findByText("Last spring");
  await press("New announcement");
  // No short name is typed here. The one that goes with this title is "spring-news", which the old
  // announcement already has.
  type(await screen.findByLabelText("Title"), "Spring news");
  const text = screen.getByLabelText("Text");
  act(() => text.focus());
  type(text, "New");
  // A session that asks for its second step does not take away what is being written.
  act(() => useOwnerTwoStepStore.getState().markRequired());
  await screen.findByRole("heading", { name: "Two-step sign-in" });
  act(() => useOwnerTwoStepStore.getState().clear());
  await press("Save");
  await screen.findByText("One of those short names is already in use. Choose another.");
  // The refused save has left the old announcement as it was and added nothing beside it.
  expect([...state.announcements.values()]).toEqual([old]);

  // One that arrives although its answer is lost is not there to be published again.
  type(screen.getByLabelText("Short name"), "this-spring");
  // No `times` here, so the look that follows the save is dropped as well, until `connect` is
  // called.
  const connect = server.fault({ kind: "drop" });
  await press("Save");
  // One sentence is the error that the save throws for the form. The other is the overview's
  // failure, which the save replaces with its own because the look failed too.
  await waitFor(() => expect(screen.getAllByText(/cannot tell whether that was done/)).toHaveLength(2));
  expect(screen.queryByText(/Nothing was changed/)).toBeNull();
  connect();
  server.fault({ kind: "lose-answer", times: 1 });
  await press("Save");
  // The fresh overview already holds the new announcement, so the save returns without an error
  // and the dialog closes.
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect([...state.announcements.keys()]).toEqual(["spring-news", "this-spring"]);
});

test("a week is written, started, played and ended, and the community reset", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const { state } = await standIns.use(communityStandIn);
  await using tavro = await openConsole(standIns, "/owner/community/weekly");
  await openTab(/^Library/);
  await press("New programme");
  // The programme and its challenges each have a title field, and all of them get the same text.
  for (const title of await screen.findAllByLabelText("Title")) type(title, "Harbours");
  await press("Save");
  // Titles alone are not enough: the save is refused until the challenges have descriptions too.
  await screen.findByText(/^A programme needs exactly 3 challenges/);
  for (const description of screen.getAllByLabelText("Description")) type(description, "Write one.");
  await press("Save");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  await openTab(/^Next week/);
  await press("Start Harbours");
  await press("Start Harbours now");
  await screen.findByText("live");

  await tavro.go("/community?tab=weekly");
  await screen.findByText("Locked until the set is complete");
  // One saved place finishes all the challenges of this week, which unlocks the reward for the
  // set.
  await tavro.bridge.saveEntry("place", "inn", { id: "inn", type: "place", name: "Inn" }, "");
  await screen.findByText("Earned, and yours permanently");

  await tavro.go("/owner/community/weekly");
  await screen.findAllByText("1 finished");
  await press("End this week…");
  await press("End the week");
  await screen.findByText("No week is live.");
  await openTab(/^Library/);
  await press("Reset…");
  const dialog = within(await screen.findByRole("dialog"));
  // The text query finds the element by its own words, and `textContent` adds the number nested in
  // it. One person finished each of the 3 challenges, which makes 3.
  expect(dialog.getByText("finished challenges").textContent).toBe("3 finished challenges");
  type(dialog.getByRole("textbox"), "RESET COMMUNITY");
  await press("Reset the community");
  await screen.findByText("The community was reset.");
  expect(state.runs).toEqual([]);
});

test("a speech model whose publication failed is published by trying again", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  const model = await standIns.use(speechModelStandIn);
  await using _tavro = await openConsole(standIns, "/owner/dictation");
  await press("Check now");
  const reason = await screen.findByLabelText("Reason");
  act(() => reason.focus());
  type(reason, "New version");
  // The second step comes up and goes away while the reason is filled in. Nothing is typed again
  // below, so the reason has to survive it.
  act(() => useOwnerTwoStepStore.getState().markRequired());
  await screen.findByRole("heading", { name: "Two-step sign-in" });
  act(() => useOwnerTwoStepStore.getState().clear());
  await press("Publish this version…");
  server.fault({ kind: "drop", times: 1 });
  await press("Publish");
  // Trying again uses the revision and the reason that the failed publication kept.
  await press("Try again");
  await screen.findByText(/^Published\. People/);
  // Looks at the service's own state as well, since the sentence on screen alone would not prove
  // that anything was published.
  expect(model.published).not.toBeNull();
});
