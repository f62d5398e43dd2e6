/**
 * What the two scans share: read the world, ask, and ask once more when the answer cannot be read. A scan writes nothing
 * and never throws.
 */
import { addUsage, type AiMessage, type AiOperation, NO_USAGE } from "../../../common/ai/ai-call.ts";
import { SCANNED_FOLDERS, type ScanError, type ScanResult } from "../../../common/ai/review-scans.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { type RetrievalEntry, toRetrievalEntry } from "../lore/retrieval-entry.ts";
import { loadShownEntries } from "../lore/shown-entries.ts";

const MAX_ANSWER_TOKENS = 6144;
const TIMEOUT_MS = 150_000;

export const UNREADABLE_TWICE: ScanError = {
  kind: "bad-response",
  message: "Tavro AI returned an answer that could not be read, twice.",
};

/** A finding that is malformed is dropped alone. Only an answer that is unreadable as a whole fails. */
export type ParseResult<Finding> = { ok: true; findings: Finding[] } | { ok: false; reason: string };

export interface Scan<Finding> {
  operation: AiOperation;
  /** Names what is scanned, for the log. */
  subject: string;
  /** Null when the world does not have what is to be scanned. */
  systemPrompt(world: readonly RetrievalEntry[]): string | null;
  userMessage: string;
  retryMessage: string;
  parse(answer: string, scanId: string): ParseResult<Finding>;
}

export interface ScanOptions {
  /** The model reads no more than this shows. */
  threshold?: SpoilerThreshold;
  loadEntries?: () => Promise<readonly RetrievalEntry[]>;
  send?: SendMessage;
}

export async function runScan<Finding>(
  root: string,
  scan: Scan<Finding>,
  { threshold = "all", loadEntries = () => loadWorld(root, threshold), send = sendMessage }: ScanOptions,
): Promise<ScanResult<Finding>> {
  const { operation } = scan;
  const warn = (text: string) => console.warn(`[devadidov] ${operation} of "${scan.subject}": ${text}`);
  const result: ScanResult<Finding> = { findings: [], usage: NO_USAGE, model: "" };
  const failed = ({ kind, message }: ScanError): ScanResult<Finding> => {
    warn(`${kind}: ${message}`);
    return { ...result, error: { kind, message } };
  };

  let system: string | null;
  try {
    system = scan.systemPrompt(await loadEntries());
  } catch (error) {
    const message = `Tavro could not read this world's entries: ${messageOf(error)}`;
    return failed({ kind: "load-failed", message });
  }
  if (system === null) return result;

  const scanId = new Date().toISOString();
  let messages: AiMessage[] = [{ role: "user", content: scan.userMessage }];
  for (const isRetry of [false, true]) {
    const answer = await send({
      operation,
      system,
      messages,
      maxTokens: MAX_ANSWER_TOKENS,
      timeoutMs: TIMEOUT_MS,
    });
    if (!answer.ok) return failed(answer.error);
    result.usage = addUsage(result.usage, answer.usage);
    result.model = answer.model;
    const parsed = scan.parse(answer.content, scanId);
    if (parsed.ok) {
      const notes = threshold === "all" ? {} : { spoiler_threshold: threshold };
      return { ...result, findings: parsed.findings.map((one) => ({ ...one, ...notes })) };
    }
    warn(isRetry ? parsed.reason : `${parsed.reason}; retrying once`);
    messages = [
      ...messages,
      { role: "assistant", content: answer.content },
      { role: "user", content: scan.retryMessage },
    ];
  }
  return failed(UNREADABLE_TWICE);
}

async function loadWorld(root: string, threshold: SpoilerThreshold): Promise<RetrievalEntry[]> {
  return (await loadShownEntries(root, threshold, SCANNED_FOLDERS)).map(toRetrievalEntry);
}
