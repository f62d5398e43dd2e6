// @vitest-environment happy-dom
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { campaignOf, filesOf } from "../../../test/hosted-campaign.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";
import { heldCampaign } from "../held-campaign.ts";
import { useTableState } from "../hosted/live-state-watch.ts";
import { newScene, newSceneItem } from "../store/scene-pieces.ts";

// Drives the whole campaign page on a core given prepared files, and checks what Run mode lets a
// game master see and press. Each test builds a campaign from newScene, opens it by its title and
// switches to Run before it turns to its own case: the order of the menu, a double press, or a
// table that does not answer. `await using` disposes of the page when a test ends, failed or not.
test("the list of Scenes does not move under the pointer when one of them comes onto the table", async () => {
  const scenes = ["Harbour", "Gate", "Town"].map((title) => newScene({ title, status: "ready" }));
  await using _tavro = await pageOnCore({ files: filesOf(campaignOf(scenes, {})), route: "/campaign" });
  await press("The Eleven Days");
  fireEvent.click(await screen.findByRole("radio", { name: "Run" }));
  // Only the first word of each line is compared, so the titles must be single words, and whatever
  // follows them may change between readings.
  const lines = async () =>
    (await screen.findAllByRole("menuitem")).map((line) => line.textContent.split(" ")[0]);

  await press("Choose a Scene…");
  expect(await lines()).toEqual(["Harbour", "Gate", "Town"]);
  fireEvent.click(screen.getByRole("menuitem", { name: "Harbour" }));
  // The button has another name once a Scene is on the table, so finding it also shows that the
  // choice took effect.
  await press("Change Scene…");
  expect(await lines()).toEqual(["Harbour", "Gate", "Town"]);
});

test("an impatient second press puts nothing back on the stage, and what is on it can be taken off at once", async () => {
  // Shown from the start, so that the button first offers to take the piece off.
  const items = [newSceneItem({ kind: "text", text: "He did it.", initiallyShown: true })];
  const files = filesOf(campaignOf([newScene({ title: "Harbour", status: "ready", items })], {}));
  await using _tavro = await pageOnCore({ files, route: "/campaign" });
  await press("The Eleven Days");
  fireEvent.click(await screen.findByRole("radio", { name: "Run" }));
  await press("Choose a Scene…");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Harbour" }));
  const button = await screen.findByRole<HTMLButtonElement>("button", { name: "Take it off the stage" });
  // Both clicks come with no wait between them. Were each obeyed, the second would put the piece
  // back and the label would read "Take it off the stage" again.
  for (let presses = 0; presses < 2; presses += 1) fireEvent.click(button);
  expect(button.textContent).toBe("Put it on the stage");
  // The button is disabled for a while after the first press; the next step needs it to take
  // clicks again.
  await expect.poll(() => button.disabled, { timeout: 5000 }).toBe(false);
  // The label is read straight after each click, without waiting, so it has to change at once, and
  // the second click has to be obeyed as well.
  for (const now of ["Take it off the stage", "Put it on the stage"]) {
    fireEvent.click(button);
    expect(button.textContent).toBe(now);
  }
});

test("while a table of before a restart does not answer, nothing says that it is empty or can be changed", async () => {
  const files = filesOf(campaignOf([newScene({ title: "Harbour", status: "ready" })], {}));
  await using _tavro = await pageOnCore({ files, route: "/campaign" });
  await press("The Eleven Days");
  fireEvent.click(await screen.findByRole("radio", { name: "Run" }));
  await screen.findByRole("heading", { name: "Nothing is on the table" });
  const unansweredCampaignUid = heldCampaign()!.campaign_uid;
  // Sets the flag in the store directly, in place of a real restart, and keeps the rest of the
  // state. `act` lets React finish rendering before the test goes on.
  act(() => useTableState.setState(({ state }) => ({ state: { ...state, unansweredCampaignUid } })));
  await screen.findByRole("heading", { name: "Your table does not answer" });
  // queryByRole gives null for a missing button where getByRole would throw, so absence can be
  // asserted.
  for (const gone of ["Choose a Scene…", "Start session", "Go live"])
    expect(screen.queryByRole("button", { name: gone })).toBeNull();
  // An assertion in itself: getByText throws when the words are not there.
  screen.getByText("Reconnecting…");
  // It may stay away for the whole evening.
  await press("Play on this machine");
  // Playing on this machine must work from start to finish although the hosted table is still
  // marked as unanswered.
  await press("Start session");
  await press("Choose a Scene…");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Harbour" }));
  await screen.findByText("Running on this machine");
});
