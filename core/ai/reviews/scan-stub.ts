/** What a development build answers in place of a scan while its switch is on. Phrases in the entry choose the case. */
import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import { describeBrokerFailure } from "../../../common/ai/ai-failures.ts";
import type { ScanResult } from "../../../common/ai/review-scans.ts";
import { splitFrontMatter } from "../../../common/front-matter.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";
import { UNREADABLE_TWICE } from "./scan-procedure.ts";

/**
 * The order matters: ids are unique within a type only, and readBody takes the first folder that
 * has the file.
 */
const FOLDERS =
  "characters species cultures places spells factions artifacts events languages storyArcs quests dialogues assets";

interface ScanStub<Finding> {
  /** Looked in after the folders that both scans share. */
  lastFolder: string;
  /** Brings about the one finding. */
  phrase: string;
  finding(evidence: string, now: string): Finding;
}

/**
 * The phrases for failures are tried before those that bring a finding, so a body with both gives
 * the failure.
 */
export async function runStubScan<Finding>(
  root: string,
  entryId: string,
  stub: ScanStub<Finding>,
): Promise<ScanResult<Finding>> {
  // Lower case lets a phrase match however it was typed. The evidence is cut from this copy, so it
  // comes out in lower case too.
  const body = (await readBody(root, entryId, stub.lastFolder)).toLowerCase();
  const nothing = { findings: [], usage: NO_USAGE, model: "stub-model" };
  if (body.includes("stub-broker-error")) {
    return { ...nothing, error: describeBrokerFailure({ kind: "error", code: "provider_error" }) };
  }
  // Must come before the search below, because this phrase contains "stub-bad-json" and would
  // otherwise bring a finding.
  if (body.includes("stub-bad-json-twice")) return { ...nothing, error: UNREADABLE_TWICE };
  const phrase = ["stub-bad-json", stub.phrase].find((one) => body.includes(one));
  if (phrase === undefined) return nothing;
  const at = body.indexOf(phrase);
  // Takes 40 characters before the phrase and 80 after it. "lore drift" at 100 gives characters 60
  // up to 190. Without the floor of 0, a phrase near the start would give a negative index, which
  // slice counts from the end.
  const evidence = body.slice(Math.max(at - 40, 0), at + phrase.length + 80).trim();
  return {
    ...nothing,
    findings: [stub.finding(evidence, new Date().toISOString())],
    usage: { ...NO_USAGE, input_tokens: 5000, output_tokens: 2000 },
  };
}

/**
 * Gives "" when no folder has the entry or the file cannot be read, and the stub then answers
 * without findings.
 */
async function readBody(root: string, entryId: string, lastFolder: string): Promise<string> {
  for (const folder of [...FOLDERS.split(" "), lastFolder]) {
    try {
      return splitFrontMatter(await readPlainText(resolveInsideRoot(root, `${folder}/${entryId}.md`))).body;
    } catch (error) {
      // A missing file just means that the next folder is tried. Another error is logged and ends
      // the search.
      if (isNotFound(error)) continue;
      console.warn(`[devadidov] scan stub could not read ${entryId}:`, error);
      break;
    }
  }
  return "";
}
