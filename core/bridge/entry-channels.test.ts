/*
 * Drives the entry channels through a real registry and real files in a temporary world, without a
 * window. Each test calls `ask` with a channel's name, as a page would, and then looks at the
 * answer and at the folder itself. The active world is state shared by the whole process, so each
 * test that needs one sets it and the clean-up takes it away. The recurring rule is that a save
 * names the version it replaces, and that a refused save leaves the disk as it was.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ParsedEntry } from "../../common/entries.ts";
import type { EntryIntentMember } from "../../common/persistence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { issueWorldLease, setActiveWorld } from "../world/world-lease.ts";
import { registerEntryChannels } from "./entry-channels.ts";
import { createBridgeRegistry, noOwnerService } from "./registry.ts";

let world: string;
let achievements: unknown[];
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "entry-channels-"));
  await mkdir(path.join(world, "places"));
  achievements = [];
  // The fake `messages` only remembers each handler under its channel, which lets `ask` call it
  // directly.
  const handlers = new Map<string, (...args: never[]) => unknown>();
  const messages = {
    handle: (channel: string, handler: (...args: never[]) => unknown) => void handlers.set(channel, handler),
    listen: () => undefined,
  };
  registerEntryChannels(createBridgeRegistry(messages as never, noOwnerService), {
    // Both recorders write into one list, so the tests can also check the order in which they are
    // called.
    recordNewEntryAchievements: async (members) => {
      for (const { type, created } of members) if (created) achievements.push(`new ${type}`);
    },
    recordMapPinAchievements: async (members) =>
      void achievements.push(`pins of ${members.map(({ id }) => id).join()}`),
  });
  // The empty object takes the place of the event that comes before a handler's own arguments.
  ask = async (channel, ...args) => handlers.get(channel)?.(...([{}, ...args] as never[]));
});
afterEach(async () => {
  vi.restoreAllMocks();
  // The active world outlives a single test. Left set, it would point the next test at a deleted
  // folder.
  setActiveWorld(null);
  await rm(world, { recursive: true, force: true });
});

const inn = (): Promise<string> => readFile(path.join(world, "places/inn.md"), "utf8");
/**
 * By default the member is a new entry: "absent" says that no file may exist yet. `more` is spread
 * last and can replace any of this.
 */
const place = (id: string, more: Partial<EntryIntentMember> = {}): EntryIntentMember => ({
  type: "place",
  id,
  frontmatter: { id, name: id },
  body: "",
  expectedByteHash: "absent",
  derivation: "authored",
  ...more,
});

test("an entry is saved, read back, and saved again only over the version that was read", async () => {
  setActiveWorld(world);
  const created = await ask(
    "entries:save",
    "place",
    "inn",
    { id: "inn", name: "The Inn" },
    "Warm.",
    "absent",
  );
  expect(created).toMatchObject({ ok: true, relativePath: "places/inn.md", created: true });
  expect(achievements).toEqual(["new place", "pins of inn"]);

  const loaded = (await ask("entries:load", "places/inn.md")) as ParsedEntry;
  expect(loaded).toMatchObject({ type: "place", body: "Warm.", byteHash: entryByteHash(await inn()) });
  // Adds a key that the program does not know to what was read, so the second save carries more
  // than the first.
  const frontmatter = { ...loaded.frontmatter, later_key: { kept: true } };
  expect(await ask("entries:save", "place", "inn", frontmatter, "Warmer.", loaded.byteHash)).toMatchObject({
    ok: true,
    created: false,
    identity: { state: "present", value: loaded.frontmatter["object_uid"] },
  });

  const before = await inn();
  // The save above replaced "Warm." with "Warmer.", so the hash that was read is now out of date.
  // "absent" is just as stale, because the file exists. The hash in capitals is not a valid token
  // at all, which makes it a faulty request and not a stale one.
  for (const [token, status] of [
    [loaded.byteHash, "editor-stale"],
    ["absent", "editor-stale"],
    [loaded.byteHash.toUpperCase(), "invalid-intent"],
  ]) {
    expect(await ask("entries:save", "place", "inn", {}, "Lost?", token)).toMatchObject({
      ok: false,
      status,
    });
  }
  // A missing body rejects the call instead of giving an answer with a status.
  await expect(ask("entries:save", "place", "inn", {}, undefined, loaded.byteHash)).rejects.toThrow(
    "was not saved",
  );
  // Compares the full text after all four refused saves, so even a partial write would show.
  expect(await inn()).toBe(before);
  expect(await ask("entries:exists", "place", "inn")).toBe(true);
  expect(await ask("entries:exists", "unheard-of", "inn")).toBe(false);
});

test("entries of one action are saved together or not at all", async () => {
  setActiveWorld(world);
  const save = (members: EntryIntentMember[], subsystem = "test") =>
    ask("entries:saveIntent", { intent: "Save places", subsystem, members });
  expect(await save([place("inn"), place("mill")])).toMatchObject({
    ok: true,
    results: [{ id: "inn" }, { id: "mill" }],
  });
  expect(achievements).toEqual(["new place", "new place", "pins of inn,mill"]);
  // "barn" alone could be saved, but "mill" exists already. The listing below proves that no
  // barn.md was left behind by the refused action.
  expect(await save([place("barn"), place("mill")])).toMatchObject({ ok: false, status: "editor-stale" });
  expect((await readdir(path.join(world, "places"))).sort()).toEqual(["inn.md", "mill.md"]);

  achievements = [];
  // The barn is new, yet nothing is recorded: this subsystem's name keeps a bulk creation out of
  // the achievements.
  expect(await save([place("barn")], "bulkCreateEntries")).toMatchObject({ ok: true });
  expect(achievements).toEqual([]);
});

