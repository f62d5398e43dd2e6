/*
 * Holds two kill scenarios for writing a campaign file, one where it must not exist yet and one
 * where it must still hold the old bytes.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

import { campaignFilePath, writeCampaignBytes } from "../../core/campaign/campaign-files.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

const CAMPAIGN = "22222222-2222-4222-8222-222222222222";
const worldAt = (root: string) => ({ root, worldUid: "11111111-1111-4111-8111-111111111111" });
const OLD = '{"name":"The Eleven Days"}\n';
const NEW = '{"name":"The Twelve Days"}\n';

export const createCampaign: KillScenario = {
  async prepare(folder) {
    // Only the folder is made, so the expectation `absent` holds when the operation starts.
    await mkdir(dirname(campaignFilePath(worldAt(folder), CAMPAIGN)), { recursive: true });
  },
  operate: (folder) => writeCampaignBytes(worldAt(folder), CAMPAIGN, NEW, { kind: "absent" }),
  recover: recoverInterruptedTransactions,
};

export const saveCampaign: KillScenario = {
  ...createCampaign,
  async prepare(folder) {
    await createCampaign.prepare(folder);
    // Must be the same text that the operation names as the expected bytes, or the save would
    // start from a wrong premise.
    await writeFile(campaignFilePath(worldAt(folder), CAMPAIGN), OLD);
  },
  operate: (folder) => writeCampaignBytes(worldAt(folder), CAMPAIGN, NEW, { kind: "bytes", bytes: OLD }),
};
