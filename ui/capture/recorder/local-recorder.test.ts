/*
 * Drives a `LocalRecorder` with fake inputs, a fake clock and a bridge that notes down what it is
 * sent. `recording` opens both inputs, starts a capture and turns the microphone stream on; `play`
 * then moves the clock and feeds both inputs at once. The tests compare the chunks, gaps and
 * states that come out, with times in milliseconds since the start.
 */
import { expect, test, vi } from "vitest";

import type {
  LocalRecorderChunk,
  LocalRecorderGap,
  LocalStream,
} from "../../../common/capture/local-capture-wire.ts";
import type { AudioInput, HeardBlock } from "./audio-environment.ts";
import { LocalRecorder } from "./local-recorder.ts";

const [MICROPHONE, CALL] = ["local:microphone", "local:computer-sound"] as const;

/**
 * The recorder's `tap` puts its own callbacks over `hear` and `end`, so a test calls these to act
 * as the browser. It is one object that changes, so `isOpen` can be read at the end.
 */
function fakeInput() {
  const input = {
    isOpen: true,
    hear: (_block: HeardBlock) => {},
    end: () => {},
    tap: (hear, end) => void Object.assign(input, { hear, end }),
    close: () => void (input.isOpen = false),
  } satisfies AudioInput & Record<string, unknown>;
  return input;
}

async function recording() {
  const [microphone, call] = [fakeInput(), fakeInput()];
  const sent = { chunks: [] as LocalRecorderChunk[], gaps: [] as LocalRecorderGap[], states: [] as string[] };
  // Starts away from zero, so the expected times, which begin at 0, prove that they are counted
  // from the start command.
  const clock = { now: 5000 };
  const recorder = new LocalRecorder(
    {
      localCapturePrepare: async () => true,
      localCaptureChunk: (chunk) => void sent.chunks.push(chunk),
      localCaptureGap: (gap) => void sent.gaps.push(gap),
      localCaptureState: (_id, state) => void sent.states.push(state),
    },
    { openMicrophone: async () => microphone, openComputerSound: async () => call, now: () => clock.now },
    () => void sent.states.push("the call is lost"),
  );
  await recorder.openInputs({ deviceId: "", withComputerSound: true, signal: new AbortController().signal });
  recorder.obey({ kind: "start", captureId: "c", maxChunkMs: 28_000, hangoverMs: 700 });
  const turn = (stream: LocalStream, on: boolean) =>
    recorder.obey({ kind: "stream", captureId: "c", stream, on });
  turn(MICROPHONE, true);
  /** Both inputs hear the same, in blocks of a tenth of a second at 48 kHz. A busy page gets them late. */
  function play(ms: number, level: number, { lateMs = 0 } = {}): void {
    for (let at = 0; at < ms; at += 100) {
      // The clock moves first because `heardAt` is the end of a block. 4800 samples at 48 kHz are
      // these 100 ms.
      clock.now += 100;
      const block = { samples: new Float32Array(4800).fill(level), sampleRate: 48_000 };
      // Both inputs hear everything, even while their stream is off. Leaving that out is the
      // recorder's task.
      for (const input of [microphone, call]) input.hear({ ...block, heardAt: clock.now - lateMs });
    }
  }
  const heard = () =>
    sent.chunks.map(({ seq, stream, startedAtMs, endedAtMs }) => [seq, stream, startedAtMs, endedAtMs]);
  return { recorder, microphone, call, sent, clock, turn, play, heard };
}

test("long speech is cut without a hole, a click is no speech, and a stop closes every input", async () => {
  const { recorder, microphone, call, sent, play, heard } = await recording();
  play(100, 0.5);
  play(1900, 0);
  play(30_000, 0.5);
  play(1000, 0);
  // The 100 ms click is not sent. Speech runs from 2000 to 32,000: the first chunk starts 300 ms
  // ahead of it, and the last ends after the 700 ms of `hangoverMs`. The second starts exactly
  // where the first was cut, before the 28,000 of `maxChunkMs`.
  expect(heard()).toEqual([
    [1, MICROPHONE, 1700, 29_680],
    [2, MICROPHONE, 29_680, 32_700],
  ]);
  // The samples are at 16 per millisecond: 27,980 ms make 447,680 and 3020 ms make 48,320, so none
  // is lost at the cut.
  expect(sent.chunks.map(({ samples, cutAtMaxLength }) => [samples.length, cutAtMaxLength])).toEqual([
    [447_680, true],
    [48_320, false],
  ]);
  recorder.obey({ kind: "stop", captureId: "c" });
  expect([microphone.isOpen, call.isOpen, sent.states]).toEqual([false, false, ["active", "stopped"]]);
});

