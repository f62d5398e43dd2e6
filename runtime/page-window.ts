/** One main window with its page. */
import type { WebSocket } from "ws";

import type { Target } from "./browser.ts";
import type { PageQuestion } from "../common/page-messages.ts";
import type { DevToolsSession } from "./devtools.ts";
import { cancellable, EventHub } from "./events.ts";
import type { MessageCentre, PageConnection, PageReport } from "./messages.ts";
import type { PageListeners, PageNote } from "./page-session.ts";
import type { AppWindow, EditCommand, MenuRow, PageGoneReason, WindowEvents } from "./window-types.ts";
import { windowOf } from "./window-place.ts";

export interface PageWindowSurroundings {
  readonly address: string;
  readonly messages: MessageCentre;
  /** The page will open a socket with this token, and it belongs to this window. */
  expectSocket(token: string, take: (socket: WebSocket) => void): void;
  closeTarget(targetId: string): void;
  /** Opens a window for this page once more. */
  reopen(): void;
  menuColours(): Readonly<Record<string, string>>;
}

/** A page that unloads says at the same moment, but by another way, that its own scripts hold it. */
const NOTE_DELAY_MS = 50;
/** A page that does not draw a question by then is too busy to hear the answer. */
const QUESTION_PATIENCE_MS = 3_000;
/** A page that is asked for a sign of life is stuck when it has missed so many turns. */
const LIFE_SIGN_MS = 5_000;
const MISSED_TURNS = 3;
/** A page that never comes must not fill the memory. */
const MOST_EARLY_PUSHES = 100;

export class PageWindow extends EventHub<WindowEvents> implements AppWindow {
  readonly id: number;
  private readonly surroundings: PageWindowSurroundings;
  private target: Target | undefined;
  private connection: PageConnection | undefined;
  /** What was sent while the page was not there yet, or was loading anew. */
  private readonly earlyPushes: (readonly [channel: string, payload: unknown])[] = [];
  private destroyed = false;
  private isLost = false;
  private hidden = false;
  private pageHoldsUnload = false;
  /** The page stands still while the browser asks whether it may load anew. */
  private browserAsks = false;
  private isToClose = false;
  private inputHolds = 0;
  private chooseRow: (index: number | null) => void = () => undefined;
  private answerQuestion: (button?: number) => void = () => undefined;
  private questionShown: () => void = () => undefined;
  private readonly untilTarget: (() => void)[] = [];

  constructor(id: number, surroundings: PageWindowSurroundings) {
    super();
    this.id = id;
    this.surroundings = surroundings;
  }

  get targetId(): string | undefined {
    return this.target?.id;
  }

  /** The browser's page that shows it, while that can do something. */
  get ownTarget(): Target | undefined {
    return this.connection && this.target;
  }

  get targetSession(): DevToolsSession | undefined {
    return this.target?.session;
  }

  readonly pageListeners: PageListeners = {
    onNote: (note) => this.hearNote(note),
    onConsole: (level, text) => this.emit("console", { level, text }),
    onFiles: (_token, paths) => {
      this.emit("files-given", { paths: paths.filter((path) => path !== "") });
      this.connection?.post(["file-paths", paths]);
    },
    onLoaded: () => this.emit("loaded", {}),
    onUnloadHeld: (isLoadingAnew) => this.decideUnload(isLoadingAnew),
  };

