/*
 * Draws the dictation control of a text field: a microphone button, a meter while the person
 * speaks, and a discard button while words are still unwritten. The phase from `useDictationTake`
 * decides what is shown and what a click does: it finishes the take while listening and starts one
 * otherwise. The meter listens to the take's own stream through a second audio graph, so the
 * recording does not depend on it.
 */
import { type ReactNode, useEffect, useState } from "react";

import { useWindowCloseGuard } from "../../services/close-guard.ts";
import type { DrawDictation } from "../../widgets/field-frame.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { levelOf } from "../speech/samples.ts";
import { useSpeechModel } from "../speech/speech-model-store.ts";
import { useDictationTake } from "./use-dictation-take.ts";

type DictatedField = Parameters<DrawDictation>[0];
type DrawListening = NonNullable<DictatedField["drawListening"]>;

const LABELS = {
  idle: "Dictate",
  opening: "Opening the microphone…",
  listening: "Stop and write it",
  writing: "Writing your words…",
};

export function DictationButton({ label, drawListening = drawLevel, ...field }: DictatedField) {
  const { phase, start, finish, cancel } = useDictationTake(field);
  // Also false while the status is still unknown, so the button joins the tab order only once the
  // model is known to be installed.
  const hasModel = useSpeechModel(({ status }) => status?.state === "installed");
  const isListening = phase.kind === "listening";
  return (
    <span className="dictation" data-phase={phase.kind}>
      {isListening && <Listening stream={phase.take.stream} draw={drawListening} />}
      {(isListening || phase.kind === "writing") && <UnwrittenWords onDiscard={cancel} />}
      <IconButton
        small
        icon={isListening ? "circle-stop" : "mic"}
        label={LABELS[phase.kind]}
        aria-description={label}
        busy={phase.kind === "opening" || phase.kind === "writing"}
        // Whoever does not dictate is spared a stop before every field.
        tabIndex={hasModel ? undefined : -1}
        onClick={isListening ? finish : start}
        data-testid="dictate"
      />
    </span>
  );
}

/** What was said is lost with the window, like anything that is not saved. */
function UnwrittenWords({ onDiscard }: { onDiscard: () => void }) {
  // The guard lasts as long as this component is mounted, which is while listening and writing.
  useWindowCloseGuard(true);
  return <IconButton small icon="x" label="Discard this dictation" onClick={onDiscard} />;
}

const drawLevel: DrawListening = ({ level }) => (
  <span className="dictation__level" aria-hidden>
    <span style={{ scale: `${level} 1` }} />
  </span>
);

const METER_EVERY_MS = 60;
const METER_POINTS = 64;
/** Ordinary speech fills most of the meter. */
const METER_GAIN = 6;

function Listening({ stream, draw }: { stream: MediaStream; draw: DrawListening }): ReactNode {
  // Two samples at 0.5 make a flat line in the middle, shown until the first reading.
  const [input, setInput] = useState<Parameters<DrawListening>[0]>({ samples: [0.5, 0.5], level: 0 });
  useEffect(() => {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 1024 });
    context.createMediaStreamSource(stream).connect(analyser);
    const wave = new Float32Array(analyser.fftSize);
    const timer = setInterval(() => {
      analyser.getFloatTimeDomainData(wave);
      // Shifts samples from -1…1 to 0…1, with silence at 0.5. 1024 / 64 = 16, so every 16th sample
      // is taken. `METER_POINTS` must divide `fftSize`, or fractional indexes find nothing and
      // read as silence.
      const samples = Array.from(
        { length: METER_POINTS },
        (_, at) => 0.5 + (wave[(at * wave.length) / METER_POINTS] ?? 0) / 2,
      );
      setInput({ samples, level: Math.min(1, levelOf(wave) * METER_GAIN) });
    }, METER_EVERY_MS);
    // Only the meter's context is closed here. The stream belongs to the take, which may still be
    // recording.
    return () => {
      clearInterval(timer);
      void context.close();
    };
  }, [stream]);
  return draw(input);
}
