/*
 * Deletes worlds, takes them off the list and shows them in the file manager, using real folders,
 * links and a real list of recent folders. A plain folder plays the system's trash, so a test can
 * look at what arrived there. `makeWorld` creates and lists a world, `tokenOf` does the preview,
 * and `deleteWorld` must be given that token, as it would after a person's review. The context is
 * shared and built anew before each test; tests change its open world, trash or list to bring
 * about the case they need.
 */
import { access, mkdir, mkdtemp, readdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { localRecordsIn } from "../../collab/outbox/local-records.ts";
import { queueVerdictReport } from "../../collab/verdicts/pending-verdicts.ts";
import { supplyPath } from "../../base/supplied-paths.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { createRecentFolders } from "../recent-folders.ts";
import { provideCollaborationRecords } from "./collaboration-records.ts";
import {
  deleteWorld,
  looksLikeHalvekWorld,
  previewWorldDeletion,
  removeWorldFromList,
  revealInsideWorld,
  revealWorld,
  type WorldRemovalContext,
} from "./world-removal.ts";

let folder: string;
let home: string;
let context: WorldRemovalContext;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "removal-"));
  home = join(folder, "home");
  const trash = join(folder, "trash");
  const userDataDir = join(folder, "data");
  await mkdir(join(home, "Documents"), { recursive: true });
  await mkdir(trash);
  // The list is a real one on disk, and the policy's known worlds come from it too, so listing a
  // folder affects both.
  const worldList = createRecentFolders({ dataFolder: userDataDir });
  context = {
    currentWorld: null,
    protectedPaths: ["", home, join(home, "Documents")],
    // A rename moves the folder whole and keeps its last name. It works because trash and worlds
    // lie under the same temporary folder.
    trashItem: (path) => rename(path, join(trash, basename(path))),
    deletion: {
      userDataDir,
      // With nobody signed in, the records of all accounts count.
      localAccountId: async () => null,
      knownWorldRoots: async () => (await worldList.listRecentFolders()).map(({ path }) => path),
    },
    closeWorld: vi.fn<() => Promise<void>>(async () => undefined),
    worldList,
  };
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Unlike its namesake in the policy's tests, this takes a full path. It also creates missing
 * parents, so a write into a deleted world would bring the folder back.
 */
async function write(path: string, text = ""): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

/** A listed folder that is a world. */
async function makeWorld(path: string): Promise<string> {
  // `_world` stays empty: without a manifest the world has no id, and the policy finds it local
  // with nothing to acknowledge. Tests that need traces of sharing write a manifest themselves.
  await mkdir(join(path, "_world"), { recursive: true });
  await write(join(path, "characters/aria.md"), "---\nid: aria\n---\n");
  await context.worldList.addRecentFolder(path);
  return path;
}

/**
 * Throws the refusal's message, so a test that expected a token fails with the reason and not with
 * a missing value.
 */
async function tokenOf(world: string): Promise<string> {
  const policy = await previewWorldDeletion(world, context);
  if (policy.status === "refused") throw new Error(policy.message);
  return policy.token;
}

/**
 * Any failure of `access` counts as absence, and links are followed, so a link to nothing is not
 * there.
 */
const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

test("a world goes to the trash whole, off the list, and nothing can be saved into it afterwards", async () => {
  const world = await makeWorld(join(home, "Documents", "Tavro", "Vale"));
  // The neighbour's path begins with the whole path of "Vale", so comparing bare text would take
  // it for a folder inside the deleted world.
  const neighbour = await makeWorld(join(home, "Documents", "Tavro", "Vale 2"));
  context.currentWorld = world;
  // Kept before the replacement below, which would otherwise call itself.
  const { trashItem } = context;
  let lateSave = Promise.resolve();
  context.trashItem = async (path) => {
    // The save is started in the middle of the deletion and not awaited here: the deletion is
    // itself waiting for this function, so a save that waits for its turn would hold up both.
    lateSave = withWorldTransaction(world, () => write(join(world, "characters/late.md")));
    // Marks the rejection as handled, or Node would report it before the test gets to look at it.
    // `lateSave` itself still rejects.
    lateSave.catch(() => undefined);
    await trashItem?.(path);
  };

  expect(await deleteWorld(world, context, { token: await tokenOf(world) })).toEqual({
    status: "deleted",
    folders: [expect.objectContaining({ path: neighbour })],
    toOsTrash: true,
    closedCurrent: true,
    localCleanup: "complete",
  });
  expect(context.closeWorld).toHaveBeenCalledOnce();
  expect(await readdir(join(folder, "trash", "Vale"))).toEqual(["_world", "characters"]);
  await expect(lateSave).rejects.toThrow("this world was deleted");
  // Had the late save run, its `write` would have created the folder again.
  expect(await isThere(world)).toBe(false);
  expect(await isThere(neighbour)).toBe(true);
});

