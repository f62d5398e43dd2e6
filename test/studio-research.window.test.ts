import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { packEntry } from "./packs/build-pack.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { ownerStandIn } from "./services/owner.ts";
import { MILL_TEXT, textLibrariesStandIn } from "./services/text-libraries.ts";
import { signInOwnerWindow } from "./signed-in-owner.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("the owner fetches a source, makes a pack of pick lists, and adds an entry to it from the library", async () => {
  await using standIns = await startStandIns();
  await Promise.all([
    standIns.use(ownerStandIn),
    standIns.use(brokerStandIn),
    standIns.use(textLibrariesStandIn),
  ]);
  await using home = await worldOnDisk({
    "characters/ada.md": packEntry("ada", "She poles the ferry."),
  });
  // A second folder that serves only as the import source. It has one list with values and one
  // without, and a dash in the pack's name, so that the import has something to point out.
  await using lists = await worldOnDisk({
    "trees/pack.yaml":
      "{id: trees, name: Trees — old and new, description: Names for a forest., genres: [fantasy, steampunk]}",
    "trees/_enums/trees.yaml": "{id: trees, name: Trees, values: [Ash, Oak, Elm]}",
    "trees/_enums/empty.yaml": "{id: shrubs, name: Shrubs, values: []}",
  });
  await using tavro = await launchTavro({
    dataFolder: home.dataFolder,
    env: { ...standIns.env, HALVEK_PICK_LIST_IMPORT_PATH: lists.world },
  });
  const { page } = tavro;
  const go = (route: string) => page.evaluate(`location.hash = "#${route}"`);
  // The last match is taken because a dialog may repeat the name of a button on the page behind
  // it. Exact names keep "Add to pack…", which opens the dialog, apart from "Add to pack", which
  // confirms it.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  const see = (text: string) => page.getByText(text).first().waitFor();
  // Signing in reloads the page, so it has to come before any route is chosen.
  await signInOwnerWindow(page);

  await go("/owner/content?tab=research");
  await press("Add a source");
  await page.getByRole("textbox", { name: "Web address" }).fill("gutenberg.org/ebooks/101");
  await press("Fetch the text");
  await see("The text is here.");
  await press("Propose a pedigree");
  await see("proposal is filled in");
  await page.getByRole("textbox", { name: "Era" }).fill("1898");
  await press("Save source");
  await press("Tales of the Old Mill");
  await see(MILL_TEXT);

  await go("/owner/content/pick-lists");
  await press("Choose a folder…");
  await see("has no values");
  await page.getByText("Shrubs", { exact: true }).click();
  // Turns "Trees — old and new" into "Trees, old and new", the name that is looked for from here
  // on.
  await press("Replace with commas");
  await press("Create 1 pack");
  await see("Created 1 pick-list pack: Trees, old and new.");
  expect(await home.read("_enums/trees.yaml")).toContain("pack:trees");

  await go("/");
  await page.getByTestId("home-grid").getByText("Ada").click({ button: "right" });
  await page.getByTestId("browser-entry-menu-select").click();
  await press("Add to pack…");
  await press("Add to pack");
  // The dialog has to be gone before the page behind it is used again.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await see("in Trees, old and new");
  // One entry is Ada; the pick list in the pack is not counted.
  expect(await page.evaluate("devadidov.packPublishChecks('trees')")).toMatchObject({
    kind: "ready",
    entryCount: 1,
  });
  await go("/owner/content/pack/trees/preview");
  await page.getByRole("heading", { name: "Ada" }).waitFor();

  await go("/");
  await page.getByTestId("home-grid").getByText("Ada").click({ button: "right" });
  await page.getByTestId("browser-entry-menu-select").click();
  await press("Remove from pack…");
  await press("Remove from pack");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // Without entries the pack is still ready, as it has its pick list.
  expect(await page.evaluate("devadidov.packPublishChecks('trees')")).toMatchObject({
    kind: "ready",
    entryCount: 0,
  });
  // This name was typed nowhere above, so it can only have come with the fetched source or its
  // proposal.
  expect(await readFile(join(home.dataFolder, "source-library/sources.yaml"), "utf8")).toContain(
    "Élise Marr",
  );
});
