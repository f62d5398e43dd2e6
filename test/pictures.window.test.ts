import { readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { deflateSync } from "node:zlib";

import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";

import { drop } from "./drop-files.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk, type WorldOnDisk } from "./world-on-disk.ts";

let home: WorldOnDisk;
beforeEach(async () => {
  const person = (id: string, name: string) => `---\nid: ${id}\nname: ${name}\n---\nBy the sea.\n`;
  home = await worldOnDisk({
    "characters/anna.md": person("anna", "Anna Harbour"),
    "characters/bo.md": person("bo", "Bo Harbour"),
    "maps/isle.md": person("isle", "Isle"),
  });
});
afterEach(() => home[Symbol.asyncDispose]());

/** A grey picture of one line. */
function pngOf(width: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 1, 8, 0, 0, 0, 0]);
  header.writeUInt32BE(width);
  const pixels = deflateSync(Buffer.concat([Buffer.from([0]), Buffer.alloc(width, 0x80)]));
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([
    signature,
    chunk("IHDR", header),
    chunk("IDAT", pixels),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function crc32(bytes: Buffer): number {
  let sum = ~0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
  }
  return ~sum >>> 0;
}

async function fileOf(name: string, content: string | Uint8Array): Promise<string> {
  const file = join(home.folder, name);
  await writeFile(file, content);
  return file;
}

async function open(page: Page, address: string): Promise<void> {
  await page.waitForSelector(".hvk-main");
  await page.evaluate((next) => void (location.hash = next), address);
}

const isDrawn = (picture: Locator) =>
  picture.evaluate((element) => (element as HTMLImageElement).naturalWidth > 0, null, { timeout: 5000 });
const filesIn = (place: string) => readdir(join(home.world, place)).catch(() => []);

test("a picture that is dropped on an entry is seen at once and on its card, and stays one file", async () => {
  const harbour = await fileOf("Harbour at Dawn.png", pngOf(64));
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await open(page, "#/entries/anna");
  await drop(page, page.getByRole("heading", { name: "Anna Harbour" }), [harbour]);
  await expect.poll(() => isDrawn(page.locator(".read-hero img"))).toBe(true);
  await open(page, "#/browser");
  await expect.poll(() => isDrawn(page.locator(".hvk-main img[src*=Harbour-at-Dawn]"))).toBe(true);

  // Once more, into another entry's text.
  await open(page, "#/entries/bo");
  await page.getByTestId("entry-mode-edit").click();
  const text = page.getByRole("textbox", { name: "Body" });
  await drop(page, text, [harbour]);
  await expect.poll(() => isDrawn(text.locator("img[src*=Harbour-at-Dawn]"))).toBe(true);
  await page.keyboard.press("Control+s");
  await expect.poll(() => page.getByTestId("generic-entry-status").innerText()).toBe("Saved ✓");
  expect(await home.read("characters/bo.md")).toContain("By the sea.\n\n[[harbour-at-dawn]]");

  // And on a map, to lie under it.
  await open(page, "#/entries/isle");
  await drop(page, page.getByRole("application", { name: "Map" }), [harbour]);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await expect.poll(() => home.read("maps/isle.md")).toContain("path: images/assets/Harbour-at-Dawn.png");
  expect(await filesIn("images/assets")).toEqual(["Harbour-at-Dawn.png"]);
  expect(await filesIn("assets")).toEqual(["harbour-at-dawn.md"]);
});

test("a picture that is none, or is gone, is told in a sentence and changes no entry", async () => {
  const before = await home.read("characters/anna.md");
  const torn = await fileOf("torn.png", "this is no picture");
  const gone = await fileOf("gone.png", pngOf(3));
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await open(page, "#/entries/anna");
  const title = page.getByRole("heading", { name: "Anna Harbour" });
  const told = (words: string) => expect.poll(() => page.getByText(words).count()).toBe(1);

  await drop(page, title, [torn]);
  await told("“torn.png” cannot be shown");
  await rm(gone);
  await drop(page, title, [gone]);
  await told("“gone.png” was not added");

  expect(await home.read("characters/anna.md")).toBe(before);
  expect(await filesIn("images/assets")).toEqual([]);
  expect(await filesIn("assets")).toEqual([]);
});