// Targets are functions because `home` and `context` get their values only in `beforeEach`, after
// this table is built.
test.each<{ name: string; target: () => Promise<string>; reason: string }>([
  {
    name: "a world that this computer does not list",
    async target() {
      const world = await makeWorld(join(home, "world"));
      // It is a proper world in every other way, so only its absence from the list can be the
      // reason.
      await context.worldList.removeRecentFolder(world);
      return world;
    },
    reason: "not-in-list",
  },
  { name: "the home folder", target: () => makeWorld(home), reason: "protected-location" },
  {
    name: "the documents folder, opened as a world",
    target: () => makeWorld(join(home, "Documents")),
    reason: "protected-location",
  },
  { name: "a folder above the home folder", target: () => makeWorld(folder), reason: "protected-location" },
  {
    name: "the documents folder, reached through a link",
    // The link is in the middle of the path and the path's text differs from the protected one, so
    // only the real location gives it away. Its last part is a true folder, hence the reason is
    // not "symlink".
    async target() {
      await symlink(home, join(folder, "another-way-home"));
      return makeWorld(join(folder, "another-way-home", "Documents"));
    },
    reason: "protected-location",
  },
  {
    name: "a folder that a linked documents folder really lies in",
    // Here the protected path is the link. "disk" has nothing to do with the home folder by name,
    // but the documents really lie in disk/docs and would go with it.
    async target() {
      await mkdir(join(folder, "disk", "docs"), { recursive: true });
      await rm(join(home, "Documents"), { recursive: true });
      await symlink(join(folder, "disk", "docs"), join(home, "Documents"));
      return makeWorld(join(folder, "disk"));
    },
    reason: "protected-location",
  },
  {
    name: "a world with another one inside",
    // Both worlds are listed; deleting the outer one would take the inner one along.
    async target() {
      const world = await makeWorld(join(home, "world"));
      await makeWorld(join(world, "stories", "inner"));
      return world;
    },
    reason: "overlaps-other-world",
  },
  {
    name: "a world inside the open one, which is not listed",
    // The open folder is never put on the list, so the overlap can only be found by looking at
    // `currentWorld` as well.
    async target() {
      context.currentWorld = join(home, "open");
      return makeWorld(join(home, "open", "inner"));
    },
    reason: "overlaps-other-world",
  },
  {
    name: "a link to a world",
    // The link is listed in its own right, so the refusal is about the link and not about the
    // list.
    async target() {
      const world = await makeWorld(join(home, "world"));
      await symlink(world, join(home, "link"));
      await context.worldList.addRecentFolder(join(home, "link"));
      return join(home, "link");
    },
    reason: "symlink",
  },
  {
    name: "a file",
    async target() {
      await write(join(home, "file"));
      await context.worldList.addRecentFolder(join(home, "file"));
      return join(home, "file");
    },
    reason: "not-a-directory",
  },
  {
    name: "a folder of something else",
    // A Markdown file alone does not make a world: there is no `_world` folder and the note has no
    // id.
    async target() {
      await write(join(home, "taxes/2025.md"), "Owed: a lot.");
      await context.worldList.addRecentFolder(join(home, "taxes"));
      return join(home, "taxes");
    },
    reason: "not-a-halvek-world",
  },
  {
    name: "a folder that is gone",
    // Listing does not require the folder to exist, so an entry can outlive its world.
    async target() {
      await context.worldList.addRecentFolder(join(home, "gone"));
      return join(home, "gone");
    },
    reason: "missing",
  },
  {
    name: "the top of the drive",
    target: () => context.worldList.addRecentFolder("/").then(() => "/"),
    reason: "protected-location",
  },
  { name: "no path at all", target: async () => "world", reason: "invalid-path" },
])("never deletes $name", async ({ target, reason }) => {
  const place = await target();
  context.trashItem = vi.fn<(path: string) => Promise<void>>();
  expect(await previewWorldDeletion(place, context)).toMatchObject({ status: "refused", reason });
  // No token is passed, yet the reason is still the one about the place: where a folder lies is
  // judged before what was reviewed. Asking for a permanent deletion does not get past it either.
  expect(await deleteWorld(place, context, { permanent: true })).toMatchObject({ status: "refused", reason });
  expect(context.trashItem).not.toHaveBeenCalled();
});

