/**
 * Brings pages into windows: starts the gateway and the browser when the first window is asked for, and
 * lets no page run before all that guards it is in place.
 */
import { join } from "node:path";

import { AssetSchemes } from "./assets.ts";
import { Browser } from "./browser.ts";
import type { BrowserEvents, BrowserOptions, Target } from "./browser.ts";
import type { WindowSize } from "./browser-profile.ts";
import { startGateway } from "./gateway.ts";
import type { Gateway, GatewayOptions } from "./gateway.ts";
import { fileInside, serveFile } from "./page-files.ts";
import { parseColour, setPermissions, setSecret } from "./page-session.ts";
import { printToPdf } from "./printing.ts";
import type { BrowserSpelling } from "./system/browser-spelling.ts";
import type { PdfOptions } from "./window-types.ts";
import type { WebSocket } from "ws";

export interface PageHostOptions {
  readonly origin: string;
  readonly pageFolder: string;
  readonly pagePolicy: string;
  /** Asked when the browser starts, for the application settles much of it only shortly before. */
  readonly browser: () => Omit<BrowserOptions, "proxyPort" | "profile">;
  readonly spelling: BrowserSpelling;
  readonly events: BrowserEvents;
  /** The start page is not there, so no window can show it. */
  readonly onPageMissing: () => void;
}

export interface SmallPage {
  readonly html: string;
  readonly policy: string;
}

export interface WindowOwner {
  readonly ownTarget: Target | undefined;
  /** Nobody waits for the window any more. */
  isDestroyed(): boolean;
}

/** A socket may come before the pipe told whose it is, but not long before. */
const SOCKET_PATIENCE_MS = 5_000;

export class PageHost {
  readonly assets = new AssetSchemes();
  private readonly options: PageHostOptions;
  private readonly small = new Map<string, SmallPage>();
  private readonly preparing = new Set<Promise<unknown>>();
  private readonly sockets = new TokenDesk();
  private gateway: Promise<Gateway> | undefined;
  private browser: Promise<Browser> | undefined;
  private version = "";
  private isStopped = false;
  /** The sizes that windows open in. The browser reads them at its start. */
  private readonly windowSizes: Record<string, WindowSize> = {};
  icon: string | undefined;
  /** Of the window that the next browser starts with, as "#rrggbb". */
  backgroundColour: string | undefined;

  constructor(options: PageHostOptions) {
    this.options = options;
  }

  get browserVersion(): string {
    return this.version;
  }

  async start(): Promise<void> {
    this.gateway ??= startGateway(this.gatewayOptions());
    await this.gateway;
  }

  /** The size holds for the windows of this path that open after the next start of the browser. */
  setWindowSize(path: string, size: WindowSize): void {
    this.windowSizes[this.placeName(path)] = size;
  }

  /** Opens a window and lets its page run once `prepare` is done. One with an owner comes in front of it. */
  async openWindow(
    path: string,
    prepare: (target: Target) => Promise<unknown>,
    owner?: WindowOwner,
  ): Promise<Target> {
    const opening = this.open(path, prepare, owner);
    this.preparing.add(opening);
    try {
      const target = await opening;
      void target.run();
      return target;
    } finally {
      this.preparing.delete(opening);
    }
  }

  async openHiddenPage(): Promise<Target> {
    // Without a window the browser makes none.
    if (!this.browser) throw new Error("There is no window that a hidden page could serve.");
    return (await this.browser).createHiddenTarget();
  }

  async printToPdf(html: string, options: PdfOptions): Promise<Uint8Array> {
    return printToPdf(this.options.browser(), html, options);
  }

  /** Serves a page of the runtime's own under `/.runtime/<name>`. Returns how to take it back. */
  addSmallPage(name: string, page: SmallPage): () => void {
    this.small.set(`/.runtime/${name}`, page);
    return () => void this.small.delete(`/.runtime/${name}`);
  }

  expectSocket(token: string, take: (socket: WebSocket) => void): void {
    this.sockets.expect(token, take);
  }

  closeTarget(targetId: string): void {
    void this.browser?.then((browser) => browser.closeTarget(targetId)).catch(() => undefined);
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    const browser = await this.browser?.catch(() => undefined);
    await browser?.close();
    (await this.gateway?.catch(() => undefined))?.close();
  }

  /** By which the browser remembers where a window stood. */
  private placeName(path: string): string {
    return `${new URL(this.options.origin).host}_${path}`;
  }

