/** What one scan of Highscribe answers. */
import { BUILT_IN_TYPE_FOLDERS } from "../entries.ts";
import type { LoreReviewFinding, RuleContradictionFinding } from "../review-findings.ts";
import type { AiErrorKind, UsageStats } from "./ai-call.ts";

/** The scans read the rules too, which the assistant does not. Neither reads the types that a person made. */
export const SCANNED_FOLDERS: Readonly<Record<string, string>> = { ...BUILT_IN_TYPE_FOLDERS, rules: "rule" };

export interface ScanError {
  kind: AiErrorKind | "load-failed";
  message: string;
}

export interface ScanResult<Finding> {
  findings: Finding[];
  /** Summed over the calls of this scan. */
  usage: UsageStats;
  /** Of the last call that succeeded; empty when none did. */
  model: string;
  error?: ScanError;
}

export type LoreReviewScanResult = ScanResult<LoreReviewFinding>;
export type RuleContradictionScanResult = ScanResult<RuleContradictionFinding>;
