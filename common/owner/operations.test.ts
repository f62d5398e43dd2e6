/*
 * Pins down how outside data is taken in: requests, a service's error names and a service's
 * replies. Two tables go through `validateOperation`, one of requests that come back rebuilt and
 * one of requests that come back as undefined. The later tests turn error names into fixed
 * sentences and hold a reply against the request it answers. The sample values are only read, so
 * the tests do not depend on their order.
 */
import { expect, test } from "vitest";

import { readOwnerReply } from "./answers.ts";
import { communityRefusal, offersRefusal, publishRefusal } from "./failures.ts";
import { validateOperation } from "./operations.ts";

const userId = "3F2504E0-4F89-41D3-9A0C-0305E82C3301";
const suspend = { op: "set-account-status", userId, status: "suspended", reason: "fraud" };
const lookUp = (value: string) => ({ op: "lookup-account", kind: "email", value });
const listing = {
  op: "offers-save-pack-listing",
  packUid: "ferry",
  name: "F",
  summary: "S",
  description: "  ",
  categories: [" a "],
};
const reply = (body: string, ref = "SP-ABC234") => ({ op: "support-reply", ref, body });

// The "\r\n" is one run of control characters and becomes one space. 4000 emoji have a `length` of
// 8000 and still pass, so a support body is not measured by `length`.
test.each([
  [
    { ...suspend, reason: " two\r\nlines ", endpoint: "https://x", token: "t" },
    { ...suspend, reason: "two lines" },
  ],
  [
    { ...suspend, reason: "x".repeat(600) },
    { ...suspend, reason: "x".repeat(500) },
  ],
  [lookUp(" Ada.F+x_y@Tavro.Test "), lookUp("ada.f+x_y@tavro.test")],
  [listing, { ...listing, description: null, categories: ["a"] }],
  [reply(` ${"😀".repeat(4000)} `), reply("😀".repeat(4000))],
])("a request is rebuilt from its own fields (%#)", (request, validated) => {
  expect(validateOperation(request)).toEqual(validated);
});

// The confirm phrase is compared untrimmed, so one trailing space refuses it. A nullable field
// must still be present: `description: undefined` fails where null would pass. "61D3" fails
// because the third group must begin with 1 to 5.
test.each([
  null,
  { op: "impersonate", userId },
  { op: "constructor" },
  { op: 7 },
  { ...suspend, status: "pending_deletion" },
  { ...suspend, reason: " \t\n" },
  { ...suspend, userId: userId.replace("41D3", "61D3") },
  lookUp("%@tavro.test"),
  lookUp("a@b@c"),
  { ...listing, description: undefined },
  { ...listing, packUid: "../ferry" },
  { op: "offers-set-pack-cover", packUid: "ferry", packId: "../../etc", clear: false },
  reply("x".repeat(4001)),
  reply("x", "SP-ABC230"),
  { op: "community-reset", confirm: "RESET COMMUNITY " },
  { op: "community-start-programme" },
])("a request that breaks a rule is refused (%#)", (request) => {
  expect(validateOperation(request)).toBeUndefined();
});

test("a service's error name only chooses a sentence", () => {
  for (const name of ["constructor", "<b>own words</b>", 7])
    expect(communityRefusal(name).message).toBe("That change was refused. Nothing was changed.");
  expect(offersRefusal("unknown_pack", "cover_missing").message).toMatch(/^This pack has no cover/);
  // Of these ten, the first four are dropped, "a" to "e" are kept, and "f" falls to the limit of
  // five.
  const details = ["", "x".repeat(301), "orphaned object 1", 7, "a", "b", "c", "d", "e", "f"];
  expect(publishRefusal("new_word", details).message).toBe(
    "The release was refused. Nothing was published. a b c d e",
  );
});

test("a reply about another conversation, or with a count that is none, is not believed", () => {
  expect(
    readOwnerReply({ op: "support-thread", ref: "SP-ABC234" }, { ref: "SP-ZZZ234", messages: [] }),
  ).toBeUndefined();
  expect(readOwnerReply({ op: "community-reset-preview" }, { preview: { runs: "3" } })).toBeUndefined();
  // With no reply at all, the account id can only come from the request.
  expect(
    readOwnerReply({ op: "set-account-status", userId, status: "active", reason: "r" }, undefined),
  ).toMatchObject({ result: { userId, accountStatus: "missing" } });
});
