import { randomBytes } from "node:crypto";
import { mkdir, mkdtemp, readdir, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { type Reply, type StandInServer, startServer } from "../../../test/services/frame/server.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import {
  cachedPackDir,
  cachedPackFiles,
  listCachedPacks,
  packCacheRoot,
  removeCachedPack,
  verifyCachedPack,
} from "./cached-packs.ts";
import { cancelPackDownload, type DownloadOptions, downloadPackToCache } from "./download.ts";

/**
 * Random bytes, so that a piece lost, shifted or written twice changes the digest.
 */
const archive = randomBytes(1000);
const digest = sha256OfBytes(archive);

function whole(headers: Record<string, string> = {}): Reply {
  return { body: archive, headers: { "x-halvek-sha256": digest, "content-length": "1000", ...headers } };
}

/**
 * Announces and sends the same bytes: `rest(400)` says `bytes 400-999/1000` and carries 600. The
 * caller's headers come last, so they can replace the digest or the range.
 */
function rest(start: number, headers: Record<string, string> = {}): Reply {
  const range = { "x-halvek-sha256": digest, "content-range": `bytes ${start}-999/1000` };
  return { status: 206, body: archive.subarray(start), headers: { ...range, ...headers } };
}

let store: StandInServer;
let dataFolder: string;
let answer: { whole: Reply; rest: (start: number) => Reply };
beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "tavro-downloads-"));
  answer = { whole: whole(), rest };
  store = await startServer();
  store.route(
    "GET /commerce/packs/river-folk/versions/:version/download",
    ({ headers: { range }, bearer }) => {
      if (bearer !== "token") return { status: 401 };
      // `parseInt` stops at the dash, so `bytes=400-` gives 400.
      return range === undefined ? answer.whole : answer.rest(Number.parseInt(range.slice("bytes=".length)));
    },
  );
});
afterEach(async () => {
  await store.close();
  await rm(dataFolder, { recursive: true, force: true });
});

const download = (options: Partial<DownloadOptions> = {}, version = "1.0.0") =>
  downloadPackToCache("river-folk", version, {
    dataFolder,
    env: { HALVEK_COMMERCE_URL: store.url },
    accessToken: async () => "token",
    ...options,
  });
/**
 * A folder that was never made counts as empty, since a download may fail before it makes one.
 */
const filesLeft = () => readdir(cachedPackDir(dataFolder, "river-folk", "1.0.0")).catch(() => []);
const ranges = () => store.received.map(({ headers }) => headers.range);

/**
 * Leaves what a stopped download leaves. The sidecar must be there too: without it the partial
 * file is discarded and no range is asked for.
 */
async function leavePartial(content: Buffer): Promise<void> {
  const { partial, sidecar } = cachedPackFiles(dataFolder, "river-folk", "1.0.0");
  await mkdir(cachedPackDir(dataFolder, "river-folk", "1.0.0"), { recursive: true });
  await writeFile(partial, content);
  await writeFile(sidecar, JSON.stringify({ sha256: digest, byteSize: 1000 }));
}

test("downloads at once lose no row, a second ask joins the first, and a third needs no store", async () => {
  await mkdir(packCacheRoot(dataFolder), { recursive: true });
  // Registering has to cope with a registry that cannot be read.
  await writeFile(join(packCacheRoot(dataFolder), "cache-registry.json"), "not JSON");
  // The first two calls share one archive path and so one request; version 2.0.0 makes the second.
  await Promise.all([download(), download(), download({}, "2.0.0")]);
  expect(store.received).toHaveLength(2);
  expect(await listCachedPacks(dataFolder)).toHaveLength(2);
  // With no store address in `env`, only the copy on disk can answer.
  expect(await download({ env: {} })).toMatchObject({ kind: "already-cached", record: { sha256: digest } });

  // Cut short, 2.0.0 must drop out of the listing although nobody removes it.
  await truncate(cachedPackFiles(dataFolder, "river-folk", "2.0.0").archive, 10);
  expect(await removeCachedPack("river-folk", "1.0.0", dataFolder)).toBe("removed");
  expect(await listCachedPacks(dataFolder)).toEqual([]);
  expect(await removeCachedPack("river-folk", "1.0.0", dataFolder)).toBe("not-cached");
});

