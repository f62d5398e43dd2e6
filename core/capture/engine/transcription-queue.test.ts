/*
 * Runs the real queue against the real remote worker, on fake timers and with a transport that
 * only notes job ids. A job therefore stays open until a test delivers an answer, detaches the
 * worker or lets the time run out. Captures from one host share the worker but have their own
 * queue and results.
 */
import { expect, onTestFinished, test, vi } from "vitest";

import { RemoteTranscriptionWorker } from "./remote-transcription-worker.ts";
import { TranscriptionQueue } from "./transcription-queue.ts";

function host() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const worker = new RemoteTranscriptionWorker();
  const jobIds: string[] = [];
  worker.attach({ send: ({ jobId }) => jobIds.push(jobId) > 0 });
  function capture() {
    const written: string[] = [];
    const queue = new TranscriptionQueue({
      worker,
      nowMs: () => 0,
      onText: ({ seq }, text) => written.push(`${seq} ${text}`),
      onGap: ({ seq }, reason) => written.push(`${seq} ${reason}`),
      onChange: () => undefined,
    });
    const times = { startedAtMs: 0, endedAtMs: 28_000, sampleRate: 16_000, samples: new Int16Array(448_000) };
    const push = (seq: number) =>
      queue.push({
        captureId: "c",
        userId: "1",
        seq,
        ...times,
        localMicrophone: false,
        cutAtMaxLength: true,
      });
    return { queue, written, push };
  }
  return { worker, jobIds, capture };
}

test("a computer that cannot keep up drops the oldest audio, and each loss is named", async () => {
  const { worker, capture } = host();
  const { queue, written, push } = capture();
  [1, 2, 3, 4, 5, 6].forEach(push);
  // Chunk 1 is in flight and no longer counts as queued. Chunks 2 to 6 would be 140 s, so 2 was
  // dropped and four of 28 s remain.
  expect(queue.stats).toMatchObject({ inFlight: 1, queuedAudioMs: 112_000 });
  await vi.advanceTimersByTimeAsync(90_000);
  expect(written).toEqual(["2 backlog", "1 transcription-failed"]);
  worker.detach();
  await queue.drain();
  expect(written.slice(2)).toEqual([3, 4, 5, 6].map((seq) => `${seq} transcription-failed`));
});

test("the late words of an abandoned capture never reach the next one", async () => {
  const { worker, jobIds, capture } = host();
  const [first, second] = [capture(), capture()];
  first.push(1);
  // The worker still has this job pending, so its answer settles there, but the queue no longer
  // knows the job and ignores it.
  first.queue.abort();
  second.push(1);
  worker.deliver({ jobId: jobIds[0], ok: true, text: "the last meeting" });
  // A malformed answer leaves the job pending, so the next delivery can still settle it.
  expect(worker.deliver({ jobId: jobIds[1], ok: "true", text: "malformed" })).toBe(false);
  worker.deliver({ jobId: jobIds[1], ok: true, text: "this one" });
  await second.queue.drain();
  expect([first.written, second.written]).toEqual([[], ["1 this one"]]);
});
