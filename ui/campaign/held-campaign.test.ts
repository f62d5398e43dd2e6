// @vitest-environment happy-dom
import { rm, writeFile } from "node:fs/promises";

import { afterAll, beforeAll, expect, test } from "vitest";

import { PARTY } from "../../common/campaign/audiences.ts";
import { startWindowlessCore, type WindowlessCore } from "../../test/windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "../../test/world-on-disk.ts";
import { connectCampaignMoves } from "../editing/rename/campaign-moves.ts";
import { applyEntryRename, buildRenamePreview } from "../editing/rename/entry-rename.ts";
import { confirmLeaveWorld, unsavedWork } from "../services/close-guard.ts";
import { useDialogsStore } from "../services/dialogs.tsx";
import { createMemoryDraftDatabase } from "../store/draft-database.ts";
import { setDraftDatabase } from "../store/kept-drafts.ts";
import { useWorldStore } from "../store/world-store.ts";
import { grantAccess } from "./audience/grants.ts";
import { campaignWorld } from "./campaign-world.ts";
import {
  binCampaignFile,
  createCampaignFile,
  type Opened,
  openCampaignFile,
  saveAsCopy,
  surveyCampaigns,
} from "./files/campaign-files.ts";
import { campaignsNaming } from "./files/entry-rename.ts";
import {
  campaignSaved,
  changeCampaign,
  heldCampaign,
  heldHandle,
  holdCampaign,
  useHeldCampaign,
} from "./held-campaign.ts";
import { addScene } from "./scenes/deck-edits.ts";
import type { Campaign } from "./store/campaign-record.ts";
import { type AccessRequest, classTableOf, type ReceivedChoice } from "./store/class-table.ts";
import { reconcileEntryBindings } from "./store/entry-bindings.ts";
import { newScene } from "./store/scene-pieces.ts";

/**
 * The gate's uid stays the same through every rename below, while its id and file name change. One
 * test also borrows it as the uid of a damaged campaign.
 */
const GATE = "00000000-0000-4000-8000-000000000001";
let home: WorldOnDisk;
let core: WindowlessCore;

beforeAll(async () => {
  home = await worldOnDisk({
    "places/gate.md": `---\nid: gate\nname: Gate\nobject_uid: ${GATE}\n---\n`,
    "places/mill.md": "---\nid: mill\n---\n",
  });
  core = await startWindowlessCore({ dataFolder: home.dataFolder });
  core.drop(home.world);
  // The modules under test call `bridge()` without being handed one, so the core's bridge is put
  // on the global before the world is loaded.
  globalThis.devadidov = core.bridge;
  setDraftDatabase(createMemoryDraftDatabase());
  // Links campaign files to entry renames. The test of renames below relies on it.
  connectCampaignMoves(campaignsNaming);
  await useWorldStore.getState().loadInto(home.world, { activate: true });
  await core.bridge.worldIdentityAdopt();
});
afterAll(async () => {
  await core[Symbol.asyncDispose]();
  await home[Symbol.asyncDispose]();
});

/**
 * Narrows the answer for the tests, and fails with the answer's own detail instead of a later
 * error about a field that is not there.
 */
function opened(answer: Awaited<ReturnType<typeof openCampaignFile>>): Opened {
  if (answer.outcome !== "opened") throw new Error(answer.detail);
  return answer;
}
const hold = ({ handle, campaign }: Opened) => holdCampaign(handle, campaign);
/**
 * The world's uid is part of the path, so the same campaign lies elsewhere once its world has a
 * new identity.
 */
const pathOf = ({ handle }: Opened) => `.halvek/${handle.worldUid}/campaigns/${handle.campaignUid}.json`;
/**
 * Opens by campaign uid alone and returns a fresh handle, so it shows what is on the disk and not
 * what is held in memory.
 */
const reopen = async ({ handle }: Opened) => opened(await openCampaignFile(core.bridge, handle.campaignUid));
/**
 * Starts a save but does not wait for it; the tests await `campaignSaved` for that.
 */
const rename = (name: string) => changeCampaign((campaign) => ({ ...campaign, name }));

