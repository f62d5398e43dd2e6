/** A small application on the real runtime, for tests that need the real browser. */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

import { build } from "esbuild";

import type { PagePort } from "../../common/page-port.ts";
import { createDesktop } from "../index.ts";
import type { AppWindow, Desktop, DesktopOptions, SystemServices } from "../index.ts";
import { ownScreen } from "./virtual-screen.ts";

declare global {
  /** Known to the functions that a test runs in the page. */
  var port: PagePort;
}

export interface TestDesktop extends Desktop {
  /** Opens a main window and resolves when its page can be spoken to. */
  open(): Promise<AppWindow>;
  /** Runs a function in the page; it sees nothing but its arguments and the page. */
  run<Args extends unknown[], Answer>(
    window: AppWindow,
    page: (...args: Args) => Answer,
    ...args: Args
  ): Promise<Awaited<Answer>>;
  /** Resolves when a page of this window has loaded anew and can be spoken to. */
  nextPage(window: AppWindow): Promise<void>;
  readonly folder: string;
  /** What the process would have ended with. */
  readonly ended: Promise<number>;
  stop(): Promise<void>;
}

export async function startTestDesktop(
  changes: Partial<DesktopOptions> & {
    readonly html?: string;
    readonly switches?: readonly string[];
  } = {},
): Promise<TestDesktop> {
  const folder = await mkdtemp(join(tmpdir(), "runtime-test-"));
  const pageFolder = join(folder, "page");
  await mkdir(pageFolder);
  await writeFile(join(pageFolder, "index.html"), changes.html ?? "<!doctype html><title>Test</title>");
  const [pageScriptFile, bridgeScriptFile] = await Promise.all([
    bundle("runtime/page/page-script.ts", join(folder, "page-script.js")),
    bundle("runtime/testing/test-bridge.ts", join(folder, "bridge.js")),
  ]);
  const headless = (await ownScreen()) ? [] : ["--headless"];
  let end: (code: number) => void = () => undefined;
  const ended = new Promise<number>((done) => (end = done));
  const desktop = createDesktop({
    name: "Test",
    productName: "Test",
    version: "1.0.0",
    installed: false,
    appFolder: folder,
    resourcesFolder: folder,
    origin: "http://test.localhost",
    pageFolder,
    pagePolicy: "default-src 'self' 'unsafe-inline' 'unsafe-eval'; img-src 'self' world: data:",
    assetSchemes: ["world"],
    pageScriptFile,
    bridgeScriptFile,
    // Only what a test uses; anything else fails where it is called.
    system: {} as SystemServices,
    argv: [
      "node",
      "test",
      `--user-data-dir=${join(folder, "data")}`,
      ...headless,
      ...(changes.switches ?? []),
    ],
    endProcess: end,
    ...changes,
  });

  const running = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
  const upcoming: { readonly window: AppWindow; readonly resolve: () => void }[] = [];
  let nextId = 1;
  desktop.messages.listen("ran", (_sender, id, ok, value) => {
    const waiting = running.get(id as number);
    if (ok) waiting?.resolve(value as never);
    else waiting?.reject(new Error(String(value)));
  });
  desktop.messages.listen("up", ({ window }) => {
    for (const one of upcoming.splice(0)) (one.window === window ? one.resolve : () => upcoming.push(one))();
  });
  const nextPage = (window: AppWindow) =>
    new Promise<void>((done) => void upcoming.push({ window, resolve: done }));

  return {
    ...desktop,
    folder,
    ended,
    nextPage,
    open: async () => {
      const window = desktop.windows.create({ width: 800, height: 600 });
      await nextPage(window);
      return window;
    },
    run: (window, page, ...args) =>
      new Promise((done, reject) => {
        const id = nextId++;
        running.set(id, { resolve: done, reject });
        window.send("run", { id, code: String(page), args });
      }),
    stop: async () => {
      desktop.application.exit(0);
      await ended;
      await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    },
  };
}

async function bundle(entry: string, outfile: string): Promise<string> {
  await build({
    entryPoints: [resolve(import.meta.dirname, "../..", entry)],
    outfile,
    bundle: true,
    format: "iife",
    globalName: "script",
    target: "chrome120",
    logLevel: "error",
  });
  return outfile;
}
