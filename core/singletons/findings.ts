// The results of the two scans that a world's texts can have, each in a file of its own. A file is a cache: every scan
// replaces it whole, whatever it held, and the next one can make it anew.

import path from "node:path";

import { DETECTION_CLASSES, FINDING_SEVERITIES } from "../../common/review-findings.ts";
import type {
  FindingsFile,
  LoreReviewFinding,
  ReadingNotes,
  RuleContradictionFinding,
} from "../../common/review-findings.ts";
import { SPOILER_THRESHOLDS } from "../../common/settings.ts";
import { isText, isFilledText, isTextList } from "../../common/unknown-values.ts";
import { largestAt, textOfNewest } from "../base/plain-files.ts";
import { withStateFile } from "../base/state-files.ts";
import { isDateTimeText, oneOf, readRecord } from "./record-rules.ts";
import type { RecordRules } from "./record-rules.ts";
import { CURRENT_VERSION, plainYamlText, readVersionedList } from "./versioned-list-file.ts";
import type { VersionedListFormat } from "./versioned-list-file.ts";
import { prepareFileInWorld } from "../disk/world-file-access.ts";

/**
 * Derived from what the factory returns, so a method added there shows up in this type without a
 * second declaration.
 */
export type FindingsStore<Finding> = ReturnType<typeof createFindingsStore<Finding>>;

/** The file lies at `_world/<name>.yaml`. */
function createFindingsStore<Finding>(name: string, record: RecordRules<Finding>) {
  const format: VersionedListFormat<Finding> = {
    name,
    language: "YAML",
    listKey: "findings",
    // The record's rules are applied only here, on the way in from the disk. `write` checks
    // nothing and relies on its typed argument.
    readItem: (element) => readRecord(element, record),
    dropped: { one: "finding", many: "findings" },
    identity: { field: "id", none: "<unidentified>" },
  };
  const place = `_world/${name}.yaml`;

  // Both `replaceFindings` and `clearFindings` end here. The prior file is not read first, so
  // nothing of it is merged into the new text.
  async function write(root: string, file: FindingsFile<Finding>): Promise<FindingsFile<Finding>> {
    // In the queue at once, so that the last call is what stays.
    return withStateFile(path.join(root, place), async (held) => {
      // Builds the whole file for a given choice of findings, so that the version and the scan
      // time count towards the size as well.
      const textWith = (findings: readonly Finding[]) => plainYamlText({ ...file, findings });
      const { text, kept } = textOfNewest(file.findings, textWith, largestAt(place));
      // Awaited before the write, so a failure here rejects the call while the file still holds
      // its earlier text.
      await prepareFileInWorld(root, place);
      await held.write(text);
      // Answers with the findings that went into the text, which can be fewer than were passed in.
      // A caller that shows the result should use this answer and not its own list.
      return { ...file, findings: [...kept] };
    });
  }

  return {
    /** Never fails. */
    async listFindings(root: string): Promise<FindingsFile<Finding>> {
      const { items, document } = await readVersionedList(root, place, format);
      // The list reader judges only the items, so the scan time is checked here. A missing
      // document, or a value such as "yesterday", gives null, and the findings are still returned.
      const scan = document?.["last_scan_at"];
      return { version: CURRENT_VERSION, last_scan_at: isDateTimeText(scan) ? scan : null, findings: items };
    },
    /** `scanId` is the time at which the scan began. */
    replaceFindings: (root: string, scanId: string, findings: readonly Finding[]) =>
      write(root, { version: CURRENT_VERSION, last_scan_at: scanId, findings: [...findings] }),
    // Writes an empty list instead of deleting the file. It then reads back with no scan time and
    // no findings.
    clearFindings: (root: string) =>
      write(root, { version: CURRENT_VERSION, last_scan_at: null, findings: [] }),
  };
}

/**
 * Shared by both kinds of finding below. Both fields are optional, so a finding without them is
 * still readable.
 */
const readingNotes: RecordRules<ReadingNotes> = {
  spoiler_threshold: { optional: oneOf(...SPOILER_THRESHOLDS) },
  is_quote: { optional: (value) => typeof value === "boolean" },
};

export const loreReviewFindings = createFindingsStore<LoreReviewFinding>("lore-review-findings", {
  id: isFilledText,
  scan_id: isFilledText,
  entry_id: isFilledText,
  detection_class: oneOf(...DETECTION_CLASSES),
  severity: oneOf(...FINDING_SEVERITIES),
  title: isText,
  description: isText,
  evidence: isText,
  related_entry_ids: isTextList,
  suggested_action: isText,
  detected_at: isDateTimeText,
  ...readingNotes,
});

export const ruleContradictionFindings = createFindingsStore<RuleContradictionFinding>(
  "rule-contradiction-findings",
  {
    id: isFilledText,
    scan_id: isFilledText,
    rule_id: isFilledText,
    entry_id: isFilledText,
    severity: oneOf(...FINDING_SEVERITIES),
    title: isText,
    description: isText,
    evidence: isText,
    message: isText,
    detected_at: isDateTimeText,
    ...readingNotes,
  },
);
