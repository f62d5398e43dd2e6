/** What the play-tests of a world have asked of the AI. */
import type { UsageStats } from "../../ai/ai-call.ts";

export const LEDGER_KINDS = ["turn", "summarisation"] as const;

/** The core adds the cost and the time, so a screen cannot record a wrong figure. */
export interface LedgerAppendInput {
  session_id: string;
  kind: (typeof LEDGER_KINDS)[number];
  model: string;
  usage: UsageStats;
}

export interface ProvingGroundLedgerEntry extends LedgerAppendInput {
  /** At the prices of that day; never worked out again. */
  cost_usd: number;
  timestamp: string;
}
