/*
 * Runs the load-time resolver and the person's own answers against real folders on disk, with the
 * git command line building whatever history a case needs. Every test gets a fresh temporary
 * folder in the shared `root`, which the small helpers write to, read from, commit in and open. A
 * case writes files that share one identity, commits them in a chosen order or not at all, then
 * checks what the report mended or asked, and often the bytes left on disk. The order of writes
 * and commits is what sets the cases apart, so moving one changes what is tested.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { entryByteHash } from "../disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { disposeOccupancyIndex } from "../world/occupancy/occupancy-index.ts";
import { reidentifyByUser } from "./reidentify.ts";
import { resolveIdentitiesOnLoad } from "./resolve-on-load.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const maps = { typeToFolder: { character: "characters" }, folderToType: { characters: "character" } };
/**
 * The CRLF endings and the missing newline at the end are deliberate: a save that normalised
 * either would fail the exact comparisons with this text.
 */
const hero = `---\r\nid: hero\r\nobject_uid: ${uid}\r\n---\r\nOnce upon a time.`;

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-copies-"));
});
afterEach(async () => {
  // The call names no world, so the index outlives a single test unless it is dropped here, before
  // its folder goes.
  disposeOccupancyIndex("the test ended");
  await rm(root, { recursive: true, force: true });
});

async function write(path: string, text = hero): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), text);
}
const read = (path: string) => readFile(join(root, path), "utf8");
const git = (...args: string[]) => execFileSync("git", args, { cwd: root, stdio: "pipe" });
function commitAll(message: string): void {
  git("add", "--all");
  // The name and address are given for this one commit, so it also works on a machine where git
  // has no user configured.
  git("-c", "user.name=A", "-c", "user.email=a@b.c", "commit", "-q", "-m", message);
}
/**
 * `path` is the world the page believes it is loading, while the open one is always `root`.
 * Passing another path therefore produces a mismatch.
 */
const open = (path = root) =>
  resolveIdentitiesOnLoad(
    path,
    () => root,
    async () => maps,
  );

test("copies that came after their original get identities of their own, and nothing else in them changes", async () => {
  // Named so that neither the alphabet nor the order of the disk gives the right answer.
  await write("characters/m-original.md");
  git("init", "-q");
  commitAll("first");
  // The three files end in three states: the original in the first commit, this copy in the
  // second, and `z-copy` in none.
  await write("characters/a-copy.md");
  commitAll("second");
  await write("characters/z-copy.md");

  const { status, fixed, asks, pausedSentence } = await open();
  expect({ status, asks, pausedSentence }).toEqual({ status: "resolved", asks: [], pausedSentence: null });
  expect(fixed.map(({ copy, original }) => [copy, original])).toEqual([
    ["characters/a-copy.md", "characters/m-original.md"],
    ["characters/z-copy.md", "characters/m-original.md"],
  ]);
  expect(fixed[0]!.sentence).toBe(
    "characters/a-copy.md was a copy of characters/m-original.md, so Tavro gave it its own identity. characters/m-original.md keeps everything that was shared or linked to it.",
  );
  const texts = await Promise.all(
    ["a-copy", "m-original", "z-copy"].map((id) => read(`characters/${id}.md`)),
  );
  expect(texts[1]).toBe(hero);
  // The pattern needs 36 characters followed by CRLF, so it also fails if the identity's line lost
  // its ending.
  const uids = texts.map((text) => /object_uid: (.{36})\r\n/.exec(text)![1]!);
  expect(new Set(uids).size).toBe(3);
  // Putting the shared identity back must give the starting text exactly, which shows that the
  // identity was the only thing replaced.
  expect(texts.map((text, index) => text.replace(uids[index]!, uid))).toEqual([hero, hero, hero]);
  // A second load finds nothing left to mend or ask, so the repair does not repeat itself.
  expect(await open()).toMatchObject({ fixed: [], asks: [] });
});

test("where no history decides, the person is asked, and the answer is carried out once", async () => {
  await write("characters/ash.md");
  // The upper-case ending is lowered during the load. The question below therefore says `oak.md`,
  // and the answer can use that name.
  await write("characters/oak.MD");
  const { fixed, asks } = await open();
  expect(fixed).toEqual([]);
  expect(asks).toEqual([
    {
      kind: "which-is-original",
      fromUid: uid,
      paths: ["characters/ash.md", "characters/oak.md"],
      sentence:
        "characters/ash.md and characters/oak.md share one identity. At least one of the files is not in this world’s history yet, so Tavro cannot tell which one came first. Choose the original: it keeps everything shared or linked to it, and the other file gets its own identity.",
    },
  ]);
  const answer = { path: "characters/oak.md", fromUid: uid };
  expect(await reidentifyByUser(root, answer, maps)).toMatchObject({ ok: true, route: "ordinary" });
  expect(await read("characters/ash.md")).toBe(hero);
  // `oak.md` has left the shared identity, so `ash.md` is its only holder and must keep it. The
  // first refusal makes `reidentify` try again with a random identity, so the status seen here
  // comes from that second try.
  expect(await reidentifyByUser(root, { ...answer, path: "characters/ash.md" }, maps)).toMatchObject({
    ok: false,
    status: "holder-changed",
  });
});

