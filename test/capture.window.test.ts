/*
 * Tests speech end to end with a toy model that hears "hello world" in a hum. The first test runs
 * in one window: it installs the model, dictates into two fields, then records, corrects and
 * analyses a session, while a wrapper around getUserMedia counts open microphones to show that
 * they are released. The second joins two windows to one voice call and follows a member's consent
 * through refusal and renewal, down to the transcript file. Both publish the model before
 * installing it.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";

import { fakeMicrophone, hum } from "./fake-microphone.ts";
import { hostedWorld } from "./hosted-world.ts";
import { launchTavro } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { captureConsentStandIn } from "./services/capture-consent.ts";
import { discordStandIn } from "./services/discord.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { speechModelStandIn } from "./services/speech-model.ts";
import { toySpeechModel } from "./services/toy-speech-model.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * Takes a page or a part of it, so that a name occurring twice can be looked up within one region.
 */
const press = (within: Page | Locator, name: string) =>
  within.getByRole("button", { name, exact: true }).click();
const see = (within: Page | Locator, text: string | RegExp) => within.getByText(text).first().waitFor();
/**
 * The expression is sent as text, so the route is quoted by JSON.stringify.
 */
const go = (page: Page, route: string) => page.evaluate(`location.hash = ${JSON.stringify(route)}`);
/**
 * Finds the lines by the words the toy model produces, so their count is the number of transcribed
 * utterances.
 */
const linesOf = (page: Page) => page.getByRole("list", { name: "Transcript" }).getByText("hello world");

/** Answers the way to count the microphones that the page holds open. */
async function watchMicrophones(page: Page): Promise<() => Promise<number>> {
  // Keeps a reference to each stream the page is given. It must be in place before the first
  // recording, and a reload removes it. The braces keep "open" out of the page's global scope.
  await page.evaluate(`{
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    globalThis.opened = [];
    navigator.mediaDevices.getUserMedia = (wish) => open(wish).then((stream) => (opened.push(stream), stream));
  }`);
  // A stream stops being active when its last track has ended, so stopped ones drop out of the
  // count though they stay in the list.
  return () => page.evaluate("opened.filter((stream) => stream.active).length");
}

