// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";

import { PARTY } from "../../../common/campaign/audiences.ts";
import { placeFile, twoComputers } from "../../../test/synced-computers.ts";
import { grantAccess } from "../../campaign/audience/grants.ts";
import { campaignWorld } from "../../campaign/campaign-world.ts";
import { createCampaignFile, openCampaignFile } from "../../campaign/files/campaign-files.ts";
import { campaignsNaming } from "../../campaign/files/entry-rename.ts";
import { campaignSaved, changeCampaign, heldCampaign, holdCampaign } from "../../campaign/held-campaign.ts";
import { addScene } from "../../campaign/scenes/deck-edits.ts";
import { mediaReferences } from "../../campaign/store/campaign-record.ts";
import { reconcileEntryBindings } from "../../campaign/store/entry-bindings.ts";
import { newScene, newSceneItem } from "../../campaign/store/scene-pieces.ts";
import { connectCampaignMoves } from "../../editing/rename/campaign-moves.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { newDraft } from "../../store/edit-drafts.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { syncNow, useSyncStore } from "./sync-store.ts";

// Follows two grants through two rounds of changes: mill becomes water-mill while harbour goes to
// the bin, then water-mill becomes quay. The objectUid of each entry is what ties grant and
// binding together throughout.
test.for([{ history: false }, { history: true }])(
  "players keep their access to an entry that was renamed on another computer, and its trees their places (history: $history)",
  async ({ history }) => {
    // Its notices are kept, and the next test would find them.
    onTestFinished(() => localStorage.clear());
    const { desk, laptop } = await twoComputers({ history });
    globalThis.devadidov = laptop.bridge();
    setDraftDatabase(createMemoryDraftDatabase());
    connectCampaignMoves(campaignsNaming);
    await useWorldStore.getState().loadInto(laptop.world, { activate: true });
    // May only be called after holdCampaign, as the assertion rests on a campaign being held.
    // Being a function, it sees the paths that the world has at that moment.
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
    changeCampaign(() => reconcile().campaign);
    await campaignSaved();
    // A position set under the old name; after the rename it must turn up under the new one with
    // the same x and y.
    await laptop.bridge().treeLayoutUpdateNodePosition("family", "mill", "mill", { x: 4, y: 2 });

    await desk.rename("mill", "water-mill");
    await desk.moveToBin("harbour");
    await desk.sync();
    await syncNow();
    // Settles first that the sync went through, so that a failed one is not mistaken for a lost
    // grant.
    expect(useSyncStore.getState().activity).toMatchObject({ result: { ok: true } });
    const { dropped, campaign } = reconcile();
    expect([dropped, campaign.disclosures.entries.length]).toEqual([[], 2]);
    // Compared as sets, since the order of the bindings does not matter. The binned harbour keeps
    // its last path.
    expect(new Set(campaign.entryBindings)).toEqual(
      new Set([
        { objectUid: mill, entryType: "place", path: placeFile("water-mill") },
        { objectUid: harbour, entryType: "place", path: placeFile("harbour") },
      ]),
    );
    const { nodePositions } = await laptop.bridge().treeLayoutLoad("family", "water-mill");
    expect(nodePositions).toEqual({ "water-mill": { x: 4, y: 2 } });

    // The name that it gets next is still another entry's here.
    changeCampaign(() => campaign);
    await desk.save("quay", "New.");
    await desk.sync();
    await syncNow();
    await desk.moveToBin("quay");
    await desk.rename("water-mill", "quay");
    await desk.sync();
    await syncNow();
    const second = reconcile();
    expect(second.dropped).toEqual([]);
    // The same objectUid has by now gone through mill, water-mill and quay, and its binding must
    // name the last.
    expect(second.campaign.entryBindings).toContainEqual({
      objectUid: mill,
      entryType: "place",
      path: placeFile("quay"),
    });
  },
);

