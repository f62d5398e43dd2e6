import type {
  CampaignExportAnswer,
  CampaignListAnswer,
  CampaignReadAnswer,
  CampaignWriteAnswer,
  CampaignWriteExpectation,
} from "../campaign/campaign-files.ts";
import { campaignTableMembers } from "./campaign-table.ts";
import { ask, request } from "./kinds.ts";

export const campaignMembers = {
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

  ...campaignTableMembers,

  provingGroundLedgerList: ask<unknown[]>("proving-ground-ledger:list"),
  provingGroundLedgerAppend: request<[call: unknown], unknown[]>("proving-ground-ledger:append"),
  provingGroundSessionList: ask<unknown[]>("proving-ground-session:list"),
  provingGroundSessionRead: request<[sessionId: string], unknown>("proving-ground-session:read"),
  provingGroundSessionWrite: request<[session: unknown], unknown>("proving-ground-session:write"),

  provingGroundLiveOpen: request<[title: string], unknown>("proving-ground:live:open"),
  provingGroundLiveJoin: request<[inviteCode: string, seat: string], unknown>("proving-ground:live:join"),
  provingGroundLivePublish: request<[tableUid: string, snapshot: unknown], unknown>(
    "proving-ground:live:publish",
  ),
  provingGroundLiveRead: request<[tableUid: string, since: number], unknown>("proving-ground:live:read"),
  provingGroundLiveAct: request<[tableUid: string, body: string, clientOp: string], unknown>(
    "proving-ground:live:act",
  ),
  provingGroundLivePull: request<[tableUid: string, done: number], unknown>("proving-ground:live:pull"),
  provingGroundLiveLeave: request<[tableUid: string], unknown>("proving-ground:live:leave"),
};
