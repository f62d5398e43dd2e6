/** Listens for a few seconds and shows the level. Nothing is recorded or sent, and the microphone closes with the test. */
import { useEffect, useState } from "react";

import { type ChosenMicrophone, matchWindowMicrophone } from "./audio-device-rules.ts";

/**
 * At one look every 80 ms, a full test makes about 100 looks.
 */
const TEST_MS = 8000;
const LOOK_EVERY_MS = 80;
/**
 * Measured on the raw peak, where full volume is 1, not on the level shown.
 */
const HEARD_FROM = 0.03;

const MICROPHONE_TEST_TEXT = {
  untested: "Speak for a few seconds to see whether it hears you. Nothing is recorded.",
  listening: "The microphone is open. Say something…",
  heard: "It hears you.",
  silent: "Nothing was heard. Check that the microphone isn’t muted, or choose another.",
  refused:
    "The microphone couldn’t be opened. Check that Tavro may use it and that no other program holds it.",
  "no-match": "Tavro can’t find this microphone, so it can’t be tested here. Calls may still use it.",
  ambiguous:
    "More than one microphone could be meant, so Tavro can’t tell which to test. Calls may still use it.",
  "no-labels":
    "The system doesn’t tell Tavro the names of its microphones, so this one can’t be tested here.",
};

/**
 * What remains once the test is over. "listening" is left out because isListening already says it.
 */
type Outcome = Exclude<keyof typeof MICROPHONE_TEST_TEXT, "listening">;

export function useMicrophoneTest({ systemDefault, name }: ChosenMicrophone) {
  const [isListening, setListening] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>("untested");
  const [level, setLevel] = useState(0);

  // Choosing another microphone during a test runs the cleanup and starts again with the new one,
  // with a full eight seconds.
  useEffect(() => {
    if (!isListening) return undefined;
    const stop = new AbortController();
    const finish = (problem?: Outcome) => {
      // An answer may come after this run has ended. Without the check, a late refusal would stop
      // the run that followed.
      if (stop.signal.aborted) return;
      if (problem) setOutcome(problem);
      setListening(false);
    };
    const hear = (peak: number) => {
      // The root lifts quiet speech into view: a peak of 0.04 shows as 0.2, and 1 stays 1.
      setLevel(Math.sqrt(peak));
      // Once heard, it stays heard. A pause at the end of the test must not turn the result into
      // "silent".
      setOutcome((before) => (peak >= HEARD_FROM || before === "heard" ? "heard" : "silent"));
    };
    // Time running out brings no outcome of its own; the last one from hear stands.
    const timer = setTimeout(() => finish(), TEST_MS);
    // An undefined answer means that listening has begun, or that the run is already over, so only
    // a problem ends the test here.
    listen({ systemDefault, name }, hear, stop.signal).then(
      (problem) => problem && finish(problem),
      () => finish("refused"),
    );
    return () => {
      clearTimeout(timer);
      stop.abort();
    };
  }, [isListening, systemDefault, name]);

  function toggle(): void {
    // Cleared when a test starts. Stopping early keeps what was found so far.
    if (!isListening) setOutcome("untested");
    setLevel(0);
    setListening(!isListening);
  }

  return { isListening, level, toggle, text: MICROPHONE_TEST_TEXT[isListening ? "listening" : outcome] };
}

/** Goes on until the signal. Answers why it could not begin. */
async function listen(
  chosen: ChosenMicrophone,
  hear: (peak: number) => void,
  signal: AbortSignal,
): Promise<Outcome | undefined> {
  const match = matchWindowMicrophone(chosen, await navigator.mediaDevices.enumerateDevices());
  if (match.kind !== "match") return match.kind;
  // The test may have been stopped while the devices were listed, and then the microphone
  // shouldn't be opened at all.
  if (signal.aborted) return undefined;
  // With exact, the browser fails rather than opening a different microphone, which would make the
  // result worthless.
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { deviceId: { exact: match.deviceId } },
  });
  const close = () => stream.getTracks().forEach((track) => track.stop());
  // Asking for permission can outlast the test. The abort event has then already passed and a
  // listener added now wouldn't hear it, so the stream is closed by hand.
  if (signal.aborted) {
    close();
    return undefined;
  }
  // Registered before the audio graph is built: if that throws, the test ends as "refused" and the
  // abort still releases the microphone.
  signal.addEventListener("abort", close);

  const audio = new AudioContext();
  // At 48 kHz, 4096 samples cover about 85 ms, slightly more than the time between two looks, so a
  // short sound doesn't fall between them.
  const analyser = new AnalyserNode(audio, { fftSize: 4096 });
  // The analyser isn't connected to the output, so people don't hear themselves.
  audio.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  const looking = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    // Samples swing between -1 and 1, so the loudest is found by distance from zero: -0.5 and 0.2
    // give 0.5.
    hear(samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0));
  }, LOOK_EVERY_MS);
  signal.addEventListener("abort", () => {
    clearInterval(looking);
    void audio.close();
  });
  return undefined;
}
