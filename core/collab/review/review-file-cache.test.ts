import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { type ProposedFile, proposedFile } from "../../../test/made-proposals.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { inlinePreviewDecision } from "./file-preview.ts";
import { ensureReviewBinary, pruneReviewCache, REVIEW_CACHE_RETENTION_MS } from "./review-file-cache.ts";

const map = proposedFile("map.png", "map");

async function cache() {
  const [standIns, home] = await Promise.all([startStandIns(), worldOnDisk({})]);
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  onTestFinished(() => home[Symbol.asyncDispose]());
  const server = await standIns.server("collaboration");
  let served: Buffer = map.bytes;
  // Reads served at the time of the request, so each ensure call decides what the next download
  // brings.
  server.route("GET /vodeziz-eviz/proposals/binary", () => ({ body: served }));
  const dir = join(home.folder, "cache");
  const config = {
    endpoint: { ok: true, url: server.url },
    accessToken: async () => "token",
    cacheDir: dir,
  } as const;
  const ensure = ({ declared, bytes }: Omit<ProposedFile, "reference">, set = "set") => {
    served = bytes;
    return ensureReviewBinary("world", set, declared, config);
  };
  return {
    dir,
    server,
    ensure,
    folder: home.folder,
    path: join(dir, "world/set", `${map.declared.binaryId}.bin`),
  };
}

test("nothing enters that is not the declared file", async () => {
  const { ensure, folder } = await cache();
  for (const attempt of [
    () => ensure({ ...map, bytes: map.bytes.subarray(1) }),
    () => ensure({ ...map, bytes: Buffer.concat([map.bytes, map.bytes]) }),
    () => ensure({ ...map, bytes: proposedFile("map.png", "pam").bytes }),
    () => ensure(proposedFile("not-a.jpg", "map")),
    () => ensure(map, "a/../../b"),
  ]) {
    expect(await attempt()).toMatchObject({ kind: "mismatch" });
  }
  // The folder is made after verification, so a refused file leaves not even an empty cache
  // behind.
  expect(await readdir(folder)).not.toContain("cache");
});

test("a copy spares the download only while it is still that file", async () => {
  const { ensure, server, path } = await cache();
  await ensure(map);
  // With the service refusing, a success below can come from nowhere but the kept copy.
  const lift = server.fault({ kind: "refuse", status: 404 });
  expect(await ensure(map)).toEqual({ ok: true, path });
  // Zeros of the same length pass the size check, so it is the digest that has to notice. The copy
  // is then fetched again, and the refusal shows as unavailable.
  await writeFile(path, Buffer.alloc(map.bytes.length));
  expect(await ensure(map)).toMatchObject({ kind: "unavailable" });
  lift();
  await ensure(map);
  expect(await readFile(path)).toEqual(map.bytes);
});

test("copies go thirty days after their proposal has", async () => {
  const { ensure, dir, path } = await cache();
  await ensure(map);
  // Age counts from the change set's folder and not from the file in it.
  const due = (await stat(dirname(path))).mtimeMs + REVIEW_CACHE_RETENTION_MS;
  expect(await pruneReviewCache(dir, new Set(), due - 1)).toEqual([]);
  // Past its time, but still served: the key in the set protects it.
  expect(await pruneReviewCache(dir, new Set(["world/set"]), due + 1)).toEqual([]);
  expect(await pruneReviewCache(dir, new Set(), due + 1)).toEqual(["world/set"]);
});

test.each([
  ["image", "photo.PNG", { mime: "image/png" }],
  ["image", "photo.gif", { reason: "unrecognised" }],
  ["image", "photo.SVG", { reason: "active" }],
  ["attachment", "photo.png", { reason: "attachment" }],
] as const)("the bytes of a PNG as the %s %s", (kind, filename, decision) => {
  expect(inlinePreviewDecision(kind, filename, map.bytes)).toMatchObject(decision);
});
