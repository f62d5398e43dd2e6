/*
 * Builds a bundle for the chosen filter, writes it to a folder, and saves the same bundle as one
 * text. The bundle that the first hook gives is handed to the other two, and neither writes
 * anything while it is null. The state of a folder export is kept at module level, next to the
 * abort controller that marks a running write, so a run does not hang on one component. The brief
 * keeps its outcome in the component and its instructions in local storage.
 */
import { useCallback, useMemo, useState } from "react";

import type { WorldBriefSaveOutcome } from "../../../common/documents/export-bundle.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { keptState } from "../../store/kept-state.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useLoaded } from "../../store/world-data.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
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
  // Until the register is there, or a large world would be gone through twice.
  const isRead = status === "ready" || status === "error";
  const assets = useAssetManifestStore((manifest) => manifest.assets);
  // A new function only when one of these four changes. Written inline, it would be new at each
  // render and could not be told from a changed request.
  const begin = useCallback(
    () => exportBundleInSteps(entries, threshold, worldFilter, assets),
    [entries, threshold, worldFilter, assets],
  );
  // A register that failed to load counts as read as well, or its failure would hold back the
  // bundle for good.
  return useInSteps(isRead ? begin : null);
}

interface BundleExport {
  destination: string | null;
  engine: EngineChoices;
  isBusy: boolean;
  /** From 0 to 1. */
  done: number;
  result: BundleWritten | null;
  problem: string | null;
}

const useBundleWriting = keptState<BundleExport>({
  destination: null,
  engine: { json: false, csv: false, plain: true, pictures: true },
  isBusy: false,
  done: 0,
  result: null,
  problem: null,
});

/**
 * Set for as long as a write runs. It stands outside the state because it must be seen at once: a
 * second `write` that comes before the next render finds it and returns.
 */
let writing: AbortController | null = null;
// The pictures of the next portion would come from whichever world is open by then.
resetWithWorld(() => {
  writing?.abort();
  writing = null;
});

export function useBundleExport(bundle: Bundle | null) {
  const [state, setState] = useBundleWriting();
  // Merges into the state as it is at that moment. Progress arrives through the closure of an
  // older render, whose own copy of the state may be out of date by then.
  const show = (change: Partial<BundleExport>) => setState((before) => ({ ...before, ...change }));

  return {
    ...state,
    chooseEngine: (change: Partial<EngineChoices>) => show({ engine: { ...state.engine, ...change } }),
    stop: () => writing?.abort(),
    async chooseFolder() {
      try {
        const destination = await bridge().chooseExportFolder();
        // A null answer leaves the folder, the last result and the last problem as they were. A
        // new folder clears both, since they speak of the previous one.
        if (destination !== null) show({ destination, problem: null, result: null });
      } catch (error) {
        show({ problem: messageOf(error) });
      }
    },
    async write() {
      // Taken once at the start, so a folder or format chosen while the run goes on counts only
      // for the next one.
      const { destination, engine } = state;
      if (writing || !bundle) return;
      if (destination === null) return show({ problem: "Choose a destination folder first." });
      // The signal gets its own name because `writing` may be null, or belong to a later run, by
      // the time this one ends.
      const { signal } = (writing = new AbortController());
      show({ isBusy: true, done: 0, result: null, problem: null });
      const run = { name: `The export to ${destination}`, remedy: "Export again to complete the folder." };
      const written = await asLongRun(run, (reach) => {
        const onProgress = (done: number) => {
          reach(done);
          show({ done });
        };
        return writeBundle(destination, bundle, engine, { onProgress, signal });
      }).catch((error: unknown) => ({ refused: messageOf(error) }));
      // Only the run that still owns the controller clears it. After a change of world another run
      // may have put its own there, and without that one it could no longer be stopped.
      if (writing?.signal === signal) writing = null;
      const problem = written.refused ?? null;
      // A thrown error was turned into an object without `destination`, which is how it is told
      // from a real answer. A refusal half-way does have one, but its problem is shown in place of
      // its counts. A stopped run has no problem and is shown as a result.
      show({ isBusy: false, problem, result: "destination" in written && problem === null ? written : null });
      sayIfElsewhere({
        kind: problem === null ? "product" : "problem",
        message: `The export to ${destination} has ended. ${problem ?? "Its page says what was written."}`,
        to: "/export",
      });
    },
  };
}

const USUAL_INSTRUCTIONS =
  "What follows describes a fictional world, one entry after another. Treat it as canon. A name in double square brackets is the id of another entry. When you are asked about something that it does not cover, say so before you invent anything.";

export function useWorldBrief(bundle: Bundle | null) {
  const worldPath = useWorldStore((world) => world.path) ?? "";
  // For each world its own: the instructions may tell of it.
  const key = `halvek.export.brief:${worldPath}`;
  // Whatever is stored and is not a string gives way to the usual instructions. A text that the
  // user emptied is a string, so it stays empty.
  const [instructions, setInstructions] = useState(() => {
    const last = recall(localStorage, key)["instructions"];
    return typeof last === "string" ? last : USUAL_INSTRUCTIONS;
  });
  const [outcome, setOutcome] = useState<WorldBriefSaveOutcome | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  // Takes the last part that is not empty, with either slash: `/worlds/north/` splits into an
  // empty part, `worlds`, `north` and an empty part, and gives `north`. An empty path gives
  // `world`.
  const worldFolderName = worldPath.split(/[/\\]/).findLast((part) => part !== "") ?? "world";
  // Without the instructions, so that typing them does not go through the whole world at each key.
  const blocks = useInSteps(useMemo(() => bundle && (() => briefBlocksInSteps(bundle)), [bundle]));
  // Rounded apart from the instructions, so the sum may differ a little from that of the saved
  // text: 10 bytes give 3 and 5 bytes give 2, together 5, where 15 bytes at once give 4. The
  // separators are not counted either.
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
        // Cleared first, so that a save that fails does not leave the outcome of an earlier one on
        // show.
        setOutcome(null);
        if (!bundle || !blocks) return;
        // With `bundle` and `blocks` given, neither is built again, and the entries, threshold and
        // filter passed along are not used.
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
