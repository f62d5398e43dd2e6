/** A Scene's sound: played to the hosted table, or on this machine. */
import { useCallback } from "react";
import { create } from "zustand";
import { mediaPlaybackElement } from "../../../common/campaign/scenes/media-playback.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { inWords } from "../../store/rules/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { askTable, type CampaignCallReading } from "../hosted/answer-reading.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { CampaignSection } from "../section-card.tsx";
import type { SceneAudio } from "../store/scene-deck.ts";
import type { DeliveryNote } from "./early-delivery.ts";
import { soundControl, type SoundPress } from "./sound-control.ts";

interface Playing {
  /** The session and the file that this is about. */
  key: string;
  positionMs: number;
  /** When it last began to play; null while it does not. */
  sinceMs: number | null;
  /** The tracks that the table has been told to play, one an audience. */
  tracks: readonly string[];
  working: boolean;
  lastAttempt: CampaignCallReading | null;
}

const silence = (key: string): Playing => ({
  key,
  positionMs: 0,
  sinceMs: null,
  tracks: [],
  working: false,
  lastAttempt: null,
});

/** It goes on playing while the game master is on another tab. */
const usePlaying = create<Playing>(() => silence(""));

async function pressSound(
  press: SoundPress,
  was: Playing,
  tracks: readonly string[],
  { loop, volume }: SceneAudio,
): Promise<void> {
  usePlaying.setState({ ...was, working: true });
  const now = Date.now();
  const positionMs = press === "stop" ? 0 : was.positionMs + now - (was.sinceMs ?? now);
  const tell = (sessionMediaUid: string) =>
    press === "stop"
      ? bridge().campaignSessionStopPlayback(sessionMediaUid)
      : bridge().campaignSessionSetPlayback({
          sessionMediaUid,
          playing: press === "play",
          positionMs,
          loop,
          volume,
        });
  const told = press === "play" ? tracks : was.tracks;
  const answers = await Promise.all(
    told.map((uid) =>
      askTable(
        () => tell(uid),
        () => true,
      ),
    ),
  );
  const failure = answers.find(({ outcome }) => outcome !== "ok");
  // While anybody may be hearing it, Stop must stay within reach.
  const hasTaken = press === "play" ? answers.some(({ outcome }) => outcome === "ok") : !failure;
  const next = hasTaken ? { ...was, positionMs, tracks: told, sinceMs: press === "play" ? now : null } : was;
  if (usePlaying.getState().key === was.key)
    usePlaying.setState({ ...next, lastAttempt: failure ?? answers[0] ?? null });
}

export function SoundPanel({ audio }: { audio: SceneAudio }) {
  const { live, previews } = useLiveStage();
  const stored = usePlaying();
  const key = `${live?.sessionUid} ${audio.assetRef}`;
  const state = stored.key === key ? stored : silence(key);
  const tracks = previews.flatMap(({ track, choice }) =>
    track && choice.audience.kind === "player" ? track : [],
  );
  const audienceLabel = inWords(tracks.map((track) => track.audienceLabel)) || null;
  const control = soundControl({
    ...state,
    audienceLabel,
    live: live !== null,
    playing: state.sinceMs !== null,
  });
  const uids = tracks.map(({ sessionMediaUid }) => sessionMediaUid);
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
                onClick={() => void pressSound(kind, state, uids, audio)}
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
  const { src, loop, volume } = mediaPlaybackElement(
    { gmLocalPath: audio.assetRef, mediaClass: "audio" },
    [],
    audio,
  );
  const setVolume = useCallback(
    (element: HTMLAudioElement | null) => {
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