  attach(target: Target): void {
    if (this.destroyed) return this.surroundings.closeTarget(target.id);
    this.target = target;
    for (const action of this.untilTarget.splice(0)) action();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isMinimised(): boolean {
    return this.hidden;
  }

  restore(): void {
    this.command(restoreWindow);
  }

  focus(): void {
    this.command((session) => session.send("Page.bringToFront"));
  }

  reload(): void {
    if (this.isLost) {
      this.isLost = false;
      return this.surroundings.reopen();
    }
    this.command((session) => session.send("Page.reload"));
  }

  close(): void {
    if (this.destroyed) return;
    const event = cancellable();
    this.emit("close", event);
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    if (this.target) this.surroundings.closeTarget(this.target.id);
    this.markGone();
  }

  send(channel: string, payload?: unknown): void {
    if (this.connection) return this.connection.post(["push", channel, payload]);
    if (this.earlyPushes.length === MOST_EARLY_PUSHES) this.earlyPushes.shift();
    this.earlyPushes.push([channel, payload]);
  }

  showMenu(rows: readonly MenuRow[]): Promise<number | null> {
    this.chooseRow(null);
    const { connection } = this;
    if (!connection) return Promise.resolve(null);
    return new Promise((resolve) => {
      this.chooseRow = resolve;
      connection.post(["menu", { rows, colours: this.surroundings.menuColours() }]);
    });
  }

  /** Has the page draw a question over itself, and answers the pressed button: undefined when the page draws nothing. */
  ask(question: PageQuestion): Promise<number | undefined> {
    const { connection } = this;
    if (!connection) return Promise.resolve(undefined);
    this.answerQuestion();
    // The person may be looking at another program.
    this.restore();
    this.focus();
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        connection.post(["question", null]);
        resolve(undefined);
      }, QUESTION_PATIENCE_MS);
      this.questionShown = () => clearTimeout(timer);
      this.answerQuestion = (button = question.cancelIndex) => {
        clearTimeout(timer);
        resolve(button);
      };
      connection.post(["question", question]);
    });
  }

  edit(command: EditCommand): void {
    const commands = [EDIT_COMMANDS[command]];
    this.command((session) => session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands }));
  }

  replaceWord(text: string): void {
    this.connection?.post(["replace-word", text]);
  }

  /** Keeps the person's input from the page until the answer is called; holds add up. */
  holdInput(): () => void {
    this.inputHolds++;
    this.connection?.post(["hold-input", true]);
    return () => {
      this.inputHolds--;
      if (this.inputHolds === 0) this.connection?.post(["hold-input", false]);
    };
  }

  /** The window's page is closed, by whomever. */
  markGone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.losePage();
    this.emit("closed", {});
  }

  markCrashed(status: string): void {
    this.losePage();
    this.emit("page-gone", { reason: reasonOf(status) });
  }

  /** The browser crashed, and took the window along. A reload opens another one. */
  markLost(): void {
    this.target = undefined;
    this.isLost = true;
    this.markCrashed("crashed");
  }

  private losePage(): void {
    this.connection?.close();
    this.connection = undefined;
    this.chooseRow(null);
    this.answerQuestion();
  }

  private command(act: (session: DevToolsSession) => Promise<unknown>): void {
    if (this.destroyed) return;
    if (!this.target) return void this.untilTarget.push(() => this.command(act));
    act(this.target.session).catch((error: unknown) => {
      if (!this.destroyed) console.warn("[runtime] the window did not do as it was told:", error);
    });
  }

  private hearNote(note: PageNote): void {
    if (note.kind === "page-holds-unload") {
      this.pageHoldsUnload = true;
      return;
    }
    // A new document runs. Nothing that it says has been heard yet, and the old one is not heard any more.
    this.losePage();
    this.pageHoldsUnload = false;
    this.browserAsks = false;
    this.isToClose = false;
    this.emit("load-begun", { address: this.surroundings.address });
    this.surroundings.expectSocket(note.token, (socket) => this.connect(socket));
  }

  private connect(socket: WebSocket): void {
    if (this.destroyed) return socket.close();
    const sender = { window: this, isTopFrame: true, address: this.surroundings.address };
    this.connection = this.surroundings.messages.connect(socket, sender, (report) => this.hearReport(report));
    for (const push of this.earlyPushes.splice(0)) this.send(...push);
    this.watchForLife(this.connection);
  }

  private watchForLife(connection: PageConnection): void {
    let silence: AbortController | undefined;
    let missed = 0;
    // Turns are counted, and not the time: a computer that wakes up has slept through much of that.
    const turns = setInterval(() => {
      if (this.connection !== connection) return clearInterval(turns);
      if (silence) {
        missed++;
        if (missed % MISSED_TURNS === 0 && !this.browserAsks)
          this.emit("page-stuck", { untilItAnswers: silence.signal });
        return;
      }
      const asked = new AbortController();
      [silence, missed] = [asked, 0];
      const hear = () => {
        silence = undefined;
        this.browserAsks = false;
        asked.abort();
      };
      this.targetSession?.send("Runtime.evaluate", { expression: "0" }).then(hear, hear);
    }, LIFE_SIGN_MS).unref();
  }

  private hearReport(report: PageReport): void {
    switch (report[0]) {
      case "new-window":
        return this.emit("new-window-refused", { address: report[1] });
      case "navigation":
        return this.emit("navigation-refused", { address: report[1] });
      case "context-menu":
        return this.emit("context-menu", report[1]);
      case "menu-chosen":
        return this.chooseRow(report[1]);
      case "question-shown":
        return this.questionShown();
      case "question-answered":
        return this.answerQuestion(report[1]);
      case "focus":
        return this.emit("focus", {});
      case "stayed":
        // What it held then may be saved by the next time.
        this.pageHoldsUnload = false;
        if (this.isToClose) this.close();
        this.isToClose = false;
        return;
      case "toggle-full-screen":
        return this.command(toggleFullScreen);
      case "visible":
        this.hidden = !report[1];
        return;
      default:
        report satisfies never;
    }
  }

  private async decideUnload(isLoadingAnew: boolean): Promise<"stay" | "leave" | "ask"> {
    if (!isLoadingAnew) {
      // The window stays for the moment; an allowed close then asks no page. A busy one has yet to read the last words that
      // were typed, and only then knows that they are unsaved.
      if (this.connection) this.isToClose = true;
      else queueMicrotask(() => this.close());
      return "stay";
    }
    await new Promise((done) => setTimeout(done, NOTE_DELAY_MS));
    const holds = this.pageHoldsUnload;
    this.pageHoldsUnload = false;
    this.browserAsks = holds;
    return holds ? "ask" : "leave";
  }
}

const EDIT_COMMANDS = { cut: "Cut", copy: "Copy", paste: "Paste", selectAll: "SelectAll" };

async function restoreWindow(session: DevToolsSession): Promise<void> {
  const { windowId, bounds } = await windowOf(session);
  // A maximised window that is not minimised needs no restoring.
  if (bounds.windowState !== "minimized") return;
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
}

async function toggleFullScreen(session: DevToolsSession): Promise<void> {
  const { windowId, bounds } = await windowOf(session);
  const windowState = bounds.windowState === "fullscreen" ? "normal" : "fullscreen";
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
}

function reasonOf(status: string): PageGoneReason {
  if (status === "oom") return "out-of-memory";
  if (status === "killed" || status === "crashed") return status;
  return "abnormal-exit";
}
