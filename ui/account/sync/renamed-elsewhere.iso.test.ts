// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";

import { PARTY } from "../../../common/campaign/audiences.ts";
import { placeFile, twoComputers } from "../../../test/synced-computers.ts";
import { grantAccess } from "../../campaign/audience/grants.ts";
import { campaignWorld } from "../../campaign/campaign-world.ts";
import { createCampaignFile } from "../../campaign/files/campaign-files.ts";
import { campaignsNaming } from "../../campaign/files/entry-rename.ts";
import { campaignSaved, changeCampaign, heldCampaign, holdCampaign } from "../../campaign/held-campaign.ts";
import { reconcileEntryBindings } from "../../campaign/store/entry-bindings.ts";
import { connectCampaignMoves } from "../../editing/rename/campaign-moves.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { syncNow, useSyncStore } from "./sync-store.ts";

// Runs once with history and once without, and expects the same result. Grants name an entry by
// its objectUid while bindings also carry its path, so a rename from outside must change the path
// and leave the grant alone.
test.for([{ history: false }, { history: true }])(
  "players keep their access to an entry that was renamed on another computer, and its trees their places (history: $history)",
  async ({ history }) => {
    // Its notices are kept, and the next file would find them.
    onTestFinished(() => localStorage.clear());
    const { desk, laptop } = await twoComputers({ history });
    globalThis.devadidov = laptop.bridge();
    setDraftDatabase(createMemoryDraftDatabase());
    connectCampaignMoves(campaignsNaming);
    await useWorldStore.getState().loadInto(laptop.world, { activate: true });
    // Reads the held campaign and the world anew at each call, so it can run before and after a
    // sync. It holds nothing itself: its result counts only once changeCampaign takes it over.
    const reconcile = () => reconcileEntryBindings(heldCampaign()!, campaignWorld().inputs, Date.now());

    const made = await createCampaignFile(laptop.bridge(), "Days");
    if (made.outcome !== "opened") throw new Error(made.detail);
    holdCampaign(made.handle, made.campaign);
    const [mill, harbour] = ["mill", "harbour"].map((id) => {
      const objectUid = String(useWorldStore.getState().getEntryById(id)!.entry["object_uid"]);
      const grant = { audience: PARTY, objectUid, capability: "view", atIso: "" } as const;
      changeCampaign((campaign) => grantAccess(campaign, grant).campaign);
      return objectUid;
    });
    // Puts both bindings on record under the first names, so that the sync has to move a path that
    // is already there.
    changeCampaign(() => reconcile().campaign);
    await campaignSaved();
    await laptop.bridge().treeLayoutUpdateNodePosition("family", "mill", "mill", { x: 4, y: 2 });

    await desk.rename("mill", "water-mill");
    await desk.moveToBin("harbour");
    // The desk goes first: its rename and its removal must be sent before the laptop can fetch
    // them.
    await desk.sync();
    await syncNow();
    expect(useSyncStore.getState().activity).toMatchObject({ result: { ok: true } });
    const { dropped, campaign } = reconcile();
    // The entry in the bin counts too: nothing is dropped, and both grants are still there.
    expect([dropped, campaign.disclosures.entries.length]).toEqual([[], 2]);
    expect(new Set(campaign.entryBindings)).toEqual(
      new Set([
        { objectUid: mill, entryType: "place", path: placeFile("water-mill") },
        { objectUid: harbour, entryType: "place", path: placeFile("harbour") },
      ]),
    );
    // The name has to change in two places, the layout that is loaded and the node within it.
    const { nodePositions } = await laptop.bridge().treeLayoutLoad("family", "water-mill");
    expect(nodePositions).toEqual({ "water-mill": { x: 4, y: 2 } });

    // The name that it gets next is still another entry's here.
    changeCampaign(() => campaign);
    // The laptop first gets to know quay with content of its own. Then the desk bins it and gives
    // its name to water-mill, and both changes arrive in one sync, so the path changes hands.
    await desk.save("quay", "New.");
    await desk.sync();
    await syncNow();
    await desk.moveToBin("quay");
    await desk.rename("water-mill", "quay");
    await desk.sync();
    await syncNow();
    const second = reconcile();
    expect(second.dropped).toEqual([]);
    expect(second.campaign.entryBindings).toContainEqual({
      objectUid: mill,
      entryType: "place",
      path: placeFile("quay"),
    });
  },
);
