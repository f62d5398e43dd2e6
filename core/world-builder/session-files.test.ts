/*
 * Checks how World Builder sessions are saved to and listed from a world folder on disk. Each test
 * builds its own temporary world, calls the real functions and compares both their answers and,
 * where writing matters, the files left behind. Saving works by version: the caller passes the
 * token it last saw, or `absent` for a new session, and a mismatch gives `stale`. Bad input gives
 * `invalid`, and a failed write gives `write-failed`.
 */
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { WORLD_BUILDER_SESSIONS_DIR } from "../../common/world-builder/session-files.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { listWorldBuilderSessions, MAX_SESSION_BYTES, saveWorldBuilderSession } from "./session-files.ts";

const id = "wb-20261101-093000-abc123";
const text = `world_builder_session: 1\nid: ${id}\n`;
const first = { id, text, expected: "absent" };

test("a session is saved only over the version that was read", async () => {
  await using home = await worldOnDisk({});
  expect(await listWorldBuilderSessions(home.world)).toEqual({ sessions: [], problems: [] });
  const saved = await saveWorldBuilderSession(home.world, first);
  const [listed] = (await listWorldBuilderSessions(home.world)).sessions;
  // The token from a save equals the listed one, so either can serve as `expected` for the next
  // save.
  expect(saved).toEqual({ ok: true, token: listed!.token });
  const next = { id, text: `${text}state: ended\n`, expected: listed!.token };
  expect(await saveWorldBuilderSession(home.world, first)).toMatchObject({ status: "stale" });
  expect(await saveWorldBuilderSession(home.world, next)).toMatchObject({ ok: true });
  // The token still names the first version, which `next` has replaced, so even putting back the
  // first text is stale.
  expect(await saveWorldBuilderSession(home.world, { ...next, text })).toMatchObject({ status: "stale" });
  expect(await home.read(`${WORLD_BUILDER_SESSIONS_DIR}/${id}.yaml`)).toBe(next.text);
});

// Each row changes one field of a valid save, so only that field can cause the refusal. The size
// row counts bytes: `é` takes two in UTF-8, so half the limit in letters already fills it, and the
// text before them goes over.
test.each([
  [{ id: `../${id}` }, "not a World Builder session key"],
  [{ expected: "A".repeat(64) }, "which version it replaces"],
  [{ text: `${text}# ${"é".repeat(MAX_SESSION_BYTES / 2)}` }, "too large"],
  [{ text: "[" }, "could not be read back"],
  [{ text: text.replace("1", '"1"') }, "not a World Builder session Tavro can save"],
  [{ text: text.replace("123", "124") }, "a different key"],
])("a save is refused and writes nothing (%#)", async (part, error) => {
  await using home = await worldOnDisk({});
  expect(await saveWorldBuilderSession(home.world, { ...first, ...part })).toMatchObject({
    status: "invalid",
    error: expect.stringContaining(error) as string,
  });
  // An empty world folder shows that a refused save doesn't even create the sessions folder.
  expect(await readdir(home.world)).toEqual([]);
});

test("files that are no sessions are named and left alone", async () => {
  const inFolder = (name: string) => `${WORLD_BUILDER_SESSIONS_DIR}/${name}.yaml`;
  const large = id.replace("abc", "big");
  await using home = await worldOnDisk({
    [inFolder(id)]: text,
    [inFolder("notes")]: "",
    [inFolder(large)]: "x".repeat(MAX_SESSION_BYTES + 1),
  });
  // Arrays must match in length and order here, so `notes.yaml` comes before the `wb-` file and no
  // valid session is listed as a problem.
  expect(await listWorldBuilderSessions(home.world)).toMatchObject({
    sessions: [{ id }],
    problems: [{ file: "notes.yaml" }, { file: `${large}.yaml` }],
  });
});

test("a folder that leads out of the world is neither read nor written", async () => {
  // The `keep` file brings the parent folder into being, which `symlink` would not create.
  await using home = await worldOnDisk({ "_world/world-builder/keep": "" });
  const outside = join(home.folder, "outside");
  await mkdir(outside);
  await writeFile(join(outside, "other.yaml"), "");
  await symlink(outside, join(home.world, WORLD_BUILDER_SESSIONS_DIR));
  await expect(listWorldBuilderSessions(home.world)).rejects.toThrow(/link/);
  // Listing rejects on the link, but saving reports it as a status.
  expect(await saveWorldBuilderSession(home.world, first)).toMatchObject({ status: "write-failed" });
  expect(await readdir(outside)).toEqual(["other.yaml"]);
});
