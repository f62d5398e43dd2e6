/*
 * Puts voice, capture and kept transcripts on one screen, for a campaign or for a meeting. Before
 * transcripts are shown, the core is told which campaign is open, or that none is, and the id that
 * comes back decides whose transcripts are listed. A running recording holds this up: the core's
 * campaign is not closed under it. Live calls and captures of the other product replace the
 * transcripts with a note.
 */
import { useEffect, useState } from "react";

import { IDLE_CAPTURE_STATES } from "../../../common/capture/capture-states.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { campaignSaved } from "../../campaign/held-campaign.ts";
import type { VoiceSectionProps } from "../../services/voice-section.tsx";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useCaptureStatus } from "../capture-stores.ts";
import { wordingOf } from "../capture-wording.ts";
import { useLocalRecording } from "../recorder/local-recording.ts";
import { TranscriptsPanel } from "../transcripts/transcripts-panel.tsx";
import { LocalRecordingPanel } from "./local-recording-panel.tsx";
import { MeetingPanel } from "./meeting-panel.tsx";
import { SectionCard } from "./section-card.tsx";
import { VoicePanel } from "./voice-panel.tsx";
import { isInCall, useVoiceStore } from "./voice-store.ts";

export function VoiceAndCaptureSection(props: VoiceSectionProps) {
  const { product } = props;
  const campaignUid = props.product === "campaign" ? props.campaignUid : null;
  const contextId = useCaptureContext(campaignUid);
  const isCampaign = campaignUid !== null;
  const { name, transcripts } = wordingOf(product);
  // The core gives the transcripts of the product whose call is live.
  const callIn = useVoiceStore(({ voice }) => (isInCall(voice) ? voice.product : null));
  const recordsIn = useCaptureStatus(({ status }) =>
    IDLE_CAPTURE_STATES.has(status.state) ? null : status.product,
  );
  // A running capture decides before a live call, and with neither the product on screen does. On
  // the campaign screen with no capture but a call in the meeting, the result is the meeting, so
  // the note stands in for the transcripts.
  const heldBy = recordsIn ?? callIn ?? product;
  // Opening this section counts as having seen a failed capture, so the mark is cleared once on
  // mount.
  useEffect(() => useCaptureStatus.setState({ isFailureUnseen: false }), []);
  return (
    <div className="capture-section" data-testid="voice-and-capture">
      <SectionCard eyebrow={isCampaign ? "At the table" : "In the room"} title="Voice">
        <VoicePanel product={product} />
      </SectionCard>
      <SectionCard eyebrow={isCampaign ? "On this computer" : "For everyone in the call"} title={name}>
        {isCampaign ? (
          <LocalRecordingPanel campaignUid={campaignUid} />
        ) : (
          <MeetingPanel worldUid={contextId} />
        )}
      </SectionCard>
      <SectionCard eyebrow="Kept in this world’s folder" title={transcripts} wide>
        {heldBy !== product ? (
          <p className="hvk-note">
            They show again when the call or capture in {wordingOf(heldBy).place} has ended.
          </p>
        ) : (
          contextId !== null && <TranscriptsPanel key={contextId} product={product} contextId={contextId} />
        )}
      </SectionCard>
    </div>
  );
}

/** Tells the core which campaign is on screen, or that none is. Answers the context's id once the core knows. */
function useCaptureContext(campaignUid: string | null): string | null {
  // Null until the core has been told, and the transcripts wait for that.
  const [contextId, setContextId] = useState<string | null>(null);
  const worldUid = useWorldManifestStore(({ resolution }) => manifestOf(resolution)?.world_uid ?? "");
  const isRecordingHere = useCaptureStatus(
    ({ status }) => status.product === "campaign" && !IDLE_CAPTURE_STATES.has(status.state),
  );
  // An open campaign stands in front of the meeting, so the meeting waits for a recording's end and then closes it.
  const waits = campaignUid === null && isRecordingHere;
  // When a recording ends, waits turns false and the effect runs again, which is how the postponed
  // close comes about.
  useEffect(() => {
    if (waits) return undefined;
    let isShown = true;
    async function tell(): Promise<string> {
      if (campaignUid === null) {
        await closeUnlessRecording();
        return worldUid;
      }
      // The campaign is saved before the core opens it. The screen may change during the save, so
      // isShown is checked again; otherwise an abandoned campaign would be opened after its
      // cleanup had run.
      await campaignSaved();
      if (isShown) await bridge().localCaptureOpen(campaignUid);
      return campaignUid;
    }
    // A failure also ends the waiting, with an empty id in place of null. Answers that arrive
    // after the cleanup are dropped.
    tell().then(
      (id) => isShown && setContextId(id),
      () => isShown && setContextId(""),
    );
    // Only a campaign has something to close on leaving; the meeting's side has closed it already
    // on the way in.
    return () => {
      isShown = false;
      if (campaignUid !== null) void closeUnlessRecording();
    };
  }, [campaignUid, worldUid, waits]);
  return contextId;
}

/**
 * Reads the stores at the moment of the call, since it also runs in a cleanup, where rendered
 * values may be old. isStarting covers the time before the status shows the recording. A failed
 * close is ignored, so it cannot hold up the meeting.
 */
async function closeUnlessRecording(): Promise<void> {
  const { state, product } = useCaptureStatus.getState().status;
  const isRecording =
    useLocalRecording.getState().isStarting || (product === "campaign" && !IDLE_CAPTURE_STATES.has(state));
  if (!isRecording)
    await bridge()
      .localCaptureClose()
      .catch(() => undefined);
}
