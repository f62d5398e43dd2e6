/*
 * Takes the pictures of README.md in a copy of a world: `node tools/screenshots.mjs WORLD ENTRY`.
 * WORLD is its folder, with the name that the pictures show; ENTRY is the file name of the entry to open, without `.md`.
 */
import { build } from "esbuild";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { buildAll } from "./build.mjs";
import { projectFolder } from "./prepare.mjs";

const [world, entry] = process.argv.slice(2);
if (!entry) throw new Error("Name the folder of a world and one of its entries.");
/** `shows` is a text that only this screen has. */
const PICTURES = [
  { name: "library", route: "/browser", shows: "New entry" },
  { name: "entry", route: `/entries/${entry}`, shows: "Mentioned in", theme: "Vellum theme, light" },
  { name: "connections", route: "/connections", shows: "Around an entry", theme: "Deepwell theme, dark" },
];
const pictureFolder = join(projectFolder, "docs/pictures");

await buildAll();
const launcher = join(projectFolder, "node_modules/.tavro-launcher.mjs");
await build({
  entryPoints: ["test/launch-tavro.ts"],
  outfile: launcher,
  bundle: true,
  platform: "node",
  target: "node20",
  format: "esm",
  packages: "external",
});
const { launchTavro } = await import(launcher);

const dataFolder = mkdtempSync(join(tmpdir(), "tavro-pictures-"));
const doverodizPath = join(dataFolder, basename(world));
cpSync(world, doverodizPath, { recursive: true });
showIllustratedEntriesFirst(doverodizPath);
writeFileSync(
  join(dataFolder, "halvek-settings.json"),
  JSON.stringify({ doverodizPath, tutorialCompleted: true }),
);
const { page, kill } = await launchTavro({ dataFolder });
rmSync(pictureFolder, { recursive: true, force: true });
mkdirSync(pictureFolder, { recursive: true });
try {
  await page.setViewportSize({ width: 1280, height: 800 });
  const go = (route) => page.evaluate((address) => void (location.hash = address), route);
  for (const { name, route, shows, theme } of PICTURES) {
    if (theme) {
      await go("/settings");
      await page.getByRole("radio", { name: theme }).click();
    }
    await go(route);
    await page.mouse.move(0, 0);
    await page.getByText(shows, { exact: true }).first().waitFor();
    // Pictures and fonts arrive a little after the screen.
    await page.waitForTimeout(2000);
    await page.screenshot({ path: join(pictureFolder, `${name}.png`) });
  }
} finally {
  await kill();
  await rm(dataFolder, { recursive: true, force: true, maxRetries: 20 });
}

/** The library begins with what was edited last. */
function showIllustratedEntriesFirst(folder) {
  const updated = `updated: "${new Date().toISOString()}"`;
  for (const name of readdirSync(folder, { recursive: true }).filter((file) => file.endsWith(".md"))) {
    const file = join(folder, name);
    const text = readFileSync(file, "utf8");
    if (/^hero_image:/m.test(text)) writeFileSync(file, text.replace(/^updated:.*$/m, updated));
  }
}
