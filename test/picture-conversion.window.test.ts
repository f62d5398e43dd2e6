import { crc32, deflateSync } from "node:zlib";
import { afterAll, beforeAll, expect, test } from "vitest";

import { createPictureConverter } from "../core/shell/picture-conversion.ts";
import type { ConvertPictureToWebp } from "../core/shell/picture-conversion.ts";
import { startTestDesktop } from "../runtime/testing/test-desktop.ts";
import type { TestDesktop } from "../runtime/testing/test-desktop.ts";

let desktop: TestDesktop;
let convert: ConvertPictureToWebp;

beforeAll(async () => {
  desktop = await startTestDesktop();
  await desktop.open();
  convert = createPictureConverter(desktop.windows);
});

afterAll(() => desktop.stop());

/** A grey picture of one bit a pixel. */
function png(width: number, height: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const frame = Buffer.alloc(8 + body.length);
    frame.writeUInt32BE(data.length, 0);
    body.copy(frame, 4);
    frame.writeUInt32BE(crc32(body), 4 + body.length);
    return frame;
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header[8] = 1;
  const rows = Buffer.alloc((1 + Math.ceil(width / 8)) * height);
  const mark = Buffer.from("89504e470d0a1a0a", "hex");
  return Buffer.concat([
    mark,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

test.each([
  [2048, 1024, 1024, 1024, 512],
  [300, 200, 1024, 300, 200],
  [3, 1, 1, 1, 1],
])("a picture of %i by %i with the longest edge %i becomes %i by %i", async (w, h, edge, width, height) => {
  const picture = await convert(png(w, h), edge, 0.78);
  expect(picture).toMatchObject({ width, height, originalWidth: w, originalHeight: h });
  expect(Buffer.from(picture.bytes).toString("latin1")).toMatch(/^RIFF.{4}WEBP/s);
  // The browser reads its own work again.
  expect(await convert(picture.bytes, 4096, 1)).toMatchObject({
    originalWidth: width,
    originalHeight: height,
  });
});

test("conversions end in the order they were asked for, and a failed one stops none", async () => {
  const ended: string[] = [];
  const one = convert(png(4000, 4000), 100, 0.5).then(() => ended.push("large"));
  const two = convert(Buffer.from("no picture"), 100, 0.5).catch(() => ended.push("none"));
  const three = convert(png(1, 1), 100, 0.5).then(() => ended.push("small"));
  await Promise.all([one, two, three]);
  expect(ended).toEqual(["large", "none", "small"]);
});

test("the converter is made anew after its page was closed", async () => {
  const pages: { close(): void }[] = [];
  const own = createPictureConverter({
    createHiddenPage: async (options) => {
      const page = await desktop.windows.createHiddenPage(options);
      pages.push(page);
      return page;
    },
  });
  await own(png(1, 1), 1, 1);
  await own(png(1, 1), 1, 1);
  expect(pages).toHaveLength(1);
  pages[0]?.close();
  await expect.poll(() => own(png(1, 1), 1, 1).then(() => pages.length)).toBe(2);
});
