/*
 * A field is added to the Place type, filled in for one entry, deleted and added again, with a
 * look at the files and the form along the way. The field's definition is in _schemas/place.yaml
 * and its value in the entry's own file, so one can go while the other stays.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

async function openPlaceType(page: Page): Promise<void> {
  await page.evaluate(() => void (location.hash = "/schemas"));
  await page.getByRole("link", { name: "Place", exact: true }).click();
}

async function addTextField(page: Page, name: string): Promise<void> {
  await page.getByTestId("schema-add-field").press("Enter");
  await page.getByRole("menuitem", { name: "Text", exact: true }).press("Enter");
  // The keyboard is in the name of the new field.
  await page.getByRole("textbox", { name: "Name" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.type(name);
  await saveType(page);
}

async function saveType(page: Page): Promise<void> {
  await page.getByTestId("schema-save").click();
  // Callers read the type's file or leave the screen right after this, so the save has to be
  // finished here.
  await page.getByTestId("schema-status").getByText("Saved ✓").waitFor();
}

async function openMill(page: Page): Promise<void> {
  await page.getByRole("link", { name: "All entries" }).click();
  await page.getByRole("link", { name: /Old Mill/ }).click();
}

test("a field comes into the form, and what was written in it outlives the field", async () => {
  const file = "places/old-mill.md";
  await using home = await worldOnDisk({ [file]: "---\nid: old-mill\nname: Old Mill\n---\nIt turns.\n" });
  await using tavro = await launchTavro(home);
  const { page } = tavro;

  await openPlaceType(page);
  await addTextField(page, "Smell");
  await openMill(page);
  await page.getByTestId("entry-mode-edit").click();
  await page.getByRole("textbox", { name: "Smell" }).fill("Wet flour");
  await page.keyboard.press("Control+s");
  await expect.poll(() => home.read(file)).toContain("smell: Wet flour");
  // Kept whole, to show below that deleting the field does not change a single character of the
  // entry.
  const written = await home.read(file);

  await openPlaceType(page);
  await page.getByRole("button", { name: "Delete field Smell" }).press("Enter");
  await page.getByRole("button", { name: "Delete field", exact: true }).click();
  await saveType(page);
  expect(await home.read("_schemas/place.yaml")).not.toContain("smell");
  expect(await home.read(file)).toBe(written);
  await openMill(page);
  // The value is still shown, though the type no longer has a field for it.
  await page.getByText("Wet flour").waitFor();

  // The same field again finds what was its own.
  await openPlaceType(page);
  await addTextField(page, "Smell");
  await openMill(page);
  // The edit button is not pressed again: the entry has to open as a form, with the old value back
  // in its field.
  expect(await page.getByRole("textbox", { name: "Smell" }).inputValue()).toBe("Wet flour");
});
