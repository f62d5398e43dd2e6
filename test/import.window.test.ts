import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { writePackZip } from "../core/packs/format/pack-zip.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>';

test("a vault comes in, and overwrites only the entry that the person chose", async () => {
  await using home = await worldOnDisk({
    "characters/odo.md": "---\nid: odo\nname: Odo\n---\nMine.\n",
    "characters/ida.md": "---\nid: ida\nname: Ida\npronouns: she\n---\nMine.\n",
  });
  const vault = await writePackZip([
    ["NPCs/Odo.md", "Theirs."],
    ["NPCs/Ida.md", "Theirs."],
    [
      "Places/Port.md",
      "Home of [[odo]]. ![[Port.svg|128]] ![[Копия.svg]] ![[bell.mp3]]\n\n| Who | Age |\n|---|---|\n| [[Ida\\|her]] | 40 |",
    ],
    ["Port.svg", PICTURE],
    ["Копия.svg", PICTURE],
    ["bell.mp3", "ID3"],
  ]);
  await writeFile(join(home.folder, "obsidian.zip"), vault);
  await writeFile(join(home.folder, "notion.zip"), vault.subarray(0, 50));
  await using tavro = await launchTavro({
    dataFolder: home.dataFolder,
    env: { HALVEK_MIGRATION_SOURCE_DIR: home.folder },
  });
  const { page } = tavro;
  const chooseFileOf = (name: string) =>
    page.getByRole("region", { name }).getByRole("button", { name: "Choose a file…" }).click();

  await page.getByRole("button", { name: /^Tools/ }).click();
  await page.getByRole("link", { name: /^Import/ }).click();
  await chooseFileOf("Notion");
  await page.getByText("This is not a zip file Tavro can open").waitFor();
  await chooseFileOf("Obsidian");
  await page.getByLabel("On conflict for Ida").selectOption("overwrite");
  await page.getByRole("button", { name: "Import 2 entries" }).click();
  await page
    .getByText("Your notes are in: 1 entry made, 1 overwritten, 1 skipped, 2 pictures and attachments added")
    .waitFor();

  expect(await home.read("characters/odo.md")).toContain("Mine.");
  expect(await home.read("characters/ida.md")).toMatch(/pronouns: she[^]*Theirs\./);
  expect(await home.read("places/port.md")).toContain("Home of [[odo|odo]]. [[port-2]] [[port-2]] [[bell]]");
});

test("an import is not cut short without a word, and the next start says how far it came", async () => {
  await using home = await worldOnDisk({ "characters/odo.md": "---\nid: odo\nname: Odo\n---\n" });
  const notes = Array.from({ length: 3000 }, (_, at): [string, string] => [`Places/Inn ${at}.md`, "Ale."]);
  await writeFile(join(home.folder, "obsidian.zip"), await writePackZip(notes));
  const start = () =>
    launchTavro({ dataFolder: home.dataFolder, env: { HALVEK_MIGRATION_SOURCE_DIR: home.folder } });
  {
    await using tavro = await start();
    const { page } = tavro;
    await page.getByRole("button", { name: /^Tools/ }).click();
    await page.getByRole("link", { name: /^Import/ }).click();
    const obsidian = page.getByRole("region", { name: "Obsidian" });
    await obsidian.getByRole("button", { name: "Choose a file…" }).click();
    await page.getByRole("button", { name: "Import 3,000 entries" }).click();
    await tavro.pressClose();
    expect(await tavro.answerBox("Stop and close")).toContain("The import of “obsidian.zip” is not finished");
    await tavro.ended;
  }
  await using tavro = await start();
  await tavro.page.getByText(/^The import of “obsidian.zip” was cut short: [\d,]+ of 3,000 done/).waitFor();
});
