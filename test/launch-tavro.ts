/**
 * Starts the built application over a data folder of its own and drives its window. Build first: `npm run build`.
 * Whoever starts it ends it: `await using tavro = await launchTavro()`.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { type Browser, chromium, type Page } from "playwright-core";
import { FROZEN_WORLD_FILE } from "../core/shell/first-screen.ts";
import { freePort } from "../runtime/testing/free-port.ts";
import { ownScreen } from "../runtime/testing/virtual-screen.ts";
import { removeFolder } from "./remove-folder.ts";

export interface LaunchOptions {
  /** Goes on from what an earlier start left there; the caller removes it. */
  readonly dataFolder?: string;
  readonly args?: readonly string[];
  /** Development switches, for instance. */
  readonly env?: Readonly<Record<string, string>>;
}

export interface RunningTavro extends AsyncDisposable {
  readonly page: Page;
  readonly browser: Browser;
  readonly dataFolder: string;
  /** Everything the core has printed so far. */
  readonly output: () => string;
  /** Presses the window's close button. The core may ask, or close the window. */
  readonly pressClose: () => Promise<void>;
  /** The page that took the place of one that crashed; a driver does not get over that itself. */
  readonly pageAfterCrash: () => Promise<Page>;
  /** Waits for a message box, presses one of its buttons, and answers what the box said. */
  readonly answerBox: (button: string) => Promise<string>;
  /** The exit code, or null after a signal. */
  readonly ended: Promise<number | null>;
  /** Ends the core at once, as a power cut would. */
  readonly kill: () => Promise<void>;
}

/** What the browser showed of its own, beside or over Tavro's pages. `test/only-tavro.ts` fails the test for it. */
export const strangers: string[] = [];

export interface StartedCore extends AsyncDisposable {
  readonly dataFolder: string;
  readonly port: number;
  readonly output: () => string;
  readonly ended: Promise<number | null>;
  readonly kill: () => Promise<void>;
}

