/*
 * Declares the calls for campaign files, the hosted table and the proving ground. Campaign files
 * are listed, read, written, deleted and exported by request, with writing and deleting both
 * carrying an expectation and sharing one answer type. The hosted table's calls are spread in from
 * their own module, so merging `campaignCalls` brings them along. The proving ground has a ledger,
 * stored sessions and live tables; its live calls share one answer type and have no listener here,
 * so a screen learns of news by asking again.
 */
import type {
  CampaignExportAnswer,
  CampaignListAnswer,
  CampaignReadAnswer,
  CampaignWriteAnswer,
  CampaignWriteExpectation,
} from "../campaign/campaign-files.ts";
import type { LedgerAppendInput, ProvingGroundLedgerEntry } from "../campaign/proving-ground/ledger.ts";
import type { ProvingGroundLiveAnswer } from "../campaign/proving-ground/live-calls.ts";
import type { ProvingGroundSession, ProvingGroundSessionMeta } from "../campaign/proving-ground/session.ts";
import { campaignTableCalls } from "./campaign-table.ts";
import { ask, request } from "./kinds.ts";

/**
 * After opening or joining, the live proving ground calls take a `tableUid`, so the screen has to
 * hold on to it, unlike the hosted table, where the core knows which session is meant. Reading
 * passes a `since` number and pulling a `done` number, which the caller likewise has to keep
 * between calls.
 */
export const campaignCalls = {
  // A campaign crosses as the text of its file: a screen that could not read one has nothing to send
  // back over it.
  campaignList: ask<CampaignListAnswer>("campaign:list"),
  campaignRead: request<[campaignUid: string], CampaignReadAnswer>("campaign:read"),
  campaignWrite: request<
    [campaignUid: string, text: string, expected: CampaignWriteExpectation],
    CampaignWriteAnswer
  >("campaign:write"),
  campaignDelete: request<
    [campaignUid: string, expected: CampaignWriteExpectation, label?: string],
    CampaignWriteAnswer
  >("campaign:delete"),
  campaignExport: request<
    [campaignUid: string, text: string, mediaRefs: readonly string[], label: string],
    CampaignExportAnswer
  >("campaign:export"),

  ...campaignTableCalls,

  provingGroundLedgerList: ask<ProvingGroundLedgerEntry[]>("proving-ground-ledger:list"),
  provingGroundLedgerAppend: request<[call: LedgerAppendInput], ProvingGroundLedgerEntry[]>(
    "proving-ground-ledger:append",
  ),
  provingGroundSessionList: ask<ProvingGroundSessionMeta[]>("proving-ground-session:list"),
  provingGroundSessionRead: request<[sessionId: string], ProvingGroundSession | null>(
    "proving-ground-session:read",
  ),
  provingGroundSessionWrite: request<[session: ProvingGroundSession], ProvingGroundSession>(
    "proving-ground-session:write",
  ),

  provingGroundLiveOpen: request<[title: string], ProvingGroundLiveAnswer>("proving-ground:live:open"),
  provingGroundLiveJoin: request<[inviteCode: string, seat: string], ProvingGroundLiveAnswer>(
    "proving-ground:live:join",
  ),
  provingGroundLivePublish: request<[tableUid: string, snapshot: object], ProvingGroundLiveAnswer>(
    "proving-ground:live:publish",
  ),
  provingGroundLiveRead: request<[tableUid: string, since: number], ProvingGroundLiveAnswer>(
    "proving-ground:live:read",
  ),
  provingGroundLiveAct: request<[tableUid: string, body: string, clientOp: string], ProvingGroundLiveAnswer>(
    "proving-ground:live:act",
  ),
  provingGroundLivePull: request<[tableUid: string, done: number], ProvingGroundLiveAnswer>(
    "proving-ground:live:pull",
  ),
  provingGroundLiveLeave: request<[tableUid: string], ProvingGroundLiveAnswer>("proving-ground:live:leave"),
};
