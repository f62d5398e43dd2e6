/*
 * Drives the timer behind the extra pass with a fake clock and an outbox file on disk. The file
 * supplies the due times, while the reports handed in merely say whether something is waiting.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { outboxPathIn } from "./outbox-store.ts";
import { secondPasses } from "./second-pass.ts";

test("what was not due when the network came back has one more pass, when all of it is due", async () => {
  const folder = await mkdtemp(join(tmpdir(), "outbox-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Just these two are faked, so reading the outbox file still runs in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const scope = { worldUid: "tessmark", accountId: "bram" };
  // The later time decides: 50,000 less the clock's 10,000 gives a delay of 40,000 ms, where the
  // first item alone would give 10,000.
  const items = [20_000, 50_000].map((nextAttemptAtMs, place) => {
    const changesetUid = `pv2-${place}`;
    const changeSet = { changesetUid, intent: "Mend", timestamp: "2026-01-01", objects: [{}] };
    return {
      ...scope,
      changesetUid,
      changeSet,
      queuedAtMs: 0,
      state: "pending",
      attempts: 1,
      nextAttemptAtMs,
    };
  });
  await writeFile(outboxPathIn(folder), JSON.stringify({ formatVersion: 1, items }));
  const pass = vi.fn<() => void>();
  const waiting = items.map((item) => ({ ...item, result: "waiting-backoff" as const }));
  const sources = {
    dataFolder: () => folder,
    nowMs: () => 10_000,
    endpoint: () => ({ ok: false, reason: "missing" }) as const,
    ensure: async () =>
      ({ outcome: "active", activation: { ...scope, role: "editor", generation: 1 } }) as const,
    authActivation: async () => null,
    localAccountId: async () => null,
  };

  // Two triggers close together still make one pass.
  const passOnceMoreWhenDue = secondPasses(sources, pass);
  // The second report replaces the timer of the first. The empty one returns early and must leave
  // that timer running.
  for (const items of [waiting, waiting, []]) await passOnceMoreWhenDue({ items });
  vi.advanceTimersByTime(39_999);
  expect(pass).not.toHaveBeenCalled();
  // Goes far beyond the due time, so a timer left over from the first report would show as a
  // second call.
  vi.advanceTimersByTime(600_000);
  expect(pass).toHaveBeenCalledOnce();
});
