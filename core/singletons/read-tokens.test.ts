/*
 * Follows the tokens of one list in one world from no read at all to a damaged one. The issued
 * reads are kept between calls, so the order of the steps matters.
 */
import { expect, test } from "vitest";
import { issueReadToken, redeemReadToken } from "./read-tokens.ts";

test("a save is only as good as the latest read of the same list in the same world", () => {
  const redeem = (token: unknown, world = "/tokens/a") => redeemReadToken("event-types", world, token);
  const reason = (fragment: string) => ({ ok: false, reason: expect.stringContaining(fragment) });

  // Has to come before the first issue for this list and world, or the refusal would give another
  // reason.
  expect(redeem("x")).toEqual(reason("no read of this file has been served"));
  const first = issueReadToken("event-types", "/tokens/a", { state: "authoritative", bytes: "[]" });
  // Reads of another world or another list must not outdate `first`.
  issueReadToken("event-types", "/tokens/b", { state: "absent" });
  issueReadToken("timeline-anchors", "/tokens/a", { state: "absent" });
  expect(redeem("")).toEqual(reason("did not say which version"));
  expect(redeem(undefined)).toEqual(reason("did not say which version"));
  // Two members of one intent may stand on the same read.
  expect(redeem(first)).toEqual({ ok: true, expected: { kind: "bytes", bytes: "[]" } });
  expect(redeem(first)).toEqual({ ok: true, expected: { kind: "bytes", bytes: "[]" } });

  const second = issueReadToken("event-types", "/tokens/a", { state: "absent" });
  expect(redeem(first)).toEqual(reason("has been re-read since"));
  expect(redeem(second)).toEqual({ ok: true, expected: { kind: "absent" } });

  // A damaged read still gets a token, and redeeming it brings back the reason of the failure.
  const damaged = issueReadToken("event-types", "/tokens/a", { state: "no-authority", reason: "no JSON" });
  expect(redeem(damaged)).toEqual(reason("could not be read (no JSON), so it carries no authority"));
});
