/*
 * Follows a link of the application's own scheme from the command line to its receiver. The
 * dispatcher looks at the scheme and host and picks a handler; the parsers for entries and
 * invitations then judge the rest. What they accept or refuse is held until a receiver is
 * attached, so the later tests send links first and listen afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";

import { classifyHalvekDeepLink, createDeepLinkDispatcher, deepLinkFromArgv } from "./deep-links.ts";
import { createInvitationLinks, parseInviteDeepLink } from "./deep-links-invitation.ts";
import {
  buildOpenEntryDeepLink,
  createOpenEntryLinks,
  parseOpenEntryDeepLink,
} from "./deep-links-open-entry.ts";

afterEach(() => void vi.restoreAllMocks());

/**
 * Sixteen characters four times make the 64 lowercase hex digits that a token must have.
 */
const token = "0123456789abcdef".repeat(4);

// The text before the filling has 14 characters, so the two long links are 4096 and 4097 long, on
// either side of the limit.
test.each([
  ["HALVEK://Auth/confirm", "auth"],
  ["halvek://invite/accept/x", "invite"],
  [`halvek://open/${"x".repeat(4096 - 14)}`, "open"],
  [`halvek://open/${"x".repeat(4097 - 14)}`, "unknown"],
  ["halvek://authx/confirm", "unknown"],
  ["https://auth/confirm", "unknown"],
  ["not an address", "unknown"],
])("%.40s belongs to %s", (link, namespace) => {
  expect(classifyHalvekDeepLink(link)).toBe(namespace);
});

test("the last address of a command line counts, however it is written", () => {
  // Arguments are trimmed and compared without regard to case, but the link comes back in its own
  // letters.
  expect(
    deepLinkFromArgv(["node", "main.js", "halvek://open/entry/a", " HALVEK://open/entry/b ", "--x"]),
  ).toBe("HALVEK://open/entry/b");
  expect(deepLinkFromArgv(["node", "main.js"])).toBeNull();
});

test("only a link that means something brings the window forward, and none is ever printed", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const bringForward = vi.fn<() => void>();
  const dispatch = createDeepLinkDispatcher(
    {
      auth: () => undefined,
      invite: () => undefined,
      open: (link) => link.endsWith("good"),
      discord: () => true,
    },
    bringForward,
  );
  const moved = (link: string) => {
    // Clearing the count first makes each answer speak of one link alone.
    bringForward.mockClear();
    dispatch(link);
    return bringForward.mock.calls.length === 1;
  };
  expect(moved("halvek://open/good")).toBe(true);
  expect(moved("halvek://open/bad")).toBe(false);
  expect(moved("halvek://invite/bad")).toBe(true);
  expect(moved("halvek://discord")).toBe(true);
  expect(moved("halvek://auth/confirm?code=secret")).toBe(false);
  expect(moved("halvek://else/secret")).toBe(false);
  // Comparing all calls at once proves two things: only the unknown host warned, and its text is
  // fixed, without any part of the link.
  expect(warn.mock.calls).toEqual([["halvek:// activation with unknown namespace ignored"]]);
});

// Empty path parts and a bare question mark are overlooked, and the host may be in capitals, but
// "entry" may not. The id is decoded before it is tested: a%2Fb becomes a/b and fails the pattern,
// while a%zz cannot be decoded and gives null.
test.each([
  ["halvek://open/entry/Dragon-Lair", "Dragon-Lair"],
  ["halvek://OPEN//entry//x/?", "x"],
  [`halvek://open/entry/${"a".repeat(128)}`, "a".repeat(128)],
  [`halvek://open/entry/${"a".repeat(129)}`, null],
  ["halvek://open/Entry/x", null],
  ["halvek://open/entry/x/y", null],
  ["halvek://open/entry/a%2Fb", null],
  ["halvek://open/entry/a%zz", null],
  ["halvek://open/entry/x?y=1", null],
  ["halvek://me@open/entry/x", null],
])("%.60s opens the entry %s", (link, entryId) => {
  expect(parseOpenEntryDeepLink(link)).toBe(entryId);
});

test("a link is built only for an entry that it would open", () => {
  expect(buildOpenEntryDeepLink("Dragon-Lair")).toBe("halvek://open/entry/Dragon-Lair");
  // A link is parsed again after it is built, and must give back the same id. So a%62 fails
  // although its link is valid: it would open "ab".
  for (const id of ["", "a/b", "../a", "a?b", "ö", "a%62"]) expect(buildOpenEntryDeepLink(id)).toBeNull();
});

test("links from before a window listens wait for it; the oldest gives way", () => {
  const links = createOpenEntryLinks();
  // Four links can wait, so the fifth pushes out "a". The sixth comes after the receiver and goes
  // straight to it.
  for (const id of ["a", "b", "c", "d", "e"]) links.handleOpenEntryDeepLink(`halvek://open/entry/${id}`);
  const opened: string[] = [];
  links.setOpenEntrySink((id) => opened.push(id));
  links.handleOpenEntryDeepLink("halvek://open/entry/f");
  expect(opened).toEqual(["b", "c", "d", "e", "f"]);
});

// The order of the checks decides the reason: the link with both a port and a query is refused for
// its query, which is looked at first. The action may be in capitals, the token may not.
test.each([
  [`halvek://invite/ACCEPT//${token}/`, { token }],
  [`halvek://invite/accept/${token.toUpperCase()}`, { reason: "malformed-token" }],
  [`halvek://invite/join/${token}`, { reason: "unknown-action" }],
  [`halvek://invite/accept/${token}/more`, { reason: "unknown-action" }],
  [`halvek://invite:1/accept/${token}?role=owner`, { reason: "unexpected-query" }],
  [`halvek://invite/accept/${token}#x`, { reason: "unexpected-fragment" }],
  [`halvek://me@invite/accept/${token}`, { reason: "malformed" }],
  [`halvek://auth/accept/${token}`, { reason: "wrong-host" }],
])("the invitation %.40s is read as %o", (link, read) => {
  expect(parseInviteDeepLink(link)).toEqual(read);
});

test("a refused invitation leaves the one before it waiting, and its token stays out of the log", () => {
  const printed = [vi.spyOn(console, "warn"), vi.spyOn(console, "log")];
  for (const print of printed) print.mockReturnValue();
  const links = createInvitationLinks();
  links.handleInviteDeepLink(`halvek://invite/accept/${token}`);
  // A refusal sets only the last rejection and leaves the pending token alone; an accepted link
  // would replace the token and clear the rejection.
  links.handleInviteDeepLink(`halvek://invite/accept/${token}?x=1`);
  expect(links.pendingInvitationToken()).toBe(token);
  expect(links.lastInvitationLinkRejection()).toBe("unexpected-query");
  expect(JSON.stringify(printed.map((print) => print.mock.calls))).not.toContain(token);

  const outcomes: unknown[] = [];
  links.setInviteCallbackSink((outcome) => outcomes.push(outcome));
  // Both outcomes waited for the receiver, oldest first, and neither carries the token.
  expect(outcomes).toEqual([{ status: "opened" }, { status: "rejected", reason: "unexpected-query" }]);
});
