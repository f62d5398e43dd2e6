/*
 * Checks the answers to asset requests against real files. One temporary world is built on disk
 * before the tests, and `get` sends each request through `answerAssetRequest`, so that
 * confinement, links, pixel counts and ranges are worked out for real. Only the vector trial, the
 * small pictures and the catalogue are stubbed. The tests share these files and only read them, so
 * their order does not matter.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";

import {
  assetAddressOf,
  cardPictureAddress,
  HELD_STATUS,
  worldAssetAddressFor,
  worldAssetUrlFor,
} from "../../../common/asset-url.ts";
import type { AssetRequest } from "../../../runtime/index.ts";
import { answerAssetRequest } from "./asset-scheme.ts";

let base: string;
let root: string;
/**
 * Each byte equals its own offset, so a slice shows where it was cut. The file has no picture
 * header either, so it counts as zero pixels and is served.
 */
const bytes = Buffer.from(Array.from({ length: 100 }, (_, index) => index));

/**
 * These 24 bytes are the least that `png.matches` accepts, with the width at 16 and the height at
 * 20, both big-endian. So a picture of any claimed size takes almost no disk.
 */
function pngHeader(width: number, height: number): Buffer {
  const header = Buffer.from("89504e470d0a1a0a0000000d494844520000000000000000", "hex");
  header.writeUInt32BE(width, 16);
  header.writeUInt32BE(height, 20);
  return header;
}

/**
 * The header length at offset 14 stays zero, which is not the 12 of an old BMP, so both sides are
 * read as signed 32-bit numbers and the height may be negative.
 */
function bmpHeader(width: number, height: number): Buffer {
  const header = Buffer.alloc(54);
  header.write("BM");
  header.writeInt32LE(width, 18);
  header.writeInt32LE(height, 22);
  return header;
}

beforeAll(async () => {
  base = await mkdtemp(path.join(tmpdir(), "assets-"));
  root = path.join(base, "world");
  await mkdir(path.join(root, "Old Maps"), { recursive: true });
  await writeFile(path.join(root, "Old Maps", "x#1?.PNG"), bytes);
  await writeFile(path.join(root, "x.png"), bytes);
  await writeFile(path.join(root, "empty.txt"), "");
  await writeFile(path.join(root, "endless.svg"), "<svg/>");
  await writeFile(path.join(root, "held.svg"), "<svg/>");
  await writeFile(path.join(root, "seal.svg"), "<svg/>");
  await writeFile(path.join(root, "mural.svg"), "<svg/>");
  await writeFile(path.join(root, "moving.svg"), "<svg/>");
  // Both sides are 0x0fff, so it claims 4095x4095, about 16.8 million pixels: far below
  // `MOST_PIXELS`, but too many for a moving picture on a card.
  await writeFile(path.join(root, "moving.gif"), Buffer.from("GIF89a\xff\x0f\xff\x0f", "latin1"));
  // 22,000 x 22,000 is 484,000,000 pixels, above the 268,435,456 of `MOST_PIXELS`; the 242,000,000
  // of planet.png stay below it.
  await writeFile(path.join(root, "huge.png"), pngHeader(22_000, 22_000));
  await writeFile(path.join(root, "huge.txt"), pngHeader(22_000, 22_000));
  await writeFile(path.join(root, "planet.png"), pngHeader(22_000, 11_000));
  await writeFile(path.join(root, "huge.bmp"), bmpHeader(22_000, -22_000));
  await writeFile(path.join(root, "..notes.png"), bytes);
  await writeFile(path.join(base, "secret.txt"), "secret");
  await symlink(path.join(base, "secret.txt"), path.join(root, "leak.png"));
  await symlink(root, path.join(root, "itself"));
  await symlink(path.join(root, "x.png"), path.join(root, "link.txt"));
});
afterAll(() => rm(base, { recursive: true, force: true }));

/**
 * The default for `world` is read at each call, after `beforeAll` has set `root`. Null does not
 * trigger the default, so it stands for no open world.
 */
async function get(url: string, request: Partial<AssetRequest> = {}, world: string | null = root) {
  const { body, ...answer } = await answerAssetRequest(
    { method: "GET", range: undefined, url, ...request },
    {
      activeWorldRoot: () => world,
      serveCatalogueArt: () => ({ status: 299 }),
      tryVector: async (file) => {
        const name = path.basename(file);
        if (name === "held.svg") throw Object.assign(new Error("held"), { code: "EACCES" });
        const drawn = { bytes: Buffer.from("drawn"), isForAll: name === "moving.svg" };
        // Gives a drawing for mural and moving, false for endless.svg, and true for the rest, such
        // as seal.svg, whose own file is then served.
        return /^(?:mural|moving)/.test(name) ? drawn : name !== "endless.svg";
      },
      smallPicture: async () => Buffer.from("small"),
    },
  );
  return { ...answer, body: body && !(body instanceof Uint8Array) ? await buffer(body) : body };
}

test("a world path comes back as the file it names", async () => {
  const url = worldAssetUrlFor("\\Old Maps\\x#1?.PNG");
  expect(url).toBe("halvek-asset://world/Old%20Maps/x%231%3F.PNG");
  expect(await get(url)).toEqual({
    status: 200,
    headers: {
      "Content-Type": "image/png",
      "Accept-Ranges": "bytes",
      "Cache-Control": "no-cache",
      "X-Content-Type-Options": "nosniff",
      "Content-Length": 100,
    },
    body: bytes,
  });
  // `encodeURIComponent` throws on half a surrogate pair, so it has to become U+FFFD first.
  expect(worldAssetAddressFor("a/\ud800.png")).toBe("/halvek-asset/world/a/%EF%BF%BD.png");
  expect(assetAddressOf("data:image/png;base64,AA")).toBe("data:image/png;base64,AA");
});

