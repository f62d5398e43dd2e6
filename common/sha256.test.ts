/*
 * Compares the digest with fixed values for an empty text, one beyond ASCII, and runs whose
 * lengths lie around the padding's limits.
 */
import { expect, test } from "vitest";

import { sha256Hex } from "./sha256.ts";

// The padding takes at least 9 bytes, so 55 still fit one block of 64 while 56 need a second.
test.each([
  ["", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"],
  ["Hesper’s 🔔", "0ad08d182a71116785a91c4726d6359c312470cf0d67f716e58574495ade4e39"],
  ["x".repeat(55), "d5e285683cd4efc02d021a5c62014694958901005d6f71e89e0989fac77e4072"],
  ["x".repeat(56), "04c26261370ee7541549d16dee320c723e3fd14671e66a099afe0a377c16888e"],
  ["x".repeat(64), "7ce100971f64e7001e8fe5a51973ecdfe1ced42befe7ee8d5fd6219506b5393c"],
  ["x".repeat(200), "aa20c23e3201834050679e1d88941b9a6fed0557c9a705cb2c315e2e63fd486d"],
])("gives the standard's digest, also around the end of a block (%#)", (text, digest) => {
  expect(sha256Hex(text)).toBe(digest);
});
