/** Pictures of a stranger's world that would take minutes to draw, or gigabytes to hold. */
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90">${content}</svg>`;

/** Each group holds the one before eight times: a hundred million squares. */
function endlessPicture(): string {
  let groups = `<g id="g0"><rect width="9" height="9"/></g>`;
  for (let level = 1; level <= 9; level++) {
    groups += `<g id="g${level}">${`<use href="#g${level - 1}"/>`.repeat(8)}</g>`;
  }
  return svg(`<defs>${groups}</defs><use href="#g9"/>`);
}

const entryWith = (picture: string) => `---\nname: ${picture}\nimages:\n  - path: images/${picture}\n---\n`;

test("a picture that takes for ever to draw costs the library that picture only", async () => {
  await using home = await worldOnDisk({
    "documents/endless.md": entryWith("endless.svg"),
    "documents/seal.md": entryWith("seal.svg"),
    "images/endless.svg": endlessPicture(),
    "images/seal.svg": svg(`<circle cx="45" cy="45" r="40"/>`),
  });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const cards = tavro.page.getByTestId("home-grid");
  // In place of a picture that does not load stands the initial.
  await cards.locator("[data-initial=E]").waitFor({ timeout: 30_000 });
  const widths = () =>
    cards.locator("img").evaluateAll((found) => found.map((img) => (img as HTMLImageElement).naturalWidth));
  await expect.poll(widths).toEqual([90]);
});
