import { expect, test } from "vitest";

import type { HeldContribution } from "../../../common/campaign/hosted/wire-types.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useHeldCampaign } from "../held-campaign.ts";
import { newCampaign } from "../store/campaign-record.ts";
import { useTableState } from "./live-state-watch.ts";
import { pullPostbox, usePostbox } from "./postbox.ts";

test("while a table is live, only what is new is fetched again", async () => {
  const core = installFakeBridge();
  const campaign = newCampaign("days", "Days");
  useHeldCampaign.setState({ campaign });
  const { state } = useTableState.getState();
  useTableState.setState({ state: { ...state, live: true, campaignUid: "days", sessionUid: "evening" } });
  const letter = (contributionUid: string, minute: number): HeldContribution => ({
    contributionUid,
    participantUid: "ruth",
    kind: "note",
    body: "Hm.",
    writtenAtIso: `2026-01-01T20:0${minute}:00.000Z`,
  });
  const postbox = [letter("first", 1), letter("second", 5)];
  const asked: (string | null)[] = [];
  core.answer("campaignSessionPullContributions", () => async (since) => {
    asked.push(since);
    return { outcome: "ok", value: postbox.filter(({ writtenAtIso }) => writtenAtIso > (since ?? "")) };
  });

  await pullPostbox({ onlyNew: true });
  postbox.push(letter("third", 6));
  await pullPostbox({ onlyNew: true });
  expect(usePostbox.getState().contributions).toEqual(postbox);
  // The last look, before the table closes, trusts no clock.
  await pullPostbox();
  expect(asked).toEqual([null, "2026-01-01T20:04:00.000Z", null]);

  useHeldCampaign.setState(useHeldCampaign.getInitialState());
  useTableState.setState(useTableState.getInitialState());
  core.uninstall();
});
