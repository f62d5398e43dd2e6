// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { giveIdentities } from "../../../test/hosted-world.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { proposalsStandIn } from "../../../test/services/collaboration-proposals.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { handOverRoute } from "../../account/account-routes.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { changeDraft } from "../propose/draft-store.ts";

test("nothing is sent without a yes, and an outage keeps the members and what was typed", async () => {
  // Only the interval functions are faked, so promises and timeouts run in real time and the
  // `findBy` and `poll` waits still end. The jumps of 60_000 ms below fire the screen's own
  // repeated reads without a minute's wait.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  await using standIns = await startStandIns();
  const service = await standIns.use(collaborationStandIn);
  await standIns.use(proposalsStandIn);
  const [ada, bram] = [PEOPLE.ada, PEOPLE.bram].map(({ email }) => standIns.accounts.byEmail(email)!);
  let worldUid = "";
  await using tavro = await pageOnCore({
    route: "/vodeziz-eviz",
    env: standIns.env,
    async prepare(bridge) {
      worldUid = await giveIdentities(bridge);
      await signIn(bridge);
    },
  });
  await screen.findByText(/If you expected to be, ask its owner/);
  // Nobody would get what is written there.
  await tavro.go("/vodeziz-eviz?tab=propose");
  await press("Host or join");
  await press("Start Vodeziz’ Eviz");
  await press("Cancel");

  service.grant(service.host(worldUid, ada!), bram!, "editor");
  await tavro.go(handOverRoute({ worldUid, label: "Tessmark" }));
  await screen.findByText("Tessmark needs a new owner first");
  await expect.poll(() => screen.queryByRole("tab", { name: "Propose" })).toBeNull();
  // The tab is gone for somebody who owns the world, and a draft begun earlier brings it back, so
  // that what was written can still be reached.
  changeDraft(tavro.world, (draft) => ({ ...draft, intent: "Begun before the world was theirs" }));
  await screen.findByRole("tab", { name: "Propose" });
  const [own, other] = screen.getAllByTestId("vodeziz-eviz-member-row");
  expect(within(own!).queryByRole("combobox")).toBeNull();
  // Choosing a role only opens a question, and "Not now" answers it. The check for POST requests
  // below covers this together with the cancelled start and the malformed address.
  fireEvent.change(within(other!).getByRole("combobox"), { target: { value: "viewer" } });
  await press("Not now");
  const address = screen.getByRole<HTMLInputElement>("textbox", { name: "Email address" });
  fireEvent.change(address, { target: { value: "cleo" } });
  await press("Create invitation");
  await screen.findByText(/“cleo” is not an email address/);
  expect(service.server.received.filter(({ method }) => method === "POST")).toEqual([]);
  expect(await tavro.bridge.worldHistoryStatus()).toMatchObject({ state: "off" });

  // A role that changed elsewhere reaches the screen when somebody comes back to it.
  for (const role of ["admin", "owner"] as const) {
    // Ada is the owner already, so "admin" has to come first: with "owner" first, the check would
    // pass on the old row. Ending on "owner" also gives her back what the next steps need.
    service.grant(service.worlds.get(worldUid)!, ada!, role);
    fireEvent.focus(window);
    await expect
      .poll(() => screen.getAllByTestId("vodeziz-eviz-member-row")[0]?.textContent)
      .toMatch(new RegExp(`${role} · in this world`, "i"));
  }

  // What others do reaches whoever stays on the screen.
  fireEvent.change(address, { target: { value: PEOPLE.cleo.email } });
  await press("Create invitation");
  const create = screen.getByRole("button", { name: "Create invitation" });
  await expect.poll(() => create).toHaveProperty("disabled", false);
  const room = service.worlds.get(worldUid)!;
  // Stands for Cleo accepting elsewhere: the invitation is used up and she becomes the third
  // member. The card must then say so and still keep its link.
  room.invitations[0]!.state = "consumed";
  service.grant(room, standIns.accounts.byEmail(PEOPLE.cleo.email)!, "viewer");
  act(() => void vi.advanceTimersByTime(60_000));
  const card = within(screen.getByTestId("vodeziz-eviz-new-invitation"));
  await card.findByText(/no longer works/);
  card.getByTestId("vodeziz-eviz-invitation-link");
  expect(screen.getAllByTestId("vodeziz-eviz-member-row")).toHaveLength(3);

  // A roster that is read behind the question does not void the answer.
  service.grant(room, standIns.accounts.byEmail(PEOPLE.cleo.email)!, "editor");
  // Bram's question opens around this read, and Cleo's new role shows that a newer roster arrived
  // before the answer. Removing him must still work then, although references differ between
  // reads.
  act(() => void vi.advanceTimersByTime(60_000));
  await press(/^Remove Bram/);
  const rows = () => screen.getAllByTestId("vodeziz-eviz-member-row");
  await expect.poll(() => rows()[2]?.textContent).toContain("Editor · in this world");
  await press("Remove");
  await expect.poll(rows).toHaveLength(2);
  // A code is shown only once, and this one was somebody else's.
  card.getByTestId("vodeziz-eviz-invitation-link");
  await expect.poll(() => create).toHaveProperty("disabled", false);

  const reconnect = service.server.fault({ kind: "drop" });
  fireEvent.change(address, { target: { value: PEOPLE.cleo.email } });
  await press("Create invitation");
  await screen.findByTestId("service-notice");
  expect(screen.getByTestId("vodeziz-eviz-action-notice").dataset["kind"]).toBe("unreachable");
  // `isConnected` proves that this is the same input element, so the form was never taken down and
  // built again during the outage.
  expect([address.isConnected, address.value]).toEqual([true, PEOPLE.cleo.email]);

  // Whoever leaves before the answer hears of it all the same.
  reconnect();
  // "viewer" has to be last, because a viewer gets no invitation form and another pass could not
  // begin.
  for (const [role, told] of [
    ["owner", /^An invitation has been created, but its code could not be shown/],
    ["viewer", /^Only the owner and admins/],
  ] as const) {
    const button = () => screen.findByRole("button", { name: "Create invitation" });
    await expect.poll(button).toHaveProperty("disabled", false);
    fireEvent.change(screen.getByRole("textbox", { name: "Email address" }), {
      target: { value: "dora@example.org" },
    });
    // The stalled answer leaves time to go. The disabled button proves the request is under way
    // before the route changes, and the role is changed before the answer is let through.
    const answer = service.server.fault({ kind: "stall", on: /^POST/ });
    await press("Create invitation");
    await expect.poll(button).toHaveProperty("disabled", true);
    await tavro.go("/browser");
    service.grant(room, ada!, role);
    answer();
    await expect.poll(() => useNotificationStore.getState().events[0]?.message).toMatch(told);
    await tavro.go("/vodeziz-eviz?tab=members");
  }
});
