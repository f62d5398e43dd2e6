import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { MessageBoxOptions } from "../../runtime/index.ts";
import { canReach } from "../base/file-presence.ts";
import { createFirstScreen, FROZEN_WORLD_FILE } from "./first-screen.ts";

let dataFolder: string;
beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "first-screen-"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(dataFolder, { recursive: true });
});

test("after a start that never came to life the next one can leave the world closed", async () => {
  const ask = vi.fn<(question: MessageBoxOptions) => Promise<number>>(async () => 0);
  const start = () => createFirstScreen({ dataFolder, ask });
  const hasMark = () => canReach(join(dataFolder, FROZEN_WORLD_FILE));

  const lively = start();
  expect(await lively.mayOpen("/worlds/ash")).toBe(true);
  await lively.cameToLife();
  vi.advanceTimersByTime(60_000);
  // Killed at once, as by somebody who changed their mind.
  expect(await start().mayOpen("/worlds/ash")).toBe(true);
  expect(ask).not.toHaveBeenCalled();

  vi.advanceTimersByTime(60_000);
  await vi.waitFor(async () => expect(await hasMark()).toBe(true));
  const next = start();
  expect(await next.mayOpen("/worlds/ash")).toBe(false);
  expect(await next.mayOpen("/worlds/other")).toBe(true);
  expect(ask).toHaveBeenCalledOnce();
  await next.cameToLife();
  expect(await hasMark()).toBe(false);
});
