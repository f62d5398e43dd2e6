import { useCallback, useEffect, useMemo, useRef, useState } from "react";

import type { WorldBriefSaveOutcome } from "../../../common/documents/export-bundle.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { recall, remember } from "../remembered.ts";
import { exportBundleInSteps, type Bundle } from "./build-bundle.ts";
import type { EngineChoices } from "./engine-files.ts";
import { briefBlocksInSteps, buildContextExport, estimateTokens } from "./world-brief.ts";
import { writeBundle, type BundleWritten } from "./write-bundle.ts";

export interface ExportFilter {
  threshold: SpoilerThreshold;
  worldFilter: string;
}

/** Null while it is being put together. */
export function useBundle({ threshold, worldFilter }: ExportFilter): Bundle | null {
  const entries = useWorldStore((world) => world.entries);
  const status = useLoaded(useAssetManifestStore);
  // Until the register is there, or a large world would be gone through twice. It stays while it is read again.
  const [isRead, setRead] = useState(false);
  if (!isRead && (status === "ready" || status === "error")) setRead(true);
  const assets = useAssetManifestStore((manifest) => manifest.assets);
  const begin = useCallback(
    () => exportBundleInSteps(entries, threshold, worldFilter, assets),
    [entries, threshold, worldFilter, assets],
  );
  return useInSteps(isRead ? begin : null);
}

export function useBundleExport(bundle: Bundle | null) {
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
      if (writing.current || !bundle) return;
      if (destination === null) return setProblem("Choose a destination folder first.");
      writing.current = new AbortController();
      const { signal } = writing.current;
      setResult(null);
      setDone(0);
      await attempt(async () => {
        const run = {
          name: `The export to ${destination}`,
          remedy: "Export again to complete the folder.",
        };
        const written = await asLongRun(run, (reach) => {
          const onProgress = (part: number) => {
            reach(part);
            setDone(part);
          };
          return writeBundle(destination, bundle, engine, { onProgress, signal });
        });
        if (written.refused === undefined) setResult(written);
        else setProblem(written.refused);
      });
      writing.current = null;
    },
  };
}

const USUAL_INSTRUCTIONS =
  "What follows describes a fictional world, one entry after another. Treat it as canon. A name in double square brackets is the id of another entry. When you are asked about something that it does not cover, say so before you invent anything.";

export function useWorldBrief(bundle: Bundle | null) {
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
  // Without the instructions, so that typing them does not go through the whole world at each key.
  const blocks = useInSteps(useMemo(() => bundle && (() => briefBlocksInSteps(bundle)), [bundle]));
  const tokens = useMemo(() => estimateTokens(blocks?.map(({ text }) => text) ?? []), [blocks]);

  return {
    instructions,
    /** Null until the world has been read. */
    estimatedTokens: blocks && tokens + estimateTokens([instructions]),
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
        if (!bundle || !blocks) return;
        const { content, filename } = buildContextExport({
          ...bundle.manifest,
          entries: bundle.includedEntries,
          bundle,
          blocks,
          wrapperInstructions: instructions,
          worldFolderName,
        });
        setOutcome(await bridge().contextBundleSaveAs({ content, defaultFilename: filename }));
      }, "The brief was not saved."),
  };
}
