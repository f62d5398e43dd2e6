import { useDeferredValue, useEffect, useMemo, useRef, useState } from "react";

import type { WorldBriefSaveOutcome } from "../../../common/documents/export-bundle.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { recall, remember } from "../remembered.ts";
import type { Bundle } from "./build-bundle.ts";
import type { EngineChoices } from "./engine-files.ts";
import { buildContextExport } from "./world-brief.ts";
import { writeBundle, type BundleWritten } from "./write-bundle.ts";

export interface ExportFilter {
  threshold: SpoilerThreshold;
  worldFilter: string;
}

export function useBundleExport(bundle: Bundle) {
  const [destination, setDestination] = useState<string | null>(null);
  const [engine, setEngine] = useState<EngineChoices>({
    json: false,
    csv: false,
    plain: true,
    pictures: true,
  });
  const [done, setDone] = useState(0);
  const [result, setResult] = useState<BundleWritten | null>(null);
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  const writing = useRef<AbortController | null>(null);
  // The pictures of the next portion would come from whichever world is open by then.
  useEffect(() => () => writing.current?.abort(), []);

  return {
    destination,
    engine,
    done,
    result,
    isBusy,
    problem,
    chooseEngine: (change: Partial<EngineChoices>) => setEngine({ ...engine, ...change }),
    stop: () => writing.current?.abort(),
    async chooseFolder() {
      try {
        const chosen = await bridge().chooseExportFolder();
        if (chosen === null) return;
        setDestination(chosen);
        setProblem(null);
        setResult(null);
      } catch (error) {
        setProblem(messageOf(error));
      }
    },
    async write() {
      if (writing.current) return;
      if (destination === null) return setProblem("Choose a destination folder first.");
      writing.current = new AbortController();
      const { signal } = writing.current;
      setResult(null);
      setDone(0);
      await attempt(async () => {
        const written = await writeBundle(destination, bundle, engine, { onProgress: setDone, signal });
        if (written.refused === undefined) setResult(written);
        else setProblem(written.refused);
      });
      writing.current = null;
    },
  };
}

const USUAL_INSTRUCTIONS =
  "What follows describes a fictional world, one entry after another. Treat it as canon. A name in double square brackets is the id of another entry. When you are asked about something that it does not cover, say so before you invent anything.";

export function useWorldBrief(filter: ExportFilter) {
  const entries = useWorldStore((world) => world.entries);
  const worldPath = useWorldStore((world) => world.path) ?? "";
  // For each world its own: the instructions may tell of it.
  const key = `halvek.export.brief:${worldPath}`;
  const [instructions, setInstructions] = useState(() => {
    const last = recall(localStorage, key)["instructions"];
    return typeof last === "string" ? last : USUAL_INSTRUCTIONS;
  });
  const [outcome, setOutcome] = useState<WorldBriefSaveOutcome | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  const worldFolderName = worldPath.split(/[/\\]/).findLast((part) => part !== "") ?? "world";
  const request = useMemo(
    () => ({ entries, ...filter, worldFolderName }),
    [entries, filter, worldFolderName],
  );
  // Without the instructions, so that typing them does not go through the whole world at each key.
  const shownRequest = useDeferredValue(request);
  const world = useMemo(
    () => buildContextExport({ ...shownRequest, wrapperInstructions: "" }),
    [shownRequest],
  );
  const wrapper = buildContextExport({ ...request, entries: [], wrapperInstructions: instructions });

  return {
    instructions,
    estimatedTokens: world.estimatedTokens + wrapper.estimatedTokens,
    outcome,
    isBusy,
    problem,
    changeInstructions(this: void, text: string) {
      setInstructions(text);
      remember(localStorage, key, { instructions: text });
    },
    save: () =>
      attempt(async () => {
        setOutcome(null);
        const { content, filename } = buildContextExport({ ...request, wrapperInstructions: instructions });
        setOutcome(await bridge().contextBundleSaveAs({ content, defaultFilename: filename }));
      }, "The brief was not saved."),
  };
}
