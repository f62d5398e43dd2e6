/** What one AI call cost in US dollars at the provider's list prices. */
import type { UsageStats } from "./ai-call.ts";

interface PricesPerMillionTokens {
  input: number;
  output: number;
  cacheCreation: number;
  cacheRead: number;
}

const MODEL_PRICING: ReadonlyMap<string, PricesPerMillionTokens> = new Map([
  ["claude-haiku-4-5", { input: 1, output: 5, cacheCreation: 1.25, cacheRead: 0.1 }],
  ["claude-sonnet-4-6", { input: 3, output: 15, cacheCreation: 3.75, cacheRead: 0.3 }],
  ["claude-opus-4-7", { input: 5, output: 25, cacheCreation: 6.25, cacheRead: 0.5 }],
]);

/** A dated snapshot of a model costs what the model does. */
const pricingKeyFor = (model: string): string => model.replace(/-\d{8}$/, "");

/** Not rounded. A model whose prices we do not know costs 0. */
export function calculateCost(model: string, usage: UsageStats): number {
  const prices = MODEL_PRICING.get(pricingKeyFor(model));
  if (!prices) return 0;
  return (
    (usage.input_tokens / 1e6) * prices.input +
    (usage.output_tokens / 1e6) * prices.output +
    (usage.cache_read_tokens / 1e6) * prices.cacheRead +
    (usage.cache_creation_tokens / 1e6) * prices.cacheCreation
  );
}
