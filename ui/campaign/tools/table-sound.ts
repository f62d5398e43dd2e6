/*
 * Joins the layer player to React for the table's ambience, and separately sounds a chime made
 * from oscillators, with no sound file.
 */
import { useEffect, useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import type { SoundLayer } from "../store/table-tools.ts";
import { createLayerPlayer, SILENCE } from "./layer-player.ts";

export function useTableSound(layers: readonly SoundLayer[]) {
  const [state, setState] = useState(SILENCE);
  // The initialiser runs on mounting, so one player lasts through later renders and reports into
  // setState.
  const [player] = useState(() => createLayerPlayer(() => new Audio(), setState));
  useEffect(() => player.sync(layers), [player, layers]);
  // The inner function is the cleanup: leaving the page silences all layers.
  useEffect(() => () => player.silence(), [player]);
  return {
    ...state,
    play: (layer: SoundLayer) => player.play(layer, worldAssetUrlFor(layer.assetRef)),
    stop: (layerUid: string) => player.stop(layerUid),
    stopAll: () => state.playing.forEach((layerUid) => player.stop(layerUid)),
  };
}

const CHIME = [
  { hertz: 659.25, after: 0 },
  { hertz: 987.77, after: 0.18 },
  { hertz: 1318.51, after: 0.36 },
];
const NOTE_SECONDS = 1.2;
const NEARLY_SILENT = 0.0001;

/**
 * Made at the first chime and shared by later ones.
 */
let context: AudioContext | undefined;

export function playTableChime(): boolean {
  if (typeof AudioContext === "undefined") return false;
  context ??= new AudioContext();
  // Browsers may suspend sound until the user acts; a refusal to resume is ignored.
  if (context.state === "suspended") context.resume().catch(() => undefined);
  const master = new GainNode(context, { gain: 0.18 });
  master.connect(context.destination);
  for (const { hertz, after } of CHIME) {
    const start = context.currentTime + 0.02 + after;
    const envelope = new GainNode(context);
    // An exponential ramp cannot touch zero, so it runs from and to a tiny value.
    envelope.gain
      .setValueAtTime(NEARLY_SILENT, start)
      .exponentialRampToValueAtTime(1, start + 0.02)
      .exponentialRampToValueAtTime(NEARLY_SILENT, start + NOTE_SECONDS);
    const note = new OscillatorNode(context, { type: "sine", frequency: hertz });
    note.connect(envelope).connect(master);
    note.start(start);
    // The last note starts at 0.38 seconds and stops at 1.63.
    note.stop(start + NOTE_SECONDS + 0.05);
  }
  return true;
}
