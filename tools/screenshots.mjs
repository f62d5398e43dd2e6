/* The pictures of README.md, from a copy of the world that is named: `node tools/screenshots.mjs WORLD [ENTRY]`. */
import { build } from "esbuild";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { buildAll } from "./build.mjs";
import { projectFolder } from "./prepare.mjs";

const [world, entry = basename(readdirSync(join(world, "characters"))[0], ".md")] = process.argv.slice(2);
const PICTURES = [
  { name: "library", route: "/browser" },
  { name: "entry", route: `/entries/${entry}`, theme: "Vellum theme, light" },
  { name: "timeline", route: "/timeline" },
];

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
writeFileSync(
  join(dataFolder, "halvek-settings.json"),
  JSON.stringify({ doverodizPath, tutorialCompleted: true }),
);
mkdirSync(join(projectFolder, "docs/pictures"), { recursive: true });
const { page, kill } = await launchTavro({ dataFolder });
try {
  await page.setViewportSize({ width: 1280, height: 800 });
  const go = (route) => page.evaluate((address) => void (location.hash = address), route);
  for (const { name, route, theme } of PICTURES) {
    if (theme) {
      await go("/settings");
      await page.getByRole("radio", { name: theme }).click();
    }
    await go(route);
    await page.mouse.move(0, 0);
    // Pictures and fonts arrive a little after the screen.
    await page.waitForTimeout(2000);
    await page.screenshot({ path: join(projectFolder, `docs/pictures/${name}.png`) });
  }
} finally {
  await kill();
  await rm(dataFolder, { recursive: true, force: true, maxRetries: 20 });
}
