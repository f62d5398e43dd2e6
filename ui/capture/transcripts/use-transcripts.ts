/*
 * Reads the list of transcripts, or one transcript, from the core and keeps the result as loading,
 * failed or ready. Both hooks ask again when their inputs, the capture status or the caller's
 * counter change. Until the new answer lands, the old reading stays, so a refresh does not flash
 * back to loading.
 */
import { useEffect, useState } from "react";

import type { CaptureProduct } from "../../../common/capture/capture-wire.ts";
import type { SessionTranscript, TranscriptSummary } from "../../../common/capture/transcript.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useCaptureStatus } from "../capture-stores.ts";
import { TRANSCRIPT_FAILURES } from "./speaker-changes.ts";

type Reading<Value> =
  | { kind: "loading" }
  | { kind: "failed"; message: string }
  | { kind: "ready"; value: Value };

/** The list reads every transcript of the world, so it is asked for when a capture begins or ends, not for each line. */
export function useTranscriptList(
  product: CaptureProduct,
  contextId: string,
  changes: number,
): Reading<TranscriptSummary[]> {
  const [list, setList] = useState<Reading<TranscriptSummary[]>>({ kind: "loading" });
  // Only the state is selected, so a growing line count does not cause the whole list to be read
  // again.
  const state = useCaptureStatus(({ status }) => status.state);
  useEffect(() => {
    let isWanted = true;
    bridge()
      .sessionCaptureList()
      .then(
        // The core answers for its own context, which need not be this screen's.
        (rows) =>
          isWanted &&
          setList({
            kind: "ready",
            value: rows.filter((row) => row.product === product && row.contextId === contextId),
          }),
        () =>
          isWanted &&
          setList({ kind: "failed", message: "The folder of this world’s transcripts can’t be read." }),
      );
    // An answer that arrives after the inputs have changed, or after the screen is gone, is
    // ignored.
    return () => void (isWanted = false);
  }, [product, contextId, state, changes]);
  return list;
}

/** Follows a transcript that is being recorded. */
export function useTranscript(captureId: string, changes: number): Reading<SessionTranscript> {
  const [reading, setReading] = useState<Reading<SessionTranscript>>({ kind: "loading" });
  // A string compares by value, so the transcript is read again only when one of its three parts
  // changes, as from "recording 12 1" to "recording 13 1". For a capture other than the current
  // one it stays empty, and the progress of the current one causes no reading.
  const growth = useCaptureStatus(({ status }) =>
    status.captureId === captureId ? `${status.state} ${status.segmentCount} ${status.gapCount}` : "",
  );
  useEffect(() => {
    let isWanted = true;
    void bridge()
      .sessionCaptureOpen(captureId)
      .catch(() => ({ ok: false, reason: "unreachable" }) as const)
      .then((answer) => {
        // During a recording, a slow answer for 12 lines could otherwise replace the one for 13.
        if (!isWanted) return;
        setReading(
          answer.ok
            ? { kind: "ready", value: answer.transcript }
            : { kind: "failed", message: TRANSCRIPT_FAILURES[answer.reason] },
        );
      });
    return () => void (isWanted = false);
  }, [captureId, growth, changes]);
  return reading;
}
