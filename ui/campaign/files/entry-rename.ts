/** The campaigns' side of giving an entry a new file name. */
import type { EntryMove } from "../../../common/renames/entry-move.ts";
import { mapStringsDeep } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { CampaignMoves, NamingCampaign } from "../../editing/rename/campaign-moves.ts";
import { NO_CAMPAIGNS } from "../../editing/rename/campaign-moves.ts";
import { rewriteWikiLinks } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { changeIfHeld, heldCampaign } from "../held-campaign.ts";
import { type Campaign, mediaReferences } from "../store/campaign-record.ts";
import { listCampaigns, loadCampaign, saveCampaign, type Unavailable } from "../store/campaign-store.ts";
import { renameChosenEntry } from "../store/class-table.ts";
import { announceEntryMove, withdrawEntryMove } from "../store/entry-bindings.ts";
import { campaignLabel } from "./campaign-files.ts";

/** The open campaign has one writer; any other is read afresh. */
export async function changeAnywhere(campaignUid: string, change: (campaign: Campaign) => Campaign) {
  const held = await changeIfHeld(campaignUid, change);
  if (held !== "not-held") return held;
  const loaded = await loadCampaign(bridge(), campaignUid);
  if (loaded.outcome !== "loaded") return loaded.outcome === "absent" ? "unchanged" : "not-saved";
  const changed = change(loaded.campaign);
  if (changed === loaded.campaign) return "unchanged";
  return (await saveCampaign(bridge(), loaded.handle, changed)).outcome === "saved" ? "saved" : "not-saved";
}

/** A world without an identity has no campaigns. Any other failure leaves open which there are. */
export const hasNoCampaigns = ({ because }: Unavailable): boolean =>
  ["no-world", "world-unidentified", "identity-lost"].includes(because);

const idOf = (path: string) => path.slice(path.lastIndexOf("/") + 1, -".md".length);

/**
 * Links in texts and players' choices go by the file name. Where two entries have that name, they stay as they are. Pictures
 * go by their paths.
 */
function followFileName(campaign: Campaign, fromPath: string, toPath: string): Campaign {
  if (mediaReferences(campaign).includes(fromPath))
    return mapStringsDeep(campaign, (text) => (text === fromPath ? toPath : text)) as Campaign;
  const [fromId, toId] = [idOf(fromPath), idOf(toPath)];
  const named = useWorldStore.getState().entries.filter(({ entry: { id } }) => id === fromId || id === toId);
  if (named.length > 1) return campaign;
  return renameChosenEntry(rewriteWikiLinks(campaign, fromId, toId).value, fromId, toId);
}

export async function campaignsNaming(move: EntryMove): Promise<CampaignMoves> {
  const { objectUid, fromPath, toPath } = move;
  const listing = await listCampaigns(bridge());
  if (listing.outcome !== "listed") {
    return objectUid === "" || hasNoCampaigns(listing)
      ? NO_CAMPAIGNS
      : { campaigns: [], unreadableCampaigns: ["the campaigns list"] };
  }
  const announce = (campaign: Campaign) =>
    announceEntryMove(followFileName(campaign, fromPath, toPath), move, new Date().toISOString());
  const withdraw = (campaign: Campaign) =>
    withdrawEntryMove(followFileName(campaign, toPath, fromPath), move);
  const campaigns: NamingCampaign[] = [];
  const unreadableCampaigns: string[] = [];
  for (const uid of listing.campaignUids) {
    const loaded = await loadCampaign(bridge(), uid);
    if (loaded.outcome !== "loaded") {
      if (loaded.outcome !== "absent") unreadableCampaigns.push(uid);
      continue;
    }
    const held = heldCampaign();
    const campaign = held?.campaign_uid === uid ? held : loaded.campaign;
    if (announce(campaign) === campaign) continue;
    campaigns.push({
      name: campaignLabel(campaign),
      announce: () => changeAnywhere(uid, announce),
      withdraw: () => changeAnywhere(uid, withdraw),
    });
  }
  // Nobody's access hangs on an entry without an identity.
  return { campaigns, unreadableCampaigns: objectUid === "" ? [] : unreadableCampaigns };
}
