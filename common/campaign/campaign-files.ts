/** What the page and the core say to each other about campaign files. A campaign crosses as the text of its file. */

const UUID_SHAPE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Uids become names of folders and files, so nothing but a UUID is taken, whoever sends it. */
export function isPathSafeCampaignUid(value: unknown): boolean {
  return typeof value === "string" && UUID_SHAPE.test(value);
}

export const UNNAMED_CAMPAIGN = "A campaign with no name";

/** What the caller believes is on disk; `bytes` is the file's text as it was last read or written. */
export type CampaignWriteExpectation = { kind: "absent" } | { kind: "bytes"; bytes: string };

/** `identity-lost`: the world has campaigns, and no identity any more to find them by. */
export const CAMPAIGN_FAILURES = [
  "refused",
  "failed",
  "no-world",
  "world-unidentified",
  "identity-lost",
] as const;

export interface CampaignFailure {
  outcome: (typeof CAMPAIGN_FAILURES)[number];
  detail: string;
  /** The file is not what the caller last read of it. */
  isStale?: boolean;
}

export interface LeftOutFile {
  path: string;
  why: "missing" | "not-a-world-file";
}

export type CampaignListAnswer =
  | { outcome: "listed"; worldUid: string; campaignUids: string[]; unrecognisedFiles: string[] }
  | CampaignFailure;

export type CampaignReadAnswer =
  | { outcome: "absent"; worldUid: string }
  | { outcome: "bytes"; worldUid: string; bytes: string }
  | CampaignFailure;

export type CampaignWriteAnswer = { outcome: "written"; worldUid: string } | CampaignFailure;

export type CampaignExportAnswer =
  | { outcome: "exported"; folder: string; mediaCopied: number; leftOut: LeftOutFile[] }
  | { outcome: "cancelled" }
  | CampaignFailure;