test("installs the speech model, dictates, and records a session that is read, corrected and analysed", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const model = await standIns.use(speechModelStandIn);
  model.publish(toySpeechModel());
  await using home = await worldOnDisk({ "places/ford.md": "---\nid: ford\nname: The Ford\n---\n" });
  await using tavro = await launchTavro({
    dataFolder: home.dataFolder,
    env: { ...standIns.env, ...(await fakeMicrophone(home.folder)) },
  });
  const { page } = tavro;
  await page.evaluate("devadidov.setTutorialCompleted(true)");
  await signInWindow(page);
  const openMicrophones = await watchMicrophones(page);

  // Without a model, the button leads to where it is installed.
  await page.getByRole("link", { name: "Ask Tavro" }).click();
  await press(page, "Dictate");
  await press(page, "Open Settings");
  // Holds the download at this file so that the progress bar is sure to be seen; the small model
  // might otherwise arrive before the test looks. Calling letThrough lets it finish.
  const letThrough = model.server.fault({ kind: "stall", on: "decoder_model" });
  await press(page, "Install");
  await page.getByRole("progressbar", { name: "Speech model downloaded" }).waitFor();
  letThrough();
  await see(page, /^Installed on /);
  // Once installed, no worker may be left running in the page.
  expect(page.workers()).toEqual([]);

  await page.getByRole("link", { name: "Ask Tavro" }).click();
  const question = page.getByRole("textbox", { name: "Your question" });
  await press(page, "Dictate");
  await see(page, "Listening. The microphone is on.");
  expect(await openMicrophones()).toBe(1);
  await question.fill("Typed meanwhile:");
  // Puts the caret before the colon. The dictated words must land there, with a space in front and
  // none before the colon.
  await question.press("ArrowLeft");
  const loudness = async () => Number(await page.locator(".dictation polyline").getAttribute("opacity"));
  // The level must rise and then fall, which a meter stuck at either end would not do.
  await expect.poll(loudness).toBeGreaterThan(0.5);
  await expect.poll(loudness).toBeLessThan(0.4);
  await press(page, "Stop and write it");
  await expect.poll(() => question.inputValue()).toBe("Typed meanwhile hello world:");
  // One Undo takes back the dictated words together and leaves the typed ones.
  await page.keyboard.press("Control+z");
  expect(await question.inputValue()).toBe("Typed meanwhile:");
  expect(await openMicrophones()).toBe(0);

  await go(page, "/campaign");
  await press(page, "New campaign");
  await page.getByRole("textbox", { name: "Name" }).waitFor();
  // The dialog's first keys go to its field, not to the field's dictation button.
  await expect.poll(() => page.evaluate("document.activeElement.tagName")).toBe("INPUT");
  await page.keyboard.type("The");
  const name = page.getByRole("textbox", { name: "Name" });
  await press(page, "Dictate");
  // The microphone's hum begins anew.
  const level = page.locator(".dictation__level span");
  await expect.poll(() => level.getAttribute("style")).toMatch(/scale: (1|0\.[5-9])/);
  await press(page, "Stop and write it");
  await expect.poll(() => name.inputValue()).toBe("The hello world");
  // As if typed: the field has the keyboard again, and Undo takes the words back.
  await page.keyboard.press("Control+z");
  expect(await name.inputValue()).toBe("The");
  await page.keyboard.type(" Eleven Days\n");
  await page.getByRole("tab", { name: "Voice" }).click();
  await see(page, "This computer can record your microphone only.");
  // Recording stays locked until the box about consent is ticked.
  expect(await page.getByRole("button", { name: "Start recording" }).isDisabled()).toBe(true);
  await page.getByRole("checkbox", { name: /has agreed/ }).check();
  await press(page, "Start recording");
  await see(page, "Session Capture is on. This session is being transcribed on this computer.");
  await page.getByTestId("transcript-row").click();
  await linesOf(page).first().waitFor();

  // It goes on behind other screens, and the indicator leads back.
  await go(page, "/browser");
  await press(page, "Session Capture controls");
  // Leaving the screen must neither stop the microphone nor open a second one.
  expect(await openMicrophones()).toBe(1);
  await press(page, "Stop recording");
  await see(page, "Transcript ready");
  expect(await openMicrophones()).toBe(0);
  expect(await page.getByTestId("capture-indicator").count()).toBe(0);

  await page.getByTestId("transcript-row").click();
  // The recorded speaker starts out as "You". The rename comes before the analysis, so that the
  // request to the model, the summary and the proposed entry carry the new name.
  await press(page, "You");
  await page.getByRole("menuitem", { name: "Rename…" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("Hesper Sallow");
  await press(page, "Rename");
  await press(page, "Analyse");
  await see(page, "What happened this session");
  await see(page, "Hesper Sallow says: hello world");
  await see(page.getByTestId("import-review"), "Hesper Sallow");
  expect(broker.calls[0]?.messages.at(-1)?.content).toContain("Hesper Sallow: hello world");

  await press(page, "Save to my world");
  await expect.poll(() => home.read("characters/hesper-sallow.md")).toContain("name: Hesper Sallow");

  // Restricted to the speakers' group, as the same name can now stand elsewhere on the page.
  await press(page.getByRole("group", { name: "Speakers" }), "Hesper Sallow");
  await page.getByRole("menuitem", { name: "Remove their lines…" }).click();
  await press(page, "Remove their lines");
  await see(page, /^Removed \d+ lines? by Hesper Sallow/);
  // The session had one speaker, so removing those lines empties the transcript.
  await expect.poll(() => linesOf(page).count()).toBe(0);

  // A reload takes the recorder with it, and the capture says so.
  await page.getByRole("checkbox", { name: /has agreed/ }).check();
  await press(page, "Start recording");
  await see(page, "Recording on this computer");
  await go(page, "/browser");
  await page.reload();
  // The page has lost its own memory by now, so the state is asked through the bridge.
  await expect
    .poll(() => page.evaluate("devadidov.sessionCaptureStatus()"))
    .toMatchObject({ state: "failed" });
  await see(page.getByTestId("capture-indicator"), /^Session Capture stopped with a problem/);
});

test("in a meeting of two, a member is transcribed only while they agree, and quitting closes the transcript", async () => {
  const { standIns, owner, collaborator, worldUid } = await hostedWorld(
    {},
    { services: [captureConsentStandIn, speechModelStandIn] },
  );
  const discord = await standIns.use(discordStandIn);
  (await standIns.use(speechModelStandIn)).publish(toySpeechModel());
  // Done for the owner, whose computer does the transcribing, and before openWindow kills the core
  // that carries out the install.
  await owner.bridge.dictationInstall();
  // Swaps a bare core for a full window on the same data folder. The tutorial flag is set first,
  // while there is still a core to take it, and the kill keeps two programs from sharing the
  // folder.
  const openWindow = async ({ bridge, core, home, env }: typeof owner) => {
    await bridge.setTutorialCompleted(true);
    await core.kill();
    return launchTavro({ dataFolder: home.dataFolder, env });
  };
  await using ada = await openWindow(owner);
  await using bram = await openWindow(collaborator);

  for (const { page } of [ada, bram]) {
    await go(page, "/vodeziz-eviz?tab=voice");
    await page.getByRole("link", { name: "Open Settings → Connections" }).click();
    await press(page, "Connect Discord");
    await see(page, /^Connected as /);
    // Connecting led away to the settings, so come back to the voice tab before joining.
    await go(page, "/vodeziz-eviz?tab=voice");
    await press(page, "Join voice");
    await press(page, "Allow Discord voice");
    await page.getByText("In voice", { exact: true }).waitFor();
  }
  // The call goes on behind other screens, and the bar says so.
  await go(bram.page, "/browser");
  await press(bram.page, "Microphone on");
  await press(ada.page, "Start capturing");
  await see(ada.page, "Transcribing the people who agreed");
  await ada.page.getByTestId("transcript-row").click();
  // Spares him the wait for his next look at the meeting.
  await expect
    .poll(() => bram.page.evaluate("devadidov.sessionCaptureMeeting()"))
    .toMatchObject({ myConsent: "not-yet" });
  await see(bram.page, /^This meeting is being transcribed by Ada/);

  const hisRow = ada.page
    .getByRole("list", { name: "Who is transcribed" })
    .getByRole("listitem")
    .filter({ hasText: "Bram" });
  // Sends sound whether or not he has agreed, so that keeping it out of the transcript is left to
  // the app.
  const speak = () => discord.speak(PEOPLE.bram, hum(300), { despiteConsent: true });
  // Counts lines from before the answer, because earlier ones remain after a withdrawal. The poll
  // speaks again at each try, one second apart, until a new line appears.
  async function agreeAndBeHeard(answer: string): Promise<void> {
    const before = await linesOf(ada.page).count();
    await press(bram.page, answer);
    await see(hisRow, /^Being transcribed now/);
    // What ends in the first moment of a consent is still discarded.
    await expect.poll(() => (speak(), linesOf(ada.page).count()), { interval: 1000 }).toBeGreaterThan(before);
  }
  // Spoken before any agreement. It must leave no trace, which the last check on the file
  // confirms.
  speak();
  await agreeAndBeHeard("Allow");
  await press(bram.page, "Withdraw my agreement");
  await see(hisRow, "Said no");
  await see(ada.page, /\(Bram[^)]*\): the agreement to be transcribed was withdrawn/);
  await agreeAndBeHeard("Allow after all");

  await ada.pressClose();
  // Waits for the process to end with code 0, so that the transcript is read after the app has
  // finished writing.
  expect(await ada.ended).toBe(0);
  const folder = join(owner.home.world, ".halvek", worldUid, "session-captures");
  const [name = ""] = await readdir(folder);
  const written = await readFile(join(folder, name), "utf8");
  // Without the m flag, $ is the end of the text: the closing record has to be the last line,
  // complete with its newline. Its status is "interrupted" because the app was quit while
  // capturing.
  expect(written).toMatch(/"t":"end","status":"interrupted".*\n$/);
  // The first thing he said, before he agreed, had the first number.
  expect(written).not.toContain('"seq":1,');
  await see(bram.page, "Meeting capture is off");
});
