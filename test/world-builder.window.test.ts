/*
 * Plays one long World Builder session in the real window and then checks the files it leaves on
 * disk. Answers are typed and sent by keyboard, one question is put off and others are skipped,
 * and the page is left and reloaded halfway. The steps build on each other: the place and the
 * person from the first half are linked to in the second.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("from an empty world to linked entries, left and resumed in the middle", async () => {
  await using home = await worldOnDisk({ "characters/.keep": "" });
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const asked = (words: string) => page.getByRole("heading", { level: 1, name: words }).waitFor();
  async function answer(question: string, typed: string) {
    // The keys go to whatever has the focus, so the question has to be there before anything is
    // typed.
    await asked(question);
    await page.keyboard.type(typed);
    await page.keyboard.press("Control+Enter");
  }
  async function save() {
    await press("Review and save…");
    await asked("Review your changes");
    await press("Save to your world");
    await page.getByText("Nothing waits to be saved").waitFor();
  }

  await page.getByRole("link", { name: "World Builder" }).click();
  await press("Start a session");
  await answer("A stranger arrives", "Lamps under the sea.");
  await asked("take for granted");
  await press("Save for later");
  await answer("Where should we begin?", "St. Brïde's Ford");
  await asked("Who is there when we arrive");
  await page.keyboard.type("Ann Marl");

  // Leaving asks about what was typed, and keeps it.
  await page.getByRole("link", { name: /All entries/ }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: /^Save/ }).click();
  await page.waitForURL(/browser/);
  // The typed name was kept, but not in the world: no file for Ann Marl exists until the review is
  // saved.
  expect(await readdir(join(home.world, "characters"))).toEqual([".keep"]);
  await page.reload();
  await page.getByRole("link", { name: "World Builder" }).click();
  await page.getByText("You saved this question for later").waitFor();
  await page.getByRole("link", { name: "Continue" }).click();
  await save();

  await press("Develop Ann Marl");
  await answer("when we first see them", "Coiling a rope.");
  await asked("What does Ann Marl want");
  await press("Skip");
  await asked("Where would you look for Ann Marl");
  await page.getByLabel("Or choose from your world").fill("Ford");
  await page.getByRole("option", { name: /Ford/ }).click();
  await press("Next");
  await asked("Where did Ann Marl grow up?");
  while (!(await page.getByRole("heading", { level: 1 }).textContent())?.includes("middle of the night")) {
    const question = await page.getByRole("heading", { level: 1 }).elementHandle();
    await press("Skip");
    // Without this wait the loop could read the old heading again and press Skip once too often,
    // past the question it looks for.
    await question!.waitForElementState("hidden");
  }
  await answer("At whose door", "Bo");
  await page.getByText("4 changes not yet in your world").waitFor();
  await save();
  await press("End session");
  // Since "Develop Ann Marl" three questions were answered: the rope, the place and Bo. Skipped
  // ones do not count.
  await page.getByText("3 answered, 3 saved to your world, 0 set aside").waitFor();

  // "St. Brïde's Ford" has become `st-bride-s-ford`: the ï loses its dots, and each run of other
  // characters turns into one hyphen. The single dot before the brackets stands for the quotation
  // mark.
  expect(await home.read("characters/ann-marl.md")).toMatch(
    /description: Coiling a rope\.\ncurrent_location: .\[\[st-bride-s-ford\]\]/,
  );
  expect(await home.read("documents/world-notes-foundations.md")).toMatch(
    /Lamps under the sea\.[^]*\[\[ann-marl\]\]/,
  );
  const [edge] = (await readdir(join(home.world, "relationships"))).filter((name) => name.endsWith(".yaml"));
  expect(await home.read(`relationships/${edge}`)).toMatch(
    /from_entry_id: ann-marl\nto_entry_id: bo\ntype: friendship/,
  );
});
