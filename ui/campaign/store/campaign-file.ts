/** The text of a campaign file: an envelope, stamped with its world and its own uid, around the record. */
import { isMapping } from "../../../common/unknown-values.ts";
import { type Campaign, parseCampaign } from "./campaign-record.ts";
import { Malformed } from "../../../common/strict-readers.ts";

/**
 * Written into each file and compared on reading: a change here or to the version shuts out the
 * files already saved.
 */
const FORMAT = "halvek-campaign";
const FORMAT_VERSION = 1;

export interface Unreadable {
  outcome: "unreadable";
  because: "not-json" | "not-a-campaign" | "newer-format" | "other-world" | "other-campaign" | "malformed";
  detail: string;
}

/** `body` is the campaign as it stands in the file. */
export type DecodedCampaign = { outcome: "loaded"; campaign: Campaign; body: object } | Unreadable;

const unreadable = (because: Unreadable["because"], detail: string): Unreadable => ({
  outcome: "unreadable",
  because,
  detail,
});

/**
 * Turns a path into words, with list positions counted from 1: "maps", 0, "name" becomes “maps ›
 * number 1 › name”. An empty path means the campaign as a whole.
 */
export function malformedSentence({ path, message }: Malformed): string {
  const steps = path.map((step) => (typeof step === "number" ? `number ${step + 1}` : step));
  return `${steps.length > 0 ? `“${steps.join(" › ")}”` : "The campaign"} ${message}.`;
}

/**
 * Checks from the outside in and answers with the first thing that fails, so the version is
 * settled before the body is read in detail.
 */
export function decodeCampaignFile(text: string, worldUid: string, campaignUid: string): DecodedCampaign {
  let envelope: unknown;
  try {
    // An editor may have put a byte order mark in front.
    envelope = JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    return unreadable("not-json", "The file is cut short, or is not in the form that Tavro writes.");
  }
  if (!isMapping(envelope) || envelope["format"] !== FORMAT || !isMapping(envelope["campaign"])) {
    return unreadable("not-a-campaign", "The file does not hold a campaign.");
  }
  if (envelope["format_version"] !== FORMAT_VERSION) {
    return unreadable(
      "newer-format",
      "The file was written by another version of Tavro. Update Tavro to open it.",
    );
  }
  if (envelope["world_uid"] !== worldUid)
    return unreadable("other-world", "The file belongs to another world.");
  const body = envelope["campaign"];
  // The uid stands in the envelope and again in the record, and both must be the one asked for.
  if (envelope["campaign_uid"] !== campaignUid || body["campaign_uid"] !== campaignUid) {
    return unreadable(
      "other-campaign",
      "The file was renamed: it holds another campaign than its name says.",
    );
  }
  try {
    // Returns the body as it was read next to the parsed campaign.
    return { outcome: "loaded", campaign: parseCampaign(body), body };
  } catch (error) {
    // Only a fault in the file becomes an answer; other errors are thrown on.
    if (!(error instanceof Malformed)) throw error;
    return unreadable(
      "malformed",
      `Something in the file is not as Tavro expects: ${malformedSentence(error)}`,
    );
  }
}

/**
 * Compares nothing: a body whose own `campaign_uid` differs from the one passed is written all the
 * same, and `decodeCampaignFile` then refuses it. Members that are undefined do not reach the
 * file.
 */
export function encodeCampaignFile(worldUid: string, campaignUid: string, body: object): string {
  const stamps = {
    format: FORMAT,
    format_version: FORMAT_VERSION,
    world_uid: worldUid,
    campaign_uid: campaignUid,
  };
  return `${JSON.stringify({ ...stamps, campaign: body }, null, 2)}\n`;
}
