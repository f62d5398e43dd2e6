import { expect, test } from "vitest";

import { HOSTILE_MARKUP } from "./hostile-answers.ts";
import { launchTavro } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a sentence is translated, a part of it redone, and a coined word accepted and found in the vocabulary", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using home = await worldOnDisk({
    "languages/wall.md": "---\nname: Wallspeech\ntranslator_enabled: true\n---\n",
    "languages/wall/vocabulary/karn.md": "---\nheadword: karn\nmeanings:\n  - english: stone\n---\n",
  });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const { page } = tavro;
  const fetched: string[] = [];
  page.on("request", (request) => fetched.push(request.url()));
  const sidebarSection = page.getByRole("button", { name: "Languages", exact: true });
  await sidebarSection.waitFor();
  await signInWindow(page);
  await sidebarSection.click();
  await page.getByRole("link", { name: "Translator" }).click();

  await page.getByLabel("Text in English").fill("Stone holds");
  await page.keyboard.press("Control+Enter");
  const translation = page.getByRole("textbox", { name: "Translation" });
  expect(await translation.inputValue()).toBe("karn sdloh");

  const new_words = [{ headword: "ya", english: HOSTILE_MARKUP }];
  broker.script("translate", JSON.stringify({ replacement: "ya karn", notes: HOSTILE_MARKUP, new_words }));
  await translation.dblclick({ position: { x: 24, y: 20 } });
  await page.getByRole("button", { name: "Redo selection" }).click();
  await expect.poll(() => translation.inputValue()).toBe("ya karn sdloh");

  await page.getByRole("button", { name: "Edit sdloh" }).click();
  await page.getByLabel("Headword").fill("vetha");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Accept vetha" }).click();
  await page.getByText("Added", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Ask how to say 3 words" }).click();
  await page.getByTestId("pronunciation-guide").getByText("VE-tha").waitFor();

  await page.getByRole("link", { name: "Vocabulary" }).click();
  await page.getByLabel("Search every language").fill("holds");
  await page.getByRole("button", { name: /vetha.*Wallspeech/ }).click();
  await page.getByText(/edited and accepted by the writer.*Stone holds/).waitFor();
  expect(await page.getByLabel("Pronunciation").inputValue()).toBe("VE-tha");
  expect(await page.getByTestId("runic-preview").textContent()).toContain("ᚹᛖᚦᚨ");
  expect(await page.evaluate(() => "wasRun" in globalThis)).toBe(false);
  expect(fetched.filter((address) => address.includes("outside"))).toEqual([]);
});
