/* What a game master waits for after a grant: the preview of one audience, worked out from the whole world. */
import { PARTY } from "../../../common/campaign/audiences.ts";
import { audiencePreview } from "../../../ui/campaign/audience/audience-preview.ts";
import { createProjectionRegistry } from "../../../ui/campaign/audience/projection-registry.ts";
import { addPlayer } from "../../../ui/campaign/audience/roster.ts";
import { buildShareSource } from "../../../ui/campaign/audience/share-source.ts";
import { buildCampaignWorld } from "../../../ui/campaign/campaign-world.ts";
import { newCampaign } from "../../../ui/campaign/store/campaign-record.ts";
import { recordDisclosure } from "../../../ui/campaign/store/disclosures.ts";
import { report, timeOf } from "../kit.mjs";

const rows = Array.from({ length: 10_000 }, (_, number) => {
  const entry = { id: `place-${number}`, name: `Place ${number}`, object_uid: crypto.randomUUID() };
  // Twelve links in each body, all to the following place. The last row links to place-10000,
  // which is not among the rows.
  const body = `The road leads on to [[place-${number + 1}]], past posts that ring in the wind.\n\n`.repeat(
    12,
  );
  return {
    type: "place",
    relativePath: `places/${entry.id}.md`,
    entry,
    rawFrontmatter: entry,
    body,
    parseErrors: [],
  };
});
/**
 * Built once and outside the measure: a grant changes the campaign, not the world.
 */
const { inputs, facts } = buildCampaignWorld(rows);
const told = { audience: PARTY, capability: "view", atIso: "", sessionUid: null, origin: "gm-access-grant" };
/**
 * Starts from a campaign with one player and hands the result of each grant to the next, so all
 * 200 disclosures end up in one record. They go to the party as a whole.
 */
const campaign = rows
  .slice(0, 200)
  .reduce(
    (granted, { entry }) => recordDisclosure(granted, { ...told, objectUid: entry.object_uid }),
    addPlayer(newCampaign("campaign", "Bench"), "ruth", "Ruth"),
  );

/**
 * The share source and the registry are made anew in each call, so no run can profit from
 * projections that an earlier one left in the registry.
 */
function preview() {
  const from = { campaign, share: buildShareSource(inputs, campaign), facts, conditionNames: [] };
  return audiencePreview(from, { audience: PARTY, key: "party", label: "" }, createProjectionRegistry());
}

report("Preview of 200 granted entries among 10,000", {
  value: await timeOf(preview, 3),
  floor: await timeOf(() => structuredClone(rows), 3),
  floorIs: "one copy of the world's entries",
  target: 5,
});
