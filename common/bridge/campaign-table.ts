import type { CampaignCall, CampaignLiveState, HostedOpenAnswer } from "../campaign/hosted/table-calls.ts";
import type {
  AdmissionDto,
  ByteRange,
  CampaignPing,
  ContributionDto,
  ControlBoardDto,
  ControlIntentDto,
  ControlManifestDto,
  ControlPress,
  CurrentGenerationDto,
  HeldContribution,
  MediaBytesDto,
  MediaUploadDto,
  ParticipantStateDto,
  PlaybackSetting,
  RuntimeBoardDto,
  SessionSnapshotDto,
  ShareUploadDto,
  TokenDeclaration,
  TokenMove,
} from "../campaign/hosted/wire-types.ts";
import { ask, listener, request } from "./kinds.ts";

/** The live table. None of these takes a session: which one is meant, the core knows itself. */
export const campaignTableCalls = {
  campaignSessionOpen: request<[campaignUid: string], HostedOpenAnswer>("campaign:session:open"),
  /**
   * The exception: somebody else's table that this window sits at, or null on leaving it. While no table is hosted here,
   * the calls that a player or a Co-DM may make go there, and the service decides what this account gets.
   */
  campaignSessionVisit: request<[sessionUid: string | null], void>("campaign:session:visit"),
  campaignSessionStart: ask<CampaignCall<{ startedAtIso: string }>>("campaign:session:start"),
  campaignSessionEnd: ask<CampaignCall<{ endedAtIso: string }>>("campaign:session:end"),
  campaignSessionParticipantState: ask<CampaignCall<ParticipantStateDto>>(
    "campaign:session:participant-state",
  ),
  campaignSessionAdmit: request<[admission: AdmissionDto], CampaignCall<{ admitted: true }>>(
    "campaign:session:admit",
  ),
  campaignSessionRemove: request<[accountUid: string], CampaignCall<{ removed: true }>>(
    "campaign:session:remove",
  ),
  campaignSessionExtend: ask<CampaignCall<{ expiresAtIso: string }>>("campaign:session:extend"),
  campaignSessionAskKeepOpen: ask<CampaignCall<{ asked: true }>>("campaign:session:ask-keep-open"),
  campaignSessionDismissKeepOpen: ask<CampaignCall<{ dismissed: true }>>(
    "campaign:session:dismiss-keep-open",
  ),
  campaignSessionUploadShare: request<[share: ShareUploadDto], CampaignCall<{ stored: true }>>(
    "campaign:session:upload-share",
  ),
  campaignSessionAdvance: request<[generation: number], CampaignCall<{ current: number }>>(
    "campaign:session:advance",
  ),
  campaignSessionCurrentGeneration: ask<CampaignCall<CurrentGenerationDto>>(
    "campaign:session:current-generation",
  ),
  campaignSessionUploadMedia: request<[media: MediaUploadDto], CampaignCall<{ byteLength: number }>>(
    "campaign:session:upload-media",
  ),
  campaignSessionFetchMedia: request<
    [sessionMediaUid: string, range?: ByteRange],
    CampaignCall<MediaBytesDto>
  >("campaign:session:fetch-media"),
  campaignSessionSetPlayback: request<
    [playback: PlaybackSetting],
    CampaignCall<{ playing: boolean; positionMs: number }>
  >("campaign:session:set-playback"),
  campaignSessionStopPlayback: request<[sessionMediaUid: string], CampaignCall<{ stopped: number }>>(
    "campaign:session:stop-playback",
  ),
  campaignSessionPostContribution: request<
    [contribution: ContributionDto],
    CampaignCall<{ heldUid: string }>
  >("campaign:session:post-contribution"),
  campaignSessionPullContributions: request<[since: string | null], CampaignCall<HeldContribution[]>>(
    "campaign:session:pull-contributions",
  ),
  campaignSessionDeclareToken: request<[declaration: TokenDeclaration], CampaignCall<{ declared: true }>>(
    "campaign:session:declare-token",
  ),
  campaignSessionSetMovement: request<[playersMayMove: boolean], CampaignCall<{ playersMayMove: boolean }>>(
    "campaign:session:set-movement",
  ),
  campaignSessionMoveToken: request<[move: TokenMove], CampaignCall<{ appliedAtIso: string }>>(
    "campaign:session:move-token",
  ),
  campaignSessionDeclareRuntimeBoard: request<[board: RuntimeBoardDto], CampaignCall<{ declared: number }>>(
    "campaign:session:declare-runtime-board",
  ),
  campaignSessionListTiles: ask<CampaignCall<string[]>>("campaign:session:list-tiles"),
  campaignSessionSyncTiles: request<
    [audienceKey: string, keep: readonly string[]],
    CampaignCall<{ revoked: number }>
  >("campaign:session:sync-tiles"),
  campaignSessionSnapshot: ask<CampaignCall<SessionSnapshotDto>>("campaign:session:snapshot"),
  campaignSessionPostControls: request<
    [manifest: ControlManifestDto],
    CampaignCall<{ controlRevision: number }>
  >("campaign:session:post-controls"),
  campaignSessionReadControls: ask<CampaignCall<ControlBoardDto>>("campaign:session:read-controls"),
  campaignSessionInvokeControl: request<
    [press: ControlPress],
    CampaignCall<{ intentUid: string; duplicate: boolean }>
  >("campaign:session:invoke-control"),
  campaignSessionPullControlIntents: request<[since: string | null], CampaignCall<ControlIntentDto[]>>(
    "campaign:session:pull-control-intents",
  ),
  /** What the table was sent last, as the page writes it, for the page of a Tavro that was started anew. */
  campaignSessionKeepSent: request<[sent: string], void>("campaign:session:keep-sent"),
  campaignSessionSent: ask<string | null>("campaign:session:sent"),
  campaignSessionPing: request<[col: number, row: number], boolean>("campaign:session:ping"),
  campaignSessionPingReady: ask<boolean>("campaign:session:ping-ready"),
  campaignSessionLiveState: ask<CampaignLiveState>("campaign:session:live-state"),
  onCampaignSessionLiveState: listener<CampaignLiveState>("campaign:session:live-state-changed"),
  onCampaignSessionPing: listener<CampaignPing>("campaign:session:ping-received"),
  onCampaignSessionPingReadiness: listener<boolean>("campaign:session:ping-readiness"),
};
