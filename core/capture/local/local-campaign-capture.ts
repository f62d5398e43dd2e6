/**
 * A game master records their microphone and what the computer plays. The players have no notice to answer, so the host
 * confirms for the whole call, once for each recording, and the transcript says that it was the host who did.
 */
import { IDLE_CAPTURE_STATES } from "../../../common/capture/capture-states.ts";
import type { SessionCaptureStatus } from "../../../common/capture/capture-wire.ts";
import {
  type ComputerSoundSupport,
  LOCAL_CALL_REF,
  LOCAL_COMPUTER_SOUND_STREAM,
  LOCAL_LOBBY_ID,
  LOCAL_MICROPHONE_STREAM,
  LOCAL_REFUSAL_MESSAGES,
  type LocalCaptureAnswer,
  type LocalCaptureRefusal,
} from "../../../common/capture/local-capture-wire.ts";
import { isUuid } from "../../../common/discord/ids.ts";
import type {
  CaptureConsentChannel,
  CaptureContextProvider,
  CaptureParticipant,
  ConsentDecision,
  LiveCall,
} from "../engine/product-seams.ts";
import { captureListeners } from "../listeners.ts";

const LOCAL_HOST_REF = "local:host";
/** Stands as the call's account and as its decider, so that the rule of one's own consent holds for this and nothing else. */
const HOST_CONFIRMATION = "host-confirmed";

const unmapped = { present: true, mappingProvenance: null, mappingVerified: false };
const PARTICIPANTS: readonly CaptureParticipant[] = [
  {
    participantRef: LOCAL_HOST_REF,
    discordUserId: LOCAL_MICROPHONE_STREAM,
    halvekAccountUid: null,
    displayName: "You",
    ...unmapped,
  },
  {
    participantRef: LOCAL_CALL_REF,
    discordUserId: LOCAL_COMPUTER_SOUND_STREAM,
    halvekAccountUid: HOST_CONFIRMATION,
    displayName: "Others on the call",
    ...unmapped,
  },
];

export interface OpenWorld {
  worldRoot: string;
  worldUid: string;
}

export interface LocalCaptureFacts {
  openWorld: () => Promise<OpenWorld | null>;
  campaignExists: (world: OpenWorld, campaignUid: string) => Promise<boolean>;
}

export type LocalCampaignCapture = ReturnType<typeof createLocalCampaignCapture>;

const isSame = (a: string, b: string | undefined) => a.toLowerCase() === b?.toLowerCase();
const refuse = (reason: LocalCaptureRefusal["reason"]): LocalCaptureRefusal => ({
  ok: false,
  reason,
  message: LOCAL_REFUSAL_MESSAGES[reason],
});

export function createLocalCampaignCapture({ openWorld, campaignExists }: LocalCaptureFacts) {
  const decisions = captureListeners<[ConsentDecision]>();
  let campaign: { uid: string; worldUid: string } | null = null;
  /** Counts what the screen said, so that a slow `open` cannot outlive the `close` after it. */
  let requests = 0;
  let confirmedAt: string | null = null;
  /** Outlives the arming: whatever the screen does meanwhile, "Stop recording the call" must reach the running capture. */
  let running: { captureId: string; callAllowed: boolean } | null = null;

  const callDecision = (captureId: string, granted: boolean): ConsentDecision => ({
    captureId,
    participantRef: LOCAL_CALL_REF,
    granted,
    decidedByAccountUid: HOST_CONFIRMATION,
    verifiedDiscordUserId: null,
  });

  const consent: CaptureConsentChannel = {
    async announce(captureId) {
      running = confirmedAt === null ? null : { captureId, callAllowed: true };
      return running !== null;
    },
    // The host has told the people on the call in person.
    publishNotice: () => undefined,
    onDecision(listener) {
      if (running?.callAllowed) listener(callDecision(running.captureId, true));
      return decisions.add(listener);
    },
  };

  const provider: CaptureContextProvider = {
    product: "campaign",
    async resolve() {
      const world = campaign && (await openWorld());
      if (!campaign || !world || !isSame(campaign.worldUid, world.worldUid)) return null;
      return {
        product: "campaign",
        contextId: campaign.uid,
        ...world,
        hostParticipantRef: LOCAL_HOST_REF,
        hostDiscordUserId: null,
        mayStart: true,
        directory: { participants: () => [...PARTICIPANTS], onChange: () => () => undefined },
        consent,
        ...(confirmedAt !== null && { hostConfirmedConsentAt: confirmedAt }),
      };
    },
  };

  return {
    provider,

    activeCall: (): LiveCall | null =>
      campaign && confirmedAt !== null
        ? { lobbyId: LOCAL_LOBBY_ID, product: "campaign", contextId: campaign.uid }
        : null,

    async open(uid: unknown): Promise<LocalCaptureAnswer> {
      if (!isUuid(uid)) return refuse("bad-campaign");
      const request = ++requests;
      const world = await openWorld();
      if (!world) return refuse("no-world");
      if (!(await campaignExists(world, uid))) return refuse("no-campaign");
      if (request !== requests) return isSame(uid, campaign?.uid) ? { ok: true } : refuse("not-open");
      if (!isSame(uid, campaign?.uid)) confirmedAt = null;
      campaign = { uid, worldUid: world.worldUid };
      return { ok: true };
    },

    close(): void {
      requests += 1;
      campaign = null;
      confirmedAt = null;
    },

    async arm(everyoneAgreed: unknown): Promise<LocalCaptureAnswer> {
      if (everyoneAgreed !== true) return refuse("not-agreed");
      const world = await openWorld();
      if (!campaign) return refuse("not-open");
      if (!world) return refuse("no-world");
      if (!isSame(campaign.worldUid, world.worldUid)) return refuse("no-campaign");
      confirmedAt = new Date().toISOString();
      return { ok: true };
    },

    disarm(): void {
      confirmedAt = null;
    },

    /** Answers whether anything changed. Off withdraws the host's confirmation; on needs it again. */
    setCallSound(on: boolean, everyoneAgreed: unknown): boolean {
      if (!running || running.callAllowed === on) return false;
      if (on && (everyoneAgreed !== true || confirmedAt === null)) return false;
      running.callAllowed = on;
      decisions.tell(callDecision(running.captureId, on));
      return true;
    },

    /** A finished recording forgets the confirmation: the next one needs it again. */
    followEngine({ captureId, state }: SessionCaptureStatus): void {
      if (captureId !== running?.captureId || !IDLE_CAPTURE_STATES.has(state)) return;
      running = null;
      confirmedAt = null;
    },
  };
}

/** `release` is the kernel's: Darwin 23.2 is macOS 14.2, the first that lets a program record the system's sound. */
export function computerSoundSupport(platform: string, release: string): ComputerSoundSupport {
  if (platform === "win32") return { supported: true };
  if (platform !== "darwin") return { supported: false, reason: "platform" };
  const [major = NaN, minor = NaN] = release.split(".").map((part) => Number.parseInt(part, 10));
  const isRecent = !Number.isNaN(minor) && (major > 23 || (major === 23 && minor >= 2));
  return isRecent ? { supported: true } : { supported: false, reason: "mac-too-old" };
}
