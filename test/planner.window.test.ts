import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a story is sketched in beats, joined, saved, and one beat becomes an entry", async () => {
  await using home = await worldOnDisk({
    "characters/ann.md": "---\nid: ann\nname: Ann Marl\n---\n",
    "narrativePlanners/toll.md":
      "---\nid: toll\nname: The toll\nstatus: in-progress\nspoiler_level: hidden\n---\nAn opening.\n",
  });
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const card = (title: string) => page.locator(".react-flow__node", { hasText: title });
  const showSummary = () => page.locator(".react-flow__pane").click({ position: { x: 20, y: 200 } });

  await page.getByRole("link", { name: /The toll/ }).click();
  await press("Edit");
  await press("+ Add beat");
  await page.keyboard.type("The gate shuts");
  await page.getByRole("textbox", { name: "Text", exact: true }).click();
  await page.keyboard.type("It is shut at dusk by [[Old Tom]] alone.");
  await page.getByLabel(/^Linked entries/).fill("Ann");
  await page.getByRole("option", { name: /Ann Marl/ }).click();
  await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Linked entries");
  await press("+ Add next beat");
  await page.keyboard.type("She pays");
  await page.getByLabel("Needs work").check();
  await press("+ Add beat");
  await page.keyboard.type("She swims");
  await press("Fit");

  await card("The gate shuts").locator(".source").dragTo(card("She swims"));
  await card("The gate shuts").focus();
  await page.keyboard.press("Enter");
  await page
    .getByRole("region", { name: "Lines from this beat" })
    .getByRole("button", { name: "She pays" })
    .click();
  await page.getByLabel("Label", { exact: true }).fill("if she has the coin");
  await card("The gate shuts").click({ position: { x: 20, y: 15 } });
  await press("Commit to an entry…");
  await press("Make the entry");
  await page.getByText("Committed as").waitFor();
  expect(await home.read("events/the-gate-shuts.md")).toMatch(
    /spoiler_level: hidden[^]*It is shut at dusk by \[\[old-tom.*\]\] alone\./,
  );
  // Placeholders are made after the entry itself.
  await expect.poll(() => home.read("characters/old-tom.md")).toContain("needs_followup: true");

  await press("Save");
  await page.getByText("Saved ✓").waitFor();
  expect(await home.read("narrativePlanners/toll.md")).toMatch(
    /label: if she has the coin[^]*An opening\.\n\n<!-- beat: beat-1 -->\nIt is shut at dusk by \[\[old-tom/,
  );
  await press("Read");
  await page.getByRole("heading", { name: "She swims" }).waitFor();
  await press("Edit");
  await page.getByText("if she has the coin").waitFor();
  expect(await page.getByTestId("planner-stats").locator("dd").allTextContents()).toEqual([
    "3",
    "1",
    "2",
    "1",
  ]);

  // One without a text goes at once, and comes back with its line.
  await card("She pays").focus();
  await page.keyboard.press("Delete");
  await expect.poll(() => card("She pays").count()).toBe(0);
  await page.keyboard.press("Control+z");
  await card("She pays").waitFor();
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(() => card("She pays").count()).toBe(0);
  await press("Undo");
  await card("She pays").waitFor();
  await page.getByText("if she has the coin").waitFor();

  await card("The gate shuts").focus();
  await page.keyboard.press("Delete");
  await page
    .getByRole("alertdialog")
    .or(page.getByRole("dialog"))
    .getByRole("button", { name: "Delete beat" })
    .click();
  await showSummary();
  expect(await page.getByTestId("planner-stats").locator("dd").allTextContents()).toEqual([
    "2",
    "0",
    "0",
    "0",
  ]);
});
