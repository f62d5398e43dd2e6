/**
 * The page's only way to campaign files. Every save and delete hands the core the exact text that was last read of the
 * file, so that the core can refuse it when the file changed in between. Nothing here throws.
 */
import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import {
  CAMPAIGN_FAILURES,
  type CampaignFailure,
  type CampaignWriteExpectation,
  isPathSafeCampaignUid,
} from "../../../common/campaign/campaign-files.ts";
import { isFilledText, isMapping, isOneOf, isText, messageOf } from "../../../common/unknown-values.ts";
import {
  decodeCampaignFile,
  encodeCampaignFile,
  malformedSentence,
  type Unreadable,
} from "./campaign-file.ts";
import { type Campaign, serialiseCampaign, unknownMembers } from "./campaign-record.ts";
import { Malformed } from "../../../common/strict-readers.ts";

export type CampaignBridge = Pick<
  Devadidov,
  "campaignList" | "campaignRead" | "campaignWrite" | "campaignDelete" | "campaignExport"
>;

/** A token: only the very object that a load or a save handed out can save or delete. */
export interface CampaignHandle {
  readonly campaignUid: string;
  readonly worldUid: string;
}

export interface Unavailable {
  outcome: "unavailable";
  because: CampaignFailure["outcome"] | "unreadable-reply";
  detail: string;
}

export type CampaignLoadOutcome =
  | { outcome: "loaded"; handle: CampaignHandle; campaign: Campaign; unknownFields: Record<string, unknown> }
  | { outcome: "absent"; handle: CampaignHandle }
  | Unreadable
  | Unavailable;

export type CampaignSaveOutcome =
  | { outcome: "saved"; handle: CampaignHandle }
  | { outcome: "stale"; detail: string }
  | Unavailable;

export type CampaignListOutcome =
  | { outcome: "listed"; worldUid: string; campaignUids: string[]; unrecognisedFiles: string[] }
  | Unavailable;

interface ReadRecord {
  expected: CampaignWriteExpectation;
  /** What a newer build wrote; every save puts it back. */
  unknownFields: Record<string, unknown>;
}

const readRecords = new WeakMap<CampaignHandle, ReadRecord>();

function issueHandle({ campaignUid, worldUid }: CampaignHandle, record: ReadRecord): CampaignHandle {
  const handle = { campaignUid, worldUid };
  readRecords.set(handle, record);
  return handle;
}

export const refused = (detail: string): Unavailable => ({
  outcome: "unavailable",
  because: "refused",
  detail,
});

async function answerOf(call: () => Promise<unknown>): Promise<Record<string, unknown>> {
  try {
    const answer = await call();
    return isMapping(answer) ? answer : {};
  } catch (error) {
    return { outcome: "failed", detail: messageOf(error) };
  }
}

function unavailableFrom({ outcome, detail }: Record<string, unknown>): Unavailable {
  return isOneOf(CAMPAIGN_FAILURES, outcome) && isText(detail)
    ? { outcome: "unavailable", because: outcome, detail }
    : {
        outcome: "unavailable",
        because: "unreadable-reply",
        detail: "the answer was not one this version knows",
      };
}

export async function loadCampaign(core: CampaignBridge, campaignUid: string): Promise<CampaignLoadOutcome> {
  if (!isPathSafeCampaignUid(campaignUid)) {
    return refused(`${campaignUid} is not a campaign name this version of Tavro recognises.`);
  }
  const answer = await answerOf(() => core.campaignRead(campaignUid));
  const { outcome, worldUid, bytes } = answer;
  if (!isFilledText(worldUid)) return unavailableFrom(answer);
  const file = { campaignUid, worldUid };
  if (outcome === "absent") {
    return { outcome, handle: issueHandle(file, { expected: { kind: "absent" }, unknownFields: {} }) };
  }
  if (outcome !== "bytes" || !isText(bytes)) return unavailableFrom(answer);

  const decoded = decodeCampaignFile(bytes, worldUid, campaignUid);
  if (decoded.outcome === "unreadable") return decoded;
  const unknownFields = unknownMembers(decoded.body);
  const handle = issueHandle(file, { expected: { kind: "bytes", bytes }, unknownFields });
  return { outcome: "loaded", handle, campaign: decoded.campaign, unknownFields };
}