test("a deletion that the person did not review, or not in full, deletes nothing and closes nothing", async () => {
  const world = await makeWorld(join(home, "world"));
  context.currentWorld = world;
  // Without a token there was no review, which is answered like a review that has gone out of
  // date.
  expect(await deleteWorld(world, context, {})).toMatchObject({ reason: "deletion-state-changed" });

  const uid = "0b7e2a3c-1111-4222-8333-444455556666";
  // Owed decisions are looked up by the world's id, so the manifest has to be there for the report
  // below to count.
  await write(join(world, "_world/world.yaml"), `world_uid: ${uid}\nmanifest_version: 1\n`);
  provideCollaborationRecords(localRecordsIn);
  const objects = [{ objectUid: "mira", acceptedFields: [], rejectedFields: [], wholeRejected: true }];
  const owed = { changesetUid: "p1", proposalAttestation: "seen", decidedAt: "2026-01-01", objects };
  await queueVerdictReport(world, uid, owed, true);
  // Taken only after the report is queued; a token from before would no longer match the facts.
  const token = await tokenOf(world);
  expect(await deleteWorld(world, context, { token })).toMatchObject({ reason: "acknowledgement-required" });
  // Losses are acknowledged by kind. The count needs no repeating, since the token already stands
  // for the exact reports.
  const acknowledged = ["discard-undelivered-reports"];
  // The owed report is a trace of sharing, and a world with such traces may go to the trash but
  // not be erased outright.
  expect(await deleteWorld(world, context, { token, acknowledged, permanent: true })).toMatchObject({
    reason: "vodeziz-eviz-no-permanent",
  });
  expect(context.closeWorld).not.toHaveBeenCalled();
  expect(await isThere(world)).toBe(true);
  // The same token still works after three refusals that used it or left it out, because none of
  // them changed the world.
  expect(await deleteWorld(world, context, { token, acknowledged })).toMatchObject({ status: "deleted" });
});

test("a trash that takes nothing leaves the world, and the same review allows to erase it", async () => {
  const world = await makeWorld(join(home, "world"));
  const outside = join(home, "letters");
  await write(join(outside, "dear.txt"));
  // Erasing must take away this link without following it, or the letters outside the world would
  // be lost too.
  await symlink(outside, join(world, "letters"));
  context.currentWorld = world;
  // One review serves all three attempts: a failed one changes none of the facts, and whether the
  // world is open is not among them.
  const token = await tokenOf(world);

  // Leaves the key out altogether, which stands for a computer that offers no trash, as opposed to
  // one whose trash fails.
  const { trashItem: _none, ...withoutTrash } = context;
  expect(await deleteWorld(world, withoutTrash, { token })).toEqual({
    status: "failed",
    reason: "no-os-trash",
    message:
      "Your computer's Recycle Bin is not available, so Tavro could not move this world there. Nothing was deleted.",
    stillExists: true,
    permanentAllowed: true,
  });
  // A missing trash is noticed before the open world is closed. The failing one below is noticed
  // only on use, so there the result says `closedCurrent: true`.
  expect(context.closeWorld).not.toHaveBeenCalled();

  // The code on the error is what the message turns into "permission denied"; the error's own text
  // does not appear.
  context.trashItem = () => Promise.reject(Object.assign(new Error("no"), { code: "EPERM" }));
  expect(await deleteWorld(world, context, { token })).toMatchObject({
    reason: "no-os-trash",
    message:
      "Tavro could not move this world to your computer's Recycle Bin (permission denied). Nothing was deleted.",
    closedCurrent: true,
  });

  // Plays the caller's part after the world was closed, so the last attempt finds nothing to
  // close.
  context.currentWorld = null;
  const erased = await deleteWorld(world, context, { token, permanent: true });
  expect(erased).toMatchObject({ status: "deleted", toOsTrash: false, closedCurrent: false, folders: [] });
  expect(await isThere(world)).toBe(false);
  // Only the link was part of the world.
  expect(await readdir(outside)).toEqual(["dear.txt"]);
});

