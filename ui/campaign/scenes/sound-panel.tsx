/** A Scene's sound: played to the hosted table, or on this machine. */
import { useCallback } from "react";
import { mediaPlaybackElement } from "../../../common/campaign/scenes/media-playback.ts";
import { inWords } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { CampaignSection } from "../section-card.tsx";
import type { SceneAudio } from "../store/scene-deck.ts";
import type { DeliveryNote } from "./early-delivery.ts";
import { tracksForChairs } from "./scene-projection.ts";
import { soundControl } from "./sound-control.ts";
import { pressSound, usePlaying } from "./table-playback.ts";

/** At a hosted table it is the sound that was sent which plays, whatever has been chosen for the Scene since. */
export function SoundPanel({ prepared }: { prepared: SceneAudio | undefined }) {
  const { live, scene } = useLiveStage();
  const audio = live ? scene?.audio : prepared;
  if (audio) return <SoundControls audio={audio} />;
  // Without a session and without prepared sound the result is false, which React draws as
  // nothing.
  return live && !prepared && <p className="hvk-note">This Scene has no sound prepared.</p>;
}

function SoundControls({ audio }: { audio: SceneAudio }) {
  const { live, previews } = useLiveStage();
  const state = usePlaying(live?.sessionUid, audio.assetRef);
  const tracks = tracksForChairs(previews);
  // One label per chair that is sent the track, joined into words. An empty result becomes null,
  // since null is what soundControl tests to say that there is nobody to send to.
  const audienceLabel = inWords(tracks.map((track) => track.audienceLabel)) || null;
  // The playback state is spread first, so that the values named after it win.
  const control = soundControl({
    ...state,
    audienceLabel,
    live: live !== null,
    playing: state.sinceMs !== null,
  });
  const uids = tracks.map(({ sessionMediaUid }) => sessionMediaUid);
  // Without a session the local player appears and the button row is hidden, yet the note still
  // shows and tells the game master to go live. On a dark stage a fixed line replaces both buttons
  // and note.
  return (
    <CampaignSection title={audio.name || "Sound"}>
      {!live && <LocalSound audio={audio} />}
      {live?.blackout ? (
        <p className="hvk-note">A dark stage has no sound.</p>
      ) : (
        <>
          <div className={live ? "hvk-actions scene-sound" : "hvk-hidden"}>
            {control.buttons.map(({ kind, label }) => (
              <Button
                key={kind}
                size="small"
                icon={kind === "stop" ? "square" : kind}
                onClick={() => live && void pressSound(kind, live.sessionUid, audio, uids)}
              >
                {label}
              </Button>
            ))}
          </div>
          <DeliveryNoteLine {...control} />
        </>
      )}
    </CampaignSection>
  );
}

/**
 * A note with a reference is drawn as a live warning, with the reference beside it to quote; one
 * without is an ordinary status line.
 */
export function DeliveryNoteLine({ note, reference }: DeliveryNote) {
  return reference === undefined ? (
    <p className="hvk-note" role="status">
      {note}
    </p>
  ) : (
    <SeverityNotice severity="warn" live>
      {note} <span className="hvk-count">{reference}</span>
    </SeverityNotice>
  );
}

/** Heard on this machine only. */
export function LocalSound({ audio }: { audio: SceneAudio }) {
  // The Scene's asset reference is passed as the local path, so this player does not depend on
  // anything sent to the table.
  const { src, loop, volume } = mediaPlaybackElement(
    { gmLocalPath: audio.assetRef, mediaClass: "audio" },
    [],
    audio,
  );
  // The volume of an audio element is a DOM property with no attribute to render, so it is set
  // through the ref. React calls a ref again when its identity changes; keyed on `volume`, it
  // applies a new setting but leaves the listener's own slider alone on other renders.
  const setVolume = useCallback(
    (element: HTMLAudioElement | null) => {
      // React passes null when the element goes away or the callback is replaced.
      if (element) element.volume = volume;
    },
    [volume],
  );
  return (
    <audio
      ref={setVolume}
      className="scene-audio"
      controls
      preload="metadata"
      src={src}
      loop={loop}
      aria-label="Listen on this machine"
    />
  );
}
