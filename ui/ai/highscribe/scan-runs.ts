/**
 * Highscribe's two runs. Each scans one target at a time, and then puts what it has found in the place of what was known of
 * that target. So a run that is stopped, or cut short, keeps what it reached, and all else stays as it was. A run goes on
 * while the person is on another screen.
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
import { ruleTargetIds } from "../../editing/warnings/rule-integrity.ts";
import { asLongRun, type Reach } from "../../services/long-runs.ts";
import { markWorld } from "../../services/newest-question.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { hidesQuote, quotes } from "../../store/rules/holds-secret.ts";
import { isEntryHidden, type Reader } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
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
  run: (targets: readonly Target[]) => Promise<void>;
  /** The target that is being scanned is finished first. */
  stop: () => void;
}

interface RunParts<Target, Finding> {
  tab: "reading" | "laws";
  noun: "scan" | "check";
  /** Begins a sentence. */
  name: string;
  findings: () => WorldDataState & {
    findings: readonly Finding[];
    last_scan_at: string | null;
    replaceFromScan(scanId: string, findings: readonly Finding[]): Promise<void>;
  };
  /** Under the ids that the target has. */
  isThere: (target: Target) => boolean;
  scan: (target: Target) => Promise<ScanResult<Finding>>;
  isFoundIn: (finding: Finding, target: Target) => boolean;
  /** False once the world no longer has what it was found in. */
  isOfWorld: (finding: Finding) => boolean;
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

type AnyFinding = LoreReviewFinding | RuleContradictionFinding;

function createScanRun<Target extends ReadingTarget, Finding extends AnyFinding>(
  parts: RunParts<Target, Finding>,
) {
  /** The core finds nothing to say about an entry that it does not find, and a new file name leaves findings behind. */
  async function scanIfThere(target: Target): Promise<Pick<ScanResult<Finding>, "findings" | "error">> {
    const answer = parts.isThere(target) ? await parts.scan(target) : null;
    return answer && parts.isThere(target) ? answer : { findings: [], error: NOT_THERE };
  }

  const store = create<ScanRun<Target>>()((set, get) => ({
    ...IDLE,
    failed: null,
    stop: () => set({ isStopping: get().progress.state === "scanning" }),

    async run(targets) {
      const [first] = targets;
      if (get().progress.state === "scanning" || !first) return;
      const remedy = "What it has found so far stays. Start it again for the rest.";
      await asLongRun({ name: parts.name, remedy }, (reach) => scanAll(targets, first, reach));
    },
  }));
  const { getState: get, setState: set } = store;

  async function scanAll(targets: readonly Target[], first: Target, reach: Reach): Promise<void> {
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
      const stored = await storedFindings(parts);
      if (!isSameWorld()) return;
      // Nothing is read whose findings could not be kept.
      await parts
        .findings()
        .replaceFromScan(parts.findings().last_scan_at ?? scanId, stored.filter(parts.isOfWorld));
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
    for (const [current, target] of targets.entries()) {
      if (!isSameWorld()) return;
      if (get().isStopping) break;
      show(current, target);
      reach(current, total);
      let failure: Omit<ScanFailure, "label"> | undefined;
      try {
        const answer = await scanIfThere(target);
        if (!isSameWorld()) return;
        if (!answer.error) {
          const reader = currentReader();
          const row = findEntryById(reader.entries, target.entryId)!;
          const found = answer.findings.map((one) => ({ ...one, is_quote: quotes(row, one.evidence) }));
          // What the filter hides was not read again. The list is taken as it is now, for an entry of it may have been
          // given another file name meanwhile.
          const isOld = (one: Finding) =>
            parts.isFoundIn(one, target) && !hidesQuote(row, one.evidence, reader);
          const others = parts.findings().findings.filter((one) => !isOld(one));
          await parts.findings().replaceFromScan(scanId, [...others, ...found]);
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
  }

  resetWithWorld(() => store.setState({ ...IDLE, failed: null }));
  return store;
}

const currentReader = (): Reader => ({
  entries: useWorldStore.getState().entries,
  threshold: useSettingsStore.getState().view.spoilerThreshold,
});

function isShown(id: string, type?: string): boolean {
  const { entries, threshold } = currentReader();
  const rows = entryIndexOf(entries).byId.get(id) ?? [];
  return rows.some((row) => row.type === (type ?? row.type) && !isEntryHidden(row, threshold));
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
  name: "Highscribe’s reading",
  findings: useLoreReviewFindingsStore.getState,
  isThere: ({ entryId }) => isShown(entryId),
  scan: ({ entryId }) => bridge().loreReviewScanEntry({ entry_id: entryId }),
  isFoundIn: ({ entry_id }, { entryId }) => entry_id === entryId,
  isOfWorld: ({ entry_id }) => entryIndexOf(useWorldStore.getState().entries).byId.has(entry_id),
  labelOf: ({ entryName }) => entryName,
  logTag: "[devadidov] /highscribe:",
  logNameOf: ({ entryId }) => entryId,
});

export const useLawsRun = createScanRun<RuleCheckPair, RuleContradictionFinding>({
  tab: "laws",
  noun: "check",
  name: "Highscribe’s check of the laws",
  findings: useRuleContradictionFindingsStore.getState,
  isThere: ({ ruleId, entryId }) => isShown(ruleId, "rule") && isShown(entryId),
  scan: ({ ruleId, entryId }) => bridge().ruleContradictionScanPair({ rule_id: ruleId, entry_id: entryId }),
  isFoundIn: ({ rule_id, entry_id }, { ruleId, entryId }) => rule_id === ruleId && entry_id === entryId,
  isOfWorld({ rule_id, entry_id }) {
    const { entries } = useWorldStore.getState();
    const rule = findEntryById(entries, rule_id, "rule");
    return (
      rule !== undefined &&
      ruleTargetIds(rule, entries, useSchemasStore.getState().schemas).includes(entry_id)
    );
  },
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
