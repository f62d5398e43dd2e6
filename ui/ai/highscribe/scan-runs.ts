/**
 * Highscribe's two runs. Each scans one target at a time and stores all it has found after every one, so a run that is
 * stopped keeps what it reached. A run goes on while the person is on another screen.
 */
import { create } from "zustand";

import type { ScanError, ScanResult } from "../../../common/ai/review-scans.ts";
import { counted } from "../../../common/display-words.ts";
import type { LoreReviewFinding, RuleContradictionFinding } from "../../../common/review-findings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import {
  useLoreReviewFindingsStore,
  useRuleContradictionFindingsStore,
} from "../../editing/warnings/finding-stores.ts";
import { markWorld } from "../../services/newest-question.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import type { WorldDataState } from "../../store/world-data.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { noteRuleChecks } from "./rule-check-times.ts";

export interface ReadingTarget {
  entryId: string;
  entryName: string;
}

export interface RuleCheckPair extends ReadingTarget {
  ruleId: string;
  ruleName: string;
}

export type ScanProgress =
  | { state: "idle" }
  | { state: "scanning"; current: number; total: number; currentEntryName: string; scanId: string };

export interface ScanFailure {
  label: string;
  kind: string;
  message: string;
}

export interface ScanFailureRecord<Target> {
  failures: ScanFailure[];
  /** Those that failed, so that a later run can be given exactly these. */
  targets: Target[];
  total: number;
}

export interface ScanRun<Target> {
  progress: ScanProgress;
  isStopping: boolean;
  /** Null when the last run had no failure. */
  failed: ScanFailureRecord<Target> | null;
  /** Once something has been read, the findings of earlier runs go, unless it is told to add to them. */
  run: (targets: readonly Target[], options?: { keepFindings: boolean }) => Promise<void>;
  /** The target that is being scanned is finished first. */
  stop: () => void;
}

interface RunParts<Target, Finding> {
  tab: "reading" | "laws";
  noun: "scan" | "check";
  findings: () => WorldDataState & {
    findings: readonly Finding[];
    last_scan_at: string | null;
    replaceFromScan(scanId: string, findings: readonly Finding[]): Promise<void>;
  };
  /** Under the ids that the target has. */
  isThere: (target: Target) => boolean;
  scan: (target: Target) => Promise<ScanResult<Finding>>;
  labelOf: (target: Target) => string;
  /** Begins the run's lines in the log. */
  logTag: string;
  logNameOf: (target: Target) => string;
  afterRun?: (scanned: readonly Target[], scanId: string, worldFolder: string) => void;
}

const NOT_THERE: ScanError = {
  kind: "load-failed",
  message: "Hidden, removed or given another file name in the meantime. Choose again what to check.",
};

const IDLE = { progress: { state: "idle" }, isStopping: false } as const;

