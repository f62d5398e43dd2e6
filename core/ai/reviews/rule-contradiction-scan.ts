/** Checks one entry against one rule. Which entries a rule governs is for the caller to know. */
import type { RuleContradictionScanResult } from "../../../common/ai/review-scans.ts";
import type { RuleContradictionFinding } from "../../../common/review-findings.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { entryMeantBy } from "../lore/retrieval-entry.ts";
import { composeRuleContradictionId, parseRuleContradictionResponse } from "./rule-answer.ts";
import {
  composeRuleContradictionSystemPrompt,
  RULE_CONTRADICTION_RETRY_USER_MESSAGE,
  RULE_CONTRADICTION_USER_MESSAGE,
} from "./rule-prompt.ts";
import { runScan, type ScanOptions } from "./scan-procedure.ts";
import { runStubScan } from "./scan-stub.ts";

export function runRuleContradictionScan(
  root: string,
  ruleId: string,
  entryId: string,
  options: ScanOptions = {},
): Promise<RuleContradictionScanResult> {
  // The stub reads the entry's file alone. The rule is not looked up, and its id merely goes into
  // the finding. With "rules" as the last folder, an entry that is itself a rule can be found as
  // well.
  if (testSwitchOn("DEVADIDOV_RULE_CONTRADICTION_STUB")) {
    return runStubScan(root, entryId, {
      lastFolder: "rules",
      phrase: "stub-contradiction",
      finding: (evidence, now) => stubFinding(ruleId, entryId, evidence, now),
    });
  }
  return runScan(
    root,
    {
      operation: "rule-contradiction",
      subject: `${ruleId}/${entryId}`,
      systemPrompt(world) {
        // Ids are unique within a type only, and a rule is often named after what it governs.
        const namesakes = world.filter(({ id }) => id === ruleId);
        // Without a namesake of type "rule", the first entry with that id stands in, whatever its
        // type.
        const rule = namesakes.find(({ type }) => type === "rule") ?? namesakes[0];
        // The rule is taken out by identity, not by id, so an entry that shares its id can still
        // be found. When both ids are "no-iron", the rule fills the first part and the event of
        // that name the second.
        const others = world.filter((one) => one !== rule);
        const entry = entryMeantBy(entryId, others);
        // If either is missing, null ends the scan with an empty result and nothing is sent.
        return rule && entry ? composeRuleContradictionSystemPrompt(rule, entry) : null;
      },
      userMessage: RULE_CONTRADICTION_USER_MESSAGE,
      retryMessage: RULE_CONTRADICTION_RETRY_USER_MESSAGE,
      // Binds both ids here, since runScan knows only the answer and the scan id.
      parse: (answer, scanId) => parseRuleContradictionResponse(answer, ruleId, entryId, scanId),
    },
    options,
  );
}

/**
 * Position 0 is enough, because runStubScan asks for one finding at the most.
 */
function stubFinding(
  ruleId: string,
  entryId: string,
  evidence: string,
  now: string,
): RuleContradictionFinding {
  return {
    id: composeRuleContradictionId(ruleId, entryId, 0),
    scan_id: now,
    rule_id: ruleId,
    entry_id: entryId,
    severity: "high",
    title: "Stub finding (rule contradiction)",
    description: "A trigger phrase in the entry's body produced this development stub finding.",
    evidence,
    message: "Stub finding: the entry contradicts the rule that governs it.",
    detected_at: now,
  };
}
