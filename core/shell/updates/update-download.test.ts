/*
 * Checks resumable downloads and the choice of an installer, using a local test feed and a new
 * temporary cache folder for each test. A test may first leave a partial file or set trouble on
 * the feed, then it runs the download and compares requested ranges, pauses, warnings and what
 * lies on disk. The setup must run first, because the helpers read the shared variables it fills.
 * Pauses are recorded instead of waited for, so retry delays cost no time.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { downloadResumably, partialFilePath, pendingFilePath, pickUpdateFile } from "./update-download.ts";
import type { DownloadOptions, UpdateFile } from "./update-download.ts";
import { sha512Of, startTestFeed } from "./update-testing.ts";
import type { TestFeed } from "./update-testing.ts";

/**
 * Twenty different bytes, so a lost, doubled or misplaced piece changes the digest. With pieces of
 * 8 bytes a full download asks for 0-7, 8-15 and 16-19.
 */
const installer = Buffer.from("0123456789abcdefghij");
let feed: TestFeed;
let cacheFolder: string;
let file: UpdateFile;
let warnings: string[];
let pauses: number[];

beforeEach(async () => {
  feed = await startTestFeed();
  feed.files.set("/Tavro.AppImage", installer);
  cacheFolder = await mkdtemp(join(tmpdir(), "updates-"));
  const url = `${feed.address}Tavro.AppImage`;
  const size = installer.length;
  file = { url, fileName: "Tavro.AppImage", size, sha512: sha512Of(installer), isAdminRightsRequired: false };
  warnings = [];
  pauses = [];
});

afterEach(async () => {
  await feed[Symbol.asyncDispose]();
  await rm(cacheFolder, { recursive: true, force: true });
});

const download = (changes: Partial<DownloadOptions> = {}) =>
  downloadResumably({
    file,
    cacheFolder,
    request: fetch,
    chunkBytes: 8,
    warn: (text) => void warnings.push(text),
    pause: async (milliseconds) => void pauses.push(milliseconds),
    ...changes,
  });

/**
 * The default is evaluated at each call, so it is the file that the current setup made.
 */
async function leavePartial(bytes: string, of = file): Promise<void> {
  await mkdir(dirname(partialFilePath(cacheFolder, of)), { recursive: true });
  await writeFile(partialFilePath(cacheFolder, of), bytes);
}

test("a download goes on where an earlier run stopped, and hands the whole file over", async () => {
  await leavePartial("012345");
  // Another digest gives another partial name, so these bytes are not resumed from but tidied
  // away.
  await leavePartial("old", { ...file, sha512: "of an older version" });
  const progress: number[] = [];
  const path = await download({ onProgress: (percent) => void progress.push(percent) });
  expect(feed.ranges).toEqual(["6-13", "14-19"]);
  // Floored shares of 20 bytes: 6 gives 30, 14 gives 70, 20 gives 100. The first is reported
  // before any piece is fetched.
  expect(progress).toEqual([30, 70, 100]);
  expect(warnings).toEqual(["[halvek] update: resuming Tavro.AppImage at 0.0 of 0.0 MB"]);
  expect(path).toBe(pendingFilePath(cacheFolder, file));
  await expect(readFile(path)).resolves.toEqual(installer);
  await expect(readFile(join(cacheFolder, "pending", "update-info.json"), "utf8")).resolves.toBe(
    `{"fileName":"Tavro.AppImage","sha512":"${file.sha512}","isAdminRightsRequired":false}`,
  );
  await expect(readdir(join(cacheFolder, "halvek-partial"))).resolves.toEqual([]);
});

test("pieces that break off are fetched again, and the file is still whole", async () => {
  feed.trouble = { kind: "break", times: 2 };
  await expect(download()).resolves.toBeTruthy();
  // Both failures hit the same piece. A piece that succeeds sets the count back, so failures of
  // two different pieces would each pause 10 s.
  expect(pauses).toEqual([10_000, 30_000]);
  expect(warnings[0]).toMatch(/^\[halvek\] update: piece at 0\.0 MB failed \(try 1 of 4\); again in 10 s: /);
});

test("an append that broke part-way does not spoil the file", async () => {
  // What a full disk leaves: some bytes of the piece are there, and the piece counts as failed.
  const pause = () => writeFile(partialFilePath(cacheFolder, file), "0123XX", { flag: "a" });
  // The pause leaves six stray bytes while the offset is still 0. The retry cuts the file back to
  // 0 before it appends; otherwise the digest would not match.
  feed.trouble = { kind: "break", times: 1 };
  await expect(readFile(await download({ pause }))).resolves.toEqual(installer);
});

test("after four tries of one piece the download stops and keeps what it has", async () => {
  await leavePartial("01234567");
  feed.trouble = { kind: "ignore-range", times: 4 };
  await expect(download()).rejects.toThrow(
    "the download stopped at 0.0 of 0.0 MB after 4 tries of one piece (kept; it resumes next time): the update server answered 200 to a piece request (expected 206)",
  );
  // Only three pauses for four tries: the fourth failure finds no delay left and throws.
  expect(pauses).toEqual([10_000, 30_000, 90_000]);
  await expect(readFile(partialFilePath(cacheFolder, file), "utf8")).resolves.toBe("01234567");
});

test("a server that never answers counts as a failed try", async () => {
  // Settles only on abort. The error then names the timeout rather than "aborted", because
  // fetchPiece throws the signal's own reason.
  const request: DownloadOptions["request"] = (_address, { signal }) =>
    new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(new Error("aborted"))));
  await expect(download({ request, pieceTimeout: 5 })).rejects.toThrow("no answer within 0.005 s");
});

test("a file that is not what the feed promised is deleted", async () => {
  // Five bytes are fewer than 20, so the run resumes at 5 and only the final digest shows the
  // damage.
  await leavePartial("wrong");
  await expect(download()).rejects.toThrow("does not match latest.yml (sha512)");
  await expect(readdir(join(cacheFolder, "halvek-partial"))).resolves.toEqual([]);
  // Thirty bytes exceed the promised 20, so the partial is dropped at once and the download starts
  // from 0.
  await leavePartial("x".repeat(30));
  await expect(download()).resolves.toBeTruthy();
});

test.each([
  ["linux", "sub/Tavro%201.AppImage", "https://feed.example/app", "Tavro 1.AppImage"],
  ["win32", "Tavro.exe", "http://127.0.0.1:8/", "Tavro.exe"],
  ["darwin", "Tavro.zip", "http://feed.example/", undefined],
  ["linux", "http://evil.example/Tavro.AppImage", "https://feed.example/", undefined],
  ["win32", "Tavro.EXE", "https://feed.example/", undefined],
  ["win32", "..%5C..%5CTavro.exe", "https://feed.example/", "Tavro.exe"],
])("on %s the file %s of %s is %s", (platform, url, feedAddress, fileName) => {
  const picked = pickUpdateFile({ files: [{ url, sha512: "x", size: 1 }] }, feedAddress, platform);
  // A refused file is null, which the optional access turns into the undefined of the table.
  expect(picked?.fileName).toBe(fileName);
});
