import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { fakeMicrophone } from "./fake-microphone.ts";
import { launchTavro } from "./launch-tavro.ts";
import { discordStandIn } from "./services/discord.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

test("the microphone is open only during its test, and not even a hung bridge program outlives Tavro", async () => {
  await using standIns = await startStandIns();
  const discord = await standIns.use(discordStandIn);
  await using home = await worldOnDisk({});
  const env = { ...standIns.env, ...(await fakeMicrophone(home.folder)) };
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env });
  const { page } = tavro;
  await page.evaluate(() => globalThis.devadidov?.setTutorialCompleted(true));
  await signInWindow(page);
  await page.evaluate(() => void (location.hash = "#/settings?topic=account"));
  await press(page, "Connect Discord");
  await page.getByText("Connected as Ada Fenwick").waitFor();

  // Wraps getUserMedia before the first microphone test, as tracks opened earlier would be missed.
  // The handle keeps the list inside the page, so later reads see the real tracks and their
  // current state.
  const tracks = await page.evaluateHandle(() => {
    const opened: MediaStreamTrack[] = [];
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      opened.push(...stream.getTracks());
      return stream;
    };
    return opened;
  });
  const microphones = () => tracks.evaluate((all) => all.map(({ readyState }) => readyState));
  await press(page, "Choose microphone and speakers…");
  await press(page, "Test microphone");
  await page.waitForFunction(
    () => Number(document.querySelector("[aria-label='Microphone level']")?.ariaValueNow) > 20,
  );
  await press(page, "Stop the test");
  await page.getByText("It hears you.", { exact: true }).waitFor();
  await press(page, "Test microphone");
  // The first test's track has ended and the second is live. Hiding the panel, with no press on
  // stop, must end that one too.
  await expect.poll(microphones).toEqual(["ended", "live"]);
  await press(page, "Hide microphone and speakers");
  await expect.poll(microphones).toEqual(["ended", "ended"]);

  const crashed = discord.bridgeOf(PEOPLE.ada);
  crashed.crash();
  // The crashed bridge may still hold a presence, so a different object is required first and then
  // its presence.
  await expect
    .poll(() => discord.bridgeOf(PEOPLE.ada) !== crashed && discord.bridgeOf(PEOPLE.ada).presence)
    .toBeTruthy();
  await page.getByText("Connected as Ada Fenwick").waitFor();

  const program = discord.bridgeOf(PEOPLE.ada);
  program.hang();
  await tavro.pressClose();
  expect(await tavro.ended).toBe(0);
  await expect.poll(() => program.isRunning).toBe(false);
  // Even to a hung program these two must have been sent last, the clearing before the shutdown.
  expect(program.received.slice(-2).map(({ type }) => type)).toEqual(["presence.clear", "shutdown"]);
});