/** Whoever goes on editing takes the handle of the answer: the old one still expects the old text. */
export async function saveCampaign(
  core: CampaignBridge,
  handle: CampaignHandle,
  campaign: Campaign,
  {
    copyOf = handle,
  }: { /** A copy takes over what a newer build wrote into its source. */ copyOf?: CampaignHandle } = {},
): Promise<CampaignSaveOutcome> {
  const record = readRecords.get(handle);
  if (!record)
    return refused("this save has no record of what it read, so it cannot prove what it would replace.");
  if (campaign.campaign_uid !== handle.campaignUid) {
    return refused(
      `this campaign calls itself ${campaign.campaign_uid} but was read as ${handle.campaignUid}. Saving it would leave two files where there is one campaign.`,
    );
  }
  const { unknownFields } = readRecords.get(copyOf) ?? record;
  let bytes: string;
  try {
    const body = { ...serialiseCampaign(campaign), ...unknownFields };
    bytes = encodeCampaignFile(handle.worldUid, handle.campaignUid, body);
  } catch (error) {
    const fault = error instanceof Malformed ? malformedSentence(error) : messageOf(error);
    return refused(`Tavro could not have read the campaign again as it is now: ${fault}`);
  }

  const answer = await answerOf(() => core.campaignWrite(handle.campaignUid, bytes, record.expected));
  if (answer["outcome"] === "written") {
    return {
      outcome: "saved",
      handle: issueHandle(handle, { expected: { kind: "bytes", bytes }, unknownFields }),
    };
  }
  const failure = unavailableFrom(answer);
  return answer["isStale"] === true ? { outcome: "stale", detail: failure.detail } : failure;
}

function textReadFor(handle: CampaignHandle): string | null {
  const expected = readRecords.get(handle)?.expected;
  return expected?.kind === "bytes" ? expected.bytes : null;
}

/**
 * A world that gets a new identity takes its campaigns along, each stamped anew. Null when the file is not the one that
 * the handle stands for: the same text, under another identity.
 */
export async function handleUnderNewIdentity(
  core: CampaignBridge,
  handle: CampaignHandle,
): Promise<CampaignHandle | null> {
  const now = await loadCampaign(core, handle.campaignUid);
  if (now.outcome !== "loaded" || now.handle.worldUid === handle.worldUid) return null;
  const stamped = textReadFor(handle)?.replaceAll(handle.worldUid, now.handle.worldUid);
  return textReadFor(now.handle) === stamped ? now.handle : null;
}

export async function listCampaigns(core: CampaignBridge): Promise<CampaignListOutcome> {
  const answer = await answerOf(() => core.campaignList());
  const { outcome, worldUid, campaignUids, unrecognisedFiles } = answer;
  if (
    outcome !== "listed" ||
    !isText(worldUid) ||
    !Array.isArray(campaignUids) ||
    !Array.isArray(unrecognisedFiles)
  ) {
    return unavailableFrom(answer);
  }
  return {
    outcome,
    worldUid,
    campaignUids: campaignUids.filter(isText),
    unrecognisedFiles: unrecognisedFiles.filter(isText),
  };
}

/** `label` is what its row in the Bin is called. */
export async function deleteCampaign(
  core: CampaignBridge,
  handle: CampaignHandle,
  label: string,
): Promise<{ outcome: "deleted" } | Unavailable> {
  const record = readRecords.get(handle);
  if (!record)
    return refused("this delete has no record of what it read, so it cannot prove what it would lose.");
  const answer = await answerOf(() => core.campaignDelete(handle.campaignUid, record.expected, label));
  return answer["outcome"] === "written" ? { outcome: "deleted" } : unavailableFrom(answer);
}