test("a download that was stopped goes on where it was", async () => {
  // Only the first request stalls; the second gets its bytes in full.
  store.fault({ kind: "stall-after", bytes: 400, times: 1 });
  const onProgress = (received: number) => {
    // Progress is told after the chunk is written, so 400 bytes are in the partial file when the
    // stop comes.
    if (received === 400) void cancelPackDownload("river-folk", "1.0.0", dataFolder);
  };
  expect(await download({ onProgress })).toEqual({ kind: "unreachable" });
  expect(await listCachedPacks(dataFolder)).toEqual([]);

  expect(await download()).toMatchObject({ kind: "downloaded" });
  expect(ranges()).toEqual([undefined, "bytes=400-"]);
  expect((await verifyCachedPack("river-folk", "1.0.0", dataFolder))?.bytes).toEqual(archive);
  expect(await filesLeft()).toEqual(["river-folk-1.0.0.halvekpack"]);
});

// The last column lists the ranges asked for. A full answer overwrites the partial file within the
// same request; the other replies make the download discard it and ask again without a range.
test.each<[string, Reply, (string | undefined)[]]>([
  ["all of it", whole(), ["bytes=400-"]],
  ["that it has no such range", { status: 416 }, ["bytes=400-", undefined]],
  [
    "the rest of another archive",
    rest(400, { "x-halvek-sha256": "0".repeat(64) }),
    ["bytes=400-", undefined],
  ],
  ["another range", rest(300), ["bytes=400-", undefined]],
])("a store that answers %s to a range is believed from the first byte only", async (_what, reply, asked) => {
  // These are not the archive's first bytes, so keeping any of them would fail the digest.
  await leavePartial(Buffer.alloc(400));
  answer.rest = () => reply;
  expect(await download()).toMatchObject({ kind: "downloaded" });
  expect(ranges()).toEqual(asked);
});

test("a partial file with wrong bytes is found out at the end, and thrown away", async () => {
  // 400 wrong bytes and 600 right ones add up to the announced 1000, so only the hash can tell.
  await leavePartial(Buffer.alloc(400));
  expect(await download()).toEqual({ kind: "verification-failed" });
  expect(await filesLeft()).toEqual([]);
});

test("more bytes than were announced are not kept", async () => {
  await leavePartial(archive.subarray(0, 400));
  // The head promises 600 bytes but 1000 come: 400 + 1000 passes the announced size, and the
  // partial file goes, unlike after a lost line.
  answer.rest = (start) => ({ ...rest(start), body: archive });
  expect(await download()).toEqual({ kind: "unreachable" });
  expect(await filesLeft()).toEqual([]);
});

// Kinds repeat because they have several causes. A digest header that is no digest fails on the
// head alone, while a well-formed but wrong one fails only after the whole body has been hashed.
test.each<[string, Reply, Partial<DownloadOptions>]>([
  ["not-configured", whole(), { env: {} }],
  ["signed-out", whole(), { accessToken: async () => null }],
  ["signed-out", whole(), { accessToken: async () => "expired" }],
  ["not-found", { status: 404 }, {}],
  ["unavailable", { status: 500 }, {}],
  ["unavailable", { status: 302, headers: { location: "http://127.0.0.1:9/elsewhere" } }, {}],
  ["verification-failed", whole({ "x-halvek-sha256": "none" }), {}],
  ["verification-failed", whole({ "x-halvek-sha256": "0".repeat(64) }), {}],
])("answers %s and keeps nothing (%#)", async (kind, reply, options) => {
  answer.whole = reply;
  expect(await download(options)).toEqual({ kind });
  expect(await filesLeft()).toEqual([]);
});