function createScanRun<Target extends ReadingTarget, Finding>(parts: RunParts<Target, Finding>) {
  /** The core finds nothing to say about an entry that it does not find, and a new file name leaves findings behind. */
  async function scanIfThere(target: Target): Promise<Pick<ScanResult<Finding>, "findings" | "error">> {
    const answer = parts.isThere(target) ? await parts.scan(target) : null;
    return answer && parts.isThere(target) ? answer : { findings: [], error: NOT_THERE };
  }

  const store = create<ScanRun<Target>>()((set, get) => ({
    ...IDLE,
    failed: null,
    stop: () => set({ isStopping: get().progress.state === "scanning" }),

    async run(targets, { keepFindings } = { keepFindings: false }) {
      const [first] = targets;
      if (get().progress.state === "scanning" || !first) return;
      const scanId = new Date().toISOString();
      const total = targets.length;
      const show = (current: number, { entryName: currentEntryName }: Target) =>
        set({ progress: { state: "scanning", current, total, currentEntryName, scanId } });
      set({ isStopping: false, failed: null });
      show(0, first);

      // Findings are written to whichever world is open, so every step looks whether that is still this one.
      const isSameWorld = markWorld();
      const folder = useWorldStore.getState().path;

      try {
        const stored = storedFindings(parts);
        const found = keepFindings ? await stored : await stored.catch(() => []);
        if (!isSameWorld()) return;
        // Nothing is read whose findings could not be kept.
        await parts.findings().replaceFromScan(parts.findings().last_scan_at ?? scanId, found);
      } catch (error) {
        console.warn(`${parts.logTag} replaceFromScan(clear) failed:`, error);
        if (!isSameWorld()) return;
        const message = `Tavro could not prepare the results file, so the ${parts.noun} did not start (${messageOf(error)}).`;
        const failures = targets.map((target) => ({
          label: parts.labelOf(target),
          kind: "load-failed",
          message,
        }));
        set({ ...IDLE, failed: { failures, targets: [...targets], total } });
        return;
      }

      const failed: ScanFailureRecord<Target> = { failures: [], targets: [], total };
      const scanned: Target[] = [];
      let keepsStored = keepFindings;
      for (const [current, target] of targets.entries()) {
        if (!isSameWorld()) return;
        if (get().isStopping) break;
        show(current, target);
        let failure: Omit<ScanFailure, "label"> | undefined;
        try {
          const answer = await scanIfThere(target);
          if (!isSameWorld()) return;
          if (!answer.error || answer.findings.length > 0) {
            // To those that are stored, since an entry of theirs may have been given another file name meanwhile.
            const found = [...(keepsStored ? parts.findings().findings : []), ...answer.findings];
            await parts.findings().replaceFromScan(scanId, found);
            keepsStored = true;
          }
          failure = answer.error;
        } catch (error) {
          console.warn(`${parts.logTag} scan failed for ${parts.logNameOf(target)}:`, error);
          failure = { kind: "unknown", message: messageOf(error) };
        }
        if (failure)
          failed.failures.push({
            label: parts.labelOf(target),
            kind: failure.kind,
            message: failure.message,
          });
        (failure ? failed.targets : scanned).push(target);
      }

      if (!isSameWorld()) return;
      if (folder !== null) parts.afterRun?.(scanned, scanId, folder);
      set({ ...IDLE, failed: failed.failures.length > 0 ? failed : null });
      tellOfEnd(parts.tab, scanned.length, total, parts.findings().findings.length);
    },
  }));
  resetWithWorld(() => store.setState({ ...IDLE, failed: null }));
  return store;
}

function isShown(id: string, type?: string): boolean {
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const rows = entryIndexOf(useWorldStore.getState().entries).byId.get(id) ?? [];
  return rows.some((row) => row.type === (type ?? row.type) && !isEntryHidden(row, spoilerThreshold));
}

/** Findings that could not be read must not be replaced by a list that lacks them. */
async function storedFindings<Finding>({
  findings,
}: Pick<RunParts<never, Finding>, "findings">): Promise<readonly Finding[]> {
  await findings().load();
  const { status, error, findings: stored } = findings();
  if (status === "error") throw new Error(error ?? "the findings could not be read");
  return stored;
}

function tellOfEnd(tab: string, scanned: number, total: number, found: number): void {
  sayIfElsewhere({
    kind: scanned === total ? "product" : "problem",
    message: `Highscribe has made ${scanned} of ${counted(total, "check")} and has ${counted(found, "finding")}.`,
    to: `/highscribe?tab=${tab}`,
  });
}

export const useReadingRun = createScanRun<ReadingTarget, LoreReviewFinding>({
  tab: "reading",
  noun: "scan",
  findings: useLoreReviewFindingsStore.getState,
  isThere: ({ entryId }) => isShown(entryId),
  scan: ({ entryId }) => bridge().loreReviewScanEntry({ entry_id: entryId }),
  labelOf: ({ entryName }) => entryName,
  logTag: "[devadidov] /highscribe:",
  logNameOf: ({ entryId }) => entryId,
});

export const useLawsRun = createScanRun<RuleCheckPair, RuleContradictionFinding>({
  tab: "laws",
  noun: "check",
  findings: useRuleContradictionFindingsStore.getState,
  isThere: ({ ruleId, entryId }) => isShown(ruleId, "rule") && isShown(entryId),
  scan: ({ ruleId, entryId }) => bridge().ruleContradictionScanPair({ rule_id: ruleId, entry_id: entryId }),
  labelOf: ({ ruleName, entryName }) => `${entryName} against ${ruleName}`,
  logTag: "[devadidov] /highscribe: rules",
  logNameOf: ({ ruleId, entryId }) => `${ruleId} x ${entryId}`,
  afterRun: (scanned, scanId, folder) =>
    noteRuleChecks(
      folder,
      scanned.map(({ ruleId }) => ruleId),
      scanId,
    ),
});
