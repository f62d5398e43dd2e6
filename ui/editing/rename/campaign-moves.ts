/**
 * Campaigns know an entry by its uid and the place of its file, and take back what they granted when the two no longer
 * agree. Their texts link to it by its file name. So each hears of a new one before the file gets it. They lie on a
 * floor above, and hand in how.
 */
import type { EntryMove } from "../../../common/renames/entry-move.ts";

export interface NamingCampaign {
  name: string;
  announce(): Promise<"saved" | "unchanged" | "not-saved">;
  withdraw(): Promise<unknown>;
}

export interface CampaignMoves {
  campaigns: readonly NamingCampaign[];
  unreadableCampaigns: readonly string[];
}

export const NO_CAMPAIGNS: CampaignMoves = { campaigns: [], unreadableCampaigns: [] };

let findCampaigns: (move: EntryMove) => Promise<CampaignMoves> = async () => NO_CAMPAIGNS;

export function connectCampaignMoves(find: typeof findCampaigns): void {
  findCampaigns = find;
}

export const readCampaignMoves = (move: EntryMove): Promise<CampaignMoves> => findCampaigns(move);

/** For files that have their new names already. A campaign that cannot be told keeps no other from hearing of them. */
export async function tellCampaignsOfMoves(moves: readonly EntryMove[]): Promise<void> {
  for (const move of moves) {
    const { campaigns } = await findCampaigns(move);
    for (const campaign of campaigns) await campaign.announce();
  }
}

/** Tells them one after another. When one cannot be told, those before it are put back. */
export async function announceToCampaigns({
  campaigns,
  unreadableCampaigns,
}: CampaignMoves): Promise<{ ok: true; undo: () => Promise<void> } | { ok: false; message: string }> {
  if (unreadableCampaigns.length > 0) {
    const message = "A campaign could not be read, so its players might lose access. Nothing was changed.";
    return { ok: false, message };
  }
  const touched: NamingCampaign[] = [];
  async function undo(): Promise<void> {
    // A move that stays announced harms nothing, and lapses by itself.
    for (const campaign of touched) await campaign.withdraw().catch(() => undefined);
  }
  for (const campaign of campaigns) {
    const answer = await campaign.announce().catch(() => "not-saved");
    if (answer !== "unchanged") touched.push(campaign);
    if (answer !== "not-saved") continue;
    await undo();
    const message = `The campaign “${campaign.name}” could not be updated, so nothing was changed. Preview again.`;
    return { ok: false, message };
  }
  return { ok: true, undo };
}
