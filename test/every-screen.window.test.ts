/** A walk through every screen, with the spoiler level at public. What one feature forgets, this is there to catch. */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import type { Schema, SchemaFieldDef } from "../common/schemas.ts";
import { dump, load } from "../common/yaml.ts";
import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { BUNDLED_SCHEMAS } from "../core/formats/entry-types/built-in-schemas.ts";
import { SCREENS } from "../ui/shell/routes.tsx";
import { SETTINGS_TOPICS } from "../ui/shell/settings/settings-topics.ts";
import { launchTavro } from "./launch-tavro.ts";
import { startAllServices } from "./services/start-all.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk, type WorldOnDisk } from "./world-on-disk.ts";

const MARKER = "Zqxsecret";
const HIDDEN_NAME = `${MARKER}name`;
/** The library is the owner's way to a hidden entry, and a field that links to one says which. */
const MAY_NAME_HIDDEN = new Set(["/browser", "/entries/open-document"]);
const TYPES = BUNDLED_SCHEMAS.map(({ yaml }) => load(yaml) as Schema).filter(({ id }) => id !== "asset");

function sampleOf(field: SchemaFieldDef, words: string): unknown {
  if (field.type === "link") return `[[hidden-${field.target_type}]]`;
  if (field.type === "link_list")
    return ["open", "hidden"].map((kind) => `[[${kind}-${field.target_type ?? "place"}]]`);
  if (field.type === "long_text") return `${words}\n\n> [spoiler:hidden]\n> ${MARKER}\n`;
  if (field.type === "date") return 612;
  return field.type === "choice" ? field.options[0] : undefined;
}

/** Of each type an open entry with hidden passages, fields and neighbours, and one that is hidden whole. */
function markedWorld(): Record<string, string> {
  const files = TYPES.flatMap(({ id: type, name, folder, fields }) => {
    const filled = (words: string) =>
      Object.fromEntries(
        fields.map((field) => [field.id, sampleOf(field, words)]).filter(([, value]) => value !== undefined),
      ) as object;
    const texts = fields.filter((field) => field.type === "text").map(({ id }) => id);
    const hiddenFields = {
      ...Object.fromEntries(texts.map((id) => [id, MARKER])),
      field_spoilers: Object.fromEntries(texts.map((id) => [id, "hidden"])),
    };
    const open = { id: `open-${type}`, name: `Open ${name}`, ...filled("Plain words."), ...hiddenFields };
    const hidden = {
      id: `hidden-${type}`,
      name: `${HIDDEN_NAME} ${name}`,
      aliases: [MARKER],
      tags: [MARKER],
      spoiler_level: "hidden",
      ...filled(MARKER),
    };
    return [
      [
        `${folder}/open-${type}.md`,
        `---\n${dump(open)}---\n> [spoiler:hidden]\n> ${MARKER}\n\nKnown to [[hidden-character]].\n`,
      ],
      [`${folder}/hidden-${type}.md`, `---\n${dump(hidden)}---\n${MARKER} knows [[open-${type}]].\n`],
    ];
  });
  return Object.fromEntries(files) as Record<string, string>;
}

const ROUTES = [
  ...SCREENS.filter(({ path }) => !path.includes(":")).flatMap(({ path, tabs = {} }) => [
    path,
    ...Object.keys(tabs)
      .slice(1)
      .map((tab) => `${path}?tab=${tab}`),
  ]),
  ...SETTINGS_TOPICS.slice(1).map(({ id }) => `/settings?topic=${id}`),
];

/** Until nothing is loading and the page has stood still for some frames. */
function goTo(page: Page, route: string): Promise<void> {
  return page.evaluate(async (address) => {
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
    const whole = await page.locator("body").innerHTML();
    const html = MAY_NAME_HIDDEN.has(route) ? whole.replaceAll(HIDDEN_NAME, "") : whole;
    const place = html.search(new RegExp(MARKER, "i"));
    if (place >= 0)
      faults.push(`${route} shows what is hidden: ${html.slice(Math.max(place - 100, 0), place + 30)}`);
    if (!env) continue;
    const { violations } = await page.evaluate(() =>
      (window as unknown as { axe: typeof axe }).axe.run({ resultTypes: ["violations"] }),
    );
    for (const { id, impact, nodes } of violations) {
      // What is wrong with the frame is wrong on every screen, and is said once.
      const fault = `${id} at ${nodes[0]?.html.slice(0, 160)}`;
      if (seen.has(fault) || (impact !== "serious" && impact !== "critical")) continue;
      seen.add(fault);
      faults.push(`${route}: ${fault}`);
    }
  }
  return faults;
}

test(
  "with every service, no screen fails, shuts somebody out or shows what is hidden",
  { timeout: 300_000 },
  async () => {
    await using home = await worldOnDisk(markedWorld());
    const services = await startAllServices();
    const entries = TYPES.map(({ id }) => `/entries/open-${id}`);
    expect(
      await faultsOn(home, [...ROUTES, ...entries, "/vocabulary/open-language"], { ...services.env }).finally(
        services.stop,
      ),
    ).toEqual([]);
  },
);

test("with an empty world and no service, no screen fails", { timeout: 120_000 }, async () => {
  await using home = await worldOnDisk({ "characters/.keep": "" });
  expect(await faultsOn(home, ROUTES)).toEqual([]);
});
