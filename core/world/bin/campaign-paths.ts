/** Where a world's campaigns lie: one file each, below the uid of the world that they were played in. */
import { isPathSafeCampaignUid } from "../../../common/campaign/campaign-files.ts";

/** Beside the campaigns lie the transcripts of what was said at the table. */
export const SESSION_CAPTURES_DIR_NAME = "session-captures";

export class CampaignPathRefused extends Error {
  override readonly name = "CampaignPathRefused";

  constructor(what: "world uid" | "campaign uid", value: unknown) {
    super(
      `campaign persistence: refusing a ${what} of ${JSON.stringify(value)}. Identifiers are used as path segments and must be uuids, so that no value from a file, a copied directory or a peer can resolve outside the world.`,
    );
  }
}

export function campaignsFolderRelativePath(worldUid: string): string {
  if (!isPathSafeCampaignUid(worldUid)) throw new CampaignPathRefused("world uid", worldUid);
  return `.halvek/${worldUid}/campaigns`;
}

export function campaignFileRelativePath(worldUid: string, campaignUid: string): string {
  const folder = campaignsFolderRelativePath(worldUid);
  if (!isPathSafeCampaignUid(campaignUid)) throw new CampaignPathRefused("campaign uid", campaignUid);
  return `${folder}/${campaignUid}.json`;
}
