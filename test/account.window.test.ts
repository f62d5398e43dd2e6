import { chmod, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import "../ui/bridge/devadidov.ts";
import { launchTavro, type RunningTavro, startCore } from "./launch-tavro.ts";
import { authenticatorCode } from "./services/account-authenticator.ts";
import { accountStandIn } from "./services/account.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { storeAccountStandIn } from "./services/store-account.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * The first is set at sign-up, the second under Security and the third after the reset. All of
 * them count as secrets to the end, so a password that was replaced must not linger either.
 */
const PASSWORDS = ["first lantern 1", "second lantern 2", "third lantern 3"] as const;

/**
 * The exact match keeps "Sign out…" apart from "Sign out", and "Delete my account…" from "Delete
 * my account": by default Playwright would take a part of the name as a match.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();
const follow = (page: Page, name: string) => page.getByRole("link", { name, exact: true }).first().click();
const field = (page: Page, label: string) => page.getByRole("textbox", { name: label, exact: true });
/**
 * This waits and checks in one, since it rejects if the heading never shows. The name may be a
 * part of the heading, as `exact` is not set.
 */
const heading = (page: Page, name: string) => page.getByRole("heading", { name }).waitFor();

async function enter(page: Page, label: string, text: string): Promise<void> {
  await field(page, label).fill(text);
  await field(page, label).press("Enter");
}

async function choosePassword(page: Page, password: string): Promise<void> {
  await field(page, "New password").fill(password);
  await enter(page, "New password again", password);
}

/**
 * Looks for each secret in both UTF-8 and UTF-16LE, as browser storage can keep text in either.
 * "ab" is 61 62 in the first and 61 00 62 00 in the second, so one search would miss the other
 * form.
 */
async function filesHolding(folder: string, secrets: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const item of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!item.isFile()) continue;
    const path = join(item.parentPath, item.name);
    // A file that cannot be read, such as one removed since the listing, counts as empty and is
    // not reported.
    const bytes = await readFile(path).catch(() => Buffer.alloc(0));
    if (secrets.some((secret) => bytes.includes(secret) || bytes.includes(secret, 0, "utf16le")))
      found.push(path);
  }
  return found;
}