test("what a newer build wrote outlives every save, and a rival's file is never overwritten", async () => {
  const made = opened(await createCampaignFile(core.bridge, "Days"));
  // `__proto__` and `constructor` are chosen because plain assignment onto an object would set its
  // prototype or hide an inherited member instead of carrying ordinary data.
  const newer = '"__proto__": {"a": 1}, "constructor": [2], "weather": "fog",';
  // Written behind the back of `made`, whose handle belongs to the earlier text. That is why the
  // campaign is opened again before it is held.
  await home.write(pathOf(made), (await home.read(pathOf(made))).replace('"name":', `${newer} "name":`));
  // Allows for other white space, but wants the three keys next to each other and in their first
  // order.
  const keepsNewer = /"__proto__": \{\s+"a": 1\s+\},\s+"constructor": \[\s+2\s+\],\s+"weather": "fog"/;

  hold(await reopen(made));
  // The one-step pause lets the save pick up “One”. “Two” and “Three” then arrive while that write
  // is under way, and the same loop saves again after its rest, with “Three”.
  for (const name of ["One", "Two", "Three"]) {
    rename(name);
    await Promise.resolve();
  }
  expect(await campaignSaved()).toBe(true);
  const saved = await home.read(pathOf(made));
  expect(saved).toMatch(keepsNewer);
  expect(saved).toContain('"Three"');

  const theirs = saved.replace("Three", "Theirs");
  await home.write(pathOf(made), theirs);
  rename("Mine");
  // The world still has the same identity, so there is no new handle to follow and the save ends
  // as `stale`.
  expect([await campaignSaved(), useHeldCampaign.getState().save.kind]).toEqual([false, "stale"]);
  // Work is still unsaved, but saving is not offered: `canSave` is false for `stale` and stays
  // true for `failed`.
  expect(unsavedWork()).toMatchObject({ dirty: true, canSave: false });
  const copy = opened(
    await saveAsCopy(core.bridge, { handle: heldHandle()!, campaign: heldCampaign()! }, ""),
  );
  // The rival's text must be there to the letter, so it is compared whole and not searched for a
  // name.
  expect([await home.read(pathOf(made)), copy.campaign.name]).toEqual([theirs, "Mine (copy)"]);
  // The copy was made from the campaign in memory, so the unknown keys must have travelled with it
  // and not just stayed in the first file.
  expect(await home.read(pathOf(copy))).toMatch(keepsNewer);
});

test("an open campaign is saved on when its world becomes a new one, but not over a rival's text", async () => {
  const made = opened(await createCampaignFile(core.bridge, "Days"));
  // Holding a campaign sets the save state to `saved`, so the `stale` left by the test before does
  // not reach this one.
  hold(made);
  // The held handle still names the old world after this, as nothing here opens the campaign
  // again.
  const cloneWorld = async () =>
    expect(await core.bridge.worldIdentityCloneAsNew()).toMatchObject({ ok: true });
  await cloneWorld();
  rename("Nights");
  // When a save with the old handle is answered `stale`, `saveUntilDone` asks for a handle under
  // the new identity and goes round again with it.
  expect(await campaignSaved()).toBe(true);
  const cloned = await reopen(made);
  expect(cloned.campaign.name).toBe("Nights");
  expect(cloned.handle.worldUid).not.toBe(made.handle.worldUid);

  // The second round puts both together: a new identity, and a text that somebody else changed
  // under it before the next save. Following the identity must not end in writing over “Theirs”.
  await cloneWorld();
  const theirs = await reopen(made);
  await home.write(pathOf(theirs), (await home.read(pathOf(theirs))).replace("Nights", "Theirs"));
  rename("Mine");
  expect([await campaignSaved(), useHeldCampaign.getState().save.kind]).toEqual([false, "stale"]);
  expect((await reopen(made)).campaign.name).toBe("Theirs");
});

test("a record that could not be read again is not written, and saving goes on once it is mended", async () => {
  const made = opened(await createCampaignFile(core.bridge, "Days"));
  hold(made);
  changeCampaign((campaign) => ({ ...campaign, groups: [{ groupUid: "", name: "" }] }));
  // The save is refused as a whole: the file still reads as the campaign that was first created.
  expect([await campaignSaved(), (await reopen(made)).campaign]).toEqual([false, made.campaign]);
  // No campaign screen is open, and still neither the window nor the world closes over it.
  expect(unsavedWork()).toMatchObject({ dirty: true, canSave: true });
  // Not awaited yet. It first tries to save, then waits for an answer to its dialog, which is
  // given a few lines further down.
  const leaving = confirmLeaveWorld();
  await expect.poll(() => useDialogsStore.getState().active?.kind).toBe("confirm");
  const { active } = useDialogsStore.getState();
  // False is the answer “Stay”. Discarding would release the campaign, and the change below would
  // then do nothing.
  if (active?.kind === "confirm") active.resolve(false);
  expect(await leaving).toBe(false);
  changeCampaign(() => made.campaign);
  // The campaign is back to what the disk holds, yet it is saved once more, because a `failed`
  // state alone is reason enough. The save that works clears it.
  expect(await campaignSaved()).toBe(true);
  expect(unsavedWork().dirty).toBe(false);
});

