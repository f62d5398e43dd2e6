/* What the page works out after each change of a campaign while its table is live, in a world of 10,000 entries. */
import { createProjectionRegistry } from "../../../ui/campaign/audience/projection-registry.ts";
import { buildCampaignWorld } from "../../../ui/campaign/campaign-world.ts";
import { leaksIn } from "../../../ui/campaign/hosted/publishing/publication-check.ts";
import { buildPublication } from "../../../ui/campaign/hosted/publishing/publication.ts";
import { emptyLiveStage } from "../../../ui/campaign/scenes/live-stage.ts";
import { newCampaign } from "../../../ui/campaign/store/campaign-record.ts";
import { report, timeOf } from "../kit.mjs";

const rows = Array.from({ length: 10_000 }, (_, number) => {
  const entry = { id: `person-${number}`, name: `Person ${number}`, object_uid: crypto.randomUUID() };
  // Thirty sentences after one link, so the bulk of each body is plain prose.
  const body = `They owe [[person-${number + 1}]] a favour. ${"The tide comes in by night. ".repeat(30)}`;
  return {
    type: "character",
    relativePath: `characters/${entry.id}.md`,
    entry,
    rawFrontmatter: entry,
    body,
    parseErrors: [],
  };
});
/**
 * The fields that all 200 disclosures share; each adds only the uid of its entry.
 */
const told = { audience: { kind: "party" }, capability: "view", origin: "gm-access-grant" };
/**
 * The players and the disclosures are set directly over those of the new campaign, without going
 * through the functions that record them one by one.
 */
const campaign = {
  ...newCampaign(crypto.randomUUID(), "The Eleven Days"),
  players: ["a", "b", "c", "d", "e"].map((playerUid) => ({
    playerUid,
    displayName: playerUid,
    groupUids: [],
    inParty: true,
    primaryEntryVisibleFields: [],
  })),
  disclosures: { entries: rows.slice(0, 200).map(({ entry }) => ({ ...told, objectUid: entry.object_uid })) },
};
/**
 * One world, one registry and one live stage serve all runs, as on a page that stays open.
 * Whatever the registry keeps from one publication is there for the next.
 */
const input = {
  world: buildCampaignWorld(rows),
  conditionNames: [],
  registry: createProjectionRegistry(),
  live: emptyLiveStage("session"),
  scene: null,
};

/**
 * The change is laid over a fresh copy of the campaign, while each part it doesn't name remains
 * the same object. Code that compares by identity therefore sees just the named part as new.
 */
function publishAfter(change) {
  const changed = { ...input, campaign: { ...campaign, ...change } };
  // The check runs over the finished shares with the same input they were built from, and is part
  // of the measured time.
  return leaksIn(buildPublication(changed).shares, changed);
}

const floor = await timeOf(() => JSON.stringify(rows));
const floorIs = "writing the world as JSON";
/**
 * Each call passes a new empty array, so the maps are a new object in every run.
 */
const afterGesture = await timeOf(() => publishAfter({ maps: [] }));
report("Shares for five who know 200 entries, after a change of the map", {
  value: afterGesture,
  floor,
  floorIs,
});
report("  after a change of the journal, the fight or the Scene", {
  value: await timeOf(() => publishAfter({ sessions: [] })),
  floor,
  floorIs,
});
// A shallow copy: the list of 200 entries inside is the same, and only the object around it is
// new. This stands for a grant without making the campaign grow from run to run.
report("  after a grant", {
  value: await timeOf(() => publishAfter({ disclosures: { ...campaign.disclosures } })),
  floor,
  floorIs,
});