test("the whole life of an account leaves no secret behind", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(accountStandIn);
  await standIns.use(storeAccountStandIn);
  await using home = await worldOnDisk({});
  const exported = join(home.folder, "account.json");
  const options = {
    dataFolder: home.dataFolder,
    env: { ...standIns.env, DEVADIDOV_ACCOUNT_EXPORT_DEFAULT_PATH: exported },
  };
  // Starts the program once more with the link as its argument and waits for that process to end.
  // The outcome shows in the window that is already open, which is why the callers then wait on
  // `page`.
  const openLink = async (link: string) => (await startCore({ ...options, args: [link] })).ended;
  const runs: RunningTavro[] = [];
  const secrets: string[] = [...PASSWORDS];

  // The braces set the life of `tavro`: `await using` disposes of it at the closing one, before
  // the next launch opens the same folder.
  {
    await using tavro = await launchTavro(options);
    runs.push(tavro);
    const { page } = tavro;
    await page.evaluate(() => globalThis.devadidov?.setTutorialCompleted(true));
    await page.reload();
    await follow(page, "Account");
    await page.getByRole("tab", { name: "Create account" }).click();
    await heading(page, "Create your account");
    await field(page, "Email address").fill("nell@tavro.test");
    await enter(page, "Password", PASSWORDS[0]);
    await heading(page, "Confirm your address");
    await openLink(service.lastMail("nell@tavro.test").follow());
    await heading(page, "Your address is confirmed.");

    const enrolled = await page.evaluate(() => globalThis.devadidov?.accountMfaEnrol());
    if (!enrolled?.ok) throw new Error("no authenticator was set up");
    const { secret, factorId } = enrolled.value;
    // This secret is made during the run, so it can join the list only here.
    secrets.push(secret);
    const given = { code: authenticatorCode(secret), factorId };
    // The function runs in the page and cannot see the test's variables, so the code and the id go
    // over as an argument.
    await page.evaluate(({ code, factorId: id }) => globalThis.devadidov?.accountMfaVerify(code, id), given);
  }

  {
    await using tavro = await launchTavro(options);
    runs.push(tavro);
    const { page } = tavro;
    await follow(page, "Your account");
    // Nobody has signed in during this launch: both the session and its second factor must have
    // outlived the restart.
    expect(await page.evaluate(() => globalThis.devadidov?.accountMfaStatus())).toMatchObject({
      value: { currentLevel: "aal2" },
    });
    await follow(page, "Security");
    await choosePassword(page, PASSWORDS[1]);
    await page.getByText("Password updated").waitFor();
    await enter(page, "New email address", "ashdown@tavro.test");
    // The wait has to come first. The mail's code is an argument of the next call, so it is read
    // before `enter` does anything, and by then the mail must have been sent.
    await field(page, "Code sent to nell@tavro.test").waitFor();
    await enter(page, "Code sent to nell@tavro.test", service.lastMail("nell@tavro.test").code);
    // The change needs the code from the old address and then the link sent to the new one. Once
    // the field has gone, the code has been taken, and the second mail can be looked up.
    await field(page, "Code sent to nell@tavro.test").waitFor({ state: "detached" });
    await openLink(service.lastMail("ashdown@tavro.test").follow());
    await heading(page, "Your address has changed.");

    await follow(page, "Open your account");
    await press(page, "Sign out…");
    await press(page, "Sign out");
    await page.getByRole("alertdialog").waitFor({ state: "detached" });
    await page.waitForURL(/#\/browser/);
    await follow(page, "Account");
    await field(page, "Email address").fill("ashdown@tavro.test");
    await follow(page, "Forgotten it?");
    await press(page, "Email me a code");
    await field(page, "Code sent to ashdown@tavro.test").waitFor();
    await enter(page, "Code sent to ashdown@tavro.test", service.lastMail("ashdown@tavro.test").code);
    await heading(page, "Choose a new password");
    // Ends the app half-way through the reset, with the code used up and no new password chosen.
    // The next launch must offer to finish it.
    await tavro.kill();
  }

  {
    await using tavro = await launchTavro(options);
    runs.push(tavro);
    const { page } = tavro;
    await page.getByText("Your password reset is not finished").waitFor();
    await choosePassword(page, PASSWORDS[2]);
    await heading(page, "Your new password is set.");
    await follow(page, "Your account");
    await follow(page, "Your data");
    await follow(page, "Delete your account…");
    await heading(page, "Worlds that you host");
    await press(page, "Export account data");
    await page.getByText("Account data saved to").waitFor();
    await press(page, "Delete my account…");
    await press(page, "Delete my account");
    await page.getByText("This account is scheduled to be deleted on").waitFor();
  }

  // The service's own record shows that the third password took hold, and that deletion is pending
  // and not yet done.
  expect(standIns.accounts.byEmail("ashdown@tavro.test")).toMatchObject({
    password: PASSWORDS[2],
    standing: "pending_deletion",
  });
  expect(JSON.parse(await readFile(exported, "utf8"))).toMatchObject({
    account: { email: "ashdown@tavro.test" },
  });
  // Taken at the end, so that it covers what the service gave out over all three launches. They
  // have been disposed of by now, so the search does not run beside a live app.
  secrets.push(...service.secrets);
  expect(await filesHolding(home.dataFolder, secrets)).toEqual([]);
  const printed = runs.map((run) => run.output()).join("\n");
  expect(secrets.filter((secret) => printed.includes(secret))).toEqual([]);
});

test("with the service silent the world opens, the account says so, and support can be written to", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(accountStandIn);
  await using home = await worldOnDisk({ "characters/mira.md": "---\nid: mira\nname: Mira\n---\n" });
  const programs = join(home.folder, "programs");
  await mkdir(programs);
  // Stands in for the Linux opener and adds its first argument to a file, one line for each call.
  // Its folder comes first in PATH, so it is found before a real one.
  await writeFile(join(programs, "xdg-open"), `#!/bin/sh\necho "$1" >> "${programs}/opened"\n`);
  // Without the execute bit, the search through PATH would pass it over.
  await chmod(join(programs, "xdg-open"), 0o755);
  const env = { ...standIns.env, PATH: `${programs}${delimiter}${process.env["PATH"]}` };
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env });
  const { page } = tavro;
  await page.evaluate(() => globalThis.devadidov?.setTutorialCompleted(true));

  // Every start must renew such a token.
  standIns.accounts.tokenSeconds = -1;
  // A stalled request gets no answer at all, which tries the app harder than a refusal that comes
  // at once.
  service.server.fault({ kind: "stall", on: "refresh_token" });
  await signInWindow(page, PEOPLE.ada);
  await page.getByText("Mira").first().waitFor();
  await follow(page, "Account");
  await heading(page, "Tavro’s sign-in is not answering.");

  // Only Linux opens addresses through `xdg-open`; elsewhere the test has made its checks by this
  // point.
  if (process.platform !== "linux") return;
  // Only the second address may reach the opener. The comparison below is with the whole file, so
  // a line for the first would make it fail.
  for (const address of ["mailto:thief@outside.invalid", "mailto:support@tavro.example?subject=Help"]) {
    await page.evaluate((href) => Object.assign(document.createElement("a"), { href }).click(), address);
  }
  // The file does not exist until the opener has run. The read rejects until then, and `poll`
  // tries again.
  await expect
    .poll(() => readFile(join(programs, "opened"), "utf8"))
    .toBe("mailto:support@tavro.example?subject=Help\n");
});
