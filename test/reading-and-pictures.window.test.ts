/*
 * Takes one world through two steps, the second of which needs the first: what the model finds in
 * a Word file is reviewed and saved as entries, then one of these entries gets a generated
 * picture. The model's findings are scripted, so the test decides which fact has a quote from the
 * document behind it. Results are read from the files on disk as well as from the page.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { HOSTILE_MARKUP } from "./hostile-answers.ts";
import { launchTavro } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { docx } from "./word-file.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a Word file becomes three entries after review, and one of them gets a picture that was made for it", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  // The entry has no id, so the route below reaches it by its file name, `notes`. Its `file_path`
  // counts from the top of the world, where the document is written next.
  await using home = await worldOnDisk({
    "assets/notes.md": "---\nname: Harbour notes\nfile_path: notes.docx\n---\n",
  });
  await writeFile(
    join(home.world, "notes.docx"),
    docx(["Oda Vane (she/her) keeps the bell.", "Tam Reed rows to Gull Quay."]),
  );
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const { page } = tavro;
  // Listening starts before the review, so that it covers whatever the page loads while it shows
  // the findings.
  const fetched: string[] = [];
  page.on("request", (request) => fetched.push(request.url()));
  await page.getByRole("link", { name: "Ask Tavro" }).waitFor();
  await signInWindow(page);

  const pronouns = (value: string, quote: string) => [{ field: "pronouns", value, quote }];
  // Oda's quote stands in the document word for word, while Tam's does not, so his pronouns must
  // start switched off. With the bell ignored, three of the four findings become entries.
  const found = [
    { type: "character", name: "Oda Vane", facts: pronouns("she/her", "Oda Vane (she/her)") },
    {
      type: "character",
      name: "Tam Reed",
      facts: pronouns("he/him", "never written"),
      reasoning: HOSTILE_MARKUP,
    },
    { type: "place", name: "Gull Quay" },
    { type: "artifact", name: "The bell" },
  ];
  broker.script("extract-entities", JSON.stringify(found));
  await page.evaluate(() => (location.hash = "#/entries/notes"));
  await page.getByRole("button", { name: "Read this document" }).click();
  await page.getByRole("region", { name: "The bell" }).getByRole("radio", { name: "Ignore" }).click();
  // A click throws when two buttons match, so exactly one fact may be switched off.
  await page.getByRole("button", { name: "Why is this off?" }).click();
  await page.getByText("nothing in your document backs it up").waitFor();
  await page.getByRole("button", { name: "Save to my world" }).click();
  await page.getByText("3 entries made.").waitFor();
  expect(await home.read("characters/oda-vane.md")).toContain("pronouns: she/her");
  // Tam is still saved; only the fact without backing is left out of his file.
  expect(await home.read("characters/tam-reed.md")).not.toContain("he/him");
  expect(await home.read("places/gull-quay.md")).toContain("name: Gull Quay");
  expect(await page.evaluate(() => "wasRun" in globalThis)).toBe(false);
  expect(fetched.filter((address) => address.includes("outside"))).toEqual([]);

  await page.getByRole("link", { name: "Oda Vane" }).click();
  // Without this wait the Edit button of the page being left could be the one that is pressed.
  await page.getByRole("heading", { name: "Oda Vane", level: 1 }).waitFor();
  await page.getByRole("button", { name: /^Edit/ }).click();
  await page.getByRole("button", { name: "Make a picture" }).click();
  const maker = page.getByTestId("picture-maker");
  await maker.getByRole("textbox", { name: "Description" }).fill("A bell-keeper at dusk");
  await maker.getByRole("radio", { name: "Landscape" }).click();
  await maker.getByRole("button", { name: "Generate" }).click();
  await maker.getByRole("button", { name: "Keep" }).click();
  // The natural size is that of the loaded picture, not of its box on the page. It is 0 by 0 until
  // loading ends, hence the poll.
  const size = () =>
    page
      .locator("img.editing-hero")
      .evaluate((hero: HTMLImageElement) => [hero.naturalWidth, hero.naturalHeight]);
  // Landscape at about three to two: 1024 × 2 / 3 is 682.7, rounded to 683.
  await expect.poll(size).toEqual([1024, 683]);
  await page.keyboard.press("Control+s");
  // The character may refer to the picture by its file or by a link to its entry. That entry is
  // `oda-vane-2`, as the character already has the id `oda-vane`.
  await expect.poll(() => home.read("characters/oda-vane.md")).toMatch(/oda-vane\.webp|\[\[oda-vane-2\]\]/);
  expect(await home.read("assets/oda-vane-2.md")).toContain("images/assets/oda-vane.webp");
});
