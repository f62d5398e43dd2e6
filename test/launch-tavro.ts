/**
 * Starts the built application over a data folder of its own and drives its window. Build first: `npm run build`.
 * Whoever starts it ends it: `await using tavro = await launchTavro()`.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { type Browser, chromium, type Page } from "playwright-core";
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
  const port = await freePort();
  const core = spawn(
    process.execPath,
    [main, "--headless", `--remote-debugging-port=${port}`, `--user-data-dir=${dataFolder}`, ...args],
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
      async answerBox(button) {
        const box = await until(() => pagesOf(browser).find((candidate) => isMessageBox(candidate)));
        const text = await box.innerText("body");
        await box
          .getByRole("button", { name: button, exact: true })
          .click()
          .catch((error: unknown) => {
            // The answer closes the box, sometimes before the driver has heard that the click went through.
            if (!box.isClosed()) throw error;
          });
        return text;
      },
    };
  } catch (error) {
    await core[Symbol.asyncDispose]();
    throw new Error(`Tavro did not open its window. It printed:\n${core.output()}`, { cause: error });
  }
}

const isMessageBox = (page: Page) => page.url().includes("/message-box");
const pagesOf = (browser: Browser) => browser.contexts().flatMap((context) => context.pages());

/** The page of the main window, once the application has taken the splash's place. */
export async function mainPage(browser: Browser): Promise<Page> {
  const page = await until(() => pagesOf(browser).find((candidate) => !isMessageBox(candidate)));
  // Without a listener the driver itself decides whether a page may unload. That is for the application to say.
  page.on("dialog", () => undefined);
  await page.setViewportSize({ width: 1200, height: 800 });
  // The driver waits until what it presses stands still.
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.waitForSelector("#root > :not(#halvek-splash)");
  return page;
}

async function connect({ port, ended }: StartedCore): Promise<Browser> {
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

export async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}
