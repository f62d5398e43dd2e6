/*
 * Pins the account rules down with small tables of input and expected result, covering how errors
 * are judged, typed codes, handles, initials and dates. Each case passes plain values straight to
 * the helpers and compares what comes back. Nothing is set up or shared between tests, so they can
 * run in any order.
 */
import { expect, test } from "vitest";

import { classifyProviderError } from "./auth-errors.ts";
import { canonicaliseHandle, formatMemberSince, isValidHandle, profileInitials } from "./profile.ts";
import { normaliseEmailCode, normaliseTotpCode } from "./typed-codes.ts";

// "constructor" and "toString" are inherited by ordinary objects, so this row reaches status 409
// only while the tables are searched by their own keys.
test.each([
  [null, "unknown"],
  [{ code: "user_not_found", status: 404 }, "invalid-credentials"],
  [{ code: "request_timeout", status: 504 }, "network-unavailable"],
  [{ name: "TypeError", status: 400 }, "network-unavailable"],
  [{ name: "AuthSessionMissingError", status: 400 }, "session-revoked"],
  [{ code: "constructor", name: "toString", status: 409 }, "account-exists"],
  [{ code: "new_code", status: 418 }, "unknown"],
  [{ code: "new_code", status: 503 }, "server-error"],
])("a service error is judged by code, then name, then status: %j", (error, code) => {
  expect(classifyProviderError(error)).toBe(code);
});

test.each([
  ["123 456", "123456", "123456"],
  ["\u00a012-34-56\n", "123456", "123456"],
  ["1234 5678", "12345678", null],
  ["12345", null, null],
  ["12345678901", null, null],
  ["１２３４５６", null, null],
  [123456, null, null],
])("the typed code %j", (typed, fromMail, fromApp) => {
  expect([normaliseEmailCode(typed), normaliseTotpCode(typed)]).toEqual([fromMail, fromApp]);
});

test("a handle is three to twenty-four plain characters, however it was typed", () => {
  const isValid = (typed: string) => isValidHandle(canonicaliseHandle(typed));
  expect(["  @@Quill_Maker ", "abc", "a".repeat(24)].filter((typed) => !isValid(typed))).toEqual([]);
  expect(["@", "ab", "-ab", "ab-", "a b", "zoë", "a".repeat(25)].filter(isValid)).toEqual([]);
});

// Three pieces give only the outer two letters, R and K. The "𐐨" row takes two UTF-16 units, so
// cutting by index would split it.
test.each([
  ["river-stone keeper", null, "RK"],
  ["moss", "quill_maker", "M"],
  [null, "quill_maker", "QM"],
  ["𐐨va", null, "𐐀"],
  [null, null, "·"],
])("the initials of %j, %j", (displayName, handle, initials) => {
  expect(profileInitials({ displayName, handle })).toBe(initials);
});

test("no date is made up for a time that cannot be read", () => {
  // Noon in the middle of the month falls in August in every time zone, so the result does not
  // depend on the machine.
  expect(["2026-08-15T12:00:00Z", "soon", null].map(formatMemberSince)).toEqual(["August 2026", null, null]);
});
