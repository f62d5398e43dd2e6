/**
 * Answers for members whose feature is not there yet, so that a screen which asks is told so and never
 * waits. A hosted service answers as it would in a build that has no address for it; a lenient reader
 * answers with nothing; whatever would have changed something says that it did not.
 *
 * Whoever builds a feature removes its rows here; a member that has its handler never gets here.
 */
import type { RequestMember } from "../../common/bridge/kinds.ts";
import { type BridgeMembers, bridgeMembers } from "../../common/bridge/members.ts";
import { type BridgeRegistry, isOwnerOnly } from "./registry.ts";

/**
 * Takes the answer type out of a request member; a member of any other kind gives `never`.
 */
type AnswerOf<Member> = Member extends RequestMember<infer _Args, infer _Sent, infer Answer> ? Answer : never;

/**
 * Each name is optional, so leaving a row out is no type error; asking for that member then throws
 * `NOT_BUILT`. A row that is present must fit the member's declared answer, so a screen can read
 * it like a real one.
 */
type Answers = { readonly [Name in keyof BridgeMembers]?: AnswerOf<BridgeMembers[Name]> };

/**
 * Thrown for members without a row, and also placed in the campaign and owner operation rows as
 * their text. It has to stand above `answers`, which reads it while the module loads.
 */
export const NOT_BUILT = "This part of Tavro is not built yet. Nothing was changed.";

/** Registered last: takes every request that has no handler yet. */
export function registerUnbuiltFeatures(registry: BridgeRegistry): void {
  // Members of other kinds are skipped, and so is every channel that already has a handler. Called
  // too early, this would take channels that the real features are still about to register.
  for (const [name, member] of Object.entries(bridgeMembers)) {
    if (member.kind !== "request" || registry.registered.has(member.channel)) continue;
    const answer = () => {
      // Asks whether there is a row, not whether it has a value: `dictationCancel` has a row
      // holding `undefined` and must resolve, while `marketplaceInstallPack` has none and must
      // throw.
      if (!Object.hasOwn(answers, name)) throw new Error(NOT_BUILT);
      // The same object goes out on every request, so nothing in this process may alter an answer
      // it receives.
      return answers[name as keyof Answers];
    };
    // The answer looks at no arguments, so the member is registered as one that takes none.
    const request = member as RequestMember<[], [], unknown>;
    // An owner-only member keeps its guard while it is unbuilt, so other people get the owner
    // refusal and not the prepared answer.
    if (isOwnerOnly(member.channel)) registry.registerOwnerOnly(request, answer);
    else registry.handle(request, answer);
  }
}

/**
 * Gives one answer to many names: `same(["a", "b"], null)` makes `{ a: null, b: null }`. The
 * `const` type parameter keeps the names as literals, so the result can still be checked name by
 * name when it is spread into `answers`. The answer is shared between the names, not copied.
 */
function same<const Name extends string, Answer>(
  names: readonly Name[],
  answer: Answer,
): Readonly<Record<Name, Answer>> {
  return Object.fromEntries(names.map((name) => [name, answer])) as Record<Name, Answer>;
}

const notConfigured = { kind: "not-configured" } as const;

/**
 * The three proposing calls answer with this failure as a value and do not reject, so a screen can
 * show the message as it would any other failed proposal.
 */
const noAi = {
  ok: false,
  error: { kind: "server-error", message: "Tavro AI is not configured in this build." },
} as const;

const noCollaboration = {
  outcome: "not-collaborating",
  because: "not-configured",
  reason: "something in this installation is stopping Halvek from opening the Vodeziz’ Eviz",
} as const;

const noProposals = { ok: false, reason: "this collaboration is not active right now" } as const;

const noSessionService = {
  outcome: "unreachable",
  reason: "Tavro could not reach the session service.",
} as const;

const noLiveTable = { ok: false, error: "not-configured" } as const;

/**
 * Serves the status, connect and disconnect calls alike: asking to connect changes nothing, so the
 * state that comes back is the one that was there before.
 */
const discordUnavailable = {
  state: "unavailable",
  reason: "not-configured",
  message:
    "Discord isn’t available here yet. It is not anything you did, and everything else in Tavro works as usual.",
} as const;

/**
 * An idle call with every field filled in. The status call returns it bare, while joining,
 * leaving, muting and deafening carry it as `voice`, so a screen has a whole state to draw even
 * beside an error.
 */
