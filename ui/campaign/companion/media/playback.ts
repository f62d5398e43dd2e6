/** The game master decides what plays and where its playhead is. This brings a device's own elements into line. */
import type { PlaybackTrack } from "../table/table-reading.ts";
import type { HeldMedia } from "./media-fetcher.ts";

const DRIFT_LIMIT_MS = 600_000;
const CLOSE_ENOUGH_MS = 1000;

/** Where the playhead is now. Null for a track that has finished, or that has run too long to guess without its length. */
export function projectPlayhead(track: PlaybackTrack, nowMs: number, durationMs = NaN): number | null {
  const elapsed = Math.max(0, nowMs - Date.parse(track.atIso));
  if (Number.isNaN(elapsed)) return null;
  if (!track.playing) return track.positionMs;
  const playhead = track.positionMs + elapsed;
  if (!Number.isFinite(durationMs) || durationMs <= 0) return elapsed > DRIFT_LIMIT_MS ? null : playhead;
  if (track.loop) return playhead % durationMs;
  return playhead < durationMs ? playhead : null;
}

export type PlayingElement = Pick<
  HTMLMediaElement,
  "duration" | "paused" | "currentTime" | "loop" | "volume" | "play" | "pause"
>;

export function applyTrackToElement(
  element: PlayingElement,
  track: PlaybackTrack,
  onRefused: () => void,
  nowMs: number,
): void {
  element.loop = track.loop;
  element.volume = track.volume;
  const target = projectPlayhead(track, nowMs, element.duration * 1000);
  // Starting a track that has finished would play it again from its beginning.
  if (target === null) return element.pause();
  const isInStep =
    track.playing && !element.paused && Math.abs(element.currentTime * 1000 - target) < CLOSE_ENOUGH_MS;
  if (!isInStep) element.currentTime = target / 1000;
  if (!track.playing) return element.pause();
  // A start is also turned down when a pause overtakes it, and no tap would help with that.
  element
    .play()
    .catch((error: unknown) => error instanceof Error && error.name === "NotAllowedError" && onRefused());
}

export const TAP_FOR_SOUND = "Tap the screen once to let this device play the table’s sound.";

export function ambienceLine(sound: { held: HeldMedia; isPlaying: boolean; needsTap: boolean }): string {
  if (sound.needsTap) return TAP_FOR_SOUND;
  switch (sound.held.status) {
    case "held":
      return sound.isPlaying ? "Ambience is playing." : "The sound is paused.";
    case "unsupported":
      return "This device could not play the table’s sound.";
    case "refused":
      return "The table’s sound is not available to you.";
    case "retrying":
      return "Having trouble fetching the table’s sound. Tavro will keep trying…";
    case "fetching":
    case "unavailable":
      return "Fetching the table’s sound…";
  }
}
