/*
 * Runs the analysis of one transcript for a screen, reports its progress and lets it be stopped
 * early. Each start makes a new stopper, whose signal and leaving go to analyseTranscript, and the
 * outcome then replaces the progress. Stopping only asks: the state stays "running" until the
 * analysis returns. Unmounting calls leave on the latest stopper.
 */
import { useEffect, useRef, useState } from "react";

import type { SessionTranscript } from "../../../common/capture/transcript.ts";
import { createReadingStopper, type ReadingStopper } from "../../ai/extraction/stop-reading.tsx";
import { useImportWorld } from "../../ai/import-review/import-world.ts";
import { useLeaveQuestion } from "../../ai/import-review/use-leave-question.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { type AnalysisOutcome, analyseTranscript } from "./transcript-analysis.ts";

type Analysis =
  | { kind: "idle" }
  | { kind: "running"; done: number; total: number; isStopping: boolean }
  | { kind: "over"; outcome: AnalysisOutcome };

/** When the screen goes, so does the analysis and all that it found. */
export function useTranscriptAnalysis(transcript: SessionTranscript) {
  const { isReady, candidateTypes } = useImportWorld();
  const [analysis, setAnalysis] = useState<Analysis>({ kind: "idle" });
  // Kept in a ref so that stop and the unmount cleanup reach the current run without a new render.
  const stopper = useRef<ReadingStopper>(null);
  useEffect(() => () => stopper.current?.leave(), []);
  useLeaveQuestion(
    analysis.kind === "running",
    "The transcript is still being analysed. If you leave, what was found so far is gone.",
  );

  // Changes apply only during a run, so a late progress report cannot replace an outcome.
  const whileRunning = (change: Partial<Analysis & { kind: "running" }>) =>
    setAnalysis((now) => (now.kind === "running" ? { ...now, ...change } : now));

  async function start(): Promise<void> {
    const { signal, leaving } = (stopper.current = createReadingStopper());
    setAnalysis({ kind: "running", done: 0, total: 0, isStopping: false });
    const outcome = await analyseTranscript(
      transcript,
      candidateTypes,
      (request) => bridge().sessionAnalysisPropose(request),
      {
        signal,
        leaving,
        onProgress: ({ completedChunks, totalChunks }) =>
          whileRunning({ done: completedChunks, total: totalChunks }),
      },
    );
    setAnalysis({ kind: "over", outcome });
  }

  function stop(): void {
    if (analysis.kind !== "running") return;
    // With 4 of 5 done, 4 + 1 >= 5 passes true: nothing is left after the passage under way. With
    // 3 done it passes false.
    const { done, total } = analysis;
    // The total is known once a passage was read.
    stopper.current?.stop(total > 0 && done + 1 >= total);
    whileRunning({ isStopping: true });
  }
  return { analysis, isReady, start: () => void start(), stop };
}
