/*
 * Checks the summed price of one call for known models, and the zero for unknown names.
 */
import { expect, test } from "vitest";
import { calculateCost } from "./call-pricing.ts";

const usage = {
  input_tokens: 2000,
  output_tokens: 500,
  cache_read_tokens: 10_000,
  cache_creation_tokens: 1000,
};

// Sonnet: 0.006 + 0.0075 + 0.003 + 0.00375 = 0.02025. Only an eight-digit date is cut off, so
// "-2025" stays and finds no price.
test.each([
  ["claude-sonnet-4-6", 0.02025],
  ["claude-haiku-4-5-20251001", 0.00675],
  ["claude-haiku-4-5-2025", 0],
  ["constructor", 0],
])("a call to %s costs %d dollars", (model, dollars) => {
  expect(calculateCost(model, usage)).toBeCloseTo(dollars, 10);
});
