/** The browser process: its start, its windows as a whole, its end. What happens in a page is elsewhere. */
import { spawn } from "node:child_process";
import type { ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";

import { freeProfile, prepareProfile } from "./browser-profile.ts";
import type { ProfileWishes, WindowSize } from "./browser-profile.ts";
import { DevTools } from "./devtools.ts";
import type { DevToolsSession, Json } from "./devtools.ts";
import { windowOf } from "./window-place.ts";

const START_ATTEMPTS = 3;
const PATIENCE_FOR_OLD_BROWSER_MS = 5_000;
const PATIENCE_FOR_END_MS = 2_000;
const WINDOW_PATIENCE_MS = 15_000;
const PAGE_PATIENCE_MS = 3_000;

/** Keep the browser from what a browser does by itself; none of it would get through the gateway. */
const QUIET_SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-service-autorun",
  // Without it the address of a link that is pointed at is laid over the window's corner. It also takes most of the
  // browser's commands away, its developer tools among them: `--remote-debugging-port` leads to those.
  "--force-app-mode",
  "--hide-crash-restore-bubble",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-sync",
  "--disable-breakpad",
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,GlobalMediaControls",
  // A page may teach its own names to the spelling checker; and a long text is checked as a whole, not only where
  // somebody has just typed, as it is for strange pages, which are not to find out what the person has taught it.
  "--enable-features=SpellCheckCustomDictionaryAPI,UnrestrictSpellingAndGrammarForTesting",
  "--metrics-recording-only",
  "--password-store=basic",
  "--use-mock-keychain",
  // The window may be covered or minimised while a table listens or a long import runs.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--autoplay-policy=no-user-gesture-required",
  // A page that opened a large world would otherwise keep 64 MB for short-lived objects. Half of that is as quick.
  "--js-flags=--max-semi-space-size=16",
];

export interface BrowserOptions {
  readonly executable: string;
  readonly profileFolder: string;
  readonly profile: ProfileWishes;
  readonly proxyPort: number;
  readonly windowClass: string;
  readonly language: string;
  readonly headless: boolean;
  readonly debuggingPort: number | undefined;
  /** Whether a new window is dark until its page is painted. */
  readonly startsDark?: boolean;
}

/** A page of the browser: a window's, or a hidden one. */
export interface Target {
  readonly id: string;
  readonly session: DevToolsSession;
  /** Lets the page run. Until then it may wait, so that what it needs can be made ready. */
  run(): Promise<unknown>;
}

export interface BrowserEvents {
  onLaunched?: () => void;
  onTargetGone(targetId: string): void;
  onTargetCrashed(targetId: string, status: string): void;
  onEnd(how: { readonly hasCrashed: boolean }): void;
}

interface Attached {
  readonly target: Target;
  readonly sessionId: string;
  readonly address: string;
}

export class Browser {
  readonly devTools: DevTools;
  version = "";
  private readonly child: ChildProcess;
  private readonly options: BrowserOptions;
  private readonly ended: Promise<{ readonly hasCrashed: boolean }>;
  private hasEnded = false;
  private readonly attached = new Map<string, Attached>();
  private readonly expected: Expected[] = [];
  private readonly taken = new Set<string>();
  /** Those that the person sees. Undefined before the first one. */
  private windows: Set<string> | undefined;
  /** Targets on their way by id: until the browser names them, a new page may be one of them. */
  private inCreation = 0;

  private constructor(child: ChildProcess, options: BrowserOptions, events: BrowserEvents) {
    this.child = child;
    this.options = options;
    this.devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.ended = new Promise((resolve) => {
      child.once("exit", (code) => {
        this.hasEnded = true;
        this.devTools.close();
        // Closed, or ended with the person's session, it says zero.
        resolve({ hasCrashed: code !== 0 });
      });
    });
    void this.ended.then((how) => events.onEnd(how));
    this.devTools.on<{ targetId: string }>("Target.targetDestroyed", ({ targetId }) => {
      const gone = this.attached.get(targetId);
      if (gone !== undefined) this.devTools.forget(gone.sessionId);
      this.attached.delete(targetId);
      this.windows?.delete(targetId);
      events.onTargetGone(targetId);
    });
    this.devTools.on<{ targetId: string; status: string }>("Target.targetCrashed", ({ targetId, status }) =>
      events.onTargetCrashed(targetId, status),
    );
    this.devTools.on<AttachedEvent>("Target.attachedToTarget", (event) => this.attach(event));
  }

