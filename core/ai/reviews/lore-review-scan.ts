/** Checks one entry's prose against its own fields and against the entries it links to. */
import type { LoreReviewScanResult } from "../../../common/ai/review-scans.ts";
import type { LoreReviewFinding } from "../../../common/review-findings.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { entryMeantBy } from "../lore/retrieval-entry.ts";
import { pickCrossReferences } from "./cross-references.ts";
import { computeFindingId, parseLoreReviewResponse } from "./lore-review-answer.ts";
import {
  composeLoreReviewSystemPrompt,
  LORE_REVIEW_RETRY_USER_MESSAGE,
  LORE_REVIEW_USER_MESSAGE,
} from "./lore-review-prompt.ts";
import { runScan, type ScanOptions } from "./scan-procedure.ts";
import { runStubScan } from "./scan-stub.ts";

/**
 * `root` serves the default loader and the stub. A caller that passes `loadEntries` gets a scan
 * that does not touch the disk through it, as the tests do with an empty root.
 */
export function runLoreReviewScan(
  root: string,
  entryId: string,
  options: ScanOptions = {},
): Promise<LoreReviewScanResult> {
  // Returns before runScan, so `options` has no effect on a stubbed scan: nothing is sent, and the
  // entry is read from its file whatever the threshold.
  if (testSwitchOn("DEVADIDOV_LORE_REVIEW_STUB")) {
    return runStubScan(root, entryId, {
      lastFolder: "documents",
      phrase: "lore drift",
      finding: (evidence, now) => stubFinding(entryId, evidence, now),
    });
  }
  return runScan(
    root,
    {
      operation: "lore-review",
      subject: entryId,
      systemPrompt(world) {
        // Null for an entry that is not in the world makes runScan end with no findings and no
        // error, before a call is made. The neighbours are picked from the same loaded `world`.
        const target = entryMeantBy(entryId, world);
        return target ? composeLoreReviewSystemPrompt(target, pickCrossReferences(target, world)) : null;
      },
      userMessage: LORE_REVIEW_USER_MESSAGE,
      retryMessage: LORE_REVIEW_RETRY_USER_MESSAGE,
      parse: (answer, scanId) => parseLoreReviewResponse(answer, entryId, scanId),
    },
    options,
  );
}

/**
 * The id is built as for a real finding, so an unchanged body gives the same id at the next scan.
 * `now` serves as both scan id and time of detection.
 */
function stubFinding(entryId: string, evidence: string, now: string): LoreReviewFinding {
  return {
    id: computeFindingId(entryId, "frontmatter-body", evidence),
    scan_id: now,
    entry_id: entryId,
    detection_class: "frontmatter-body",
    severity: "high",
    title: "Stub finding (lore drift)",
    description: "A trigger phrase in the body produced this development stub finding.",
    evidence,
    related_entry_ids: [],
    suggested_action:
      "Resolve the contradiction by either editing the body or correcting the structured fields.",
    detected_at: now,
  };
}