test("both streams keep one clock and one count, and nothing from while a stream was off is sent", async () => {
  const { turn, play, heard } = await recording();
  play(2000, 0.5);
  turn(CALL, true);
  play(1000, 0.5);
  play(1000, 0);
  // Speech ends at 3000 and both chunks end 700 ms later. The call's chunk starts at 2000 sharp,
  // with no lead, because its stream was off before that. The numbers 1 and 2 are shared by both
  // streams.
  expect(heard()).toEqual([
    [1, MICROPHONE, 0, 3700],
    [2, CALL, 2000, 3700],
  ]);
});

test("a busy page gets its sound late and whole, but none from before the stream was on", async () => {
  const { recorder, clock, sent, turn, play, heard } = await recording();
  play(1000, 0.5);
  clock.now += 3000;
  turn(CALL, true);
  // The blocks arrive between 4000 and 8000 but ended between 1100 and 5000. The microphone
  // therefore joins up without a gap, while the call, turned on at 4000, keeps only its last
  // second.
  play(4000, 0.5, { lateMs: 3000 });
  recorder.obey({ kind: "stop", captureId: "c" });
  expect([heard(), sent.gaps]).toEqual([
    [
      [1, CALL, 4000, 5000],
      [2, MICROPHONE, 0, 5000],
    ],
    [],
  ]);
});

test("a sound card whose clock strays loses nothing", async () => {
  const { clock, sent, play } = await recording();
  // Each round plays 6 seconds and lets the clock run 6 ms ahead. After 60 rounds that is 360 ms,
  // more than three blocks, and it must still not count as lost sound.
  for (let minute = 0; minute < 60; minute += 1) {
    play(6000, 0);
    clock.now += 6;
  }
  expect(sent.gaps).toEqual([]);
});

test("sound that was lost is a gap, and losing the microphone ends the recording", async () => {
  const { microphone, call, sent, clock, turn, play, heard } = await recording();
  play(1000, 0.5);
  // Time passes without a block, which is what lost sound looks like to the recorder.
  clock.now += 4000;
  play(1000, 0.5);
  turn(CALL, true);
  call.end();
  clock.now += 500;
  // Turning the stream off closes the gap that began when the call ended, so it runs from 6000 to
  // 6500.
  turn(CALL, false);
  microphone.end();
  expect(heard()).toEqual([
    [1, MICROPHONE, 0, 1000],
    [2, MICROPHONE, 5000, 6000],
  ]);
  expect(sent.gaps).toMatchObject([
    { stream: MICROPHONE, reason: "overload", startedAtMs: 1000, endedAtMs: 5000 },
    { stream: CALL, reason: "error", startedAtMs: 6000, endedAtMs: 6500 },
  ]);
  // Losing the call is only reported and the recording goes on. Losing the microphone makes it
  // “failed” and closes the call's input too.
  expect([call.isOpen, sent.states]).toEqual([false, ["active", "the call is lost", "failed"]]);
});

test("a start that is given up while the browser asks ends at once, and opens nothing afterwards", async () => {
  const call = fakeInput();
  // Keeps the browser's question open until the test answers it, long after the start was given
  // up.
  const question = { resolve: (_input: AudioInput) => {} };
  const asked = new Promise<AudioInput>((resolve) => (question.resolve = resolve));
  const audio = {
    openMicrophone: vi.fn<() => Promise<AudioInput>>(),
    openComputerSound: vi.fn<() => Promise<AudioInput>>(() => asked),
    now: () => 0,
  };
  const recorder = new LocalRecorder(
    {
      localCapturePrepare: async () => true,
      localCaptureChunk: () => {},
      localCaptureGap: () => {},
      localCaptureState: () => {},
    },
    audio,
    () => {},
  );
  const start = new AbortController();
  const opening = recorder.openInputs({ deviceId: "", withComputerSound: true, signal: start.signal });
  // The question comes after other asynchronous steps, so the test waits for it. Aborting sooner
  // would not test a pending question.
  await expect.poll(() => audio.openComputerSound).toHaveBeenCalled();
  start.abort();
  await expect(opening).rejects.toMatchObject({ name: "AbortError" });
  question.resolve(call);
  // An input that is granted too late must be closed by the recorder, as nobody else holds it.
  await expect.poll(() => call.isOpen).toBe(false);
  expect(audio.openMicrophone).not.toHaveBeenCalled();
});