test("of a copy that git ignores, or whose name had another file before, the history is no proof", async () => {
  await write("characters/ash.md");
  // This file has no `object_uid` and is gone by the second commit, but its path stays in the
  // history. The later copy at that path must not inherit its age.
  await write("characters/oak.md", "---\nid: oak\n---\nAn oak that nobody wants.");
  // `git add --all` passes over ignored files, so `elm.md` can never show up in a commit here.
  await write(".gitignore", "elm.md\n");
  git("init", "-q");
  commitAll("first");
  await rm(join(root, "characters/oak.md"));
  commitAll("second");
  await write("characters/elm.md");
  expect((await open()).asks).toMatchObject([{ paths: ["characters/ash.md", "characters/elm.md"] }]);

  await rm(join(root, "characters/elm.md"));
  await write("characters/oak.md");
  expect((await open()).asks).toMatchObject([{ paths: ["characters/ash.md", "characters/oak.md"] }]);
});

// In all three cases the path `ash.md` is in the history before `oak.md`, yet its present content
// is the copy. Judging by the first commit of a path would pick the wrong original.
test.each(["since the last commit", "and was committed", "in place of the other"])(
  "a copy that took the name of an older entry %s is not taken for the original",
  async (moment) => {
    // Only the first digit differs, which is enough to make the older entry a separate object.
    await write("characters/ash.md", hero.replace(uid, "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b"));
    git("init", "-q");
    commitAll("an older entry");
    if (moment === "and was committed") {
      await rm(join(root, "characters/ash.md"));
      commitAll("which went");
    }
    await write("characters/oak.md");
    if (moment !== "since the last commit") commitAll("the original");
    // Twenty repeats of 34 characters add 680 to a text of under 100, so the copy bears little
    // likeness to the entry it replaced.
    await write("characters/ash.md", `${hero} ${"And much was written in the copy. ".repeat(20)}`);
    if (moment !== "since the last commit") commitAll("its copy");
    expect((await open()).asks).toMatchObject([{ paths: ["characters/ash.md", "characters/oak.md"] }]);
    expect(await read("characters/oak.md")).toBe(hero);
  },
);

test("files that were saved for the first time together cannot be told apart", async () => {
  await write("characters/ash.md");
  await write("characters/oak.md");
  git("init", "-q");
  commitAll("both");
  expect((await open()).asks).toMatchObject([
    { sentence: expect.stringContaining("Both files were first saved at the same moment") },
  ]);
  // One of them is new to the history now, and may still be the original.
  await rename(join(root, "characters/ash.md"), join(root, "characters/elm.md"));
  // `elm.md` is in no commit and `ash.md` is gone from the disk, so the reason changes from a
  // shared first commit to a possible rename.
  expect((await open()).asks).toMatchObject([
    { sentence: expect.stringContaining("may have been renamed outside Tavro") },
  ]);
});

test("a copy of something in the Bin gives way to it", async () => {
  await write("characters/hero.md");
  // `expected` is the hash of the bytes just written, tying the removal to that exact content.
  const removal = {
    family: "entry-lifecycle",
    action: "trash",
    type: "character",
    id: "hero",
    expected: entryByteHash(hero),
    derivation: "authored",
  } as const;
  const intent = { intent: "Delete", subsystem: "test", members: [removal] };
  expect(await persistCrossFamilyIntent(root, intent, maps.typeToFolder)).toMatchObject({ ok: true });
  // Written after the original left, so only one live file holds the identity. The clash can be
  // found only by comparing live files with the Bin.
  await write("characters/copy.md");

  const { asks } = await open();
  expect(asks).toMatchObject([
    { kind: "bin-clash", livePath: "characters/copy.md", binPath: "characters/hero.md", fromUid: uid },
  ]);
  const answer = { path: "characters/copy.md", fromUid: uid };
  expect(await reidentifyByUser(root, answer, maps)).toMatchObject({ ok: true });
  expect((await open()).asks).toEqual([]);
});

test("a load of another world, or of one whose history this build cannot extend, touches nothing", async () => {
  await write("characters/ash.md");
  await write("characters/oak.md");
  // The paths are compared before anything is read, so the two files sharing an identity raise no
  // question.
  expect(await open("/somewhere/else")).toMatchObject({ status: "wrong-world", asks: [] });
  // An empty file at this place is enough to stop the load from treating the world as an ordinary
  // one.
  await write(".halvek/x/change-journal.log", "");
  expect(await open()).toMatchObject({ status: "skipped", asks: [] });
  // The refusal holds for a direct answer too, not just for the load.
  expect(await reidentifyByUser(root, { path: "characters/oak.md", fromUid: uid }, maps)).toMatchObject({
    ok: false,
    status: "history-refused",
  });
});
