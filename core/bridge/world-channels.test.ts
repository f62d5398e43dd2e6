/*
 * Runs the real world channels on a fresh temporary folder and calls them as a page would. A small
 * map takes the place of the message layer: registration fills it, and the helper looks handlers
 * up in it. The active world is shared module state, so it is cleared after each test.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { createRecentFolders } from "../world/recent-folders.ts";
import { readLeasedWorld, setActiveWorld } from "../world/world-lease.ts";
import { createWorldLocations } from "../world/world-locations.ts";
import { createBridgeRegistry, noOwnerService } from "./registry.ts";
import { registerWorldChannels } from "./world-channels.ts";

let root: string;
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "channels-"));
  const handlers = new Map<string, (...args: never[]) => unknown>();
  const messages = {
    handle: (channel: string, handler: (...args: never[]) => unknown) => void handlers.set(channel, handler),
    listen: () => undefined,
  };
  const dataFolder = path.join(root, "data");
  registerWorldChannels(createBridgeRegistry(messages as never, noOwnerService), {
    locations: createWorldLocations(dataFolder),
    recentFolders: createRecentFolders({ dataFolder }),
  });
  // The empty object fills the place of the event that comes before the page's arguments. Being
  // async, this also turns a handler's direct throw into a rejection, which the tests expect.
  ask = async (channel, ...args) => handlers.get(channel)?.(...([{}, ...args] as never[]));
});
afterEach(async () => {
  setActiveWorld(null);
  await rm(root, { recursive: true, force: true });
});

test("a page reads the world it was given a lease for, and no other", async () => {
  // The path itself is fine here; the call fails because no world is open yet.
  await expect(ask("world:recoverInterrupted", root)).rejects.toThrow("no doverodiz folder is configured");
  setActiveWorld(root);
  await expect(ask("world:recoverInterrupted", undefined)).rejects.toThrow("folder is missing");
  // A well-formed path to another folder is answered with a state, not with an error.
  expect(await ask("world:recoverInterrupted", "/elsewhere")).toMatchObject({ state: "wrong-world" });

  const recovery = (await ask("world:recoverInterrupted", root)) as { lease: unknown };
  expect(recovery).toMatchObject({ state: "nothing-to-do" });
  // The lease has to lead back to the very root that was opened.
  expect(await readLeasedWorld(recovery.lease, (leased) => Promise.resolve(leased))).toEqual({
    ok: true,
    value: root,
  });
});

test("identity questions are about the core's own world, whatever the page sends", async () => {
  setActiveWorld(root);
  expect(await ask("world-identity:adopt", "/elsewhere")).toMatchObject({ ok: true, status: { path: root } });
  // The folder began empty, so the manifest found here is the one that adopting left behind.
  expect(await ask("world-manifest:create")).toMatchObject({ ok: false, reason: "already-exists" });
});

test("only a folder that the core has supplied joins the list, and an empty path is none", async () => {
  for (const path of ["", "/home"])
    await expect(ask("recent-folders:add", path)).rejects.toThrow("not chosen in Tavro");
  expect(await ask("recent-folders:list")).toEqual([]);
});
