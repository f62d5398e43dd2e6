/*
 * Adds up what AI answers cost and puts sums into words. One function adds an answer to a running
 * total, and booking applies it to a total of zero, so that the bridge receives the cost of that
 * answer alone. Sums are kept in dollars and become pounds only for display.
 */
import type { UsageStats } from "../../../common/ai/ai-call.ts";
import { calculateCost } from "../../../common/ai/call-pricing.ts";
import { counted } from "../../../common/display-words.ts";
import type { RunCost, WritingState } from "../../../common/studio/writing.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSettingsStore } from "../../store/settings-store.ts";

export interface PaidAnswer {
  usage: UsageStats;
  model: string;
}

export const NOTHING_SPENT: RunCost = { usd: 0, tokens: 0, calls: 0 };

/**
 * Returns a new total and leaves `spent` alone, which matters because the shared zero total is
 * passed in here.
 */
export function withAnswerPaid(spent: RunCost, { usage, model }: PaidAnswer): RunCost {
  const tokens =
    usage.input_tokens + usage.output_tokens + usage.cache_read_tokens + usage.cache_creation_tokens;
  return {
    usd: spent.usd + calculateCost(model, usage),
    tokens: spent.tokens + tokens,
    calls: spent.calls + 1,
  };
}

/** Each answer is booked as it comes, so that the pack's total is right even when Tavro is closed mid-run. */
export const bookAnswer = (answer: PaidAnswer, packId: string): Promise<WritingState> =>
  bridge().writingAddSpend(withAnswerPaid(NOTHING_SPENT, answer), packId);

export function moneyText(usd: number, poundsPerDollar: number): string {
  const pounds = usd * poundsPerDollar;
  // Without this, £0.003 would round to £0.00 and look free. An exact zero still reads £0.00.
  if (pounds > 0 && pounds < 0.005) return "under £0.01";
  return pounds.toLocaleString("en-GB", { style: "currency", currency: "GBP" });
}

export function useCostText(): (cost: { usd: number; tokens: number }) => string {
  const rate = useSettingsStore((settings) => settings.currency.usdToGbpRate);
  return ({ usd, tokens }) => `${moneyText(usd, rate)} · ${counted(tokens, "token")}`;
}
