import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { splitFrontMatter } from "../common/front-matter.ts";
import { drop } from "./drop-files.ts";
import { launchTavro } from "./launch-tavro.ts";
import { plainPicture } from "./services/broker-picture.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { ownerStandIn } from "./services/owner.ts";
import { signInOwnerWindow } from "./signed-in-owner.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();
const follow = (page: Page, name: string) => page.getByRole("link", { name, exact: true }).last().click();
const openTab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true }).click();
const see = (page: Page, text: string) => page.getByText(text).first().waitFor();
const go = (page: Page, route: string) => page.evaluate((next) => void (location.hash = next), route);

const LAYS = {
  id: "tide-lays",
  title: "The Tide Lays",
  author: "Anonymous",
  era: "12th century",
  type: "primary" as const,
  derives_from: null,
  file: "texts/tide-lays.txt",
  topics: ["sea"],
  acquired_at: "2026-01-01",
};

const listed = (name: string, entry_type: string) => ({
  name,
  entry_type,
  tier: "major",
  rationale: `The lays tell of ${name}.`,
  source_a_id: LAYS.id,
});

test("the owner writes and publishes a pack, and a person installs what was written", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using office = await worldOnDisk({
    "places/private.md": "---\nid: private\nname: My own harbour\n---\nNot for sale.\n",
  });
  await using home = await worldOnDisk({ "places/mill.md": "---\nid: mill\nname: Mill\n---\n" });
  await using owners = await launchTavro({ dataFolder: office.dataFolder, env: standIns.env });
  await using adas = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const [owner, ada] = [owners.page, adas.page];
  for (const page of [owner, ada]) await page.evaluate(() => devadidov?.setTutorialCompleted(true));
  await Promise.all([signInOwnerWindow(owner), signInWindow(ada)]);
  await owner.evaluate(async (source) => {
    await devadidov!.sourceLibraryWriteText(source.file, "The Salt Mother keeps the drowned at Gull Rock.");
    await devadidov!.sourceLibraryUpsert(source);
  }, LAYS);

  // A new pack from a spreadsheet.
  await owner.getByTestId("sidebar").getByRole("button", { name: /Tools/ }).click();
  await follow(owner, "Roviviz Arezor");
  await press(owner, "New pack");
  await owner.getByLabel("Pack name").fill("Salt Road");
  await owner.getByText("Import a file").click();
  const csv =
    "Name,Type,Body,Designer's notes\nOda Wick,Character,She rows the ferry.,Kill her later\nBrine Gate,Place,A toll on the flats.,\n";
  await owner
    .getByTestId("cs-import-file")
    .setInputFiles({ name: "folk.csv", mimeType: "text/csv", buffer: Buffer.from(csv) });
  await see(owner, "Brine Gate");
  await press(owner, "Create pack");
  await see(owner, "Pack created. 2 entries imported from folk.csv.");

  // Two more are planned and drafted from the library's source.
  await openTab(owner, "Wizard");
  await owner.getByText("Entry list", { exact: true }).click();
  broker.script(
    "author-draft",
    JSON.stringify({ entities: [listed("Salt Mother", "character"), listed("Gull Rock", "place")] }),
  );
  await press(owner, "Propose with AI");
  await see(owner, "The lays tell of Gull Rock.");
  await press(owner, "Next");
  await press(owner, "Draft 2 entries");
  await see(owner, "2 entries drafted and saved.");
  expect(await owner.getByTestId("cs-draft-run-cost").innerText()).toMatch(/£.* tokens/);

  // One field is written anew, and an edit by hand is saved on the way out.
  await openTab(owner, "Contents");
  await follow(owner, "Salt Mother");
  await press(owner, "Suggest with AI…");
  await owner.getByRole("checkbox", { name: "Body text" }).check();
  broker.script("author-draft", JSON.stringify({ value: "She keeps the drowned at [[gull-rock]]." }));
  await press(owner, "Suggest 1 field");
  await see(owner, "The last request cost");
  await press(owner, "Accept");
  await see(owner, "Body text: accepted");
  await owner.getByTestId("cs-entry-field-pronouns").fill("she/her");
  await follow(owner, "Back to contents");
  await owner.getByRole("checkbox", { name: "Select Gull Rock" }).check();
  await press(owner, "Mark as");
  await owner.getByRole("menuitem", { name: "Reviewed" }).click();
  await see(owner, "1 entry marked as Reviewed.");

  await openTab(owner, "Artwork");
  const picture = join(office.folder, "SaltMother_final.webp");
  await writeFile(picture, plainPicture("salt", "portrait"));
  await drop(owner, owner.getByText("Drop pictures here"), [picture]);
  await see(owner, "1 image imported. Tavro suggested a match for it.");
  await press(owner, "Approve");
  await see(owner, "Approved for Salt Mother as its primary image.");
  const second = join(office.folder, "salt-mother-2.webp");
  await writeFile(second, plainPicture("brine", "square"));
  await drop(owner, owner.getByText("Drop pictures here"), [second]);
  await press(owner, "Approve");
  await see(owner, "Approved for Salt Mother as an additional image.");
  await press(owner, "Make primary");
  await see(owner, "is the primary image now.");

  // The missing licence stops the release until it is recorded.
  await openTab(owner, "Publishing");
  await see(owner, "A cited source has no licence: The Tide Lays");
  expect(await owner.getByRole("button", { name: "Publish to the Marketplace" }).isDisabled()).toBe(true);
  await openTab(owner, "Writing");
  await owner.getByLabel("Licence of The Tide Lays").selectOption("Public domain");
  await expect
    .poll(() => owner.getByLabel("Licence of The Tide Lays").inputValue(), { timeout: 15_000 })
    .toBe("Public domain");
  await openTab(owner, "Publishing");
  await see(owner, "The Tide Lays, Public domain");
  await press(owner, "Publish to the Marketplace");
  await see(owner, "Salt Road 1.0.0 is live in the Marketplace.");

  // Ada has no studio, but she has the pack.
  await go(ada, "/owner/content");
  await see(ada, "This is only available to the Tavro owner.");
  await go(ada, "/marketplace");
  await ada.getByTestId("marketplace-pack-salt-road").click();
  expect(await ada.getByRole("link", { name: "Roviviz Arezor" }).count()).toBe(0);
  await press(ada, "⤓ Download");
  await press(ada, "Install into current world");
  await see(ada, "The pack is in this world now.");
  for (const path of [
    "characters/oda-wick.md",
    "characters/salt-mother.md",
    "places/brine-gate.md",
    "places/gull-rock.md",
  ]) {
    expect(splitFrontMatter(await home.read(path)).body).toBe(splitFrontMatter(await office.read(path)).body);
  }
  const mother = await home.read("characters/salt-mother.md");
  for (const part of ["She keeps the drowned", "pronouns: she/her", "hero_image:", "The Tide Lays"])
    expect(mother).toContain(part);
  expect(await office.read("characters/oda-wick.md")).toContain("Kill her later");
  expect(await home.read("characters/oda-wick.md")).not.toContain("Kill her later");
  expect(await readdir(join(home.world, "places"))).not.toContain("private.md");
});