/** Only the process, for starts that are not to open a window. */
export async function startCore(options: LaunchOptions = {}): Promise<StartedCore> {
  const { args = [], env = {} } = options;
  const main = join(process.cwd(), process.env["TAVRO_BUILD"] ?? "build", "core/main.js");
  if (!existsSync(main)) throw new Error("There is no build to start. Run: npm run build");
  const dataFolder = options.dataFolder ?? (await mkdtemp(join(tmpdir(), "tavro-e2e-")));
  // A test that ends a window sooner than its world has settled is not asked about that at the next start.
  await rm(join(dataFolder, FROZEN_WORLD_FILE)).catch(() => undefined);
  const port = await freePort();
  const headless = (await ownScreen()) ? [] : ["--headless"];
  const core = spawn(
    process.execPath,
    [main, ...headless, `--remote-debugging-port=${port}`, `--user-data-dir=${dataFolder}`, ...args],
    {
      // Neither this machine's configuration nor its list of programs is to change a test, or to be changed by one.
      env: {
        ...process.env,
        XDG_DATA_HOME: join(dataFolder, "xdg"),
        XDG_CONFIG_HOME: join(dataFolder, "xdg"),
        HALVEK_SKIP_DEV_PUBLIC_CONFIG: "1",
        HALVEK_DISABLE_EULA_GATE: "1",
        ...env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    },
  );
  let printed = "";
  for (const stream of [core.stdout, core.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => void (printed += text));
  }
  const ended = new Promise<number | null>((resolve) => core.once("exit", resolve));
  // A test that timed out, or a script that threw, never comes to its own end.
  const leaveNothing = () => void core.kill("SIGKILL");
  process.once("exit", leaveNothing);
  void ended.then(() => process.off("exit", leaveNothing));
  const kill = async () => {
    core.kill("SIGKILL");
    await ended;
  };
  return {
    dataFolder,
    port,
    output: () => printed,
    ended,
    kill,
    async [Symbol.asyncDispose]() {
      await kill();
      if (options.dataFolder === undefined) await removeFolder(dataFolder);
    },
  };
}

export async function launchTavro(options: LaunchOptions = {}): Promise<RunningTavro> {
  const core = await startCore(options);
  try {
    const browser = await connect(core);
    const page = await mainPage(browser);
    return {
      ...core,
      page,
      browser,
      async pressClose() {
        const session = await page.context().newCDPSession(page);
        await session.send("Page.close");
      },
      pageAfterCrash: async () => mainPage(await connect(core)),
      async [Symbol.asyncDispose]() {
        await findStrangers(browser).finally(() => core[Symbol.asyncDispose]());
      },
      async answerBox(button) {
        // A page asks itself, as long as it can.
        const box = await until(async () => {
          const own = pagesOf(browser).find((candidate) => isMessageBox(candidate));
          const question = (own ?? page).locator("main[role=alertdialog]");
          const isThere = question.isVisible().catch(() => false);
          return (await Promise.race([isThere, wait(1000, false)])) ? question : null;
        });
        const text = await box.innerText();
        await box
          .getByRole("button", { name: button, exact: true })
          .click()
          .catch((error: unknown) => {
            // The answer closes the box, sometimes before the driver has heard that the click went through.
            if (!box.page().isClosed()) throw error;
          });
        return text;
      },
    };
  } catch (error) {
    await core[Symbol.asyncDispose]();
    throw new Error(`Tavro did not open its window. It printed:\n${core.output()}`, { cause: error });
  }
}

const isTavros = (page: Page) => page.url().startsWith("http://tavro.localhost/");
const isMessageBox = (page: Page) => page.url().includes("/message-box");
/** Open for a moment whenever the spelling learns a word. */
const isSpelling = (page: Page) => page.url().startsWith("chrome://settings/languages");
const pagesOf = (browser: Browser) => browser.contexts().flatMap((context) => context.pages());

/** The page of the main window, once the application has taken the splash's place. */
export async function mainPage(browser: Browser): Promise<Page> {
  // The spelling's page has no address yet when it opens, and closes again soon.
  const page = await until(() => pagesOf(browser).find((one) => isTavros(one) && !isMessageBox(one)));
  page.on("dialog", async (dialog) => {
    // Whether a page may unload is for the application to say.
    if (dialog.type() === "beforeunload") return;
    strangers.push(`the question "${dialog.message()}"`);
    await dialog.dismiss();
  });
  await resizeWindow(page, { width: 1200, height: 800 });
  // The driver waits until what it presses stands still.
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.waitForSelector("#root > :not(#halvek-splash)");
  return page;
}

let looks = 0;

/** Looks at the screen itself, for a driver sees only pages: no warning above one, and no question over it. */
export async function findStrangers(browser: Browser): Promise<void> {
  const screen = await ownScreen();
  if (!screen) return;
  await screen.parkPointer();
  for (const page of pagesOf(browser).filter((one) => !isSpelling(one))) {
    if (!isTavros(page)) strangers.push(`a page at ${page.url()}`);
    // Each in a colour of its own, for one may stand beside another.
    const colour = 0xff0000 + (looks++ % 256);
    const covered = Promise.all([page.evaluate(coverPage, colour), page.bringToFront()]).catch(
      () => "gone" as const,
    );
    // A page does nothing while the browser waits for the answer to a question.
    const answer = await Promise.race([covered, wait(10_000, "asked" as const)]);
    if (answer === "gone") continue;
    if (answer === "asked") {
      strangers.push(`a question over ${page.url()}`);
      continue;
    }
    const [size] = answer;
    let seen = 0;
    for (const end = Date.now() + 10_000; seen !== size && Date.now() < end; await wait(20))
      seen = await screen.count(colour);
    if (seen !== size) strangers.push(`something over ${size - seen} dots of ${page.url()}`);
  }
}

/** Runs in the page, and answers how many dots its whole window has. */
function coverPage(colour: number): number {
  const cover = document.createElement("div");
  cover.popover = "manual";
  cover.style.cssText = `all: initial; position: fixed; inset: 0; background: #${colour.toString(16)}`;
  document.documentElement.append(cover);
  cover.showPopover();
  return outerWidth * outerHeight;
}

/** Waits for the chooser, and takes a file in this folder; without one, the folder itself or the name that it offers. */
export async function chooseIn(page: Page, folder: string, file?: string): Promise<void> {
  const chooser = await until(() =>
    page
      .context()
      .pages()
      .find((one) => one.url().includes("/chooser")),
  );
  const closed = chooser.waitForEvent("close");
  const field = chooser.getByLabel("Folder", { exact: true });
  // The folder that it begins in would replace what is typed before, and its list, if it came twice, would unmark the file.
  if ((await until(() => field.inputValue())) !== folder) {
    await field.fill(folder);
    await field.press("Enter");
  }
  if (file) await chooser.getByLabel("In this folder").selectOption(file);
  // It closes at once, sometimes before the driver has heard that the click went through.
  const clicked = chooser.locator("#confirm").click({ noWaitAfter: true });
  await Promise.all([closed, clicked.catch(() => undefined)]);
}

/** As a person would, so that the page learns of it as theirs does. */
export async function resizeWindow(page: Page, size: { width: number; height: number }): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: size });
  await session.detach();
  await page.waitForFunction(({ width, height }) => innerWidth === width && outerHeight === height, size);
}

/** Waits for the browser that listens there. */
export async function connect({ port, ended }: Pick<StartedCore, "port" | "ended">): Promise<Browser> {
  let hasEnded = false;
  void ended.then(() => (hasEnded = true));
  const address = `http://127.0.0.1:${port}`;
  await until(async () => {
    if (hasEnded) throw new Error("the core ended");
    return fetch(`${address}/json/version`).then(
      () => true,
      () => false,
    );
  });
  return chromium.connectOverCDP(address);
}

async function until<Found>(look: () => Found | Promise<Found>): Promise<NonNullable<Found>> {
  for (const end = Date.now() + 60_000; Date.now() < end; await wait(20)) {
    const found = await look();
    if (found) return found;
  }
  throw new Error("waited for a minute in vain");
}
