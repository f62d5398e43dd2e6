/** Pictures of a stranger's world that would take minutes to draw, or gigabytes to hold. */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { crc32, deflateSync } from "node:zlib";

import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90">${content}</svg>`;

/** Each of its pixels takes long, and it has few until it is shown as wide as a page. */
function endlessPicture(): string {
  const noise =
    '<feTurbulence baseFrequency="0.1" numOctaves="99" result="noise"/>' +
    '<feComposite in="noise" in2="sum" operator="arithmetic" k2="0.5" k3="0.5" result="sum"/>';
  const filter = `<filter id="noise" width="1" height="1">${noise.repeat(300)}</filter>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1" height="900">${filter}<rect width="1" height="900" filter="url(#noise)"/></svg>`;
}

/** A black square. */
function pngOf(side: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const framed = Buffer.alloc(data.length + 12);
    framed.writeUInt32BE(data.length);
    framed.write(type, 4);
    data.copy(framed, 8);
    framed.writeUInt32BE(crc32(framed.subarray(4, -4)), data.length + 8);
    return framed;
  };
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0]);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(Buffer.alloc(side * (1 + Math.ceil(side / 8))))),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

const svgAround = (side: number) =>
  svg(`<image width="90" height="90" href="data:image/png;base64,${pngOf(side).toString("base64")}"/>`);

const entryWith = (picture: string) => `---\nname: ${picture}\nimages:\n  - path: images/${picture}\n---\n`;

test("a picture that takes for ever to draw, or gigabytes, costs the library that picture only", async () => {
  await using home = await worldOnDisk({
    "documents/atom.md": entryWith("atom.svg"),
    "documents/endless.md": entryWith("endless.svg"),
    "documents/seal.md": entryWith("seal.svg"),
    "documents/huge.md": entryWith("huge.svg"),
    "documents/mural.md": entryWith("mural.svg"),
    "documents/photo.md": entryWith("photo.svg"),
    "documents/planet.md": entryWith("planet.png"),
    "documents/restless.md": entryWith("restless.svg"),
    // No trial could draw it, and a card would show it as large as any other.
    "images/atom.svg": svg(`<circle r="9"/>`).replaceAll("90", "0.4"),
    "images/endless.svg": endlessPicture(),
    "images/huge.svg": svgAround(22_000),
    "images/mural.svg": svgAround(3000),
    "images/photo.svg": svgAround(900),
    // What it will be by then, nobody can tell from how it begins.
    "images/restless.svg": svg(`<circle r="9"><set attributeName="r" to="40" begin="9s"/></circle>`),
    "images/seal.svg": svg(`<circle cx="45" cy="45" r="40"/>`),
  });
  await writeFile(join(home.world, "images/planet.png"), pngOf(8200));
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const cards = tavro.page.getByTestId("home-grid");
  // In place of a picture that does not load stands the initial.
  for (const initial of "AEH") await cards.locator(`[data-initial=${initial}]`).waitFor({ timeout: 30_000 });
  /** In place of a large or a restless picture the card has a WebP picture. */
  const areDrawn = () =>
    cards.locator("img").evaluateAll((found) =>
      Promise.all(
        found.map(async (img) => {
          const { naturalWidth, src } = img as HTMLImageElement;
          const file = await fetch(src.replace("halvek-asset://", "/halvek-asset/"));
          return `${naturalWidth}${/webp/i.test(await file.text()) ? " drawn" : ""}`;
        }),
      ),
    );
  await expect.poll(areDrawn).toEqual(["90 drawn", "90", "1024 drawn", "90 drawn", "90"]);
});