const noVoice = {
  state: "idle",
  product: null,
  role: null,
  failure: null,
  ended: null,
  host: "unknown",
  self: { muted: false, deafened: false },
  attempt: null,
  participants: [],
} as const;

/**
 * Stands as the selected input and output although both device lists are empty, so there is a name
 * to show while `activeInput` and `activeOutput` stay null.
 */
const systemDefault = { id: "system-default", name: "System Default" } as const;

const noDevices = {
  available: false,
  ready: false,
  input: [],
  output: [],
  selectedInput: systemDefault,
  selectedOutput: systemDefault,
  activeInput: null,
  activeOutput: null,
  fallback: { input: null, output: null },
} as const;

/**
 * Also goes out as `status` with the refusal to install, so the screen still shows the model as
 * not installed after a failed try.
 */
const noSpeechModel = { state: "not-installed", downloadBytes: null } as const;

/**
 * A capture that is off, with nothing recorded and nothing waiting. The backlog stands at 0
 * against a ceiling of 120 000 ms, which is two minutes of audio. `sessionCaptureStart` returns it
 * as `status` beside its refusal, so the refusal and the status call agree.
 */
const noCapture = {
  state: "off",
  captureId: null,
  product: null,
  contextId: null,
  startedAt: null,
  notice: { captureId: null, capturing: false, text: "" },
  participants: [],
  backlog: { queuedChunks: 0, queuedAudioMs: 0, maxQueuedAudioMs: 120_000, inFlight: 0, behindRealTimeMs: 0 },
  segmentCount: 0,
  gapCount: 0,
  refusal: null,
  error: null,
  paused: false,
} as const;

/**
 * Answers the meeting call and also goes out as `view` when consent is refused, so both show the
 * same empty meeting.
 */
const noMeeting = {
  product: "vodeziz-eviz",
  available: false,
  role: "none",
  capture: null,
  myConsent: null,
  people: [],
  problem: null,
} as const;

/**
 * Groups are spread in order, so a name listed in two of them would quietly take the later answer;
 * keep each name in one place. Leaving a name out is a choice too: it makes the request reject,
 * which suits a call that should have changed something.
 */
