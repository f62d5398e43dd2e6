/*
 * Keeps the application's windows and its unseen pages, and carries news of browser targets to the
 * one concerned. `create` hands back a window at once, while `show` opens and prepares the
 * browser's side and attaches it later. That news names only a target id, by which windows and
 * hidden pages are looked up. When the last window is forgotten, the hidden pages are closed too,
 * and then the surroundings are told.
 */
import type { HiddenPage, MainWindowOptions, PdfOptions, Windows } from "./window-types.ts";
import { createHiddenPage } from "./hidden-page.ts";
import type { MessageCentre } from "./messages.ts";
import type { PageHost } from "./page-host.ts";
import { preparePage } from "./page-session.ts";
import { PageWindow } from "./page-window.ts";
import { placeInMiddle, windowOf } from "./window-place.ts";

export interface WindowSurroundings {
  readonly origin: string;
  readonly host: PageHost;
  readonly messages: MessageCentre;
  readonly assetSchemes: readonly string[];
  /** The scripts that every main window's page begins with. */
  readonly pageScript: () => string;
  readonly menuColours: () => Readonly<Record<string, string>>;
  readonly onLastWindowClosed: () => void;
  /** No window can be shown at all. */
  readonly onCannotOpen: (error: unknown) => void;
}

export class MainWindows implements Windows {
  private readonly surroundings: WindowSurroundings;
  private readonly open: PageWindow[] = [];
  private readonly hidden = new Map<string, { markGone(): void }>();
  private nextId = 1;

  constructor(surroundings: WindowSurroundings) {
    this.surroundings = surroundings;
  }

  all(): readonly PageWindow[] {
    // A copy, since windows can leave `open` while `closeAll` and `browserEnded` walk the list.
    // With A, B and C in the live array, removing A would move B to index 0, and the loop would go
    // on with C.
    return [...this.open];
  }

  create(options: MainWindowOptions): PageWindow {
    const { host, messages, origin } = this.surroundings;
    const window = new PageWindow(this.nextId++, {
      address: `${origin}/`,
      messages,
      expectSocket: (token, take) => host.expectSocket(token, take),
      closeTarget: (id) => host.closeTarget(id),
      reopen: () => open(),
      menuColours: this.surroundings.menuColours,
    });
    this.open.push(window);
    window.on("closed", () => this.forget(window));
    // These are set on the host and not on the window, so they must stand before `open` runs, and
    // the next `create` overwrites them. Without an icon path the previous icon stays; without a
    // colour the previous one is cleared.
    host.setWindowSize("/", { width: options.width, height: options.height });
    host.icon = options.iconPath ?? host.icon;
    host.backgroundColour = options.backgroundColour;
    const open = () =>
      void this.show(window, options).catch((error: unknown) => {
        // A window that was closed while it was opening may fail here as well, and that is not
        // worth reporting.
        if (!window.isDestroyed()) this.surroundings.onCannotOpen(error);
      });
    open();
    return window;
  }

  async createHiddenPage({ html }: { readonly html: string }): Promise<HiddenPage> {
    const { host } = this.surroundings;
    const target = await host.openHiddenPage();
    const { page, markGone } = await createHiddenPage(target, html, () => host.closeTarget(target.id));
    this.hidden.set(target.id, { markGone });
    page.onClosed(() => this.hidden.delete(target.id));
    return page;
  }

  printToPdf(html: string, options: PdfOptions = {}): Promise<Uint8Array> {
    return this.surroundings.host.printToPdf(html, options);
  }

  /** Every window is asked; false when one stays. */
  closeAll(): boolean {
    // `every` stops at the first window that stays: if B of A, B and C refuses, A is closed
    // already, C is not asked, and the answer is false. Without windows it is true.
    return this.all().every((window) => {
      window.close();
      return window.isDestroyed();
    });
  }

  targetGone(targetId: string): void {
    this.open.find((window) => window.targetId === targetId)?.markGone();
    this.hidden.get(targetId)?.markGone();
  }

  targetCrashed(targetId: string, status: string): void {
    this.open.find((window) => window.targetId === targetId)?.markCrashed(status);
    this.hidden.get(targetId)?.markGone();
  }

  browserEnded({ hasCrashed }: { readonly hasCrashed: boolean }): void {
    for (const page of this.hidden.values()) page.markGone();
    // One that is only just opening comes in the next browser.
    for (const window of this.all().filter(({ targetId }) => targetId !== undefined)) {
      if (hasCrashed) window.markLost();
      else window.markGone();
    }
  }

  pageMissing(): void {
    const event = { code: -6, description: "ERR_FILE_NOT_FOUND", mainFrame: true };
    for (const window of this.all()) window.emit("load-failed", event);
  }

  private async show(window: PageWindow, options: MainWindowOptions): Promise<void> {
    const { host, origin, assetSchemes, pageScript } = this.surroundings;
    await host.openWindow("/", async (opened) => {
      const preparation = {
        frameId: opened.id,
        script: pageScript(),
        backgroundColour: options.backgroundColour,
        assetSchemes,
        origin,
      };
      const [{ bounds }] = await Promise.all([
        windowOf(opened.session),
        preparePage(opened.session, preparation, window.pageListeners),
      ]);
      // At the very first start nobody knew yet how large the screen is.
      if (bounds.left < 20 && bounds.top < 40) placeInMiddle(opened.session, {}).catch(() => undefined);
      // Comes last, so that the window gets its page only once the scripts and listeners are in
      // place. The centring is not waited for.
      window.attach(opened);
    });
  }

  private forget(window: PageWindow): void {
    // Relies on `closed` coming once for each window: for one already removed, `indexOf` gives -1,
    // and `splice` would take out the last window instead.
    this.open.splice(this.open.indexOf(window), 1);
    if (this.open.length > 0) return;
    // Pages that work unseen serve the windows and end with them.
    for (const id of this.hidden.keys()) this.surroundings.host.closeTarget(id);
    this.surroundings.onLastWindowClosed();
  }
}
