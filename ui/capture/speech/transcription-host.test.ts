// @vitest-environment happy-dom
import { expect, test } from "vitest";

import type { CaptureChunkMessage, CaptureResultMessage } from "../../../common/capture/capture-wire.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { DictationError } from "./dictation-error.ts";
import { startTranscriptionHost } from "./transcription-host.ts";

test("a capture whose speech model cannot be loaded says so, once, and goes on", async () => {
  const answers: CaptureResultMessage[] = [];
  // The host hands over its listener when it registers, and keeping it here lets the test send
  // chunks as the core would.
  let hear = (_chunk: CaptureChunkMessage) => {};
  await startTranscriptionHost(
    {
      onSessionCaptureChunk: (listener) => ((hear = listener), () => {}),
      sessionCaptureAttachWorker: async () => ({ ok: true }),
      sessionCaptureResult: (answer) => void answers.push(answer),
    },
    { warmUp: () => {}, transcribe: () => Promise.reject(new DictationError("model-unavailable")) },
  );
  // Two jobs of one capture, each 1600 samples or 0.1 s at 16 kHz. The samples must be loud enough
  // to pass the silence check, or the answer would be "silent" and the transcriber would not be
  // reached.
  for (const jobId of ["j1", "j2"])
    hear({ jobId, sampleRate: 16_000, samples: new Int16Array(1600).fill(9000) });
  await expect.poll(() => answers.length).toBe(2);
  expect(answers).toContainEqual({ jobId: "j2", ok: false, reason: "model-unavailable" });
  // An array here must match in length too, so a second notice for j2 would fail the test.
  expect(useNotificationStore.getState().events).toMatchObject([{ to: "/settings?topic=writing" }]);
});