const answers: Answers = {
  // Readers that answer with nothing when there is nothing they can read.
  ...same(
    [
      "worldBuilderPackQuestions",
      "runLogList",
      "provingGroundLedgerList",
      "provingGroundSessionList",
      "discordTakeJoinIntents",
      "sessionCaptureList",
    ],
    [],
  ),
  ...same(["provingGroundSessionRead", "dictationOffer"], null),

  ...same(
    [
      "pictureGenerate",
      "communityAnnouncements",
      "communityPolls",
      "communityCastVote",
      "communityKnownIssues",
      "communityMyFeedback",
      "communityScore",
      "communityBadges",
      "communityChallenges",
      "communityProgress",
      "communitySupportThreads",
      "communitySupportThread",
      "communitySupportOpen",
      "communitySupportAct",
      "communitySetBadgeShowcase",
      "communitySubmitFeedback",
      "communitySetAffected",
      "communityAttachDiagnostics",
    ],
    notConfigured,
  ),
  communityPrepareDiagnostics: { kind: "unavailable" },
  communityDiscardDiagnostics: { discarded: false },
  // Reports for achievements. They never answer, whatever becomes of them.
  ...same(["simulationRunFinished", "importReviewApplied"], undefined),

  ...same(["mappingPropose", "extractionPropose", "sessionAnalysisPropose"], noAi),
  pictureKeep: { kind: "gone" },
  pictureDiscard: { kind: "ok" },

  collaborationStatus: { state: "not-configured" },
  ...same(
    [
      "membershipOverview",
      "startHostingWorld",
      "stopHostingWorld",
      "reopenHostingWorld",
      "inviteCollaborator",
      "withdrawInvitation",
      "replaceInvitation",
      "acceptVodezizEvizInvitation",
      "changeMemberRole",
      "removeVodezizEvizMember",
      "leaveVodezizEviz",
      "offerOwnership",
      "withdrawOwnershipOffer",
      "declineOwnership",
      "acceptOwnership",
      "acceptOpenedInvitation",
      "readGranularVerdicts",
    ],
    noCollaboration,
  ),
  listReviewable: [],
  submitProposal: {
    outcome: "not-submitted",
    code: "not-configured",
    reason: "this installation cannot open the Vodeziz’ Eviz",
  },
  listSubmissionOutbox: { outcome: "ok", sessionKnown: false, items: [] },
  discardSubmissionOutboxItem: { outcome: "not-found" },
  unreportedDecisions: { outcome: "none" },
  ...same(
    ["proposalBinaryPreview", "planAcceptance", "authorizeSingle", "authorizeTakeTheirs", "authorizeCluster"],
    noProposals,
  ),

  ...same(["campaignList", "campaignRead", "campaignWrite", "campaignDelete", "campaignExport"], {
    outcome: "failed",
    detail: NOT_BUILT,
  }),
  ...same(
    [
      "campaignSessionOpen",
      "campaignSessionStart",
      "campaignSessionEnd",
      "campaignSessionParticipantState",
      "campaignSessionAdmit",
      "campaignSessionRemove",
      "campaignSessionExtend",
      "campaignSessionDismissKeepOpen",
      "campaignSessionUploadShare",
      "campaignSessionAdvance",
      "campaignSessionCurrentGeneration",
      "campaignSessionUploadMedia",
      "campaignSessionFetchMedia",
      "campaignSessionSetPlayback",
      "campaignSessionStopPlayback",
      "campaignSessionPostContribution",
      "campaignSessionPullContributions",
      "campaignSessionDeclareToken",
      "campaignSessionSetMovement",
      "campaignSessionMoveToken",
      "campaignSessionDeclareRuntimeBoard",
      "campaignSessionListTiles",
      "campaignSessionSyncTiles",
      "campaignSessionSnapshot",
      "campaignSessionPostControls",
      "campaignSessionReadControls",
      "campaignSessionInvokeControl",
      "campaignSessionPullControlIntents",
    ],
    noSessionService,
  ),
  ...same(["campaignSessionPing", "campaignSessionPingReady"], false),
  campaignSessionLiveState: {
    serviceConfigured: false,
    live: false,
    playing: false,
    campaignUid: null,
    sessionUid: null,
    expiresAtIso: null,
  },
  ...same(
    [
      "provingGroundLiveOpen",
      "provingGroundLiveJoin",
      "provingGroundLivePublish",
      "provingGroundLiveRead",
      "provingGroundLiveAct",
      "provingGroundLivePull",
      "provingGroundLiveLeave",
    ],
    noLiveTable,
  ),

  ...same(["discordStatus", "discordConnect", "discordDisconnect"], discordUnavailable),
  discordEnableVoice: { ok: false, reason: "not-connected" },
  // What it is without a stored choice; a new choice is not taken, and the answer shows it.
  ...same(["discordActivityPreference", "discordSetActivityPreference"], { showActivity: true }),
  discordFriends: { available: false, friends: [] },
  discordVoiceStatus: noVoice,
  discordVoiceJoin: { ok: false, error: "not-linked", voice: noVoice },
  discordVoiceLeave: { ok: true, voice: noVoice },
  ...same(["discordVoiceSetSelfMute", "discordVoiceSetSelfDeaf"], {
    ok: false,
    error: "not-in-call",
    voice: noVoice,
  }),
  ...same(["discordDevicesStatus", "discordDevicesRefresh"], noDevices),
  ...same(["discordDevicesSetInput", "discordDevicesSetOutput"], {
    ok: false,
    reason: "unavailable",
    devices: noDevices,
  }),

  ...same(["dictationStatus", "dictationRemove", "dictationCheckUpdate"], noSpeechModel),
  dictationInstall: { ok: false, error: "offline", status: noSpeechModel },
  dictationCancel: undefined,

  ...same(["sessionCaptureStatus", "sessionCaptureStop"], noCapture),
  sessionCaptureStart: {
    ok: false,
    reason: "no-context",
    message: "There is no live session to capture. Start or open a session first.",
    status: noCapture,
  },
  ...same(["sessionCaptureOpen", "sessionCaptureRelabelSpeaker", "sessionCaptureRemoveSpeakerSegments"], {
    ok: false,
    reason: "no-context",
  }),
  sessionCaptureDetachWorker: { ok: false },
  sessionCaptureMeeting: noMeeting,
  sessionCaptureMeetingConsent: {
    ok: false,
    reason: "no-capture",
    message: "Nothing is being captured right now, so there is nothing to agree to.",
    view: noMeeting,
  },
  localCaptureSupport: { supported: false, reason: "platform" },

  ownerGateCheck: { ok: false, reason: "unavailable" },
  ownerOperation: { ok: false, code: "not-configured", message: NOT_BUILT },
};