test("a list that cannot be written does not undo the deletion", async () => {
  const world = await makeWorld(join(home, "world"));
  // Only the removal fails. `knownWorldRoots` goes on reading the original list, so the world
  // still counts as listed and the deletion gets as far as the list.
  context.worldList = {
    ...context.worldList,
    removeRecentFolder: () => Promise.reject(new Error("disk full")),
  };
  // The folder is gone by then, so the result stays "deleted"; the entry that could not be removed
  // is still among the folders.
  expect(await deleteWorld(world, context, { token: await tokenOf(world) })).toMatchObject({
    status: "deleted",
    listUpdateFailed: true,
    folders: [{ path: world }],
  });
});

test("an older world is known by an entry that bears its file's name", async () => {
  const aria = join(home, "old/characters/aria.md");
  // There is no `_world` folder here, so the entry alone decides. Its id must equal the file's
  // name to the letter: "Aria" does not match aria.md.
  await write(aria, "---\nid: Aria\n---\n");
  expect(await looksLikeHalvekWorld(join(home, "old"))).toBe(false);
  await write(aria, "---\nid: aria\n---\n");
  expect(await looksLikeHalvekWorld(join(home, "old"))).toBe(true);

  await mkdir(join(home, "linked"));
  // The link leads to a real folder, but `_world` has to be a folder of its own to count.
  await symlink(home, join(home, "linked/_world"));
  expect(await looksLikeHalvekWorld(join(home, "linked"))).toBe(false);
});

test("the open world stays on the list; any other leaves it with its files in place", async () => {
  const world = await makeWorld(join(home, "world"));
  context.currentWorld = world;
  // The slash at the end must not hide that this is the open world.
  expect(await removeWorldFromList(`${world}/`, context)).toMatchObject({ reason: "currently-open" });
  context.currentWorld = null;
  expect(await removeWorldFromList(world, context)).toEqual({ status: "removed", folders: [] });
  expect(await isThere(join(world, "characters/aria.md"))).toBe(true);
});

test("only listed worlds, what lies in the open one, and exports are shown in the file manager", async () => {
  const world = await makeWorld(join(home, "world"));
  const reveal = vi.fn<(path: string) => void>();
  // A copy with a world open and `reveal` recorded; the shared context keeps neither.
  const shown = { ...context, currentWorld: world, reveal };
  expect(await revealWorld(home, shown)).toMatchObject({ status: "refused" });
  // A step upwards, an empty path, a full path elsewhere, and a sibling whose name merely begins
  // like the world's.
  for (const target of ["..", "", "/etc", `${world}-2`]) {
    expect(await revealInsideWorld(target, shown)).toMatchObject({ status: "refused" });
  }
  // The path lies within the world, so it is reported as missing and not refused.
  expect(await revealInsideWorld("characters/nobody.md", shown)).toMatchObject({ status: "missing" });
  expect(reveal).not.toHaveBeenCalled();
  await revealWorld(world, shown);
  await revealInsideWorld("characters/aria.md", shown);
  const exported = join(home, "Documents");
  // Documents lies outside the world and is refused until `supplyPath` has been given it, so this
  // check has to come before the next call.
  expect(await revealInsideWorld(exported, shown)).toMatchObject({ status: "refused" });
  // With no world open, the supplied path alone is what allows it to be shown.
  await revealInsideWorld(supplyPath(exported), { ...shown, currentWorld: null });
  // The full list of calls, in order: the relative path arrives joined to the world's, and no
  // refused or missing target got through.
  expect(reveal.mock.calls).toEqual([[world], [join(world, "characters/aria.md")], [exported]]);
});
