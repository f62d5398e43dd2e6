// @vitest-environment happy-dom
import { act } from "@testing-library/react";
import { expect, test } from "vitest";

import { gate } from "../../../test/ai-page.ts";
import { makeCampaign } from "../../../test/campaign-page.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { addPlayer } from "../audience/roster.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";
import { campaignSaved, changeCampaign, heldCampaign, heldHandle } from "../held-campaign.ts";

// The same conflict is played twice, with something different happening between the writing of the
// copy and the answer to it.
test("a campaign kept as a copy has what was typed while it was written, and does not open in the next world", async () => {
  await using tavro = await pageOnCore({ route: "/campaign" });
  await using other = await worldOnDisk({});
  const { bridge } = tavro;
  await makeCampaign();

  // Changes the file behind the page's back, then changes the held campaign, so that its save
  // meets a file it did not expect and the offer to keep a copy appears.
  const keepMine = async (player: string, meanwhile: () => Promise<void> | void) => {
    expect(await campaignSaved()).toBe(true);
    const { campaignUid, worldUid } = heldHandle()!;
    const file = `.halvek/${worldUid}/campaigns/${campaignUid}.json`;
    // An added line break changes the bytes but leaves the JSON the same.
    await tavro.write(file, `${await tavro.read(file)}\n`);
    act(() => changeCampaign((now) => addPlayer(now, player, player)));
    // The first gate reports that the copy is on disk; the second holds back the answer until the
    // test lets it through.
    const [written, answer] = [gate(), gate()];
    globalThis.devadidov = {
      ...bridge,
      async campaignWrite(...save) {
        const outcome = await bridge.campaignWrite(...save);
        if (outcome.outcome === "written") written.open();
        if (outcome.outcome === "written") await answer.passed;
        return outcome;
      },
    };
    await press("Keep mine as a copy");
    await written.passed;
    await meanwhile();
    // The real bridge is back before the answer is released, so later saves are not held up.
    globalThis.devadidov = bridge;
    await act(async () => {
      answer.open();
      await new Promise((settled) => setTimeout(settled, 100));
    });
  };

  // Tam is added while the answer is outstanding and must still end up in the copy beside Ruth.
  await keepMine("Ruth", () => act(() => changeCampaign((now) => addPlayer(now, "tam", "Tam"))));
  expect(heldCampaign()).toMatchObject({
    name: "Days (copy)",
    players: [{ displayName: "Ruth" }, { displayName: "Tam" }],
  });

  // This time another world is opened during the wait, so the finished copy must not become the
  // held campaign there.
  await keepMine("Ivo", async () => {
    tavro.drop(other.world);
    await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  });
  expect(heldCampaign()).toBeNull();
});
