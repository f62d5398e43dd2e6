/*
 * Sorts the findings about lore and rules into open, held back and ignored. Findings, ignore
 * lists, entries and the spoiler threshold come from their stores, while the open warnings are
 * passed in by the caller. A change in any of these works out all three lists anew.
 */
import { useMemo } from "react";

import type { FindingIgnore } from "../../../common/review-findings.ts";
import { findingToWarning, ruleContradictionToWarning } from "../../editing/warnings/entry-warnings.ts";
import {
  useLoreReviewFindingsStore,
  useLoreReviewIgnoresStore,
  useRuleContradictionFindingsStore,
  useRuleIntegrityIgnoresStore,
} from "../../editing/warnings/finding-stores.ts";
import type { WorldWarnings } from "../../editing/warnings/use-world-warnings.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { type HubFinding, hubFindings, mayTellSecret } from "./hub-findings.ts";

export interface HubFindings {
  open: readonly HubFinding[];
  ignored: readonly HubFinding[];
  /** Open, but not shown under the spoiler filter. */
  heldBack: readonly HubFinding[];
  /** What is ignored must not flash up before the lists are there. */
  isKnown: boolean;
}

export function useHubFindings({ all }: WorldWarnings): HubFindings {
  const lore = useLoreReviewFindingsStore((state) => state.findings);
  const rule = useRuleContradictionFindingsStore((state) => state.findings);
  const loreIgnores = useLoreReviewIgnoresStore();
  const ruleIgnores = useRuleIntegrityIgnoresStore();
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();

  return useMemo(() => {
    // Warnings for ignored findings are rebuilt here from the stored findings, so that
    // `hubFindings` can treat them just like the open ones.
    const ignoredWarnings = [
      ...among(lore, loreIgnores.ignores).map((one) => findingToWarning(one, entries)),
      ...among(rule, ruleIgnores.ignores).map((one) => ruleContradictionToWarning(one, entries)),
    ];
    const reader = { entries, threshold };
    const isShown = (finding: HubFinding) => !mayTellSecret(finding, reader);
    // Split by one test below, so each open finding lands either in `open` or in `heldBack`.
    // Ignored findings that fail the test are dropped and not counted as held back.
    const open = hubFindings({ lore, rule }, all, reader);
    return {
      open: open.filter(isShown),
      heldBack: open.filter((finding) => !isShown(finding)),
      ignored: hubFindings({ lore, rule }, ignoredWarnings, reader).filter(isShown),
      isKnown: [loreIgnores, ruleIgnores].every(({ token, status }) => token !== null || status === "error"),
    };
  }, [all, entries, lore, rule, loreIgnores, ruleIgnores, threshold]);
}

/**
 * Keeps the order of the findings. An ignore whose finding no longer exists adds nothing.
 */
function among<Finding extends { id: string }>(
  findings: readonly Finding[],
  ignores: readonly FindingIgnore[],
): Finding[] {
  const ignored = new Set(ignores.map(({ finding_id }) => finding_id));
  return findings.filter(({ id }) => ignored.has(id));
}
