/*
 * Loads files of an application's scheme in a browser window: a picture by the scheme itself, and
 * sound from the page's own origin. One handler answers both from memory and records its requests
 * in `asked`. The functions given to `desktop.run` work in the page and hand back plain numbers to
 * compare. Both tests share the desktop and its window, and look at the newest request.
 */
import { afterAll, beforeAll, expect, test } from "vitest";

import type { AppWindow, AssetRequest } from "./index.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

let desktop: TestDesktop;
let window: AppWindow;
const asked: AssetRequest[] = [];

/** A second of silence: 8,000 samples of a byte each behind a header of 44 bytes. */
const sound = Buffer.concat([
  Buffer.from(
    "524946466c1f000057415645666d74201000000001000100401f0000401f00000100080064617461401f0000",
    "hex",
  ),
  Buffer.alloc(8_000, 128),
]);
/**
 * The sides differ, so a mixed-up width and height would show.
 */
const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>';

beforeAll(async () => {
  desktop = await startTestDesktop();
  desktop.assets.handle("world", (request) => {
    asked.push(request);
    // A query such as `?1` may follow the name, so `endsWith` would miss it.
    if (request.url.includes(".svg")) {
      return { status: 200, headers: { "Content-Type": "image/svg+xml" }, body: Buffer.from(picture) };
    }
    if (!request.url.endsWith(".wav")) return { status: 404 };
    // Without a range this is 0. For `bytes=4044-` it is 4044, and the body is the last 4,000 of
    // 8,044 bytes.
    const start = Number(/bytes=(\d+)-/.exec(request.range ?? "")?.[1] ?? 0);
    const headers = {
      "Content-Type": "audio/wav",
      "Accept-Ranges": "bytes",
      "Content-Range": `bytes ${start}-${sound.length - 1}/${sound.length}`,
    };
    return { status: 206, headers, body: sound.subarray(start) };
  });
  window = await desktop.open();
});
afterAll(() => desktop.stop());

test("a picture loads by its scheme, and its address comes as the page wrote it", async () => {
  const size = await desktop.run(window, async () => {
    const image = new Image();
    image.src = "world://here/Old%20Maps/a%2Fb.svg?1";
    await image.decode();
    return [image.naturalWidth, image.naturalHeight];
  });
  expect(size).toEqual([7, 5]);
  expect(asked.at(-1)?.url).toBe("world://here/Old%20Maps/a%2Fb.svg?1");
});

test("sound loads from the page's own origin and can be sought in", async () => {
  const [duration, position] = await desktop.run(window, async () => {
    const audio = new Audio("/world/here/a.wav");
    await new Promise((done, fail) => {
      audio.oncanplaythrough = done;
      audio.onerror = () => fail(new Error(audio.error?.message));
    });
    // Listening starts before the jump, so that its event cannot be missed.
    const sought = new Promise((done) => (audio.onseeked = done));
    audio.currentTime = 0.5;
    await sought;
    return [audio.duration, audio.currentTime];
  });
  expect([duration, position]).toEqual([1, 0.5]);
  expect(asked.at(-1)).toMatchObject({
    url: "world://here/a.wav",
    range: expect.stringMatching(/^bytes=\d+-/),
  });
});
