// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { gate } from "../../../test/ai-page.ts";
import { makeCampaign } from "../../../test/campaign-page.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { addPlayer } from "../audience/roster.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";
import {
  campaignSaved,
  changeCampaign,
  heldCampaign,
  heldHandle,
  releaseCampaign,
  useHeldCampaign,
} from "../held-campaign.ts";
import { setRecap, startSession } from "../store/sessions.ts";

/** The second press finds whatever the first one has made of the page. */
async function doubleClick(name: string): Promise<void> {
  // The button is looked up once and both clicks go to that same element, even if the first has
  // changed the page. The detail is the click count that a browser reports: 1, then 2.
  const button = await screen.findByRole("button", { name });
  fireEvent.click(button, { detail: 1 });
  fireEvent.click(button, { detail: 2 });
}

// Goes through the buttons where a second press could do harm: one that opens a dialog, one that
// creates, one that opens a file, one that adds an award and one that switches sharing.
test("the second press of a double click makes nothing twice and takes nothing back", async () => {
  await using tavro = await pageOnCore({ route: "/campaign" });
  await doubleClick("New campaign");
  // Whoever only looks at the dialog leaves the world's folder as it is.
  expect(await tavro.bridge.worldIdentityResolve()).toMatchObject({ state: "no-manifest" });
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Days" } });
  await doubleClick("Create campaign");
  await screen.findByRole("tab", { name: "Players" });
  expect(await campaignSaved()).toBe(true);
  // Letting go of the campaign brings the chooser back, so that it can be opened from its card.
  act(releaseCampaign);

  // It opens at the first press, and is changed before the second one has read the file.
  const stop = useHeldCampaign.subscribe(({ campaign }) => {
    if (!campaign) return;
    // Unsubscribed before the change, because changing the campaign calls this listener again.
    stop();
    changeCampaign((now) => {
      // Gives the later steps what they need: a player to receive the award, and a session whose
      // recap is not shared yet.
      const played = startSession(addPlayer(now, "ruth", "Ruth"), "first", "2026-01-01T20:00:00.000Z");
      return setRecap(played, "first", { text: "They met.", shared: false });
    });
  });
  await doubleClick("Days");
  await screen.findByRole("tab", { name: "Players" });
  await tavro.go("/campaign?tab=players");
  fireEvent.click(await screen.findByRole("radio", { name: "Milestone" }));
  await doubleClick("Award");
  await tavro.go("/campaign?tab=sessions");
  await doubleClick("Share with the players");
  // An array has to match in length as well, so a second award would fail here. A second press on
  // the sharing button would have left shared at false.
  expect(heldCampaign()).toMatchObject({
    progress: { awards: [{ kind: "milestone" }] },
    sessions: [{ recap: { shared: true } }],
  });
  expect(await campaignSaved()).toBe(true);
});

test("a campaign that was still being opened or made does not open in the next world", async () => {
  await using tavro = await pageOnCore({ route: "/campaign" });
  await using other = await worldOnDisk({});
  const { bridge } = tavro;
  await makeCampaign();
  expect(await campaignSaved()).toBe(true);
  act(releaseCampaign);

  // Stops at the press that starts the copying; the loop below waits for the file to be read.
  const makeCopy = async () => {
    await press("More for Days");
    fireEvent.click(await screen.findByRole("menuitem", { name: "Make a copy…" }));
    await press("Make the copy");
  };
  // Opening and copying both read the campaign's file through campaignRead, so one delayed call
  // serves for both.
  for (const begin of [() => press("Days"), makeCopy]) {
    // The first gate opens when the file has been read, the second lets the answer through.
    // Between the two the world can be changed with certainty, without guessing at times.
    const [asked, answer] = [gate(), gate()];
    const late = async <Answer,>(call: Promise<Answer>): Promise<Answer> => {
      const found = await call;
      asked.open();
      await answer.passed;
      return found;
    };
    await screen.findByRole("button", { name: "Days" });
    // Only the reading of a campaign is held back; everything else goes straight to the real
    // bridge.
    globalThis.devadidov = {
      ...bridge,
      campaignRead: (uid) => late(bridge.campaignRead(uid)),
    };
    await begin();
    await asked.passed;
    // The call under way keeps waiting at its gate, while all that the next world asks is answered
    // at once.
    globalThis.devadidov = bridge;
    tavro.drop(other.world);
    await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
    // Nothing is supposed to happen now, so there is no sign to wait for. The pause gives a late
    // opening or copy the time to show itself.
    await act(async () => {
      answer.open();
      await new Promise((settled) => setTimeout(settled, 100));
    });
    // No campaign is held, and the other world still has no identity, so the late answer has not
    // given it one either.
    expect([heldCampaign(), await bridge.campaignList()]).toMatchObject([
      null,
      { outcome: "world-unidentified" },
    ]);
    // Back to the first world, where the second round needs the card of Days again.
    await act(() => useWorldStore.getState().loadInto(tavro.world, { activate: true }));
    await tavro.go("/campaign");
  }
});

test("campaigns of a world that lost its identity file are told of, and come back with a new identity", async () => {
  await using tavro = await pageOnCore({ route: "/campaign" });
  await makeCampaign();
  expect(await campaignSaved()).toBe(true);
  act(releaseCampaign);
  // The campaign's file stays in the folder; only the file that says which world this is goes
  // away.
  await rm(`${tavro.world}/_world/world.yaml`);
  await act(() => useWorldStore.getState().reload());
  await press("Give it a new identity");
  // Opening it shows that the campaign can still be read under the new identity, and not merely be
  // listed.
  await press("Days");
  await screen.findByRole("tab", { name: "Players" });
});

test("a campaign that was copied from another computer is there when the person comes back", async () => {
  await using tavro = await pageOnCore({ route: "/campaign" });
  await makeCampaign();
  expect(await campaignSaved()).toBe(true);
  // Read while the campaign is still held, since both ids come from its handle and make up the
  // path of its file.
  const { worldUid, campaignUid } = heldHandle()!;
  const file = `.halvek/${worldUid}/campaigns/${campaignUid}.json`;
  const text = await tavro.read(file);
  // Removed before the campaign is released, so the chooser finds an empty folder when it appears.
  await rm(`${tavro.world}/${file}`);
  act(releaseCampaign);
  await screen.findByText("No campaigns yet");
  await tavro.write(file, text);
  // Stands for the person returning to the window, at which the chooser looks through the folder
  // again.
  fireEvent.focus(window);
  await press("Days");
  await screen.findByRole("tab", { name: "Players" });
});
