/** Plays the table's ambience on this computer: one audio element a layer, and a state that only events change. */
import type { SoundLayer } from "../store/table-tools.ts";

export interface PlaybackState {
  /** In the order in which they started. */
  playing: readonly string[];
  /** Why each layer last failed. */
  problems: ReadonlyMap<string, string>;
}

type PlaybackEvent =
  | { kind: "started" | "stopped"; layerUid: string }
  | { kind: "failed"; layerUid: string; reason: string }
  | { kind: "kept"; layerUids: readonly string[] }
  | { kind: "silenced" };

export const SILENCE: PlaybackState = { playing: [], problems: new Map() };
const CANNOT_PLAY =
  "Tavro could not play this sound. Its file may be missing, or in a format that Tavro cannot play.";

/**
 * Works out the next state without altering the old one. When a stop, a keep or a silence changes
 * nothing it returns the very same object, and emit relies on that to tell nobody.
 */
function applyPlaybackEvent(state: PlaybackState, event: PlaybackEvent): PlaybackState {
  const { playing, problems } = state;
  // Silencing empties the playing list but keeps the reasons for failure.
  if (event.kind === "silenced") return playing.length === 0 ? state : { playing: [], problems };
  if (event.kind === "kept") {
    const isKept = (uid: string) => event.layerUids.includes(uid);
    // Problems are checked as well as playing layers, so a removed layer that had failed does not
    // leave its reason behind.
    if ([...playing, ...problems.keys()].every(isKept)) return state;
    return {
      playing: playing.filter(isKept),
      problems: new Map([...problems].filter(([uid]) => isKept(uid))),
    };
  }
  const { layerUid } = event;
  const others = playing.filter((uid) => uid !== layerUid);
  const wasPlaying = others.length < playing.length;
  if (event.kind === "failed")
    return { playing: others, problems: new Map(problems).set(layerUid, event.reason) };
  if (event.kind === "stopped") return wasPlaying ? { playing: others, problems } : state;
  // A layer that already plays keeps its place: with a and b playing, a new start of a leaves a,
  // b, while c would go to the end. Either way its old problem is dropped.
  return {
    playing: wasPlaying ? playing : [...playing, layerUid],
    problems: new Map([...problems].filter(([uid]) => uid !== layerUid)),
  };
}

export type LayerAudio = Pick<
  HTMLAudioElement,
  | "src"
  | "loop"
  | "volume"
  | "currentTime"
  | "play"
  | "pause"
  | "load"
  | "removeAttribute"
  | "addEventListener"
>;

interface LayerRecord {
  audio: LayerAudio;
  /** Null once the element has failed: it only tries again when it is given its source anew. */
  address: string | null;
  /**
   * Aborting this takes off both of the element's listeners at once.
   */
  listeners: AbortController;
  /** The last thing asked of it was to play. */
  wanted: boolean;
}

type Layer = Pick<SoundLayer, "layerUid" | "loop" | "volume">;

export function createLayerPlayer(makeAudio: () => LayerAudio, onState: (state: PlaybackState) => void) {
  const records = new Map<string, LayerRecord>();
  let state = SILENCE;

  function emit(event: PlaybackEvent): void {
    const next = applyPlaybackEvent(state, event);
    if (next === state) return;
    state = next;
    onState(state);
  }
  function fail(layerUid: string, record: LayerRecord): void {
    // A late failure from a released element is ignored, even if the same layer has a newer record
    // by now.
    if (records.get(layerUid) !== record) return;
    Object.assign(record, { wanted: false, address: null });
    emit({ kind: "failed", layerUid, reason: CANNOT_PLAY });
  }
  function recordOf(layerUid: string): LayerRecord {
    const known = records.get(layerUid);
    if (known) return known;
    const record: LayerRecord = {
      audio: makeAudio(),
      address: null,
      listeners: new AbortController(),
      wanted: false,
    };
    const {
      audio,
      listeners: { signal },
    } = record;
    audio.addEventListener("ended", () => !audio.loop && emit({ kind: "stopped", layerUid }), { signal });
    audio.addEventListener("error", () => fail(layerUid, record), { signal });
    records.set(layerUid, record);
    return record;
  }
  /** Without its source and loaded again, an element lets go of the file. */
  function release(layerUid: string, { audio, listeners }: LayerRecord): void {
    // The order matters: with the record gone and the listeners off, whatever events the unloading
    // raises are not taken for a failure of the layer.
    records.delete(layerUid);
    listeners.abort();
    audio.pause();
    audio.removeAttribute("src");
    audio.load();
  }
  /** The ear hears the square of a slider more evenly. */
  function tune({ audio }: LayerRecord, { loop, volume }: Layer): void {
    audio.loop = loop;
    // The volume is held between 0 and 1 first, as the platform throws on anything outside. A
    // slider at 0.5 gives 0.25, and 1.5 gives 1.
    audio.volume = Math.min(1, Math.max(0, volume)) ** 2;
  }

  return {
    play(layer: Layer, address: string): void {
      const { layerUid } = layer;
      const record = recordOf(layerUid);
      // Setting the source starts loading afresh, even with the same address, so it is set only
      // when the address differs. After a failure the address is null, and so the next play loads
      // again.
      if (record.address !== address) record.audio.src = address;
      // This stands before the promise settles, because the answer to play() checks wanted before
      // it reports a start.
      Object.assign(record, { address, wanted: true });
      tune(record, layer);
      record.audio.play().then(
        () => record.wanted && records.get(layerUid) === record && emit({ kind: "started", layerUid }),
        // A stop before the first sound breaks the start off, and that is no failure.
        (error: unknown) => (error as Error | null)?.name !== "AbortError" && fail(layerUid, record),
      );
    },
    stop(layerUid: string): void {
      const record = records.get(layerUid);
      if (record) {
        // A start still under way sees this when it succeeds, and then reports nothing.
        record.wanted = false;
        record.audio.pause();
        record.audio.currentTime = 0;
      }
      // Sent even if there is no record; a layer that was not playing leaves the state unchanged.
      emit({ kind: "stopped", layerUid });
    },
    sync(layers: readonly Layer[]): void {
      // Layers still in the list take on their new volume and loop without a restart, and the
      // others are released. A Map allows deletion while it is being walked.
      for (const [layerUid, record] of records) {
        const layer = layers.find((one) => one.layerUid === layerUid);
        if (layer) tune(record, layer);
        else release(layerUid, record);
      }
      emit({ kind: "kept", layerUids: layers.map(({ layerUid }) => layerUid) });
    },
    // The records go too, so a later play makes new elements.
    silence(): void {
      for (const [layerUid, record] of records) release(layerUid, record);
      emit({ kind: "silenced" });
    },
  };
}
