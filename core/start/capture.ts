import { release } from "node:os";
import { setTimeout as wait } from "node:timers/promises";

import { IDLE_CAPTURE_STATES } from "../../common/capture/capture-states.ts";
import { onAuthDiscontinuity } from "../account/session-notices.ts";
import { createAuthClient } from "../account/sign-in-client.ts";
import { canReach } from "../base/file-presence.ts";
import { registerLocalCaptureIpc, registerSessionCaptureIpc } from "../bridge/capture-channels.ts";
import { campaignFilePath } from "../campaign/campaign-files.ts";
import { setRecordedCampaignSource } from "../campaign/live-guard.ts";
import { routedCaptureSource } from "../capture/engine/audio-source.ts";
import { SessionCaptureService } from "../capture/engine/capture-engine.ts";
import { contextTranscripts, type TranscriptContext } from "../capture/engine/context-transcripts.ts";
import { productionCaptureSeams } from "../capture/engine/product-seams.ts";
import { RemoteTranscriptionWorker } from "../capture/engine/remote-transcription-worker.ts";
import {
  computerSoundSupport,
  createLocalCampaignCapture,
  type OpenWorld,
} from "../capture/local/local-campaign-capture.ts";
import { captureConsentTransport } from "../capture/meeting/consent-client.ts";
import { discordCaptureSource } from "../capture/meeting/discord-capture-source.ts";
import { realtimeCaptureLiveChannel } from "../capture/meeting/live-nudges.ts";
import { VodezizEvizCapture } from "../capture/meeting/meeting-capture.ts";
import { memberNamesForWorld } from "../collab/membership/member-names.ts";
import { onMembershipEvent } from "../collab/membership/membership-events.ts";
import { worldUidFor } from "../collab/session/world-uid.ts";
import { resolveDiscordAuthEndpoint } from "../discord/link/auth-service-call.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import { startedCampaignTable } from "./campaign-table.ts";
import { startDictation } from "./capture-dictation.ts";
import { startedDiscord } from "./discord.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** How long a quit waits to tell the meeting that its capture is over. Untold, the service lets it expire. */
const TELLING_THE_END_MS = 1000;

/** Never steps, whatever is done to the system's clock: audio and consent are compared on it. */
const now = () => performance.timeOrigin + performance.now();

export function startCapture(core: FeatureServices): FeatureLife {
  const { desktop, registry, quitSequence } = core;
  const { service: discord, voice } = startedDiscord();
  const modelState = startDictation(core);
  const meeting = resolveDiscordAuthEndpoint().ok ? startMeetingCapture() : null;
  const local = createLocalCampaignCapture({ openWorld, campaignExists });
  const localSource = registerLocalCaptureIpc(
    registry,
    desktop,
    local,
    computerSoundSupport(desktop.application.platform, release()),
  );

  const worker = new RemoteTranscriptionWorker();
  // A recording that is armed is the call, whatever else is connected.
  const seams = productionCaptureSeams(
    meeting ? [local.provider, meeting.provider] : [local.provider],
    () => local.activeCall() ?? voice.activeCall(),
  );
  const engine = new SessionCaptureService({
    ...seams,
    source: routedCaptureSource(discordCaptureSource(discord), localSource),
    worker,
    modelState,
    transcriberAttached: () => worker.attached,
    now,
    wallClock: Date.now,
  });
  meeting?.attach(engine);
  engine.onStatus((status) => local.followEngine(status));
  registerSessionCaptureIpc(registry, desktop, {
    engine,
    worker,
    meeting,
    transcripts: contextTranscripts(engine, async () => (await seams.resolveContext()) ?? meetingsOnDisk()),
  });

  setRecordedCampaignSource(
    (campaignUid) => !IDLE_CAPTURE_STATES.has(engine.status.state) && engine.status.contextId === campaignUid,
  );
  // A recording belongs to its world. A meeting's capture sees to that itself.
  const stopOutsideItsWorld = () => {
    const { recordedFor } = engine;
    if (recordedFor?.product === "campaign" && recordedFor.worldRoot !== activeWorldRoot())
      void engine.stop();
  };
  onWorldChanged(stopOutsideItsWorld);
  // While it is prepared there is nothing to stop yet, and its source is started right after it says that it is.
  engine.onStatus(() => queueMicrotask(stopOutsideItsWorld));

  // Being removed from a table must not silence somebody in a meeting, nor the other way round.
  startedCampaignTable().observers.push({
    participantRemoved(accountUid) {
      if (engine.status.product === "campaign") engine.participantRemoved(accountUid);
    },
  });
  onMembershipEvent((change) => {
    if (change.event !== "member-removed") return;
    if (engine.status.contextId === change.worldUid.toLowerCase())
      engine.participantRemoved(change.removedAccountId.toLowerCase());
    meeting?.memberRemoved();
  });

  async function closeForQuit(): Promise<void> {
    await engine
      .shutdown()
      .catch((error: unknown) => console.warn("[halvek] session capture did not close cleanly:", error));
    await Promise.race([meeting?.whenEnded(), wait(TELLING_THE_END_MS)]);
  }
  quitSequence.holdFor(() => (engine.holdsOpenTranscript ? closeForQuit() : null));
  return { atQuit: () => meeting?.dispose() };
}

function startMeetingCapture(): VodezizEvizCapture {
  const { service, voice, activation } = startedDiscord();
  const transport = captureConsentTransport();
  const meeting = new VodezizEvizCapture({
    currentActivation: () => activation.currentActivation(),
    voice,
    transport,
    live: realtimeCaptureLiveChannel(async () => {
      const answer = await createAuthClient();
      return answer.ok ? answer.client : null;
    }),
    async worldRootFor(worldUid) {
      const world = await openWorld();
      return world?.worldUid.toLowerCase() === worldUid ? world.worldRoot : null;
    },
    halvekNames: memberNamesForWorld,
    now,
  });
  onWorldChanged(() => meeting.changed());
  activation.onChange(() => meeting.changed());
  onAuthDiscontinuity(() => transport.forgetIdentity());
  // Whoever links Discord, or links another user, may start a capture within the minute.
  service.onStatus(() => transport.forgetIdentity());
  voice.onSnapshot(({ state }) => state === "joining-call" && transport.forgetIdentity());
  return meeting;
}

/** What was said in this world's meetings lies in its folder, also while nobody is signed in or the service is away. */
async function meetingsOnDisk(): Promise<TranscriptContext | null> {
  const world = await openWorld();
  return world && { ...world, product: "vodeziz-eviz", contextId: world.worldUid };
}

async function openWorld(): Promise<OpenWorld | null> {
  const worldRoot = activeWorldRoot();
  const worldUid = worldRoot === null ? null : await worldUidFor(worldRoot).catch(() => null);
  return worldRoot !== null && worldUid !== null ? { worldRoot, worldUid } : null;
}

async function campaignExists({ worldRoot, worldUid }: OpenWorld, campaignUid: string): Promise<boolean> {
  try {
    return await canReach(campaignFilePath({ root: worldRoot, worldUid }, campaignUid));
  } catch {
    return false;
  }
}
