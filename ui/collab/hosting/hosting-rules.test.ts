/*
 * Pins down the rules behind the hosting screens without rendering any of them: how typed and
 * pasted text is understood, and which answers count as a membership overview.
 */
import { expect, test } from "vitest";

import { checkInvitee, codeInPastedText } from "./invitation-rules.ts";
import { readMembershipOverview, readMembershipResult } from "./membership-answers.ts";
import { membershipNotice } from "./membership-notices.ts";

// The rows cover trimming, the one leading @ that is dropped, and a name of 33 characters, one
// more than the limit of 32. The link row shows that typed text is ignored in that mode.
test.each([
  ["link", "ada@tavro.test", { invitee: "" }],
  ["email", " cléo+maps@tavro.test ", { invitee: "cléo+maps@tavro.test" }],
  ["email", "  ", { problem: "Type the email address you want to invite." }],
  ["email", "ada@tavro", { problem: expect.stringContaining("is not an email address") }],
  ["username", "@ada.f", { invitee: "ada.f" }],
  ["username", "@", { problem: expect.stringContaining("“@” is not a Tavro username") }],
  ["username", "a".repeat(33), { problem: expect.stringContaining("is not a Tavro username") }],
  ["username", "@ada@tavro.test", { problem: expect.stringContaining("looks like an email address") }],
] as const)("an invitation by %s to %j", (mode, typed, expected) => {
  expect(checkInvitee(mode, typed)).toEqual(expected);
});

// The first text holds no link, so it is merely trimmed. In the second the code ends at the space
// before "see".
test("a pasted link counts as its code", () => {
  expect([" abc\n", "Here: halvek://invite/accept/abc see you"].map(codeInPastedText)).toEqual([
    "abc",
    "abc",
  ]);
});

/**
 * A whole answer, which the rows below spoil one part at a time. Its invitations are unreachable,
 * yet it still reads as "ok".
 */
const OVERVIEW = {
  outcome: "ok",
  myRole: "owner",
  members: [{ ref: "r", role: "owner", grantedAt: "", displayName: "Ada", isYou: true }],
  closed: false,
  invitations: { outcome: "unreachable" },
  names: { outcome: "ok", rows: null },
  grantableRoles: ["admin"],
};

test.each([
  [OVERVIEW, "ok"],
  [{ ...OVERVIEW, members: [...OVERVIEW.members, { ref: "s" }] }, "unreachable"],
  [{ ...OVERVIEW, invitations: { outcome: "ok", rows: [{}] } }, "unreachable"],
  [{ ...OVERVIEW, names: { outcome: "refused" } }, "unreachable"],
  [{ outcome: "refused" }, "unreachable"],
  [{ outcome: "refused", code: "of-a-newer-service" }, "refused"],
  [{ outcome: "not-collaborating", because: "whim" }, "unreachable"],
  [{ outcome: "stale-roster" }, "stale"],
])("what does not read is an outage, never a shorter roster or a refusal (%#)", (answer, kind) => {
  const result = readMembershipResult(answer, readMembershipOverview);
  expect(result.outcome === "ok" ? "ok" : membershipNotice(result).kind).toBe(kind);
});