test("a save never touches a file whose text it cannot keep", async () => {
  setActiveWorld(world);
  // The first file holds the byte 0xE9, which is not valid UTF-8 where it stands. The second opens
  // a YAML list and never closes it. Both can still be loaded, but writing either back would lose
  // what the file really held.
  for (const odd of [
    Buffer.from("---\nname: caf\xe9\n---\n", "latin1"),
    Buffer.from("---\nname: [x\n---\n"),
  ]) {
    await writeFile(path.join(world, "places/inn.md"), odd);
    const loaded = (await ask("entries:load", "places/inn.md")) as ParsedEntry;
    // The token is the current one, so the refusal comes from the file's content and not from
    // staleness.
    const saved = await ask("entries:save", "place", "inn", loaded.frontmatter, loaded.body, loaded.byteHash);
    expect(saved).toMatchObject({ ok: false, status: "unreadable-target" });
    expect(await readFile(path.join(world, "places/inn.md"))).toEqual(odd);
  }
});

test("an entry whose file ends in capital letters can be saved, and replaces no other", async () => {
  setActiveWorld(world);
  // Each file contains its own name. The two mills differ only in the case of their ending, so
  // this needs a disk that tells such names apart.
  for (const name of ["INN.MD", "mill.MD", "mill.md"])
    await writeFile(path.join(world, "places", name), name);
  const [entry] = (await ask("entries:loadAll")) as ParsedEntry[];
  expect(await ask("entries:save", "place", "INN", { name: "Inn" }, "Warm.", entry!.byteHash)).toMatchObject({
    ok: true,
    relativePath: "places/INN.md",
  });
  // INN.MD has become INN.md and no second file stands beside it, while both mills are still
  // there.
  expect((await readdir(path.join(world, "places"))).sort()).toEqual(["INN.md", "mill.MD", "mill.md"]);
});

test("a whole world is read only under the lease of the world that is open", async () => {
  setActiveWorld(world);
  await writeFile(path.join(world, "places/inn.md"), "Warm.");
  // A lease belongs to the world that is active when it is issued, so the world has to be set
  // first.
  const lease = issueWorldLease();
  expect(await ask("entries:loadWorldSnapshot", lease)).toMatchObject({ ok: true, entries: [{ id: "inn" }] });
  expect(await ask("entries:loadFirst", lease)).toMatchObject({ ok: true, entries: [{ id: "inn" }] });
  expect(await ask("entries:loadAll")).toMatchObject([{ id: "inn" }]);
  // Only the active world changes here; the lease and the files stay the same. Both reads under
  // the old lease must now refuse, and not show entries of either world.
  setActiveWorld(`${world}-other`);
  const refusal = { ok: false, reason: "world-changed" };
  expect(await ask("entries:loadWorldSnapshot", lease)).toMatchObject(refusal);
  expect(await ask("entries:loadFirst", lease)).toMatchObject(refusal);
});

test("a folder that the disk does not give out is named, and the rest of the world is shown", async () => {
  setActiveWorld(world);
  await mkdir(path.join(world, "characters"));
  for (const file of ["places/inn.md", "characters/ann.md"]) await writeFile(path.join(world, file), "");
  // The real function is taken before the spy replaces it. Otherwise the call inside the mock
  // would call the mock again, without end.
  const { readdir: list } = fs.promises;
  const lists = vi.spyOn(fs.promises, "readdir").mockImplementation((async (folder: string, how: never) => {
    if (folder.endsWith("characters")) throw Object.assign(new Error("denied"), { code: "EACCES" });
    return list(folder, how);
  }) as never);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // Modules that import `readdir` by name hold their own binding, which a change to `fs.promises`
  // does not reach. This call carries the mock over to them.
  syncBuiltinESMExports();
  try {
    expect(await ask("entries:loadWorldSnapshot", issueWorldLease())).toMatchObject({
      ok: true,
      entries: [{ id: "inn" }],
      closedFolders: ["characters"],
    });
  } finally {
    // First the real function returns, then the bindings follow it. The other way round they would
    // keep the mock for later tests.
    lists.mockRestore();
    syncBuiltinESMExports();
  }
});

test("a path out of the world reads nothing, and no world means no answer", async () => {
  await expect(ask("entries:load", "places/inn.md")).rejects.toThrow("no doverodiz folder is configured");
  // An empty intent is answered even with no world open, so the members are checked before a world
  // is asked for.
  expect(await ask("entries:saveIntent", { intent: "x", subsystem: "x", members: [] })).toEqual({
    ok: false,
    status: "invalid-intent",
    error: "an intent carries at least one Entry",
  });
  setActiveWorld(world);
  // The first path climbs out of the world. The second stays inside, but lies one folder deeper
  // than the entries in these tests. Both give null and not an error.
  expect(await ask("entries:load", "../x.md")).toBeNull();
  expect(await ask("entries:load", "places/deep/x.md")).toBeNull();
});
