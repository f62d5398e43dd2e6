import { ask, listener, request } from "./kinds.ts";

/** What the screen believes is on disk; `bytes` is the file's text as it was read. */
type CampaignExpectation = { kind: "absent" } | { kind: "bytes"; bytes: string };

export const campaignMembers = {
  // A campaign crosses as the text of its file: a screen that could not read one has nothing to send
  // back over it.
  campaignList: ask<unknown>("campaign:list"),
  campaignRead: request<[campaignUid: string], unknown>("campaign:read"),
  campaignWrite: request<[campaignUid: string, text: string, expected: CampaignExpectation], unknown>(
    "campaign:write",
  ),
  campaignDelete: request<[campaignUid: string, expected: CampaignExpectation, label?: string], unknown>(
    "campaign:delete",
  ),
  campaignExport: request<
    [campaignUid: string, text: string, mediaRefs: readonly string[], label: string],
    unknown
  >("campaign:export"),

  campaignSessionOpen: request<[campaignUid: string], unknown>("campaign:session:open"),
  campaignSessionStart: ask<unknown>("campaign:session:start"),
  campaignSessionEnd: ask<unknown>("campaign:session:end"),
  campaignSessionParticipantState: ask<unknown>("campaign:session:participant-state"),
  campaignSessionAdmit: request<[admission: unknown], unknown>("campaign:session:admit"),
  campaignSessionRemove: request<[accountUid: string], unknown>("campaign:session:remove"),
  campaignSessionExtend: ask<unknown>("campaign:session:extend"),
  campaignSessionDismissKeepOpen: ask<unknown>("campaign:session:dismiss-keep-open"),
  campaignSessionUploadShare: request<[share: unknown], unknown>("campaign:session:upload-share"),
  campaignSessionAdvance: request<[generation: number], unknown>("campaign:session:advance"),
  campaignSessionCurrentGeneration: ask<unknown>("campaign:session:current-generation"),
  campaignSessionUploadMedia: request<[media: unknown], unknown>("campaign:session:upload-media"),
  campaignSessionFetchMedia: request<[sessionMediaUid: string, range?: unknown], unknown>(
    "campaign:session:fetch-media",
  ),
  campaignSessionSetPlayback: request<[playback: unknown], unknown>("campaign:session:set-playback"),
  campaignSessionStopPlayback: request<[sessionMediaUid: string], unknown>("campaign:session:stop-playback"),
  campaignSessionPostContribution: request<[contribution: unknown], unknown>(
    "campaign:session:post-contribution",
  ),
  campaignSessionPullContributions: request<[since: unknown], unknown>("campaign:session:pull-contributions"),
  campaignSessionDeclareToken: request<[declaration: unknown], unknown>("campaign:session:declare-token"),
  campaignSessionSetMovement: request<[playersMayMove: boolean], unknown>("campaign:session:set-movement"),
  campaignSessionMoveToken: request<[move: unknown], unknown>("campaign:session:move-token"),
  campaignSessionDeclareRuntimeBoard: request<[board: unknown], unknown>(
    "campaign:session:declare-runtime-board",
  ),
  campaignSessionListTiles: ask<unknown>("campaign:session:list-tiles"),
  campaignSessionSyncTiles: request<[audienceKey: string, keep: readonly unknown[]], unknown>(
    "campaign:session:sync-tiles",
  ),
  campaignSessionPing: request<[col: number, row: number], unknown>("campaign:session:ping"),
  campaignSessionPingReady: ask<unknown>("campaign:session:ping-ready"),
  campaignSessionSnapshot: ask<unknown>("campaign:session:snapshot"),
  campaignSessionPostControls: request<[manifest: unknown], unknown>("campaign:session:post-controls"),
  campaignSessionReadControls: ask<unknown>("campaign:session:read-controls"),
  campaignSessionInvokeControl: request<[press: unknown], unknown>("campaign:session:invoke-control"),
  campaignSessionPullControlIntents: request<[since: unknown], unknown>(
    "campaign:session:pull-control-intents",
  ),
  campaignSessionLiveState: ask<unknown>("campaign:session:live-state"),
  onCampaignSessionLiveState: listener<unknown>("campaign:session:live-state-changed"),
  onCampaignSessionPing: listener<unknown>("campaign:session:ping-received"),
  onCampaignSessionPingReadiness: listener<unknown>("campaign:session:ping-readiness"),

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
