import { cp, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";

import { chooseIn, launchTavro, startCore } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { proposalsStandIn } from "./services/collaboration-proposals.ts";
import { collaborationStandIn } from "./services/collaboration.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { type WorldOnDisk, worldOnDisk } from "./world-on-disk.ts";

/**
 * Paths inside the world, with the whole text of each file. The steps below find entries by these
 * names and compare these summaries, so a change here has to be carried through the test.
 */
const FILES = {
  "places/ford.md":
    "---\nid: ford\nname: The Ford\nsummary: A shallow crossing.\n---\nCarts cross at low water.\n",
  "characters/hesper.md":
    "---\nid: hesper\nname: Hesper Sallow\nsummary: Keeper of the Ninth Bell.\n---\nShe rings it.\n",
};
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAGAAAABAAQMAAADf+uBNAAAAA1BMVEXIljwwsqs5AAAAEElEQVR42mNgGAWjYBSQCwADQAAB8oOzpwAAAABJRU5ErkJggg==";

/**
 * Exact, so that "Accept" cannot hit a button with a longer name. Playwright refuses a click that
 * matches two buttons, so where several entries are on the page the caller passes the region of
 * one entry instead of the page.
 */
const press = (within: Page | Locator, name: string) =>
  within.getByRole("button", { name, exact: true }).click();
const field = (within: Page | Locator, name: string | RegExp) => within.getByRole("textbox", { name });
const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true }).click();
/**
 * A text may stand in several places, and waiting on more than one match would throw, hence the
 * first.
 */
const sees = (within: Page | Locator, text: string) => within.getByText(text).first().waitFor();
const confirm = (page: Page, name: string) =>
  press(page.getByRole("alertdialog").or(page.getByRole("dialog")), name);

async function openRoom(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Together" }).click();
  await page.getByRole("link", { name: "Vodeziz’ Eviz" }).click();
}

/** The driver's own switch would also cut the page off from its core. */
function tellNetwork(page: Page, state: "online" | "offline"): Promise<unknown> {
  // Redefining the property tells nobody, so the event is sent as well. Without `configurable` the
  // second call, which goes back online, would throw. The state is spliced into the script as
  // text: "online" gives `value: true` and an "online" event.
  return page.evaluate(
    `Object.defineProperty(navigator, "onLine", { value: ${state === "online"}, configurable: true }); dispatchEvent(new Event("${state}"))`,
  );
}

async function addToProposal(page: Page, name: string): Promise<Locator> {
  await page.getByTestId("propose-add-entry").fill(name);
  await page.getByRole("option", { name }).click();
  return page.getByRole("region", { name });
}

/**
 * The intent does more than explain: it becomes the name under which the owner finds the proposal
 * in her inbox.
 */
async function send(page: Page, intent: string): Promise<void> {
  await page.getByTestId("propose-intent").fill(intent);
  await page.getByRole("radio", { name: "No, I wrote it myself" }).check();
  await press(page, "Send to the owner");
}

