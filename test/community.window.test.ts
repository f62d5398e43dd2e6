import { homedir } from "node:os";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { authenticatorCode } from "./services/account-authenticator.ts";
import { accountStandIn } from "./services/account.ts";
import { communityStandIn } from "./services/community.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { ownerStandIn } from "./services/owner.ts";
import { speechModelStandIn } from "./services/speech-model.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * With several matches the last in document order is taken, which favours a button in a dialog
 * that comes after one of the same name on the page. `exact` has no effect on a regular
 * expression, so callers use one where the button's name goes on after the known part.
 */
const press = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).last().click();
const follow = (page: Page, name: string) => page.getByRole("link", { name, exact: true }).last().click();
const openTab = (page: Page, name: string) => page.getByRole("tab", { name }).click();
/**
 * The name matches as a substring, and the first such box on the page wins. A new field placed
 * earlier with "Title" or "Note" in its label would catch the text instead.
 */
const fill = (page: Page, name: string, text: string) =>
  page.getByRole("textbox", { name }).first().fill(text);
const see = (page: Page, text: string) => page.getByText(text).first().waitFor();
/**
 * Awaited after saving, so that the next click does not meet a page that the dialog still covers.
 */
const dialogGone = (page: Page) => page.getByRole("dialog").waitFor({ state: "detached" });

/** Files that Tavro has something to warn about, so that the log is not empty. */
const TROUBLED_WORLD = {
  "places/quillhaven.md":
    '---\nid: quillhaven\ntype: place\nname: "Quillhaven\nsecret: [the regicide\n---\nThe regicide sleeps here.\n',
  "_world/variables.yaml": "variables: {regicide: [Quillhaven",
  "calendars/quillhaven.yaml": "name: 'The regicide of Quillhaven\n  - x",
  "relationships/quillhaven-regicide.yaml": "from_entry_id: [quillhaven",
};

