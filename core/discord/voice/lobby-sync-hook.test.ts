/*
 * Runs the sync hook against scripted answers under fake timers, with `askedAt` recording when
 * each request was made. The tests cover the retries of a removal, the single try for an
 * admission, and the merging of changes during a sync.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { type LobbySyncOptions, ServerLobbySyncHook } from "./lobby-sync-hook.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const context = { product: "campaign", contextId: "T" } as const;
type Answer = Awaited<ReturnType<LobbySyncOptions["sync"]>>;

/** After these answers every sync succeeds. */
function syncing(...answers: Answer[]) {
  const started = Date.now();
  const askedAt: number[] = [];
  const hook = new ServerLobbySyncHook({
    async sync() {
      askedAt.push(Date.now() - started);
      return answers.shift() ?? { kind: "ok", value: { joined: true, lobbyId: "9" } };
    },
    close: async () => ({ kind: "ok", value: { closed: true } }),
  });
  return {
    hook,
    askedAt,
    tell: (change: "admitted" | "removed") => hook.rosterChanged(context, change, "campaign"),
  };
}

test("a removal is retried until the lobby has caught up, as slowly as the service asks", async () => {
  const limited = { kind: "error", code: "rate-limited", retryAfterSeconds: 900 } as const;
  const { hook, tell, askedAt } = syncing({ kind: "signed-out" }, { kind: "unreachable" }, limited);
  const report = tell("removed");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(hook.pendingRevocations()).toBe(1);
  await vi.runAllTimersAsync();
  // The waits are 2 s and 10 s from the default delays, then the 900 s asked for, cut to the cap
  // of 600 s: 12,000 + 600,000 = 612,000.
  expect(askedAt).toEqual([0, 2000, 12_000, 612_000]);
  expect([await report, hook.pendingRevocations()]).toMatchObject([{ outcome: "synced", attempt: 4 }, 0]);
});

test("an admission opens no lobby and is not retried; nor is an answer that cannot change", async () => {
  // The first admission makes no request, so `not-admitted` is still there for the removal.
  const { hook, tell } = syncing({ kind: "error", code: "not-admitted" }, { kind: "unreachable" });
  expect(await tell("admitted")).toMatchObject({ detail: "no-lobby-in-use", attempt: 0 });
  expect(await tell("removed")).toMatchObject({ outcome: "failed", willRetry: false });
  const source = hook.observe({ ensure: async () => ({ ok: true, lobbyId: "9" }) }, { withClose: false });
  // The lower-case id must mark the same lobby as `T` does, since keys ignore case.
  await source.ensure({ ...context, contextId: "t" });
  expect(await tell("admitted")).toMatchObject({ detail: "unreachable", willRetry: false });
});

test("changes during a sync share one more, and an admission does not displace a removal", async () => {
  const { tell, askedAt } = syncing();
  await tell("removed");
  // The awaited removal put the lobby in use, so the first admission syncs. The removal waits as
  // the trailing change, the last admission leaves it there, and all three callers get the report
  // of that trailing sync.
  const reports = await Promise.all([tell("admitted"), tell("removed"), tell("admitted")]);
  expect([askedAt.length, ...reports.map(({ change }) => change)]).toEqual([
    3,
    "removed",
    "removed",
    "removed",
  ]);
});