  private async open(
    path: string,
    prepare: (target: Target) => Promise<unknown>,
    owner: WindowOwner | undefined,
  ): Promise<Target> {
    const target = await this.showWindow(path, owner);
    const [browser, gateway] = await Promise.all([this.browser, this.gateway]);
    if (!target || !browser || !gateway) throw new Error("The browser opened no window.");
    // All at once: a browser that is only just starting lets each of these wait for its other work.
    await Promise.all([
      // With its last window, the browser forgets what it was told for this session.
      setSecret(browser.devTools, this.options.origin, gateway.secret),
      setPermissions(browser.devTools, this.options.origin),
      prepare(target),
    ]);
    return target;
  }

  private async showWindow(path: string, owner: WindowOwner | undefined): Promise<Target | undefined> {
    const address = this.options.origin + path;
    const size = this.windowSizes[this.placeName(path.replace(/\?.*/, ""))];
    for (;;) {
      const running = this.browser;
      if (!running) return (await this.startBrowser(address)).opened;
      try {
        const browser = await running;
        // A page that hangs or has crashed cannot open one.
        const beside =
          owner?.ownTarget &&
          size &&
          browser.openInFrontOf(owner.ownTarget, address, size).catch(() => undefined);
        return (await beside) ?? (await browser.openWindow(address));
      } catch (error) {
        // After its last window a browser ends, and may do so just now; then the next one shows ours.
        if (this.browser === running || this.isStopped || owner?.isDestroyed()) throw error;
      }
    }
  }

  private async startBrowser(address: string): Promise<{ browser: Browser; opened: Target | undefined }> {
    const starting = (async () => {
      await this.start();
      const gateway = (await this.gateway) as Gateway;
      const { spelling } = this.options;
      const wanted = this.options.browser();
      await spelling.prepare(wanted.profileFolder);
      const options = {
        ...wanted,
        proxyPort: gateway.port,
        startsDark: isDark(this.backgroundColour),
        profile: { windowSizes: this.windowSizes, spellingLanguages: spelling.languages() },
      };
      const { browser, opened } = await Browser.start(options, address, {
        ...this.options.events,
        onEnd: ({ hasCrashed }) => {
          this.browser = undefined;
          spelling.detach();
          this.options.events.onEnd({ hasCrashed: hasCrashed && !this.isStopped });
        },
      });
      this.version = browser.version;
      spelling.attach(browser);
      return { browser, opened };
    })();
    const running = starting.then(({ browser }) => browser);
    this.browser = running;
    running.catch(() => (this.browser = undefined));
    return starting;
  }

  private gatewayOptions(): GatewayOptions {
    const { origin, pageFolder, pagePolicy } = this.options;
    return {
      origin,
      isPage: (path) => path === "/" || this.small.has(path),
      whenWindowsAreReady: () => Promise.allSettled(this.preparing),
      acceptSocket: (token) => this.sockets.claim(token),
      answer: async (path, request, response) => {
        const small = this.small.get(path);
        if (small) {
          const headers = {
            "Content-Type": "text/html; charset=utf-8",
            "Content-Security-Policy": small.policy,
          };
          return void response.writeHead(200, headers).end(small.html);
        }
        if (await this.assets.serve(path, request, response)) return;
        if (path === "/") {
          const start = join(pageFolder, "index.html");
          if (await serveFile(start, request, response, { "Content-Security-Policy": pagePolicy })) return;
          this.options.onPageMissing();
        }
        const file = path === "/favicon.ico" ? this.icon : fileInside(pageFolder, path);
        if (file && (await serveFile(file, request, response))) return;
        response.writeHead(404).end();
      },
    };
  }
}

function isDark(colour = "#ffffff"): boolean {
  const { r, g, b } = parseColour(colour);
  return r + g + b < 384;
}

/** Brings sockets and those who wait for them together, whichever comes first. */
class TokenDesk {
  private readonly takers = new Map<string, (socket: WebSocket) => void>();
  private readonly arrivals = new Map<string, (take: (socket: WebSocket) => void) => void>();

  expect(token: string, take: (socket: WebSocket) => void): void {
    const arrival = this.arrivals.get(token);
    if (arrival) arrival(take);
    else this.takers.set(token, take);
  }

  async claim(token: string): Promise<((socket: WebSocket) => void) | undefined> {
    const taker = this.takers.get(token);
    this.takers.delete(token);
    if (taker) return taker;
    return new Promise((resolve) => {
      const finish = (take?: (socket: WebSocket) => void) => {
        clearTimeout(timer);
        this.arrivals.delete(token);
        resolve(take);
      };
      const timer = setTimeout(finish, SOCKET_PATIENCE_MS);
      this.arrivals.set(token, finish);
    });
  }
}
