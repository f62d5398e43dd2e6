/*
 * A long chapter is searched with the find bar, and after each step typed letters show where the
 * keyboard and the selection are. The whole test works on one text, so what is typed early, such
 * as "So " and "storm", is part of what later steps expect.
 */
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("words are found in a long chapter, and the one who looked for them writes on there", async () => {
  // With 400 paragraphs on either side, the first match lies far out of view, and finding it has
  // to scroll.
  const calm = "The sea lay still.\n\n".repeat(400);
  await using home = await worldOnDisk({
    "characters/ann.md": "---\nname: Ann\n---\n",
    "documents/sea.md": `---\nname: Sea\n---\n${calm}A **gal**é rose.\n\n${calm}The last gale of [[ann]].\n`,
  });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const { page } = tavro;
  await page.getByTestId("home-grid").waitFor();
  await page.evaluate(() => void (location.hash = "/documents/sea"));
  const chapter = page.locator("[contenteditable=true]").last();
  await chapter.locator("p").first().click();

  // A look at somebody beside the text, or at the number of words, leaves the keyboard where it was, and lets go of what was
  // selected: the next letter would replace the chapter.
  const beside = page.getByLabel("The world around the text");
  const presses = [
    () => beside.getByRole("link", { name: /^Ann/ }).click(),
    () => page.getByText(/^[\d,]+ words$/).click(),
    () => beside.dblclick(),
  ];
  // Had a selection survived, the "!" would have replaced the whole chapter, and the first
  // paragraph checked below would be gone.
  for (const press of presses) {
    await page.keyboard.press("Control+a");
    await press();
    await page.keyboard.type("!");
  }
  for (const key of ["Control+f", "Escape", "Control+Home"]) await page.keyboard.press(key);
  await page.keyboard.type("So ");
  await expect.poll(() => chapter.locator("p").first().textContent()).toBe("So The sea lay still.");

  await page.keyboard.press("Control+f");
  await page.keyboard.type("GALE");
  const count = page.getByRole("search").getByRole("status");
  // The search ignores case, accents and formatting: GALE finds both the half-bold "galé" and the
  // plain "gale".
  await expect.poll(() => count.textContent()).toBe("1 of 2");
  await page.keyboard.press("F3");
  await expect.poll(() => count.textContent()).toBe("2 of 2");
  // From the last match the search goes round to the first.
  await page.keyboard.press("Enter");
  await expect.poll(() => count.textContent()).toBe("1 of 2");
  const line = chapter.locator("p", { hasText: "rose" });
  await expect
    .poll(async () => {
      const { y } = (await line.boundingBox())!;
      return y > 100 && y < (await page.evaluate(() => innerHeight)) - 100;
    })
    .toBe(true);

  // Closing the bar leaves the match selected, so "storm" takes the place of "galé".
  await page.keyboard.press("Escape");
  await page.keyboard.type("storm");
  await expect.poll(() => line.textContent()).toBe("A storm rose.");
  expect(await chapter.locator("p").first().textContent()).toBe("So The sea lay still.");

  // At the end of the chapter too, the words of the panels beside it are not meant.
  await page.keyboard.press("Control+End");
  await page.keyboard.press("Control+f");
  await page.keyboard.type("or");
  // The only "or" in the chapter is now the one in "storm".
  await expect.poll(() => count.textContent()).toBe("1 of 1");
  await page.keyboard.press("Escape");
  await page.keyboard.type("OR");
  await expect.poll(() => line.textContent()).toBe("A stORm rose.");
});
