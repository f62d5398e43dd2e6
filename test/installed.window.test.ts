/** What `npm run package` makes, started as a person would: no checkout, an empty home, a path with a space. */
import { execFile, spawn, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { copyFile, mkdir, mkdtemp, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import { sha512Of, startTestFeed, type TestFeed } from "../core/shell/updates/update-testing.ts";
import { findBrowser } from "../runtime/find-browser.ts";
import { freePort } from "../runtime/testing/free-port.ts";
import { hasVirtualScreen, startVirtualScreen } from "../runtime/testing/virtual-screen.ts";
import { chooseIn, connect, findStrangers, mainPage } from "./launch-tavro.ts";
import { removeFolder } from "./remove-folder.ts";

const run = promisify(execFile);
const PATIENT = 600_000;
/** `npm test` installs them where it may. */
const hasPackagers = spawnSync("which", ["makensis", "zip", "7z"]).status === 0;

describe.runIf(process.platform === "linux" && process.arch === "x64" && hasVirtualScreen())(
  "an installed Tavro",
  () => {
    let folder: string;
    /** Beside the packages, as every build. */
    let build: string;
    let feed: TestFeed;
    const at = (...parts: string[]) => join(folder, ...parts);

    async function make(version: string, systems: string) {
      const config = at(`${version}.json`);
      await writeFile(
        config,
        JSON.stringify({ HALVEK_BROKER_URL: `https://127.0.0.1:9/${version}`, SERVICE_PASSWORD: "hunter2" }),
      );
      const options = {
        version,
        systems,
        config,
        feed: feed.address,
        key: at("key.pem"),
        out: at(version),
        build,
      };
      await run(process.execPath, [
        "tools/package.mjs",
        "--quick",
        ...Object.entries(options).map(([name, value]) => `--${name}=${value}`),
      ]);
    }

    beforeAll(async () => {
      folder = await mkdtemp(join(tmpdir(), "tavro installed "));
      build = await mkdtemp(resolve("node_modules/.tavro-installed-"));
      feed = await startTestFeed();
      await startVirtualScreen();
      // One after the other: the second packs the build of the first.
      await make("1.0.0", "linux");
      await make("1.1.0", hasPackagers ? "linux,windows,macos" : "linux");
    }, PATIENT);
    afterAll(async () => {
      await run("pkill", ["-KILL", "-f", folder]).catch(() => {});
      await feed[Symbol.asyncDispose]();
      await Promise.all([folder, build].map(removeFolder));
    });

    test.runIf(hasPackagers)(
      "for Windows and macOS holds that system's programs and every licence",
      async () => {
        const windows = (await run("7z", ["l", "-tnsis", at("1.1.0/Tavro-Setup-1.1.0.exe")])).stdout;
        const macos = (await run("unzip", ["-Z", at("1.1.0/Tavro-1.1.0-mac.zip")])).stdout;
        const everywhere = [
          "core/core.js",
          "core/public-config.json",
          "ui/index.html",
          "resources/app-update.yml",
          "licences/node.txt",
          "licences/packages.txt",
          "node_modules/trash/index.js",
        ];
        const lacks = (listing: string, ...own: string[]) =>
          [...everywhere, ...own].filter((path) => !listing.includes(path));
        expect(lacks(windows, "node.exe", "Tavro.exe", "keyring.win32-x64-msvc.node")).toEqual([]);
        expect(lacks(macos, "Contents/Info.plist", "keyring.darwin-arm64.node")).toEqual([]);
        expect(macos).toMatch(/^-rwxr-xr-x .* Tavro\.app\/Contents\/MacOS\/Tavro$/m);
        expect(macos).toMatch(/^-rwxr-xr-x .*\/app\/node$/m);
        expect(windows + macos).not.toContain("keyring.linux");
        // Made by a processor of another kind, it would end the core at its start.
        expect(macos).not.toContain("core.cache");
      },
    );

    test("keeps a first evening: a world, a text with a picture, its PDF, and the next start", async () => {
      const screen = await startVirtualScreen();
      // A second try must not meet the Tavro of the first.
      const [home, port] = [await mkdtemp(at("evening-")), await freePort()];
      await mkdir(join(home, "Documents"), { recursive: true });
      await copyFile("resources/brand/icon.png", join(home, "Bridge.png"));
      const browser = findBrowser({ platform: "linux", env: process.env });
      const script = `#!/bin/sh\nexec '${browser}' --remote-debugging-port=${port} "$@"\n`;
      await writeFile(join(home, "browser"), script, { mode: 0o755 });
      async function start() {
        const { DISPLAY } = process.env;
        const core = spawn(at("1.0.0/Tavro-1.0.0.AppImage"), {
          cwd: home,
          env: { HOME: home, PATH: "/usr/bin:/bin", DISPLAY, TAVRO_BROWSER: join(home, "browser") },
          stdio: "ignore",
        });
        const ended = new Promise<number | null>((resolve) => core.once("exit", resolve));
        const page = await mainPage(await connect({ port, ended }));
        const close = async () => {
          await findStrangers(page.context().browser()!);
          await screen.closeWindow(await page.title());
          expect(await ended).toBe(0);
        };
        const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
        return { page, press, close };
      }

      {
        const { page, press, close } = await start();
        await page.getByTestId("agreement-accept").click();
        await press("Make a new world");
        await chooseIn(page, join(home, "Documents"));
        await page.getByTestId("new-world-name").fill("The Tessmark");
        await page.getByTestId("new-world-tour").uncheck();
        await page.getByTestId("new-world-confirm").click();
        await page.getByTestId("sidebar").waitFor();

        await page.keyboard.press("Control+n");
        await page.getByTestId("new-entry-type").selectOption("document");
        await page.getByTestId("new-entry-name").fill("Low Water");
        await page.getByTestId("new-entry-confirm").click();
        await page.getByRole("textbox", { name: "Text of the document" }).click();
        await page.keyboard.type("The river goes under it.");
        await page.keyboard.press("Enter");
        await press("Insert image");
        await chooseIn(page, home, "Bridge.png");
        await page.locator("[data-wiki-link]").waitFor();
        await page.keyboard.press("Control+s");
        await page.getByText("Saved ✓").waitFor();

        await press("Export…");
        await page.getByRole("radio", { name: "PDF" }).click();
        await press("Export…");
        await chooseIn(page, home);
        await page.getByText("Saved as").waitFor();
        expect((await readFile(join(home, "Low Water.pdf"), "latin1")).slice(0, 5)).toBe("%PDF-");
        await press("Done");
        await close();
      }

      const { page, close } = await start();
      await page.getByRole("link", { name: /Low Water/ }).click();
      await page.getByText("The river goes under it.").waitFor();
      await close();
    });

    test(
      "opens, ignores development switches, and updates itself only from a whole download",
      { timeout: PATIENT, retry: 0 },
      async () => {
        const [home, program, port] = [at("home"), at("Tavro.AppImage"), await freePort()];
        await mkdir(home);
        await copyFile(at("1.0.0/Tavro-1.0.0.AppImage"), program);
        const browser = findBrowser({ platform: "linux", env: process.env });
        await writeFile(
          at("browser"),
          `#!/bin/sh\necho "$HALVEK_BROKER_URL $*" > '${at("started")}'\nexec '${browser}' --remote-debugging-port=${port} "$@"\n`,
          { mode: 0o755 },
        );
        await writeFile(
          at("intruder.cjs"),
          `require("fs").writeFileSync(${JSON.stringify(at("intruded"))}, "")`,
        );
        const env = {
          HOME: home,
          PATH: "/usr/bin:/bin",
          DISPLAY: process.env["DISPLAY"],
          TAVRO_BROWSER: at("browser"),
          NODE_OPTIONS: `--require "${at("intruder.cjs")}"`,
          HALVEK_DISABLE_EULA_GATE: "1",
        };
        const start = () =>
          spawn(program, ["--headless", `--user-data-dir=${at("data")}`], {
            cwd: home,
            env,
            stdio: "ignore",
          });
        const isUp = () =>
          fetch(`http://127.0.0.1:${port}/json/version`).then(
            () => true,
            () => false,
          );
        async function windowOf(version: string): Promise<Page> {
          await expect
            .poll(
              async () =>
                (await readFile(at("started"), "utf8").catch(() => "")).includes(`/${version} `) && isUp(),
              { timeout: 60_000 },
            )
            .toBe(true);
          return mainPage(await chromium.connectOverCDP(`http://127.0.0.1:${port}`));
        }
        const ask = (page: Page, member: "appUpdateCheckNow" | "appUpdateStatus" | "appUpdateRestart") =>
          page.evaluate(
            async (name) => (window as unknown as { devadidov: Devadidov }).devadidov[name](),
            member,
          );
        const fresh = await readFile(at("1.1.0/Tavro-1.1.0.AppImage"));
        const latest = await readFile(at("1.1.0/latest.yml"), "utf8");
        async function offer(page: Page, description: string, state: string) {
          feed.files.set("/latest.yml", Buffer.from(description)).set("/Tavro-1.1.0.AppImage", fresh);
          // Asked again and again, for a check of its own may be under way with the feed as it was.
          async function status() {
            const now = await ask(page, "appUpdateStatus");
            if ((now as { state: string }).state !== state) await ask(page, "appUpdateCheckNow");
            return now;
          }
          await expect.poll(status, { timeout: 60_000, interval: 250 }).toMatchObject({ state });
        }
        const ended = (child: ReturnType<typeof start>) =>
          new Promise((resolve) => child.once("exit", resolve));
        const close = async (open: Page) =>
          (await open.context().newCDPSession(open)).send("Page.close").catch(() => {});
        const isFresh = async () => (await readFile(program)).equals(fresh);
        const pending = join(home, ".cache/tavro-updater/pending");

        let core = start();
        let page = await windowOf("1.0.0");
        await page.getByTestId("agreement-accept").waitFor();
        expect(await readFile(at("started"), "utf8")).not.toContain("--headless");
        expect(existsSync(at("intruded"))).toBe(false);
        const app = join(home, ".cache/tavro", (await readdir(join(home, ".cache/tavro")))[0]!);
        expect(await readFile(join(app, "core/public-config.json"), "utf8")).not.toContain("hunter2");
        const packages = [
          ...(await readFile(join(app, "core/core.js"), "utf8")).matchAll(/IMPORT_PACKAGE\(("[^"]+")\)/g),
        ];
        expect(packages.map(([, name]) => name)).toEqual(
          expect.arrayContaining(['"trash"', '"@napi-rs/keyring"', '"dictionary-en"']),
        );
        await run(
          join(app, "node"),
          ["--input-type=module", "-e", packages.map(([, name]) => `await import(${name});`).join("")],
          { cwd: join(app, "core") },
        );

        await offer(page, latest.replace(sha512Of(fresh), sha512Of(Buffer.from("other"))), "failed");
        expect(existsSync(join(pending, ".."))).toBe(false);

        // Damaged after it was checked: the restart brings the old version, whole, and the log says why.
        await offer(page, latest, "ready");
        await writeFile(join(pending, "Tavro-1.1.0.AppImage"), "damaged");
        await writeFile(at("started"), "");
        await Promise.all([ended(core), ask(page, "appUpdateRestart").catch(() => {})]);
        page = await windowOf("1.0.0");
        expect(await readFile(at("data/logs/halvek.log"), "utf8")).toContain(
          "the downloaded update is damaged",
        );

        await offer(page, latest, "ready");
        await ask(page, "appUpdateRestart").catch(() => {});
        page = await windowOf("1.1.0");
        expect(await readFile(at("started"), "utf8")).toContain(at("data/window"));
        expect(
          await readFile(join(home, ".local/share/applications/halvek-links.desktop"), "utf8"),
        ).toContain(`Exec="${program}" %u`);
        await offer(page, latest, "up-to-date");
        expect(existsSync(pending)).toBe(false);
        await close(page);
        await expect
          .poll(() =>
            run("pgrep", ["-f", join(home, ".cache")]).then(
              () => true,
              () => false,
            ),
          )
          .toBe(false);

        // A plain close installs too, and the version that nobody runs has left the cache.
        await copyFile(at("1.0.0/Tavro-1.0.0.AppImage"), program);
        core = start();
        page = await windowOf("1.0.0");
        expect(await readdir(join(home, ".cache/tavro"))).toHaveLength(1);
        await offer(page, latest, "ready");
        await Promise.all([ended(core), close(page)]);
        expect(await isFresh()).toBe(true);
      },
    );
  },
);
