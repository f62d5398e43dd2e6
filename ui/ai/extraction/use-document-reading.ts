import { useEffect, useRef, useState } from "react";

import type { CandidateType } from "../../../common/ai/proposals/extraction.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { type ConsolidatedEntity, consolidateDiscoveries } from "./consolidation.ts";
import { type ExtractionRun, runDocumentExtraction } from "./extraction-run.ts";
import { planPassages } from "./passage-planner.ts";
import { createReadingStopper, type ReadingStopper } from "./stop-reading.tsx";

export type DocumentReadingState =
  | { kind: "reading"; reached: number; total: number; isStopping: boolean }
  | { kind: "read"; reached: number; run: ExtractionRun; entities: ConsolidatedEntity[] };

/** Reads the text once, from when the screen appears. When the screen goes, so does the reading and all it found. */
export function useDocumentReading(text: string, candidateTypes: readonly CandidateType[]) {
  // A type that is edited meanwhile must not start the reading anew.
  const [types] = useState(candidateTypes);
  const [total] = useState(() => planPassages(text).chunks.length);
  const [state, setState] = useState<DocumentReadingState>({
    kind: "reading",
    reached: 0,
    total,
    isStopping: false,
  });
  const stopping = useRef<ReadingStopper>(null);

  useEffect(() => {
    const stopper = (stopping.current = createReadingStopper());
    const read = () =>
      runDocumentExtraction(
        text,
        types,
        { extract: (request) => bridge().extractionPropose(request) },
        {
          ...stopper,
          onProgress: ({ completedChunks }) => setState((now) => ({ ...now, reached: completedChunks })),
        },
      );
    // A moment later, so that an effect which is undone at once has asked nothing.
    void Promise.resolve()
      .then(read)
      .then((run) => {
        if (stopping.current !== stopper) return;
        setState(({ reached }) => ({
          kind: "read",
          reached,
          run,
          entities: consolidateDiscoveries(run.discoveries),
        }));
      });
    return () => {
      stopper.leave();
      stopping.current = null;
    };
  }, [text, types]);

  function stop(): void {
    stopping.current?.stop(state.reached + 1 >= total);
    setState((now) => (now.kind === "reading" ? { ...now, isStopping: true } : now));
  }
  return { state, stop };
}
