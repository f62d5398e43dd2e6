// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";

import { campaignOf, playerOf } from "../../../test/hosted-campaign.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { heldCampaign, useCampaign, useHeldCampaign } from "../held-campaign.ts";
import { endFight } from "../store/encounters.ts";
import { endSession, startSession } from "../store/sessions.ts";
import { AfterTheFight } from "./after-the-fight.tsx";

// Unmounts the pane, so that the second case finds only its own buttons.
afterEach(cleanup);

const AT = "2026-01-01T20:00:00.000Z";

/**
 * Reads `lootOpen` from the held campaign at each drawing, so a change to the campaign reaches the
 * pane as it would in the app.
 */
const Pane = () => createElement(AfterTheFight, { lootOpen: useCampaign().lootOpen! });

const loot = [{ id: "ring", name: "Ring", quantity: "1" }];
const fighting = campaignOf([], {
  players: [playerOf("Ruth")],
  encounters: [{ encounter_uid: "toll", name: "Toll", combatants: [], notes: "", loot }],
  runningEncounter: { encounter_uid: "toll", round: 1, turnIndex: 0, order: [], delayed: [], log: [] },
});

// The last value is how many activity lines the first session holds after one gift and one award:
// 3 where the fight ended inside that session, 2 where it ended before it.
test.each([
  ["in a session", endFight(startSession(fighting, "first", AT), { atIso: AT, sessionUid: "first" }), 3],
  ["before one", startSession(endFight(fighting, { atIso: AT, sessionUid: null }), "first", AT), 2],
])("what is given after a fight %s is not offered again on the next evening", async (_, played, lines) => {
  // The evening is already over when the ring is given, yet the gift must still be written to it.
  const campaign = endSession(played, "first", AT);
  useHeldCampaign.setState({ campaign });
  render(createElement(MemoryRouter, null, createElement(Pane), createElement(DialogHost)));

  fireEvent.click(screen.getByRole("button", { name: "Give Ring" }));
  fireEvent.click(screen.getByRole("radio", { name: "Milestone" }));
  fireEvent.click(screen.getByRole("button", { name: "Award" }));
  // The next session starts while the pane is still open, which must not make it forget what was
  // given.
  act(() => useHeldCampaign.setState({ campaign: startSession(heldCampaign()!, "second", AT) }));

  screen.getByText("Given to the party");
  screen.getByText(/^Recorded after this fight/);
  expect(screen.queryByRole("button", { name: "Give Ring" })).toBeNull();
  // The sessions stand in order, first and second; the 0 shows that nothing slipped into the new
  // evening.
  expect(heldCampaign()!.sessions.map(({ activity }) => activity.length)).toEqual([lines, 0]);

  fireEvent.click(screen.getByRole("button", { name: "Take back a milestone" }));
  fireEvent.click(screen.getByRole("button", { name: "Take it back" }));
  // Lets the promises behind the confirmation settle before the result is checked.
  await act(async () => {});
  expect(screen.queryByText(/^Recorded after this fight/)).toBeNull();
  // Only the milestone's line is gone; the ring's remains.
  expect(heldCampaign()!.sessions.map(({ activity }) => activity.length)).toEqual([lines - 1, 0]);
});
