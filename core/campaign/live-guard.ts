/** A campaign never goes to the Bin while players sit at its table, whatever the screen that asks believes. */

let liveCampaignUid: () => string | null = () => null;

export function setLiveCampaignSource(reader: () => string | null): void {
  liveCampaignUid = reader;
}

export function liveTableRefusal(campaignUid: string): string | null {
  try {
    if (liveCampaignUid() !== campaignUid) return null;
    return "A table is live for this campaign right now. End the session before deleting the campaign. Nothing was changed.";
  } catch {
    return "Tavro could not check whether a table is live for this campaign, so it has not been deleted. Nothing was changed.";
  }
}