test("the owner and a person meet through the console and the community", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const { state } = await standIns.use(communityStandIn);
  await using office = await worldOnDisk({});
  await using home = await worldOnDisk(TROUBLED_WORLD);
  // One environment for both windows is what makes them meet at the same services, while separate
  // data folders keep them two installations.
  await using owners = await launchTavro({ dataFolder: office.dataFolder, env: standIns.env });
  await using adas = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const [owner, ada] = [owners.page, adas.page];
  for (const page of [owner, ada]) await page.evaluate(() => devadidov?.setTutorialCompleted(true));
  await Promise.all([signInWindow(owner, PEOPLE.owner), signInWindow(ada)]);

  await follow(owner, "Your account");
  await follow(owner, "Owner Console");
  await press(owner, "Set up an authenticator app");
  // The code is worked out from the secret on the page, as the authenticator app would do it.
  await fill(
    owner,
    "Six-digit code",
    authenticatorCode(await owner.getByTestId("two-step-secret").innerText()),
  );
  await press(owner, "Check the code");
  await see(owner, "Find an account");

  // An announcement and a poll are published, read and voted on.
  await follow(owner, "Community");
  await press(owner, "New announcement");
  await fill(owner, "Title", "Maps are coming");
  // The tags are there to be seen: Ada's page must show them letter for letter, and the wait for
  // this sentence would fail if they were read as markup.
  await fill(owner, "Text", "Draw coasts, rivers and roads.\n\nNo <b>markup</b> is read here.");
  await owner.getByLabel("State").selectOption("Published");
  await press(owner, "Save and publish");
  await dialogGone(owner);
  await follow(owner, "Participation");
  await press(owner, "New poll");
  await fill(owner, "Title", "What next?");
  // A date well in the past, so that the poll is open as soon as it is published.
  await owner.getByLabel("Opens").fill("2020-01-01T09:00");
  await fill(owner, "Option 1", "Heraldry");
  await fill(owner, "Option 2", "Weather");
  await owner.getByLabel("State").selectOption("Published");
  await press(owner, "Save and publish");
  await dialogGone(owner);
  await press(owner, "New known issue");
  await fill(owner, "Title", "The timeline jumps");
  await owner.getByLabel("State").selectOption("Published");
  await press(owner, "Save and publish");
  await dialogGone(owner);

  // A new entry earns an achievement.
  await press(ada, "New entry");
  await ada.getByRole("menuitem", { name: "Character" }).click();
  await ada.getByTestId("new-entry-name").fill("Mirabel Thornquist");
  await press(ada, "Make the character");
  await dialogGone(ada);
  await press(ada, /^Together/);
  await follow(ada, "Community");
  await see(ada, "Newly earned");
  await see(ada, "No <b>markup</b> is read here.");
  await openTab(ada, "Achievements");
  // Looked for inside one achievement's article, so that another one at the same level cannot
  // satisfy the check.
  await ada.getByRole("article", { name: "Portraitist" }).getByText("Level 1 of 5").waitFor();

  await openTab(ada, "Votes");
  await ada.getByRole("radio", { name: "Weather" }).check();
  await press(ada, "Cast my vote");
  await see(ada, "Your vote is counted.");
  await openTab(ada, "Known issues");
  await press(ada, "This affects me");
  await see(ada, "1 person affected");

  // A report goes in with the diagnostics that she saw, and they hold nothing of hers.
  await openTab(ada, "Feedback");
  await fill(ada, "Summary", "A place will not open");
  await press(ada, "Add diagnostics…");
  // Read before sending, as this is the text that she agreed to. It is compared with what the
  // service received and, further down, with what the owner is shown.
  const shownLog = await ada.getByRole("textbox", { name: "App log" }).inputValue();
  await press(ada, "Send with diagnostics");
  await see(ada, "The diagnostics you saw are attached");
  const diagnostics = state.reports[0]?.diagnostics;
  expect(diagnostics).toMatchObject({ appLog: shownLog.split("\n") });
  // Proves that the log has something in it. With an empty one the search for her words below
  // would pass without testing anything.
  expect(shownLog).toContain(" WARN ");
  // Words from the file names and contents of her troubled world, the entry she made, her address,
  // folder paths and the account service's secrets.
  const hers = [
    "quillhaven",
    "regicide",
    "mirabel",
    PEOPLE.ada.email,
    home.folder,
    homedir(),
    ...(await standIns.use(accountStandIn)).secrets,
  ];
  // Compared in lower case on both sides. Filtering, in place of one yes or no, makes a failure
  // list the very words that got through.
  expect(
    hers.filter((text) => JSON.stringify(diagnostics).toLowerCase().includes(text.toLowerCase())),
  ).toEqual([]);

  // A conversation goes there and back, and the report is answered.
  await openTab(ada, "Support");
  await press(ada, "New conversation");
  await fill(ada, "Subject", "Moving my world");
  await fill(ada, "Message", "How do I take it to a new laptop?");
  await press(ada, "Send to Fernhollow");
  await see(ada, "Your reply");
  await follow(owner, "Support");
  await press(owner, /^Moving my world/);
  await fill(owner, "Your reply", "Copy its folder. That is all.");
  await press(owner, "Send the reply");
  await see(owner, "Waiting for the customer");
  await follow(owner, "Participation");
  await press(owner, "A place will not open");
  await owner.getByText("Attached diagnostics").click();
  expect(await owner.getByRole("textbox", { name: /^App log/ }).inputValue()).toBe(shownLog);
  await owner.getByLabel("Status").selectOption("Planned");
  await fill(owner, "Note", "It comes with the next release.");
  await press(owner, "Save");
  await dialogGone(owner);
  await openTab(ada, "Feedback");
  await see(ada, "It comes with the next release.");
  await openTab(ada, "Support");
  await see(ada, "Copy its folder. That is all.");
  // Opening the conversation again marks the reply as read. It is polled, because the service may
  // hear of it a moment after the text is on the page.
  await expect.poll(() => state.threads[0]?.unread).toBe(false);

  // Her account is suspended, and let in again.
  await follow(owner, "Accounts");
  // The spaces and the capital letters are deliberate: the account has to be found all the same.
  await fill(owner, "Email address", " Ada@Tavro.test ");
  await press(owner, "Find the account");
  await follow(owner, "Suspend this account…");
  await owner.getByRole("radio", { name: "Under review" }).check();
  await press(owner, "Suspend the account…");
  await press(owner, "Suspend");
  await see(owner, "The account is suspended.");
  // Sending is refused while the account is suspended, but the text must stay in the box. After
  // the reactivation the button is pressed again without filling it, and the same words have to
  // arrive.
  await fill(ada, "Your reply", "Thank you!");
  await press(ada, "Send the reply");
  await see(ada, "This account is not active");
  await follow(owner, "Back to the account");
  await follow(owner, "Reactivate this account…");
  await owner.getByRole("radio", { name: "Suspended in error" }).check();
  await press(owner, "Reactivate the account");
  await see(owner, "The account is active.");
  await press(ada, "Send the reply");
  await expect.poll(() => state.threads[0]?.messages.at(-1)?.body).toBe("Thank you!");

  // A speech model is offered only once it is published, and she installs it.
  const manifest = `${(await standIns.use(speechModelStandIn)).server.url}/dictation/manifest.json`;
  await follow(owner, "Dictation");
  await press(owner, "Check now");
  await see(owner, "Dictation model update ready");
  // The console already has the version, yet the manifest must not be there for anyone before the
  // owner publishes it.
  expect((await fetch(manifest)).status).toBe(404);
  await fill(owner, "Reason", "The first version");
  await press(owner, "Publish this version…");
  await press(owner, "Publish");
  await see(owner, "People are offered this version");
  // Goes straight to the writing settings by the address, without a walk through the menus.
  await ada.evaluate("location.hash = '/settings?topic=writing'");
  await press(ada, "Install");
  await ada.getByText(/^Installed on /).waitFor();
  await press(owner, "Back to Tavro");
  await owner.getByRole("heading", { name: "Your account" }).waitFor();

  await follow(ada, "Help");
  await press(ada, "Copy diagnostics");
  await see(ada, "Diagnostics copied");
  await ada.getByRole("searchbox", { name: "Search the guides" }).fill("focus mode");
  await ada.getByRole("link", { name: /^Getting started/ }).click();
  await ada.getByRole("article").getByRole("link", { name: "How linking works" }).click();
  // The guide explains the link syntax, so the brackets must appear as text and not be turned into
  // a link.
  await see(ada, "[[old-harbour|the harbour]]");
});