  /** Starts the browser with one window, or with none when there is no address; `opened` is its page. */
  static async start(
    options: BrowserOptions,
    address: string | undefined,
    events: BrowserEvents,
  ): Promise<{ browser: Browser; opened: Target | undefined }> {
    await prepareProfile(options.profileFolder, options.profile);
    for (let attempt = 1; ; attempt++) {
      await freeProfile(options.profileFolder, PATIENCE_FOR_OLD_BROWSER_MS);
      const child = spawn(options.executable, switchesFor(options, address), {
        stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
        // On Linux an empty window has the colour of the desktop's theme.
        env: { ...process.env, ...(options.startsDark && { GTK_THEME: "Adwaita:dark" }) },
      });
      if (attempt === 1) events.onLaunched?.();
      const failure = new Promise<Error>((resolve) => {
        child.once("error", resolve);
        child.once("exit", (code) => resolve(new Error(`The browser ended at once (${code ?? "killed"}).`)));
      });
      let started = false;
      const browser = new Browser(child, options, {
        onTargetGone: events.onTargetGone,
        onTargetCrashed: events.onTargetCrashed,
        onEnd: (how) => started && events.onEnd(how),
      });
      const opened = await Promise.race([browser.open(address), failure]);
      if (!(opened instanceof Error)) {
        started = true;
        return { browser, opened };
      }
      // An old browser on this folder takes over the window and then ends; the next attempt finds it gone.
      if (attempt === START_ATTEMPTS || child.pid === undefined) throw opened;
    }
  }

  /** Opens one more window with nothing but the page in it. */
  async openWindow(address: string): Promise<Target> {
    if (this.options.headless) return this.createTarget({ url: address, newWindow: true });
    // With its last window the browser ends by itself, and would take along one that comes just now.
    if (this.windows?.size === 0) await Promise.race([this.failWhenEnded(), wait(PATIENCE_FOR_END_MS)]);
    const found = this.expect({ url: address });
    // Only a command line can ask for such a window. This process hands its own to the running browser.
    const switches = [
      `--app=${address}`,
      `--user-data-dir=${this.options.profileFolder}`,
      // Where that one ends just now, this process takes its place, and shows what it cannot reach. It ends with its pipes.
      "--remote-debugging-pipe",
      ...sandboxSwitches(),
    ];
    const messenger = spawn(this.options.executable, switches, {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    });
    let timer: NodeJS.Timeout | undefined;
    const failure = new Promise<never>((_resolve, reject) => {
      // The browser's program may be gone, or another, since it was started.
      messenger.once("error", reject);
      messenger.once("exit", () => {
        timer = setTimeout(() => reject(new Error("The browser opened no window.")), WINDOW_PATIENCE_MS);
      });
    });
    try {
      return await Promise.race([found, failure, this.failWhenEnded()]);
    } catch (error) {
      this.expectNoMore({ url: address });
      throw error;
    } finally {
      clearTimeout(timer);
      for (const pipe of messenger.stdio) pipe?.destroy();
    }
  }

  /**
   * Opens a small window in front of the page that it belongs to, in its middle. The browser keeps it on the screen.
   * Rejects when that page does not answer.
   */
  async openInFrontOf(owner: Target, address: string, { width, height }: WindowSize): Promise<Target> {
    const { bounds } = await windowOf(owner.session);
    const left = Math.round(bounds.left + (bounds.width - width) / 2);
    const top = Math.round(bounds.top + (bounds.height - height) / 2);
    const facts = { url: "", openerId: owner.id };
    const found = this.expect(facts);
    const features = `popup,noopener,left=${left},top=${top},width=${width},height=${height}`;
    try {
      const { executionContextId } = await inTime(
        // The page's own scripts have lost the function that opens windows.
        owner.session.send("Page.createIsolatedWorld", { frameId: owner.id, worldName: "windows" }),
      );
      const expression = `open("about:blank", "", "${features}")`;
      const where = { contextId: executionContextId, userGesture: true };
      const opened = owner.session.send("Runtime.evaluate", { expression, ...where });
      opened.catch(() => undefined);
      const target = await inTime(found);
      const run = async () => {
        await target.run();
        // Whoever waits for an answer hears of its end by itself.
        return target.session.send("Page.navigate", { url: address }).catch(() => undefined);
      };
      return { ...target, run };
    } catch (error) {
      this.expectNoMore(facts);
      throw error;
    }
  }

  /** A page that is never shown and shares neither cookies nor network with the windows. */
  async createHiddenTarget(): Promise<Target> {
    const { browserContextId } = await this.devTools.send("Target.createBrowserContext", {
      disposeOnDetach: true,
      // Nothing listens there.
      proxyServer: "127.0.0.1:1",
      proxyBypassList: "<-loopback>",
    });
    return this.createTarget({ url: "about:blank", hidden: !this.options.headless, browserContextId });
  }

  /**
   * The browser's own settings. Their page ends the whole browser where it has no window, so it gets one beyond the
   * corner of the screen, which is then minimised. Whoever asks closes it soon.
   */
  async openSettings(): Promise<Target> {
    const target = await this.createTarget({
      url: "chrome://settings/languages",
      newWindow: true,
      // One that is minimised from the start is painted over everything for a moment.
      focus: false,
      left: 10_000,
      top: 10_000,
      width: 1,
      height: 1,
    });
    await target.run();
    const { windowId } = await this.devTools.send("Browser.getWindowForTarget", { targetId: target.id });
    await this.devTools.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
    return target;
  }