// Both computers add a picture called letter, with different content, before they sync. The
// campaigns on the laptop must go on showing the laptop's own, whatever names the two files end up
// with.
test.for([{ history: false }, { history: true }])(
  "players see the picture that was chosen for them, also when another one of its name arrives (history: $history)",
  async ({ history }) => {
    onTestFinished(() => localStorage.clear());
    const { desk, laptop } = await twoComputers({ history });
    globalThis.devadidov = laptop.bridge();
    connectCampaignMoves(campaignsNaming);
    await useWorldStore.getState().loadInto(laptop.world, { activate: true });
    const assetRef = await laptop.addPicture("letter", "The letter for the players");
    const scene = newScene({ title: "Inn", items: [newSceneItem({ kind: "image", assetRef })] });
    const uids: string[] = [];
    for (const name of ["Days", "Nights"]) {
      // Only the last one is open during the sync.
      const made = await createCampaignFile(laptop.bridge(), name);
      if (made.outcome !== "opened") throw new Error(made.detail);
      uids.push(made.campaign.campaign_uid);
      // Holding the second campaign takes the place of the first, so Days is only a file when the
      // sync runs, while Nights is held. The two cover both states in which a reference has to
      // stay right.
      holdCampaign(made.handle, made.campaign);
      changeCampaign((campaign) => ({ ...campaign, sceneDeck: addScene(campaign.sceneDeck, scene) }));
      // Awaited before the next round replaces the held campaign, so that the scene has been saved
      // by then.
      await campaignSaved();
    }

    await desk.addPicture("letter", "The traitor's letter");
    await desk.sync();
    await syncNow();
    expect(useSyncStore.getState().activity).toMatchObject({ result: { ok: true } });
    for (const uid of uids) {
      // Each campaign is opened again by its uid, so the check rests on what was stored and not on
      // the objects made above.
      const opened = await openCampaignFile(laptop.bridge(), uid);
      const [shown] = opened.outcome === "opened" ? mediaReferences(opened.campaign) : [];
      expect(await laptop.read(shown!)).toBe("The letter for the players");
    }
  },
);

// The names overlap: harbour becomes old-harbour, and quay then becomes harbour. A link to harbour
// has to follow the entry it meant, to old-harbour, and not end at the former quay.
test.for([{ history: false }, { history: true }])(
  "links to an entry that was renamed on another computer meanwhile follow, and are sent (history: $history)",
  async ({ history }) => {
    onTestFinished(() => localStorage.clear());
    const { desk, laptop } = await twoComputers({
      history,
      places: ["harbour", "inn", "mill", "quay", "yard"],
    });
    globalThis.devadidov = laptop.bridge();
    setDraftDatabase(createMemoryDraftDatabase());
    await useWorldStore.getState().loadInto(laptop.world, { activate: true });

    await laptop.save("inn", "Between [[mill]] and [[harbour]].");
    await laptop.save("yard", "Behind [[mill]].");
    // Somebody writes there while the sync runs.
    useUnsavedEntriesStore.getState().setDirty("place", "yard", true);
    const road = { id: "road", type: "near", from_entry_id: "inn", to_entry_id: "mill", score: 1 };
    // The relationship points at mill by its id, so it must follow the rename just as the links in
    // the texts do. The last check reads that from its file on the desk.
    await useRelationshipEdgesStore.getState().saveEdges([road], { road: newDraft() });
    await desk.rename("mill", "water-mill");
    await desk.rename("harbour", "old-harbour");
    await desk.rename("quay", "harbour");
    await desk.sync();
    await syncNow();
    expect(useSyncStore.getState().activity).toMatchObject({ result: { ok: true } });
    expect(await laptop.bodyOf("inn")).toBe("Between [[water-mill]] and [[old-harbour]].");
    // The entry with unsaved changes is left as it is, so its link keeps the old name, while inn,
    // which is not marked as unsaved, has been rewritten.
    expect(await laptop.bodyOf("yard")).toBe("Behind [[mill]].");

    // The laptop's rewritten links still have to travel: this sync sends them, and only then can
    // the desk fetch them with its own.
    await syncNow();
    await desk.sync();
    expect(await desk.bodyOf("inn")).toBe("Between [[water-mill]] and [[old-harbour]].");
    expect(await desk.read("relationships/road.yaml")).toContain("to_entry_id: water-mill");
  },
);
