/* Importing a vault of 5,000 notes through the window, from choosing it to the last save. */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { benchWorld, report, scratchFolder, timeOnce, writeFlushed } from "../kit.mjs";
import { inTavro } from "../window.mjs";

const NOTES = 5000;
const sources = scratchFolder("exports");
const vault = join(sources, "obsidian");
mkdirSync(vault);
for (let number = 0; number < NOTES; number += 1) {
  // As 7 and 5,000 share no divisor, every note is linked from exactly one: Note 3 names Note 21,
  // and Note 1000 names Note 2000.
  const prose = `The tide went out past [[Note ${(number * 7) % NOTES}]], in no hurry at all. `.repeat(12);
  writeFileSync(
    join(vault, `Note ${number}.md`),
    `---\ntags: [npc]\nstatus: alive\nmood: calm\n---\n${prose}\n`,
  );
}

const copy = scratchFolder("copy");
const floor = await timeOnce(async () => {
  for (const name of readdirSync(vault))
    await writeFlushed(join(copy, name), readFileSync(join(vault, name), "utf8"));
});

/**
 * The world that receives the notes is small, so that the import itself makes up nearly all of the
 * work.
 */
const { root } = await benchWorld(50);
/**
 * The variable names the folder above the vault. What `importVault` returns, the time in
 * milliseconds, comes back through `inTavro`.
 */
const value = await inTavro(root, importVault, { env: { HALVEK_MIGRATION_SOURCE_DIR: sources } });
report("Importing 5,000 notes", {
  value,
  floor,
  floorIs: "reading them and writing each flushed",
  target: 5,
});

async function importVault(page) {
  // Ten minutes for each step, as the default of half a minute could end a slow import early.
  page.setDefaultTimeout(600_000);
  await page.getByRole("button", { name: /^Tools/ }).click();
  await page.getByRole("link", { name: /^Import/ }).click();
  // The clock starts with the import screen already asked for. The labels hold the number as text,
  // so a change of `NOTES` has to be made in them too.
  return timeOnce(async () => {
    await page.getByRole("button", { name: "Choose a folder…" }).first().click();
    await page.getByRole("button", { name: "Import 5,000 entries" }).click();
    await page.getByText("5,000 entries made").waitFor();
  });
}
