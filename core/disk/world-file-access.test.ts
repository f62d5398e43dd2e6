/*
 * Runs the functions that read, write, confine and hash files of a world against real files, links
 * and pipes in a fresh temporary folder, which beforeEach makes and afterEach removes. Rare
 * conditions, such as a slow disk, a drive without access rights or a folder swapped in the middle
 * of a write, come from spies on the clock and on Node's file functions. The code under test
 * imports those file functions by name, so such a spy takes effect, and ends, only with a call of
 * syncBuiltinESMExports.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import fs from "node:fs";
import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  symlink,
  truncate,
  writeFile,
} from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hashFileContent } from "./file-content-hash.ts";
import { stageWrites } from "./landing.ts";
import { isStagedTempFor, stagedTempPathFor } from "./staged-temp-names.ts";
import { readPlainText } from "../base/plain-files.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import {
  entrySlotOccupancy,
  PathEscapeError,
  readEntryFile,
  readEntryFiles,
  readEntryFileStrictly,
  requireWorldThere,
  resolveInsideRoot,
  writeEntryFile,
  writeEntryFileBytes,
  writeReadmeIfMissing,
} from "./world-file-access.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "access-"));
});
afterEach(async () => {
  // Puts back the clock and the console, whose spies the tests leave standing. Spies on file
  // functions are undone in the tests themselves, since they need a second sync as well.
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

test("a world whose folder cannot be read is told as that, and not as gone or as a save that a person could do without", async () => {
  // A link to itself exists but cannot be followed. The failure is therefore not "nothing there",
  // and requireWorldThere wraps it in its own sentence instead of calling the folder gone.
  const loop = path.join(world, "loop");
  await symlink(loop, loop);
  await expect(requireWorldThere(loop)).rejects.toThrow(
    /^Tavro cannot read the folder of this world: .*again\.$/,
  );
  await expect(requireWorldThere(path.join(world, "gone"))).rejects.toThrow("is not there");
  // This folder is empty and still passes: isEmptied wants an empty folder that was also noted as
  // inhabited, and this one never was.
  await requireWorldThere(world);
});

test("a path is confined to the world by its text", () => {
  expect(resolveInsideRoot("/w/", "a/../b.md")).toBe("/w/b.md");
  expect(resolveInsideRoot("/w", "/w/x.md")).toBe("/w/x.md");
  expect(resolveInsideRoot("/w", "")).toBe("/w");
  // The root "/" already ends with the separator. Were another one added, the prefix would be
  // "//", which no resolved path starts with.
  expect(resolveInsideRoot("/", "x.md")).toBe("/x.md");
  // "../w2/x.md" becomes "/w2/x.md", which starts with "/w" but not with "/w/"; that is why the
  // separator belongs to the compared prefix. "../W/x.md" shows that case counts too.
  for (const outside of ["../x.md", "a/../../x.md", "/etc/passwd", "../w2/x.md", "../W/x.md"]) {
    expect(() => resolveInsideRoot("/w", outside)).toThrow(new PathEscapeError(outside));
  }
});

test("many files are read alike from the cache and from a slow disk", async () => {
  for (const name of ["a", "b", "c"]) await writeFile(path.join(world, `${name}.md`), name);
  const files = ["c.md", "none.md", "a.md", "b.md"];
  expect(await readEntryFiles(world, files)).toEqual(["c", null, "a", "b"]);
  // "." is the world's own folder: inside by its text, so it gets past the confinement and fails
  // as a folder.
  await expect(readEntryFiles(world, ["a.md", "."])).rejects.toThrow("EISDIR");

  let now = 0;
  // Two looks at the clock now lie 1000 ms apart, far over the 4 ms of SLOW_READ_MS. After c.md
  // and none.md the loop breaks, and a.md and b.md are read side by side, yet the answers keep the
  // order of the names.
  vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  expect(await readEntryFiles(world, files)).toEqual(["c", null, "a", "b"]);
  // "." stands third here, so the failure comes from the side-by-side reading and not from the
  // loop.
  await expect(readEntryFiles(world, ["a.md", "b.md", "."])).rejects.toThrow("EISDIR");
});

test("a text is read whole, however long it is", async () => {
  // The lengths are in bytes: "é" takes two in UTF-8, and repeat drops a fraction. So 262,145
  // gives 131,072 times "é" and one "e". The empty text takes a path of its own, since readNow
  // does not trust a count of 0 bytes and asks for the file's facts.
  const texts = [0, 1, 262_143, 262_144, 262_145].map(
    (length) => "é".repeat(length / 2) + "e".repeat(length % 2),
  );
  const files = texts.map((_, index) => `${index}.md`);
  for (const [index, file] of files.entries()) await writeFile(path.join(world, file), texts[index]!);
  expect((await readEntryFiles(world, files)).map((text, index) => text === texts[index])).toEqual(
    texts.map(() => true),
  );
});

test.skipIf(process.platform === "win32")(
  "no reader waits for a pipe, or reads what would fill the memory",
  async () => {
    // A plain open of a pipe waits until somebody writes to it. Both endings are tried because
    // readNow opens a .md file first, without blocking, and examines other files before it opens
    // them.
    for (const pipe of ["pipe.yaml", "pipe.md"]) execFileSync("mkfifo", [path.join(world, pipe)]);
    for (const name of ["a.yaml", "huge.yaml", "huge.md"]) await writeFile(path.join(world, name), "");
    // It takes no room on the disk, and little in an archive.
    await truncate(path.join(world, "huge.yaml"), 120e6);
    // This one fills the shared buffer to its end, so readNow does not return what it has and asks
    // for the size, which is then refused.
    await truncate(path.join(world, "huge.md"), 6e9);
    const readers = [
      (name: string) => readEntryFile(world, name),
      (name: string) => readEntryFiles(world, [name]),
      // Of the second file in a folder it looks at less.
      (name: string) => readEntryFiles(world, ["a.yaml", name]),
      (name: string) => readPlainText(path.join(world, name)),
    ];
    for (const read of readers) {
      await expect(read("pipe.yaml")).rejects.toThrow("pipe.yaml is no ordinary file");
      await expect(read("pipe.md")).rejects.toThrow("pipe.md is no ordinary file");
      await expect(read("huge.yaml")).rejects.toThrow("huge.yaml is too large for Tavro");
      await expect(read("huge.md")).rejects.toThrow("huge.md is too large for Tavro");
    }
    // The hash reports a pipe with the same code as a folder.
    expect(await hashFileContent(path.join(world, "pipe.yaml"))).toEqual({
      state: "unreadable",
      detail: "EISDIR",
    });
  },
);

test("a missing file reads as null, an unreadable one fails, and odd bytes are refused to a save only", async () => {
  await mkdir(path.join(world, "folder"));
  // The byte 0xE9 on its own is no valid UTF-8. Shown text gets U+FFFD in its place; saving that
  // text would destroy the byte, so the strict reader throws.
  await writeFile(path.join(world, "latin1.md"), Buffer.from("caf\xe9", "latin1"));
  await writeFile(path.join(world, "marked.md"), "\uFEFFtext");
  expect(await readEntryFile(world, "none/none.md")).toBeNull();
  await expect(readEntryFile(world, "folder")).rejects.toThrow("EISDIR");
  // A file in the place of a folder is an error here, not a missing file; null is kept for what is
  // plainly not there.
  await expect(readEntryFile(world, "marked.md/x.md")).rejects.toThrow("ENOTDIR");
  expect(await readEntryFile(world, "latin1.md")).toBe("caf\uFFFD");
  await expect(readEntryFileStrictly(world, "latin1.md")).rejects.toThrow(UndecodableTextError);
  // The byte order mark stays in the text, so a save that writes it back does not drop it.
  expect(await readEntryFileStrictly(world, "marked.md")).toBe("\uFEFFtext");
});

test("a write replaces the whole file, through a link to it, and leaves nothing beside it", async () => {
  await writeEntryFile(world, "maps/new/a.txt", "one");
  // A replaced file is a new one, so its rights have to be carried over: replaceFile reads them
  // from the old file and sets them on the temporary one before the rename.
  await chmod(path.join(world, "maps/new/a.txt"), 0o640);
  await symlink("a.txt", path.join(world, "maps/new/link.txt"));
  await writeEntryFileBytes(world, "maps/new/link.txt", Buffer.from([0xff, 0x00]));
  expect([...(await readFile(path.join(world, "maps/new/a.txt")))]).toEqual([0xff, 0x00]);
  expect((await lstat(path.join(world, "maps/new/a.txt"))).mode & 0o777).toBe(0o640);
  await expect(writeEntryFile(world, "maps/new", "x")).rejects.toThrow("EISDIR");
  // The failed write had its temporary file beside maps/new, that is in maps, where a leftover
  // would show.
  expect(await readdir(path.join(world, "maps"))).toEqual(["new"]);
  expect(await readdir(path.join(world, "maps/new"))).toEqual(["a.txt", "link.txt"]);
});

test.each([
  { by: "a file's own writer", write: () => writeEntryFile(world, "maps/a.json", "mine") },
  {
    by: "a save",
    write: () => stageWrites(world, [{ relativePath: "maps/a.json", bytes: "mine" }]),
  },
])("$by does not follow a folder that becomes a link while it writes", async ({ write }) => {
  const outside = await mkdtemp(path.join(tmpdir(), "outside-"));
  // The file must exist beforehand. For a new one, realpath fails first in writtenThroughLinks,
  // access is never called, and the folder would not be swapped.
  await writeEntryFile(world, "maps/a.json", "old");
  await writeFile(path.join(outside, "a.json"), "theirs");
  // Each looks at the access rights just before it writes, after it has proven the path.
  const { accessSync } = fs;
  // Calls the accessSync taken out before the spying; through fs it would call itself without end.
  // The real check comes first, so the writer finds nothing wrong and goes on with a path that now
  // leads outside.
  const moveAfterLook: typeof accessSync = (file, mode) => {
    accessSync(file, mode);
    fs.renameSync(path.join(world, "maps"), path.join(world, "moved"));
    fs.symlinkSync(outside, path.join(world, "maps"));
  };
  const looks = [
    vi.spyOn(fs, "accessSync").mockImplementation(moveAfterLook),
    vi.spyOn(fs.promises, "access").mockImplementation(async (...look) => moveAfterLook(...look)),
  ];
  // Without this, modules that import access by name would keep the real function, and the folder
  // would stay where it is.
  syncBuiltinESMExports();
  try {
    await expect(write()).rejects.toThrow("leads out of this world");
  } finally {
    for (const look of looks) look.mockRestore();
    syncBuiltinESMExports();
  }
  // writeEntryFile has by then put its temporary file through the link into this folder. The
  // comparison of real paths stops it before the rename, and its cleanup must leave nothing here.
  expect(await readdir(outside)).toEqual(["a.json"]);
  expect(await readFile(path.join(outside, "a.json"), "utf8")).toBe("theirs");
  await rm(outside, { recursive: true });
});

test("a shared drive that keeps no access rights takes a map's drawing more than once", async () => {
  const rights = vi.spyOn(fs.promises, "chmod").mockRejectedValue(new Error("ENOTSUP"));
  syncBuiltinESMExports();
  try {
    // Two writes are needed: the first makes a new file, which has no mode to carry over, so chmod
    // is first called, and fails, at the second.
    for (const text of ["one", "two"]) await writeEntryFile(world, "map.json", text);
    expect(await readEntryFile(world, "map.json")).toBe("two");
  } finally {
    rights.mockRestore();
    syncBuiltinESMExports();
  }
});

test("a link to nothing still occupies its slot", async () => {
  await symlink("nowhere", path.join(world, "ghost.md"));
  await writeFile(path.join(world, "file"), "");
  expect(await entrySlotOccupancy(world, "ghost.md")).toBe("occupied");
  expect(await entrySlotOccupancy(world, "free.md")).toBe("free");
  // "file" is no folder, so lstat fails for another reason than a missing name, and the slot must
  // not pass for free.
  expect(await entrySlotOccupancy(world, "file/x.md")).toBe("unprovable");
});

test("the README is created once, and never in a world that keeps a history", async () => {
  expect(await writeReadmeIfMissing(world, "first")).toBe(true);
  expect(await writeReadmeIfMissing(world, "second")).toBe(false);
  expect(await readFile(path.join(world, "README.md"), "utf8")).toBe("first");

  // With the README gone, the refusal below cannot come from the test for an existing file; it has
  // to come from systemWriteAllowed.
  await rm(path.join(world, "README.md"));
  await mkdir(path.join(world, ".halvek/some-world"), { recursive: true });
  await writeFile(path.join(world, ".halvek/some-world/change-journal.log"), "");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(await writeReadmeIfMissing(world, "third")).toBe(false);
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/^\[devadidov\] readme:ensure /)]]);
  expect(await readdir(world)).toEqual([".halvek"]);
});

test("only a name this destination's staged file can have is taken for one", () => {
  const staged = stagedTempPathFor("/w/places/inn.md");
  expect(isStagedTempFor("/w/places/inn.md", staged)).toBe(true);
  // The first four have a wrong part before the ending: a capital letter, no hyphen, two hyphens,
  // or no such part. The next two belong to another file name or another folder, and the last is
  // the destination itself.
  const others = [
    "/w/places/inn.md.a-B.halvek-tmp",
    "/w/places/inn.md.ab.halvek-tmp",
    "/w/places/inn.md.a-b-c.halvek-tmp",
    "/w/places/inn.md.halvek-tmp",
    "/w/places/barn.md.a-b.halvek-tmp",
    "/w/inn.md.a-b.halvek-tmp",
    "/w/places/inn.md",
  ];
  expect(others.filter((other) => isStagedTempFor("/w/places/inn.md", other))).toEqual([]);
});

test("a file's hash covers its raw bytes and keeps missing and unreadable apart", async () => {
  // The byte 0xFE never occurs in UTF-8, so a hash taken over decoded text would come out
  // different.
  const bytes = Buffer.alloc(200_000, 0xfe);
  await writeFile(path.join(world, "picture"), bytes);
  const hash = createHash("sha256").update(bytes).digest("hex");
  expect(await hashFileContent(path.join(world, "picture"))).toEqual({
    state: "present",
    hash,
    size: 200_000,
  });
  // Unlike readEntryFile, which fails with ENOTDIR on a path below a file, the hash counts it as
  // absent.
  expect(await hashFileContent(path.join(world, "picture/below"))).toEqual({ state: "absent" });
  expect(await hashFileContent(path.join(world, "none"))).toEqual({ state: "absent" });
  expect(await hashFileContent(world)).toEqual({ state: "unreadable", detail: "EISDIR" });
});