  /** The pages that the person sees. */
  shownPages(): Target[] {
    return [...(this.windows ?? [])].flatMap((id) => this.attached.get(id)?.target ?? []);
  }

  closeTarget(targetId: string): void {
    this.windows?.delete(targetId);
    // It may be closed already, or the whole browser with it.
    this.devTools.send("Target.closeTarget", { targetId }).catch(() => undefined);
  }

  async close(): Promise<void> {
    if (this.hasEnded) return;
    this.devTools.send("Browser.close").catch(() => undefined);
    const timer = setTimeout(() => this.child.kill("SIGKILL"), PATIENCE_FOR_END_MS);
    await this.ended;
    clearTimeout(timer);
  }

  private async open(address: string | undefined): Promise<Target | undefined> {
    const found = address === undefined ? undefined : this.expect({ url: address });
    // Whoever waits for the window hears of an end from the process itself.
    const sent = Promise.all([
      this.devTools.send("Target.setDiscoverTargets", { discover: true }),
      this.devTools.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      this.devTools.send("Browser.getVersion").then(({ product }) => {
        // It comes as "Chrome/156.0.8078.159".
        this.version = String(product).split("/").at(-1) ?? "";
      }),
    ]);
    const ready = sent.then(() => found);
    ready.catch(() => undefined);
    // The process itself tells better why it ended than the closed pipe does.
    return Promise.race([ready, this.ended.then(() => new Promise<never>(() => undefined))]);
  }

  private expect(facts: Expected["facts"]): Promise<Target> {
    return new Promise((take) => void this.expected.push({ facts, take }));
  }

  private expectNoMore({ url, openerId }: Expected["facts"]): void {
    const place = this.expected.findIndex(({ facts }) => facts.url === url && facts.openerId === openerId);
    if (place >= 0) this.expected.splice(place, 1);
  }

  private async createTarget(params: Json): Promise<Target> {
    this.inCreation++;
    try {
      const { targetId } = (await this.devTools.send("Target.createTarget", params)) as { targetId: string };
      const attached = this.attached.get(targetId);
      if (!attached) throw new Error("The browser did not hand over the page it opened.");
      this.taken.add(targetId);
      return attached.target;
    } finally {
      this.inCreation--;
      this.closeStrangers();
    }
  }

  private attach({ sessionId, targetInfo, waitingForDebugger }: AttachedEvent): void {
    const session = this.devTools.session(sessionId);
    const run = async () =>
      waitingForDebugger ? session.send("Runtime.runIfWaitingForDebugger").catch(() => undefined) : undefined;
    const isPage = targetInfo.type === "page" || targetInfo.type === "other";
    if (!isPage || targetInfo.url.startsWith("devtools://")) return void run();

    const target = { id: targetInfo.targetId, session, run };
    this.attached.set(target.id, { target, sessionId, address: targetInfo.url });
    const { url, openerId } = targetInfo;
    const place = this.expected.findIndex(({ facts }) => facts.url === url && facts.openerId === openerId);
    if (place < 0) return this.closeStrangers();
    this.taken.add(target.id);
    (this.windows ??= new Set()).add(target.id);
    this.expected.splice(place, 1)[0]?.take(target);
  }

  /** A page that nobody of ours opened comes from a link or a dropped file that got past the page's guard. */
  private closeStrangers(): void {
    if (this.inCreation > 0) return;
    for (const id of this.attached.keys()) if (!this.taken.has(id)) this.closeTarget(id);
  }

  private async failWhenEnded(): Promise<never> {
    await this.ended;
    throw new Error("The browser has ended.");
  }
}

/** A window on its way, and what the browser will say of it. */
interface Expected {
  readonly facts: { readonly url: string; readonly openerId?: string };
  readonly take: (target: Target) => void;
}

interface AttachedEvent {
  readonly sessionId: string;
  readonly targetInfo: Expected["facts"] & { readonly targetId: string; readonly type: string };
  readonly waitingForDebugger: boolean;
}

async function inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const late = wait(PAGE_PATIENCE_MS, undefined, { ref: false }).then(() => {
    throw new Error("The page does not answer.");
  });
  return Promise.race([answer, late]);
}

function switchesFor(options: BrowserOptions, address: string | undefined): string[] {
  return [
    address === undefined ? "--no-startup-window" : `--app=${address}`,
    "--remote-debugging-pipe",
    ...(options.debuggingPort === undefined ? [] : [`--remote-debugging-port=${options.debuggingPort}`]),
    ...(options.headless ? ["--headless=new"] : []),
    ...(options.startsDark ? ["--force-dark-mode"] : []),
    `--proxy-server=127.0.0.1:${options.proxyPort}`,
    // Even what looks like this machine goes through the gateway.
    "--proxy-bypass-list=<-loopback>",
    `--user-data-dir=${options.profileFolder}`,
    `--class=${options.windowClass}`,
    `--lang=${options.language}`,
    ...QUIET_SWITCHES,
    ...sandboxSwitches(),
  ];
}

/** The browser refuses to build its sandbox for the system's administrator, as in a container. */
function sandboxSwitches(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}