test("grants, links and requests follow an entry through two new file names, in an open campaign and a closed one", async () => {
  // No `FollowWorld` is drawn in this test, so its reconciling is done by hand.
  const reconcile = (campaign: Campaign) =>
    reconcileEntryBindings(campaign, campaignWorld().inputs, Date.now());
  const place = { characterId: "tamsin", assignmentId: "a", featureId: "home" };
  const request: AccessRequest = {
    ...place,
    requestUid: "asked",
    entryId: "gate",
    requestedBy: "ruth",
    requestedAt: "",
    status: "open",
  };
  const choice: ReceivedChoice = {
    ...place,
    receivedUid: "sent",
    fromPlayerUid: "ruth",
    entryIds: ["gate"],
    values: [],
    receivedAt: "",
    sessionUid: null,
    status: "waiting",
  };
  const campaigns = [];
  // Holding “Open” puts “Closed” out of memory, so the renames below meet one campaign through its
  // file and one that is held.
  for (const name of ["Closed", "Open"]) {
    campaigns.push(opened(await createCampaignFile(core.bridge, name)));
    hold(campaigns.at(-1)!);
    const grant = { audience: PARTY, objectUid: GATE, capability: "view", atIso: "" } as const;
    // Reconciling right after the grant records where the gate lies. The binding checked at the
    // end starts from that path.
    changeCampaign((campaign) => ({
      ...reconcile(grantAccess(campaign, grant).campaign).campaign,
      sceneDeck: addScene(
        campaign.sceneDeck,
        newScene({ title: "Toll", dmNotes: "From [[gate|the gate]] to [[mill]]" }),
      ),
      classTable: { ...classTableOf(campaign), requests: [request], received: [choice] },
    }));
    // Waits before the next campaign is held, since holding another one gives up what is not saved
    // yet.
    await campaignSaved();
  }
  // The row is looked up anew by uid each time, because the first rename has already changed the
  // id.
  const renameGate = async (toId: string) =>
    applyEntryRename(await buildRenamePreview(campaignWorld().rowsByUid.get(GATE)!, toId), "place");

  // The awaits in the list run from left to right, so the gate goes from “gate” to “toll” and from
  // there to “bridge”.
  expect([await renameGate("toll"), await renameGate("bridge")]).toMatchObject([{ ok: true }, { ok: true }]);
  // The mill's file has no `object_uid`, so it is found by its id.
  const mill = campaignWorld().facts.rows.find(({ entry }) => entry.id === "mill")!;
  expect(await applyEntryRename(await buildRenamePreview(mill, "wheel"), "place")).toMatchObject({
    ok: true,
  });
  // This name is taken, so the campaigns hear that nothing has moved.
  await home.write("places/ford.md", "---\nid: ford\n---\n");
  expect(await renameGate("ford")).toMatchObject({ ok: false });
  // Both files must tell the same story. An empty `dropped` shows that the grant followed the
  // entry, and the link's target went from “gate” over “toll” to “bridge” while its words “the
  // gate” stayed.
  for (const made of campaigns) {
    expect(reconcile((await reopen(made)).campaign)).toMatchObject({
      dropped: [],
      campaign: {
        entryBindings: [{ path: "places/bridge.md" }],
        disclosures: { entries: [{}] },
        sceneDeck: { scenes: [{ dmNotes: "From [[bridge|the gate]] to [[wheel]]" }] },
        classTable: { requests: [{ entryId: "bridge" }], received: [{ entryIds: ["bridge"] }] },
      },
    });
  }

  // Damages the closed campaign. “ford” is also still taken, so the message is checked: it shows
  // that the unreadable campaign is what stopped this rename.
  await home.write(pathOf(campaigns[0]!), "{");
  expect(await renameGate("ford")).toEqual({
    ok: false,
    message: expect.stringContaining("A campaign could not be read"),
  });
});

test("a campaign whose bytes are damaged hides no other", async () => {
  const made = opened(await createCampaignFile(core.bridge, "Nights"));
  // The damaged file lies beside the good one, under a uid of its own.
  const damaged = pathOf(made).replace(made.handle.campaignUid, GATE);
  // Written as raw bytes, since 0xff cannot occur in UTF-8 text and so cannot be written as a
  // string.
  await writeFile(`${home.world}/${damaged}`, Buffer.from([0x7b, 0xff]));
  const survey = await surveyCampaigns(core.bridge);
  // A survey that failed gives false here, which matches no list. Campaigns from the tests above
  // are still in this world, so the cards need only contain these two.
  expect(survey.outcome === "surveyed" && survey.cards).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ label: "Nights", state: "readable" }),
      expect.objectContaining({ campaignUid: GATE, state: "damaged" }),
    ]),
  );
});

test("a campaign that leaves the Bin while the world's identity file is away is listed once that is back", async () => {
  const made = opened(await createCampaignFile(core.bridge, "Dusk"));
  expect(await binCampaignFile(core.bridge, made.campaign.campaign_uid)).toEqual({ outcome: "binned" });
  const manifest = "_world/world.yaml";
  await rm(`${home.world}/${manifest}`);
  await core.bridge.worldIdentityAdopt();
  // Keeps the text of the identity file, so that exactly this can be put back after the restore.
  const identity = await home.read(manifest);

  // Taken away a second time, so that the campaign leaves the Bin while the world has no identity
  // file.
  await rm(`${home.world}/${manifest}`);
  const item = (await core.bridge.listTrash()).find(({ label }) => label === "Dusk")!;
  await useWorldStore.getState().restoreTrashItem(item.id, "world");
  // Back before the survey, which must then find the campaign where the restore put it.
  await home.write(manifest, identity);
  const survey = await surveyCampaigns(core.bridge);
  expect(survey.outcome === "surveyed" && survey.cards.map(({ label }) => label)).toContain("Dusk");
});
