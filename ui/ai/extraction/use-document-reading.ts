import { useEffect, useRef, useState } from "react";

import type { CandidateType } from "../../../common/ai/proposals/extraction.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { type ConsolidatedEntity, consolidateDiscoveries } from "./consolidation.ts";
import { type ExtractionRun, runDocumentExtraction } from "./extraction-run.ts";
import { planPassages } from "./passage-planner.ts";

export type DocumentReadingState =
  | { kind: "reading"; reached: number; total: number; isStopping: boolean }
  | { kind: "read"; reached: number; run: ExtractionRun; entities: ConsolidatedEntity[] };

/** Reads the text once, from when the screen appears. When the screen goes, so does the reading and all it found. */
export function useDocumentReading(text: string, candidateTypes: readonly CandidateType[]) {
  // A type that is edited meanwhile must not start the reading anew.
  const [types] = useState(candidateTypes);
  const [state, setState] = useState<DocumentReadingState>(() => ({
    kind: "reading",
    reached: 0,
    total: planPassages(text).chunks.length,
    isStopping: false,
  }));
  const stopping = useRef<AbortController>(null);

  useEffect(() => {
    const stopper = (stopping.current = new AbortController());
    const read = () =>
      runDocumentExtraction(
        text,
        types,
        { extract: (request) => bridge().extractionPropose(request) },
        {
          signal: stopper.signal,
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
      stopper.abort();
      stopping.current = null;
    };
  }, [text, types]);

  function stop(): void {
    stopping.current?.abort();
    setState((now) => (now.kind === "reading" ? { ...now, isStopping: true } : now));
  }
  return { state, stop };
}
