/*
 * Checks the merged call table as a whole, then the argument shaping of single calls. The first
 * two tests walk through the entries of `bridgeCalls`, so a newly added call is covered without a
 * change here; the last runs `toSend` directly, with no bridge involved.
 */
import { expect, test } from "vitest";

import { bridgeCalls } from "./calls.ts";

const calls = Object.entries(bridgeCalls);

test("each call has its own channel", () => {
  const users = new Map<string, string[]>();
  for (const [name, call] of calls) {
    // Calls without a channel are skipped; the others are grouped by channel in declaration order.
    if ("channel" in call) users.set(call.channel, [...(users.get(call.channel) ?? []), name]);
  }
  const shared = [...users.values()].filter((names) => names.length > 1);
  // The order inside the pair counts: `dictationStatus` is declared before its listener.
  expect(shared).toEqual([["dictationStatus", "onDictationStatus"]]);
});

test("a call is a listener exactly when its name says so", () => {
  // Comparing pairs puts the call's name into the failure message.
  for (const [name, { kind }] of calls)
    expect([name, kind === "listener"]).toEqual([name, /^on[A-Z]/.test(name)]);
});

const {
  accountSignOut,
  accountSignUp,
  appUpdateRestart,
  eulaAccept,
  getSettings,
  importReviewApplied,
  marketplaceInstallPack,
  openExternal,
  setHasUnsavedChanges,
} = bridgeCalls;

test.each([
  ["nothing can ride along with a question without arguments", getSettings, [{ a: "click" }], []],
  ["plain arguments cross as they are", openExternal, ["https://a.b"], ["https://a.b"]],
  ["only true says that a screen can save", setHasUnsavedChanges, [true, "yes"], [true, false]],
  ["a screen that says nothing cannot save", setHasUnsavedChanges, [true], [true, false]],
  ["an unknown choice is none", appUpdateRestart, ["later"], [undefined]],
  ["a known choice crosses", appUpdateRestart, ["discard"], ["discard"]],
  ["a version crosses as text", eulaAccept, [3], ["3"]],
  ["sign-out means this computer", accountSignOut, [null], ["local"]],
  ["news mail is asked for, never assumed", accountSignUp, ["a@b.c", "pw"], ["a@b.c", "pw", false]],
  ["a set of ids becomes a list", importReviewApplied, [new Set(["a", "b"])], [["a", "b"]]],
  [
    "a choice that was not made leaves no key",
    marketplaceInstallPack,
    ["pack", "1.0.0", "skip-all"],
    [{ packUid: "pack", version: "1.0.0", action: "skip-all" }],
  ],
])("%s", (_promise, call, args, sent) => {
  // The cast lets rows pass arguments that the types forbid, such as "yes" for a boolean.
  const toSend = call.toSend as (...args: unknown[]) => unknown;
  // Strict equality tells a missing key from one set to undefined.
  expect(toSend(...args)).toStrictEqual(sent);
});