// A path that would leave the world gets 403; an address that cannot be read, or names no file,
// gets 404. The URL parser resolves `images/..` by itself but leaves `%2F` alone, so
// `..%2Fsecret.txt` arrives as one segment and is refused once decoded.
test.each([
  ["halvek-asset://world/images/../x.png", 200],
  ["halvek-asset://world/link.txt", 200],
  ["halvek-asset://world/", 404],
  ["halvek-asset://world:80/x.png", 404],
  ["halvek-asset://me@world/x.png", 404],
  ["halvek-asset://elsewhere/x.png", 404],
  ["file:///x.png", 404],
  ["halvek-asset://world/%ff.png", 404],
  ["halvek-asset://world/Old%20Maps", 404],
  ["halvek-asset://world/none.png", 404],
  ["halvek-asset://world/held.svg", HELD_STATUS],
  ["halvek-asset://world/..%2Fsecret.txt", 403],
  ["halvek-asset://world/..%5Csecret.txt", 403],
  ["halvek-asset://world/x.png%00", 403],
  ["halvek-asset://world/C:/x.png", 403],
  ["halvek-asset://world/..notes.png", 403],
  ["halvek-asset://world/leak.png", 403],
  ["halvek-asset://world/itself", 403],
  ["halvek-asset://world/seal.svg", 200],
  ["halvek-asset://world/endless.svg", 404],
  ["halvek-asset://world/planet.png", 200],
  ["halvek-asset://world/huge.png", 404],
  ["halvek-asset://world/huge.txt", 404],
  ["halvek-asset://world/huge.bmp", 404],
])("%s answers %i", async (url, status) => {
  expect(await get(url)).toMatchObject({ status });
});

test("in the place of a very large picture a card gets a small one, and whoever shows it alone the whole", async () => {
  const answerTo = async (name: string) =>
    String((await get(cardPictureAddress(worldAssetUrlFor(name)))).body).slice(0, 5);
  expect(await answerTo("planet.png")).toBe("small");
  expect(await answerTo("mural.svg")).toBe("drawn");
  expect(await answerTo("seal.svg")).toBe("<svg/");
  expect(await answerTo("moving.gif")).toBe("small");
  // Shown alone, the file gives way to its drawing only where `isForAll` is set.
  expect(String((await get(worldAssetUrlFor("mural.svg"))).body)).toBe("<svg/>");
  expect(String((await get(worldAssetUrlFor("moving.svg"))).body)).toBe("drawn");
  expect(await answerTo("x.png")).toBe(String(bytes.subarray(0, 5)));
  expect((await get(worldAssetUrlFor("planet.png"))).body).toEqual(pngHeader(22_000, 11_000));
  expect(cardPictureAddress("/halvek-asset/world/a.png?save=1")).toBe(
    "/halvek-asset/world/a.png?save=1&for=card",
  );
  expect(cardPictureAddress("blob:a")).toBe("blob:a");
});

test("without an open world only the catalogue is served, and nothing is ever written", async () => {
  expect(await get("halvek-asset://world/x.png", {}, null)).toMatchObject({ status: 404 });
  // The catalogue host is answered before the open world is asked for.
  expect(await get("halvek-asset://catalogue/a/b.png", {}, null)).toMatchObject({ status: 299 });
  expect(await get("halvek-asset://world/x.png", { method: "POST" })).toMatchObject({ status: 405 });
});

// An end past the file is cut to 99, and a suffix longer than the file starts at 0. Several ranges
// in one header do not match the pattern, so the whole file is sent with 200.
test.each<[range: string, status: number, contentRange: string | undefined, length: number | undefined]>([
  ["bytes=0-", 206, "bytes 0-99/100", 100],
  ["bytes=-10", 206, "bytes 90-99/100", 10],
  ["bytes=-500", 206, "bytes 0-99/100", 100],
  ["bytes=90-500", 206, "bytes 90-99/100", 10],
  ["bytes=50-20", 416, "bytes */100", undefined],
  ["bytes=100-", 416, "bytes */100", undefined],
  ["bytes=-0", 416, "bytes */100", undefined],
  ["bytes=0-1,5-6", 200, undefined, 100],
])("the range %s of 100 bytes answers %i", async (range, status, contentRange, length) => {
  const answer = await get("halvek-asset://world/x.png", { range });
  expect(answer.status).toBe(status);
  expect(answer.headers?.["Content-Range"]).toBe(contentRange);
  expect(answer.headers?.["Content-Length"]).toBe(length);
  expect(answer.body?.length).toBe(length);

  const head = await get("halvek-asset://world/x.png", { range, method: "HEAD" });
  expect(head).toEqual({ ...answer, body: undefined });
});

test("a range holds its own bytes", async () => {
  const { body } = await get("halvek-asset://world/x.png", { range: "bytes=10-12" });
  expect([...(body ?? [])]).toEqual([10, 11, 12]);
});

test("an empty file has no body and no range", async () => {
  const url = "halvek-asset://world/empty.txt";
  expect(await get(url)).toMatchObject({ status: 200, headers: { "Content-Length": 0 }, body: undefined });
  // With size 0 the start is max(0, 0 - 1) = 0, which is not below the size, so no range fits.
  expect(await get(url, { range: "bytes=-1" })).toMatchObject({ status: 416 });
  expect(await get(url, { range: "nonsense" })).toMatchObject({ status: 200 });
});
