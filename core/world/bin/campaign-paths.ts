/** Where a world's campaigns lie: one file each, below the uid of the world that they were played in. */

/** Both identifiers become names of folders and files, so nothing but a UUID is taken, whoever sends it. */
const UUID_SHAPE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export class CampaignPathRefused extends Error {
  override readonly name = "CampaignPathRefused";

  constructor(what: "world uid" | "campaign uid", value: unknown) {
    super(
      `campaign persistence: refusing a ${what} of ${JSON.stringify(value)}. Identifiers are used as path segments and must be uuids, so that no value from a file, a copied directory or a peer can resolve outside the world.`,
    );
  }
}

export function campaignFileRelativePath(worldUid: string, campaignUid: string): string {
  if (!isUuid(worldUid)) throw new CampaignPathRefused("world uid", worldUid);
  if (!isUuid(campaignUid)) throw new CampaignPathRefused("campaign uid", campaignUid);
  return `.halvek/${worldUid}/campaigns/${campaignUid}.json`;
}

function isUuid(value: unknown): boolean {
  return typeof value === "string" && UUID_SHAPE.test(value);
}