test("two people share a world, from the first invitation until it is closed", async () => {
  // `await using` disposes in reverse order, so the windows close before their folders go, and the
  // services stop last.
  await using standIns = await startStandIns();
  const service = await standIns.use(collaborationStandIn);
  const signInService = await standIns.use(accountStandIn);
  const delivered = await standIns.use(proposalsStandIn);
  await using adasHome = await worldOnDisk(FILES);
  await using bramsHome = await worldOnDisk({});
  // Both windows run on one machine, so each gets a keyring path inside its own folder. It comes
  // after the spread and so wins over a value of that name in the shared environment.
  const optionsFor = ({ dataFolder, folder }: WorldOnDisk) => ({
    dataFolder,
    env: { ...standIns.env, TAVRO_TEST_KEYRING: join(folder, "keyring") },
  });
  const sitDown = async (page: Page, person: { email: string; password: string }) => {
    await page.evaluate(() => globalThis.devadidov?.setTutorialCompleted(true));
    await signInWindow(page, person);
  };

  // Ada hosts an ordinary world, which gets its identity and its history on the way.
  await using adasTavro = await launchTavro(optionsFor(adasHome));
  const ada = adasTavro.page;
  await sitDown(ada, PEOPLE.ada);
  await openRoom(ada);
  await press(ada, "Give this world an identity");
  await press(ada, "Check what would change");
  await press(ada, "Back up and give identities");
  await ada.getByTestId("object-identities-plan").waitFor({ state: "detached" });
  await press(ada, "Start Vodeziz’ Eviz");
  await confirm(ada, "Turn on history and continue");
  await ada.getByRole("link", { name: "Invite someone" }).click();
  await ada.getByRole("radio", { name: "Create an open invite link" }).click();
  await press(ada, "Create invitation");
  const link = await ada.getByTestId("vodeziz-eviz-invitation-link").innerText();

  // Bram is given a copy and the link.
  await cp(adasHome.world, bramsHome.world, { recursive: true });
  // Used for two starts, so that the window and the later start with the link share one data
  // folder and one keyring.
  const bramsOptions = optionsFor(bramsHome);
  await using bramsTavro = await launchTavro(bramsOptions);
  const bram = bramsTavro.page;
  await sitDown(bram, PEOPLE.bram);
  // The first await gives the started process and the second waits for it to end. The invitation
  // then turns up in the window that is already open.
  await (
    await startCore({ ...bramsOptions, args: [link] })
  ).ended;
  await bram.getByTestId("vodeziz-eviz-acceptance-truths").waitFor();
  await press(bram, "Accept");
  await bram.getByRole("link", { name: "Propose a change" }).click();

  const ford = await addToProposal(bram, "The Ford");
  await field(ford, "Name").fill("Mudlark Ford");
  // Looked up on the page and not in `ford`, because a locator is resolved anew at each use and
  // the region's name can follow the new entry name. It must come before the second entry is
  // added, or two Summary fields could match.
  await field(bram, /Summary/).fill("A deep and treacherous crossing.");
  await field(await addToProposal(bram, "Hesper Sallow"), /Summary/).fill("Keeper of the Tenth Bell.");
  await send(bram, "Square it with the Tide-book");
  await sees(bram, "Nothing changes in the world until they accept it.");

  // He writes the second proposal without a network. It leaves when that is back.
  const reconnections = [service, signInService].map(({ server }) => server.fault({ kind: "drop" }));
  // The servers drop the core's connections, and this tells the page. `reconnections` keeps the
  // functions that end the two faults.
  await tellNetwork(bram, "offline");
  await press(bram, "New entry…");
  await field(bram.getByRole("dialog"), "Name").fill("Old Keel");
  await press(bram, "Add to the proposal");
  await writeFile(join(bramsHome.folder, "bell.png"), Buffer.from(PICTURE, "base64"));
  await press(bram, "Attach a picture…");
  await chooseIn(bram, bramsHome.folder, "bell.png");
  await bram.getByRole("button", { name: /bell\.png/ }).waitFor();
  await send(bram, "Somebody to mind the ford");
  await bram
    .getByTestId("propose-answer")
    .filter({ hasText: /offline|outbox/ })
    .waitFor();
  // Her inbox is read while the service is still cut off: a failed read must not look like an
  // empty inbox.
  await tab(ada, "Change Inbox");
  await sees(ada, "This is not the same as having no changes to review.");
  // The services come back before the page hears of it, so that its next attempt does not run into
  // a dropped connection.
  for (const reconnect of reconnections) reconnect();
  await tellNetwork(bram, "online");
  await expect.poll(() => delivered.proposals.length, { timeout: 20_000 }).toBe(2);

  // Ada has changed one of those entries meanwhile.
  await ada.evaluate(async () => {
    const { frontmatter, body, byteHash } = (await globalThis.devadidov!.loadEntry("characters/hesper.md"))!;
    // Three summaries now exist for this entry: the Ninth Bell that both started from, the Tenth
    // in the proposal and the Last here. That is the conflict she decides below.
    const edited = { ...frontmatter, summary: "Keeper of the Last Bell." };
    await globalThis.devadidov?.saveEntry("character", "hesper", edited, body, byteHash);
  });
  await press(ada, "Check again");
  await ada.getByRole("img", { name: "bell.png" }).waitFor();
  await press(ada, "Accept");
  await sees(ada, "Created in your world.");

  await ada.getByRole("button", { name: "Square it with the Tide-book" }).click();
  const [edit, conflict] = [
    ada.getByRole("region", { name: "The Ford" }),
    ada.getByRole("region", { name: "Hesper" }),
  ];
  await edit.getByRole("switch", { name: "Field by field" }).check();
  // Of the two proposed fields only Summary is taken here. "Keep mine" then settles Name, which
  // leaves the entry partly taken.
  await edit.getByRole("checkbox", { name: "Take Name" }).uncheck();
  await press(edit, "Accept");
  await sees(edit, "Written into your world: Summary.");
  await press(edit, "Keep mine");
  await sees(edit, "Kept your version of the rest.");
  await conflict.getByRole("radio", { name: "Keep mine" }).check();
  await press(conflict, "Keep your version");
  await sees(ada, "2 of 2 entries decided");
  expect(await adasHome.read("places/ford.md")).toMatch(/name: The Ford\n[^]*summary: A deep and/);
  expect(await adasHome.read("characters/hesper.md")).toContain("Last Bell");
  expect(await readdir(adasHome.world, { recursive: true })).toContainEqual(
    expect.stringMatching(/bell.*\.png$/),
  );

  // Old Keel, The Ford and Hesper make three. It is a minimum, since The Ford is decided in two
  // steps and may be reported more than once.
  await expect
    .poll(() => delivered.verdicts.flatMap(({ objects }) => objects).length)
    .toBeGreaterThanOrEqual(3);
  await tab(bram, "Sent changes");
  // Sorted, so the order on the page does not matter. Hesper was not taken, The Ford partly, Old
  // Keel wholly.
  await expect
    .poll(async () => (await bram.getByTestId("sent-change-entry-decision").allTextContents()).toSorted(), {
      timeout: 20_000,
    })
    .toEqual(["○ Not taken", "◐ Partly taken", "✓ Taken"]);
  // What she did not take is on his computer still.
  await press(bram, "Write it again");
  await expect
    .poll(() => bram.getByRole("region", { name: "Hesper Sallow" }).getByLabel("Summary").inputValue())
    .toBe("Keeper of the Tenth Bell.");
  await bram.getByRole("region", { name: "Mudlark Ford" }).waitFor();

  // Ada hands the world to Bram. He removes her, and closes the room.
  await tab(ada, "Members");
  await ada.getByRole("combobox", { name: "Role for Bram Oster" }).selectOption("admin");
  await confirm(ada, "Change role");
  await press(ada, "Offer the world…");
  await confirm(ada, "Offer the world");
  await sees(ada, "You have offered it to Bram Oster.");
  await tab(bram, "Members");
  await press(bram, "Become the owner…");
  await confirm(bram, "Become the owner");
  // His copy is the canon now, and never got what she accepted into hers.
  await tab(bram, "Change Inbox");
  await sees(bram, "Accepted before");
  await tab(bram, "Members");
  // The button's name also shows that the former owner has become an admin.
  await press(bram, "Remove Ada Fenwick, admin");
  await confirm(bram, "Remove");
  await sees(bram, "Ada Fenwick has been removed.");
  await press(ada, "Reload");
  await sees(ada, "You are not in a room for this world");
  await tab(bram, "Room");
  await press(bram, "Stop hosting…");
  await confirm(bram, "Stop hosting");
  await sees(bram, "This Vodeziz’ Eviz is closed. You stopped hosting this world.");
});
