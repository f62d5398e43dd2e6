/**
 * A campaign never goes to the Bin while players sit at its table, or while it is recorded: its screen has the only "Stop".
 * Whatever the screen that asks believes.
 */

/** Whether this campaign has a live table. It throws when that cannot be told. */
type LiveCampaignSource = (campaignUid: string) => Promise<boolean>;

let hasLiveTable: LiveCampaignSource = async () => false;

export function setLiveCampaignSource(source: LiveCampaignSource): void {
  hasLiveTable = source;
}

let isRecorded = (_campaignUid: string): boolean => false;

export function setRecordedCampaignSource(source: typeof isRecorded): void {
  isRecorded = source;
}

export const recordingRefusal = (campaignUid: string): string | null =>
  isRecorded(campaignUid)
    ? "This campaign is being recorded right now. Stop the recording before deleting the campaign. Nothing was changed."
    : null;

export async function liveTableRefusal(campaignUid: string): Promise<string | null> {
  try {
    if (!(await hasLiveTable(campaignUid))) return null;
    return "A table is live for this campaign right now. End the session before deleting the campaign. Nothing was changed.";
  } catch {
    return "Tavro could not check whether a table is live for this campaign, so it has not been deleted. Nothing was changed.";
  }
}
