/*
 * Checks the entry-type handlers by calling them directly, against a fresh temporary folder for
 * each test. The setup keeps the registered handlers in a map by channel name, and `ask` looks one
 * up there and calls it. Which world is open is state held by the lease module, so a test that
 * needs a world opens it itself, and the teardown closes it before the folder goes.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { Schema } from "../../common/schemas.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { createBridgeRegistry, noOwnerService } from "./registry.ts";
import { registerSchemaChannels } from "./schema-channels.ts";

let world: string;
let achievements: string[];
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "schema-channels-"));
  achievements = [];
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const messages = {
    handle: (channel: string, handler: (...args: never[]) => unknown) => {
      handlers.set(channel, handler as (...args: unknown[]) => unknown);
      return () => undefined;
    },
    listen: () => () => undefined,
  };
  // A channel that was never registered makes the returned promise reject, because the lookup and
  // the call happen inside an async function.
  ask = async (channel, ...args) => handlers.get(channel)!(null, ...args);
  registerSchemaChannels(createBridgeRegistry(messages, noOwnerService), {
    protectedPaths: () => [],
    recordAchievementCandidate: async (event, id) => void achievements.push(`${event} ${id}`),
  });
});
afterEach(async () => {
  setActiveWorld(null);
  await rm(world, { recursive: true, force: true });
});

test("saving a type of the world's own counts as an achievement once it has landed", async () => {
  setActiveWorld(world);
  const ship: Schema = {
    id: "ship",
    name: "Ship",
    folder: "ships",
    sort_order: 1,
    custom: false,
    fields: [],
  };
  const types = (await ask("schemas:save", ship, "absent")) as Schema[];
  expect(types.map(({ id }) => id)).toContain("ship");
  const place = types.find(({ id }) => id === "place");
  // What is no token means no token.
  await ask("schemas:save", place, null);
  // The token "absent" claims that no file exists yet. The first save made ship.yaml, so the same
  // claim now fails.
  await expect(ask("schemas:save", ship, "absent")).rejects.toThrow("ship.yaml");
  await expect(ask("schemas:save", { ...ship, id: "boat", folder: "Ships" }, "absent")).rejects.toThrow(
    "two types cannot share",
  );
  await expect(ask("schemas:save", null, "absent")).rejects.toThrow("was not saved");
  // Five saves leave one record: `place` is a built-in id, and the three refused saves end before
  // the recording.
  expect(achievements).toEqual(["custom_schema_saved ship"]);
});

test("without an open world the built-in types are still known, and nothing else is", async () => {
  expect(await ask("schemas:bundledIds")).toHaveLength(18);
  expect(Object.keys((await ask("schemas:activeTemplateShapes")) as object)).toHaveLength(18);
  expect(await ask("schemas:earlierBuiltInIds")).toEqual([]);
  await expect(ask("schemas:listAll")).rejects.toThrow("no doverodiz folder is configured");
});
