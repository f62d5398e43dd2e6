/** What the hosted table has been told to play. It goes on playing while the game master is on another tab. */
import { create } from "zustand";
import { snapshotFrom } from "../../../common/campaign/hosted/answer-shapes.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { askTable, type CampaignCallReading } from "../hosted/answer-reading.ts";
import type { SceneAudio } from "../store/scene-deck.ts";
import type { SoundPress } from "./sound-control.ts";

export interface Playing {
  positionMs: number;
  /** When it last began to play; null while it does not. */
  sinceMs: number | null;
  /** The tracks that the table may hold, one an audience. */
  tracks: readonly string[];
  working: boolean;
  lastAttempt: CampaignCallReading | null;
  /** The one that `lastAttempt` tells of. */
  press: SoundPress | null;
}

interface TablePlayback {
  sessionUid: string | null;
  /** By the path of the sound. */
  sounds: ReadonlyMap<string, Playing>;
}

const SILENCE: Playing = {
  positionMs: 0,
  sinceMs: null,
  tracks: [],
  working: false,
  lastAttempt: null,
  press: null,
};

const usePlayback = create<TablePlayback>(() => ({ sessionUid: null, sounds: new Map() }));

const soundsAt = (playback: TablePlayback, sessionUid: string | undefined): TablePlayback["sounds"] =>
  playback.sessionUid === sessionUid ? playback.sounds : new Map();

export const usePlaying = (sessionUid: string | undefined, path: string): Playing =>
  usePlayback((playback) => soundsAt(playback, sessionUid).get(path) ?? SILENCE);

function note(sessionUid: string, path: string, playing: Playing): void {
  usePlayback.setState((playback) => ({
    sessionUid,
    sounds: new Map(soundsAt(playback, sessionUid)).set(path, playing),
  }));
}

async function tellEach(tracks: readonly string[], tell: (track: string) => Promise<unknown>) {
  const answers = await Promise.all(
    tracks.map((track) =>
      askTable(
        () => tell(track),
        () => true,
      ),
    ),
  );
  const failure = answers.find(({ outcome }) => outcome !== "ok");
  return {
    allTaken: !failure,
    anyTaken: answers.some(({ outcome }) => outcome === "ok"),
    lastAttempt: failure ?? answers[0] ?? null,
  };
}

async function stopSound(sessionUid: string, path: string, was: Playing, isPress = true): Promise<void> {
  note(sessionUid, path, { ...was, working: true });
  const { allTaken, lastAttempt } = await tellEach(was.tracks, (track) =>
    bridge().campaignSessionStopPlayback(track),
  );
  // While anybody may be hearing it, Stop must stay within reach.
  if (usePlayback.getState().sessionUid === sessionUid)
    note(sessionUid, path, {
      ...(allTaken ? SILENCE : was),
      ...((isPress || !allTaken) && { lastAttempt, press: "stop" }),
    });
}

/** `offered` are the tracks of those who have the Scene now. */
export async function pressSound(
  press: SoundPress,
  sessionUid: string,
  { assetRef: path, loop, volume }: SceneAudio,
  offered: readonly string[],
): Promise<void> {
  const was = soundsAt(usePlayback.getState(), sessionUid).get(path) ?? SILENCE;
  const mayHear = [...new Set([...was.tracks, ...offered])];
  if (press === "stop") return stopSound(sessionUid, path, { ...was, tracks: mayHear });
  note(sessionUid, path, { ...was, working: true });
  const now = Date.now();
  const positionMs = was.positionMs + now - (was.sinceMs ?? now);
  const playing = press === "play";
  const tracks = playing ? offered : mayHear;
  const { allTaken, anyTaken, lastAttempt } = await tellEach(tracks, (sessionMediaUid) =>
    bridge().campaignSessionSetPlayback({ sessionMediaUid, playing, positionMs, loop, volume }),
  );
  const taken = (playing ? anyTaken : allTaken) && { positionMs, sinceMs: playing ? now : null };
  if (usePlayback.getState().sessionUid === sessionUid)
    note(sessionUid, path, { ...was, ...taken, tracks, lastAttempt, press });
}

/** Only the answer to the press may have been lost. */
const isInDoubt = ({ working, lastAttempt }: Playing): boolean =>
  !working && (lastAttempt?.outcome === "unreachable" || lastAttempt?.outcome === "unreadable-reply");

/**
 * Whoever is sent the Scene while its sound plays joins in where it is. Of a table from before a restart, and after a
 * press that nobody answered, the service tells what it plays.
 */
export async function followSound(
  sessionUid: string,
  { assetRef: path, loop, volume }: SceneAudio,
  offered: readonly string[],
): Promise<void> {
  if (offered.length === 0) return;
  const known = () => soundsAt(usePlayback.getState(), sessionUid).get(path) ?? SILENCE;
  if (usePlayback.getState().sessionUid !== sessionUid || isInDoubt(known()))
    await recallSound(sessionUid, path, [...known().tracks, ...offered]);
  const was = known();
  const newcomers = offered.filter((track) => !was.tracks.includes(track));
  if (was.working || was.sinceMs === null || newcomers.length === 0) return;
  note(sessionUid, path, { ...was, working: true });
  const positionMs = was.positionMs + Date.now() - was.sinceMs;
  const { allTaken } = await tellEach(newcomers, (sessionMediaUid) =>
    bridge().campaignSessionSetPlayback({ sessionMediaUid, playing: true, positionMs, loop, volume }),
  );
  if (usePlayback.getState().sessionUid === sessionUid)
    note(sessionUid, path, allTaken ? { ...was, tracks: [...was.tracks, ...newcomers] } : was);
}

async function recallSound(sessionUid: string, path: string, mayHear: readonly string[]): Promise<void> {
  const before = usePlayback.getState();
  const answer = await askTable(() => bridge().campaignSessionSnapshot(), snapshotFrom);
  // A press that was made meanwhile knows better.
  if (answer.outcome !== "ok" || usePlayback.getState() !== before) return;
  const held = answer.value.playback.filter(({ sessionMediaUid }) => mayHear.includes(sessionMediaUid));
  const heard = held.filter(({ playing }) => playing);
  const { press } = soundsAt(before, sessionUid).get(path) ?? SILENCE;
  // It was to fall silent. Whoever does not hear it any more must not join the others again.
  if (heard.length > 0 && (press === "pause" || press === "stop")) return;
  // Where a press reached only some, the others count as newcomers and join them.
  const told = heard.length > 0 ? heard : held;
  const { positionMs = 0, playing = false, atIso = "" } = told[0] ?? {};
  note(sessionUid, path, {
    ...SILENCE,
    positionMs,
    // The service's clock may be ahead, and no sound can be told to begin before its beginning.
    sinceMs: playing ? Math.min(Date.parse(atIso), Date.now()) : null,
    tracks: told.map(({ sessionMediaUid }) => sessionMediaUid),
  });
}

/**
 * The service plays a track until it is told not to, so a Scene that came back would start in the middle of its sound,
 * unasked. One that two Scenes share plays on.
 */
export async function stopOtherSounds(sessionUid: string, keptPath: string | undefined): Promise<void> {
  const others = [...soundsAt(usePlayback.getState(), sessionUid)].filter(
    ([path, { tracks, working }]) => path !== keptPath && tracks.length > 0 && !working,
  );
  await Promise.all(others.map(([path, was]) => stopSound(sessionUid, path, was, false)));
}
