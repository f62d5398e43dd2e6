/*
 * Runs one nested value through `mapStringsDeep` and compares it as JSON, so untouched keys and
 * their order count too.
 */
import { expect, test } from "vitest";

import { mapStringsDeep } from "./unknown-values.ts";

test("changes every text of a value and nothing else", () => {
  const value = { b: ["x", 1, null, { c: "y" }], a: true };
  const changed = mapStringsDeep(value, (text) => text.toUpperCase());
  expect(JSON.stringify(changed)).toBe('{"b":["X",1,null,{"c":"Y"}],"a":true}');
});
