/** A walk through every screen, with the spoiler level at public. What one feature forgets, this is there to catch. */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { SCREENS } from "../ui/shell/routes.tsx";
import { SETTINGS_TOPICS } from "../ui/shell/settings/settings-topics.ts";
import { launchTavro } from "./launch-tavro.ts";
import { HIDDEN_NAME, HIDDEN_RENDER, MARKER, markedWorld, TYPES } from "./marked-world.ts";
import { startAllServices } from "./services/start-all.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk, type WorldOnDisk } from "./world-on-disk.ts";

const ROUTES = [
  ...SCREENS.filter(({ path }) => !path.includes(":")).flatMap(({ path, tabs }) =>
    tabs ? Object.keys(tabs).map((tab) => `${path}?tab=${tab}`) : path,
  ),
  ...SETTINGS_TOPICS.slice(1).map(({ id }) => `/settings?topic=${id}`),
];

/** Until nothing is loading and the page has stood still for some frames. Without a route, the screen stays. */
function goTo(page: Page, route?: string): Promise<void> {
  return page.evaluate(async (address = location.hash.slice(1)) => {
    // The screen before stays while the next one loads, so stillness counts only once something has changed.
    let stillFrames = location.hash === `#${address}` ? 0 : -Infinity;
    location.hash = address;
    const watch = new MutationObserver(() => (stillFrames = 0));
    watch.observe(document.body, { childList: true, subtree: true });
    for (let frames = 0; stillFrames < 6 && frames < 300; frames++) {
      await new Promise(requestAnimationFrame);
      stillFrames = document.querySelector(".hvk-skeleton, .hvk-spinner") ? 0 : stillFrames + 1;
    }
    watch.disconnect();
  }, route);
}

/** The first letters of every hidden name. Whatever completes them knows it. */
const BEGINNING = MARKER.slice(0, 4);

/** What only shows when somebody types or points. A form holds its own entry whole, but names no other that is hidden. */
async function secretsWhileWorking(page: Page): Promise<string[]> {
  const found: string[] = [];
  const look = async (where: string, word = MARKER) => {
    const html = await page.locator("body").innerHTML();
    if (html.toLowerCase().includes(word.toLowerCase())) found.push(`${where} shows what is hidden`);
  };
  await goTo(page, "/browser");
  await page.getByTestId("browser-search").fill(BEGINNING);
  await page.getByTestId("browser-nothing-matches").waitFor();
  await look("The library’s search");
  await page.keyboard.press("Control+K");
  await page.getByTestId("command-palette-input").fill(BEGINNING);
  await goTo(page);
  await look("Jump to");
  await page.keyboard.press("Escape");

  // What hides something opens for reading, also after another entry was written in.
  const openForm = async (type: string) => {
    await goTo(page, `/entries/open-${type}`);
    const edit = page.getByTestId("entry-mode-edit");
    if (await edit.isVisible()) await edit.click();
    await goTo(page);
  };
  for (const { id } of TYPES) {
    await openForm(id);
    await look(`The form of a ${id}`, HIDDEN_NAME);
    for (const tab of await page.locator("#main").getByRole("tab").all()) {
      await tab.click();
      await look(`A part of the form of a ${id}`, HIDDEN_NAME);
    }
  }
  await openForm("character");
  const text = page.getByRole("textbox").filter({ hasText: "Known to" });
  const link = text.locator('[data-slug="hidden-character"]');
  // The card goes away when the page moves.
  await link.scrollIntoViewIfNeeded();
  await goTo(page);
  await link.hover();
  await page.getByTestId("entry-preview-card").getByText("Link hidden").waitFor();
  await text.getByText("Known to").click();
  await page.keyboard.type(`[[${BEGINNING}`);
  await page.getByTestId("wiki-link-suggestions").getByText("No entry matches.").waitFor();
  await look("A link being written", HIDDEN_NAME);
  return found;
}

async function faultsOn(
  home: WorldOnDisk,
  routes: readonly string[],
  env?: Record<string, string>,
): Promise<string[]> {
  const settings = join(home.dataFolder, SETTINGS_FILE);
  await writeFile(
    settings,
    JSON.stringify({
      ...(JSON.parse(await readFile(settings, "utf8")) as object),
      view: { spoilerThreshold: "public" },
    }),
  );
  await using tavro = await launchTavro({ ...home, ...(env && { env }) });
  const { page } = tavro;
  if (env) await signInWindow(page);
  await page.evaluate(axe.source);
  const faults: string[] = [];
  const seen = new Set<string>();
  let route = "";
  page.on("console", (message) => message.type() === "error" && faults.push(`${route}: ${message.text()}`));
  page.on("pageerror", (error) => faults.push(`${route}: ${error.message}`));
  for (route of routes) {
    await goTo(page, route);
    const html = await page.locator("body").innerHTML();
    const place = html.search(new RegExp(`${MARKER}|${HIDDEN_RENDER}`, "i"));
    if (place >= 0)
      faults.push(`${route} shows what is hidden: ${html.slice(Math.max(place - 100, 0), place + 30)}`);
    if (!env) continue;
    const { violations } = await page.evaluate(() =>
      (window as unknown as { axe: typeof axe }).axe.run({ preload: false, resultTypes: ["violations"] }),
    );
    for (const { id, impact, nodes } of violations) {
      // What is wrong with the frame is wrong on every screen, and is said once.
      const fault = `${id} at ${nodes[0]?.html.slice(0, 160)}`;
      if (seen.has(fault) || (impact !== "serious" && impact !== "critical")) continue;
      seen.add(fault);
      faults.push(`${route}: ${fault}`);
    }
  }
  return env ? [...faults, ...(await secretsWhileWorking(page))] : faults;
}

test(
  "with every service, no screen fails, shuts somebody out or shows what is hidden",
  { timeout: 420_000 },
  async () => {
    await using home = await worldOnDisk(markedWorld());
    const services = await startAllServices();
    const routes = [
      ...ROUTES,
      ...TYPES.map(({ id }) => `/entries/open-${id}`),
      "/entries/hidden-character",
      "/entries/friend",
      "/entries/apprentice",
      "/data-table?type=character",
      "/vocabulary/open-language",
    ];
    expect(await faultsOn(home, routes, { ...services.env }).finally(services.stop)).toEqual([]);
  },
);

test("with an empty world and no service, no screen fails", async () => {
  await using home = await worldOnDisk({ "characters/.keep": "" });
  expect(await faultsOn(home, ROUTES)).toEqual([]);
});
