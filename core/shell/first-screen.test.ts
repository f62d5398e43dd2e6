/*
 * Plays several starts of the application over one data folder. Each start is a new object that
 * remembers nothing, so only the mark on the disk carries over.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { MessageBoxOptions } from "../../runtime/index.ts";
import { canReach } from "../base/file-presence.ts";
import { createFirstScreen, FROZEN_WORLD_FILE } from "./first-screen.ts";

let dataFolder: string;
beforeEach(async () => void (dataFolder = await mkdtemp(join(tmpdir(), "first-screen-"))));
afterEach(() => rm(dataFolder, { recursive: true }));

test("after a world that never came to life the next start can leave it closed", async () => {
  // Index 0 is the button that starts without the world, so mayOpen answers false whenever it has
  // to ask.
  const ask = vi.fn<(question: MessageBoxOptions) => Promise<number>>(async () => 0);
  const start = () => createFirstScreen({ dataFolder, ask });
  const hasMark = () => canReach(join(dataFolder, FROZEN_WORLD_FILE));

  const lively = start();
  lively.begins("/worlds/ash");
  await lively.cameToLife();
  expect(await start().mayOpen("/worlds/ash")).toBe(true);
  expect(ask).not.toHaveBeenCalled();

  // Killed at once, by somebody who saw it stand still.
  lively.begins("/worlds/ash");
  // begins returns before its write has ended, so the mark must be waited for.
  await vi.waitFor(async () => expect(await hasMark()).toBe(true));
  const next = start();
  expect(await next.mayOpen("/worlds/other")).toBe(true);
  expect(await next.mayOpen("/worlds/ash")).toBe(false);
  expect(ask).toHaveBeenCalledOnce();
  // Left closed, it is asked about again.
  next.begins(null);
  // Beginning with null neither writes nor removes a mark, so ash is still named.
  expect(await start().mayOpen("/worlds/ash")).toBe(false);
});
