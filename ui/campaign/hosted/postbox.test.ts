// @vitest-environment happy-dom
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";

import type { HeldContribution } from "../../../common/campaign/hosted/wire-types.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useHeldCampaign } from "../held-campaign.ts";
import { newCampaign } from "../store/campaign-record.ts";
import { useTableState } from "./live-state-watch.ts";
import { applyPulledContributions } from "../characters/class-choices.ts";
import { lettersOf } from "./postbox-rows.ts";
import { pullPostbox, usePostbox, useUnseenLetters } from "./postbox.ts";

test("while a table is live, only what is new is fetched again, and counts as new", async () => {
  const core = installFakeBridge();
  const campaign = newCampaign("days", "Days");
  useHeldCampaign.setState({ campaign });
  const { state } = useTableState.getState();
  useTableState.setState({ state: { ...state, live: true, campaignUid: "days", sessionUid: "evening" } });
  // The minute is pasted in after a 0, so it must be a single digit. The times then all have the
  // same form and compare correctly as strings.
  const letter = (contributionUid: string, minute: number): HeldContribution => ({
    contributionUid,
    participantUid: "ruth",
    kind: "note",
    body: "Hm.",
    writtenAtIso: `2026-01-01T20:0${minute}:00.000Z`,
  });
  const postbox = [letter("first", 1), letter("second", 5)];
  const asked: (string | null)[] = [];
  // Stands in for the table and records each since it was given. A null since is compared as an
  // empty string, which sorts before every date, so all letters come back.
  core.answer("campaignSessionPullContributions", () => async (since) => {
    asked.push(since);
    return { outcome: "ok", value: postbox.filter(({ writtenAtIso }) => writtenAtIso > (since ?? "")) };
  });

  await pullPostbox({ onlyNew: true });
  postbox.push(letter("third", 6));
  // The newest held letter is from 20:05:00, so this asks from ten seconds earlier, 20:04:50. That
  // returns "second" again along with "third", and the pull drops the repeat by its uid.
  await pullPostbox({ onlyNew: true });
  expect(usePostbox.getState().contributions).toEqual(postbox);
  // The last look, before the table closes, trusts no clock.
  await pullPostbox();
  expect(asked).toEqual([null, "2026-01-01T20:04:50.000Z", null]);

  // What was read before a restart is not new after it.
  renderHook(() => useUnseenLetters("evening", true)).unmount();
  // Emptying the store plays the restart. The hook above had stored 3 as seen for "evening"; the
  // next pull reads that back and holds 4 letters, so 1 is new.
  usePostbox.setState(usePostbox.getInitialState());
  postbox.push(letter("fourth", 7));
  await pullPostbox();
  expect(renderHook(() => useUnseenLetters("evening", false)).result.current).toBe(1);

  // These stores outlive a test, so they are put back for whatever runs next.
  useHeldCampaign.setState(useHeldCampaign.getInitialState());
  useTableState.setState(useTableState.getInitialState());
  core.uninstall();
});

test("whoever sends without end neither fills the campaign nor buries what another player wrote", () => {
  const letter = (contributionUid: string, participantUid: string): HeldContribution => ({
    contributionUid,
    participantUid,
    kind: "note",
    body: "",
    writtenAtIso: "2026-01-01T20:00:00.000Z",
  });
  const flood = Array.from({ length: 5000 }, (_, sending) => letter(`${sending}`, "bram"));
  // Cleo's letter lies behind 4000 of Bram's and ahead of 1000 more, so neither end of the list
  // would show it first without sorting out the surplus.
  const postbox = [...flood.slice(0, 4000), letter("help", "cleo"), ...flood.slice(4000)];
  const campaign = applyPulledContributions(newCampaign("days", "Days"), "evening", postbox, "", null);
  expect(campaign.relayedMaterial.length).toBeLessThan(2000);
  const { letters, isTooMuch } = lettersOf(postbox, campaign.relayedMaterial);
  expect(letters[0]).toMatchObject({ participantUid: "cleo" });
  // All 5001 letters are still listed: the surplus is moved, not dropped.
  expect([letters.length, isTooMuch]).toEqual([5001, true]);
});
