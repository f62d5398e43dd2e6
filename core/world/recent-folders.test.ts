/*
 * Checks the list of recently opened worlds, and what is found out about a world's folder, against
 * real files in a temporary folder. Each test gets a fresh base folder and a list whose time comes
 * from a counter, so the order and times of entries can be foretold. The list is driven through
 * its own calls, while the file behind it is written and read directly to see what a call leaves
 * on disk.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import {
  accentForPath,
  computeFolderMetadata,
  createRecentFolders,
  findWorldAgain,
  RECENT_FOLDERS_FILENAME,
  type RecentFolders,
} from "./recent-folders.ts";

let base: string;
let file: string;
let recent: RecentFolders;
let clock: number;

beforeEach(async () => {
  base = await mkdtemp(path.join(tmpdir(), "recent-"));
  // Not created here: a test that writes the file itself must make this folder first, while the
  // first test begins without it.
  const dataFolder = path.join(base, "data");
  file = path.join(dataFolder, RECENT_FOLDERS_FILENAME);
  clock = 0;
  // Each reading is one millisecond after the last, so no two entries share a time.
  recent = createRecentFolders({ dataFolder, now: () => new Date(clock++) });
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(base, { recursive: true, force: true });
});

const paths = async (): Promise<string[]> => (await recent.listRecentFolders()).map((folder) => folder.path);

test("the newest twelve folders stay, each once", async () => {
  expect(await paths()).toEqual([]);
  // Started together without waiting in between: an addition that overwrote another would leave
  // fewer than twelve.
  await Promise.all(Array.from({ length: 13 }, (_, index) => recent.addRecentFolder(`/worlds/${index}`)));
  expect(await paths()).toHaveLength(12);
  expect(await paths()).not.toContain("/worlds/0");

  const list = await recent.addRecentFolder("/worlds/x/../5");
  // The thirteen additions used up 0 to 12, so this one is stamped 13. Its path resolves to a
  // folder already listed, which moves to the front.
  expect(list[0]).toEqual({ path: "/worlds/5", opened_at: new Date(13).toISOString() });
  expect(list).toHaveLength(12);
  expect(await recent.removeRecentFolder("/worlds/5/")).toHaveLength(11);
});

test("removing a folder that is not listed leaves the file as it is", async () => {
  await mkdir(path.dirname(file));
  const text = '[{"path":"/a","opened_at":"then","pinned":true},{"path":""},{"path":"/b"}]';
  await writeFile(file, text);
  // The entries without a path or an opening time are dropped on reading, so `/b` does not count
  // as listed, though the file names it.
  expect(await recent.removeRecentFolder("/b")).toEqual([{ path: "/a", opened_at: "then", pinned: true }]);
  expect(await readFile(file, "utf8")).toBe(text);
  await recent.addRecentFolder("/c");
  expect(JSON.parse(await readFile(file, "utf8"))).toEqual([
    { path: "/c", opened_at: expect.any(String) },
    { path: "/a", opened_at: "then", pinned: true },
  ]);
});

// One text is cut off, the other is valid JSON but no list.
test.each(['[{"path":', '{"version":2}'])(
  "%s is kept aside, and the next world begins a new list",
  async (text) => {
    await mkdir(path.dirname(file));
    await writeFile(file, text);
    expect(await paths()).toEqual([]);
    expect(console.warn).toHaveBeenCalledOnce();
    await recent.removeRecentFolder("/a");
    // Neither reading nor removing touches the unreadable file; only the addition below moves it
    // aside.
    expect(await readFile(file, "utf8")).toBe(text);
    await recent.addRecentFolder("/a");
    expect(await paths()).toEqual(["/a"]);
    const [aside] = (await readdir(path.dirname(file))).filter((name) => name.includes(".unreadable-"));
    expect(await readFile(path.join(path.dirname(file), aside!), "utf8")).toBe(text);
  },
);

test("a world is gone when its folder was renamed, and away when its whole drive is", async () => {
  const place = path.join(base, "drive/sea");
  await mkdir(path.join(place, "characters"), { recursive: true });
  expect(await findWorldAgain(place)).toBe("here");
  await rename(place, path.join(base, "drive/ocean"));
  // The parent still holds `ocean`, so the drive is there and only the world is missing.
  expect(await findWorldAgain(place)).toBe("gone");
  // The folder that a drive was connected at stays behind, empty.
  await rename(path.join(base, "drive"), path.join(base, "unplugged"));
  await mkdir(path.join(base, "drive"));
  expect(await findWorldAgain(place)).toBe("away");
  // An empty folder is not taken for a world, even though it exists.
  expect(await findWorldAgain(path.join(base, "drive"))).toBe("away");
});

test("a card counts entries as the library of the world does", async () => {
  const world = path.join(base, "world");
  // Only `characters/a.md` counts, hence one entry below.
  const files = [
    "characters/a.md",
    "assets/portrait-of-a.md",
    "_schemas/x.md",
    "README.md",
    "languages/elvish/vocabulary/w.md",
    ".trash/characters/b.md",
  ];
  for (const name of files) {
    await mkdir(path.dirname(path.join(world, name)), { recursive: true });
    await writeFile(path.join(world, name), "");
  }
  const edited = new Date("2026-01-02T03:04:05.000Z");
  await utimes(path.join(world, "characters/a.md"), edited, edited);
  const accent = accentForPath(world);
  expect(await computeFolderMetadata(world)).toEqual({
    exists: true,
    entries: 1,
    last_edited: edited.toISOString(),
    accent,
  });
  const nothing = { exists: false, entries: 0, last_edited: null };
  // A file in the folder's place counts as no world.
  expect(await computeFolderMetadata(path.join(world, "README.md"))).toMatchObject(nothing);
  await rm(world, { recursive: true });
  // The colour outlives the folder and ignores the trailing slash.
  expect(await computeFolderMetadata(`${world}/`)).toEqual({ ...nothing, accent });
});

// The colour is how people recognise a world's card.
test("a path keeps its colour in every version", () => {
  // Written out as values, so that a changed calculation fails here.
  expect(accentForPath("/")).toBe("#4e8d6b");
  expect(accentForPath("/worlds/ash")).toBe("#c9a227");
});
