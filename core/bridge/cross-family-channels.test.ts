/*
 * Checks saving several files as one intent and following up a rename, asked through a test bridge
 * over a temporary world folder. A token read through the settings-files channels goes into a
 * save, and the answer to that save supplies the token for the next. The active world is state
 * shared by the whole module, so it is set before each test and cleared afterwards.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { entryCalls as calls } from "../../common/bridge/entries.ts";
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { SingletonAction } from "../../common/cross-family.ts";
import { DEFAULT_EVENT_TYPES } from "../../common/world-settings.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerCrossFamilyChannels } from "./cross-family-channels.ts";
import { createTestBridge } from "./registry-testing.ts";
import type { TestBridge } from "./registry-testing.ts";
import { registerSettingsFilesChannels } from "./settings-files-channels.ts";

let world: string;
let bridge: TestBridge;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "cross-family-channels-"));
  setActiveWorld(world);
  bridge = createTestBridge();
  // The device's data folder lies inside the world folder, so removing the world clears both.
  registerCrossFamilyChannels(bridge.registry, { dataFolder: path.join(world, "device") });
  registerSettingsFilesChannels(bridge.registry);
});
afterEach(async () => {
  // The world is let go before its folder is deleted, so that the active world never points at a
  // missing folder.
  setActiveWorld(null);
  await rm(world, { recursive: true, force: true });
});

const list = () => readFile(path.join(world, "event-types.json"), "utf8");
/**
 * The list is always the first member. Both "member: 0" in a stale answer and "causedByIndex: 0"
 * in newEvent refer to it.
 */
const save = (action: SingletonAction, expected: string, ...more: object[]) =>
  bridge.ask(calls.crossFamilySaveIntent, {
    intent: "Save event types",
    subsystem: "test",
    members: [{ family: "singleton", action, expected, derivation: "authored" }, ...more],
  });
/**
 * Different counts give different contents, so saving 8 types after 9 is a real change to the
 * file.
 */
const eventTypes = (count: number): SingletonAction => ({
  family: "event-types",
  types: DEFAULT_EVENT_TYPES.slice(0, count),
});
/**
 * "absent" means that no such file may exist yet; the event is saved as a consequence of the list
 * at index 0.
 */
const newEvent = {
  family: "entry",
  type: "event",
  id: "feast",
  frontmatter: { id: "feast" },
  body: "",
  expected: "absent",
  derivation: "generated",
  causedByIndex: 0,
};

test("a list is saved over the read it was made from, and its answer is good for the next save", async () => {
  // No list has been written yet, as "created: true" below confirms, and the read still gives a
  // token that a save accepts.
  const { token } = await bridge.ask(oneFileCalls.readEventTypes);
  const saved = await save(eventTypes(9), token, newEvent);
  if (!saved.ok) throw new Error(saved.error);
  expect(saved.results).toEqual([
    { family: "singleton", relativePath: "event-types.json", token: expect.any(String), created: true },
    expect.objectContaining({ relativePath: "events/feast.md" }),
  ]);
  // The same token a second time: the save above has moved the list on, so it is now stale.
  expect(await save(eventTypes(8), token)).toMatchObject({ status: "editor-stale", member: 0 });

  // Another program writes the list: the token stands for what was saved, not for what lies there now.
  const next = saved.readTokens["event-types"]!;
  const ours = await list();
  // One added newline is enough to make the token stale. Putting the former text back makes it
  // good again, so the token goes by content and not by the time of writing.
  await writeFile(path.join(world, "event-types.json"), `${ours}\n`);
  expect(await save(eventTypes(8), next)).toMatchObject({ status: "editor-stale", member: 0 });
  await writeFile(path.join(world, "event-types.json"), ours);
  expect(await save(eventTypes(8), next)).toMatchObject({ ok: true });
  expect(JSON.parse(await list())).toHaveLength(8);
});

test("what is no intent is answered without an open world, anything else needs one", async () => {
  setActiveWorld(null);
  // The shape of the request is judged before the world is looked up, so this gets an answer and
  // not an exception.
  expect(await bridge.ask(calls.crossFamilySaveIntent, { origin: "me" })).toMatchObject({
    ok: false,
    status: "invalid-intent",
  });
  // A well-formed intent gets as far as needing a world and rejects there; the token "x" plays no
  // part.
  await expect(save(eventTypes(9), "x")).rejects.toThrow("no doverodiz folder is configured");
  // This request lacks "ambiguous", which the next test sends. The failure comes back in the usual
  // shape of the answer, so the page needs no separate path for it.
  expect(await bridge.ask(calls.entryRenameFollowUp, { type: "place", fromId: "a", toId: "b" })).toEqual({
    worldPaths: [],
    changed: [],
    failed: [{ what: "the follow-up", reason: "the request was not understood" }],
  });
});

test("a rename is followed in the world and on this computer", async () => {
  await mkdir(path.join(world, "device/halvek-tree-layout"), { recursive: true });
  // The layout belongs to this computer and sits under the data folder given at registration. Its
  // file name carries the old id, a, which the rename has to follow.
  await writeFile(path.join(world, "device/halvek-tree-layout/family-a.json"), "{}");
  const renamed = { type: "character", fromId: "a", toId: "b", ambiguous: false };
  expect(await bridge.ask(calls.entryRenameFollowUp, renamed)).toMatchObject({
    changed: ["family-tree layouts"],
    failed: [],
  });
});
