import type { Audible, Cancellable } from "./events.ts";

/** Why the process behind a page is gone. */
export type PageGoneReason = "clean-exit" | "crashed" | "killed" | "out-of-memory" | "abnormal-exit";

export type ConsoleLevel = "debug" | "info" | "warning" | "error";

export interface WindowEvents {
  /**
   * The person or the application asks to close the window. Prevented, it stays. `close()` asks this
   * too, but no page is ever asked, so an allowed close always happens.
   */
  close: Cancellable;
  closed: Record<string, never>;
  /** The browser for this window has been launched. It takes a while to come up, in which the core is free. */
  "browser-launched": Record<string, never>;
  focus: Record<string, never>;
  "page-gone": { readonly reason: PageGoneReason };
  /**
   * The page has done nothing for a while. Its window cannot be closed by its button either, for the browser asks the
   * page first. Comes again as long as that lasts.
   */
  "page-stuck": { readonly untilItAnswers: AbortSignal };
  /** Code -3 means that another navigation took the place of this one. */
  "load-failed": { readonly code: number; readonly description: string; readonly mainFrame: boolean };
  /** A page begins to load in the window; nothing of it has run yet. */
  "load-begun": { readonly address: string };
  /** The page has loaded with all it asked for at first. */
  loaded: Record<string, never>;
  /** The page asked for a window of its own. It never gets one. */
  "new-window-refused": { readonly address: string };
  /** The page tried to leave for another address. It never does. */
  "navigation-refused": { readonly address: string };
  console: { readonly level: ConsoleLevel; readonly text: string };
  /** The page learns where files lie that the person dropped on it or chose in one of its fields. */
  "files-given": { readonly paths: readonly string[] };
  /** The person asked for a menu where the page has none. `showMenu` shows one; there is no other. */
  "context-menu": ContextMenuRequest;
}

export interface ContextMenuRequest {
  readonly editable: boolean;
  readonly selection: string;
  /** The word under the pointer in an editable place, right or wrong; else empty. */
  readonly word: string;
}

export interface MainWindowOptions {
  readonly width: number;
  readonly height: number;
  /** What is painted before the page paints itself, as "#rrggbb". */
  readonly backgroundColour?: string;
  readonly iconPath?: string;
}

/** A window of the application, with its one page. Operations on a destroyed window do nothing. */
export interface AppWindow extends Audible<WindowEvents> {
  readonly id: number;
  isDestroyed(): boolean;
  isMinimised(): boolean;
  restore(): void;
  focus(): void;
  reload(): void;
  /** Asks through the `close` event, then closes. */
  close(): void;
  /** Closes without asking anybody. */
  destroy(): void;
  /** Pushes to the page. One that is still loading gets it as soon as it is there; nobody listening there loses it. */
  send(channel: string, payload?: unknown): void;
  /** Shows a menu where the person last asked for one. Answers the row's index, or null for none. */
  showMenu(rows: readonly MenuRow[]): Promise<number | null>;
  /** Does to the selection what the key for it would do. */
  edit(command: EditCommand): void;
  /** Puts text in the place of the word that the last menu was asked for. */
  replaceWord(text: string): void;
}

export type MenuRow = "separator" | { readonly label: string; readonly disabled?: boolean };

export type EditCommand = "cut" | "copy" | "paste" | "selectAll";

export interface PdfOptions {
  readonly printBackground?: boolean;
  /** Follow the size that the page's own style sheet names. */
  readonly preferPageSize?: boolean;
  /** In inches. */
  readonly paperWidth?: number;
  readonly paperHeight?: number;
  /** Ends the printing, which then rejects. */
  readonly stop?: AbortSignal | undefined;
}

/**
 * A page that nobody sees, for work that only a browser can do. It has no bridge, reaches no network
 * and never keeps the application alive.
 */
export interface HiddenPage {
  /**
   * Runs a function of the page and answers its value, awaited. Values cross as JSON. An error of the
   * page arrives with its message.
   */
  call(functionName: string, args: readonly unknown[]): Promise<unknown>;
  isDestroyed(): boolean;
  onClosed(listener: () => void): () => void;
  close(): void;
}

export interface Windows {
  /** Opens a main window with the application's page. The window is usable at once; its page follows. */
  create(options: MainWindowOptions): AppWindow;
  /** The main windows that are open, in the order of their creation. */
  all(): readonly AppWindow[];
  /** Loads a page given as HTML text and resolves when it has loaded. */
  createHiddenPage(options: { readonly html: string }): Promise<HiddenPage>;
  /** A page given as HTML text, as a PDF file. */
  printToPdf(html: string, options?: PdfOptions): Promise<Uint8Array>;
}
