/*
 * Puts questions to the person: messages with buttons, files to open, a place to save. A message
 * goes first to the page of the window it belongs to, and gets a small window when that page gives
 * no answer; questions about files go to the given pickers or, without them, to a chooser window.
 * Both kinds of small window run through `showBox`, which registers the page, opens it, hears its
 * script and settles one promise. Answers and cancellations settle that same promise, so the first
 * of them wins and the rest do nothing.
 */
import { basename, dirname, isAbsolute } from "node:path";

import { CHOOSER_POLICY, CHOOSER_SIZE, chooserPage, chooserScript } from "./chooser/chooser-page.ts";
import {
  type ChooserAction,
  type ChooserRequest,
  type ChooserStep,
  firstStep,
  nextStep,
} from "./chooser/choosing.ts";
import { type Dialogs, type FilePickers, type MessageBoxOptions } from "./dialog-types.ts";
import type { DevToolsSession } from "./devtools.ts";
import {
  boxStyle,
  buttonsOf,
  cancelIndexOf,
  MESSAGE_BOX_POLICY,
  MESSAGE_BOX_SIZE,
  messageBoxBody,
  messageBoxPage,
  messageBoxScript,
} from "./message-box.ts";
import type { BoxColours } from "./message-box.ts";
import type { PageHost, SmallPage } from "./page-host.ts";
import { pipeName, setBackground } from "./page-session.ts";
import type { PageWindow } from "./page-window.ts";
import { placeInMiddle } from "./window-place.ts";
import type { AppWindow } from "./window-types.ts";

export interface DialogSurroundings {
  readonly host: PageHost;
  readonly filePickers: FilePickers | undefined;
  /**
   * A function and not a value: it is called anew for each box, so a box takes the colours that
   * hold when it opens.
   */
  readonly boxColours: (() => BoxColours) | undefined;
}

/** A small window of our own that asks one thing. */
interface Box<Answer> extends SmallPage {
  readonly name: "message-box" | "chooser";
  readonly script: string;
  /** What closing it answers. */
  readonly cancelled: Answer;
  readonly stop?: AbortSignal | undefined;
  /**
   * Runs at the load event of the box. A failure here is swallowed, and the box stays open and can
   * still be answered.
   */
  onLoaded(session: DevToolsSession): Promise<unknown>;
  /** Hears what the script tells. Undefined while the box is to stay. */
  hear(told: string, session: DevToolsSession): Promise<Answer | undefined>;
}

export class DesktopDialogs implements Dialogs {
  private readonly surroundings: DialogSurroundings;
  /** Boxes by the page that shows them; called when that page is gone. */
  private readonly boxes = new Map<string, () => void>();
  /**
   * Shared by both kinds of box and never reused, so two boxes that are open together have
   * different names, such as "message-box?1" and "chooser?2".
   */
  private nextBox = 1;

  constructor(surroundings: DialogSurroundings) {
    this.surroundings = surroundings;
    // Sizes are set once for the bare paths; the number that `showBox` adds comes after the "?".
    surroundings.host.setWindowSize("/.runtime/message-box", MESSAGE_BOX_SIZE);
    surroundings.host.setWindowSize("/.runtime/chooser", CHOOSER_SIZE);
  }

  // The functions are handed on singly, so they carry their own "this".
  readonly showMessage = async (options: MessageBoxOptions, attachedTo?: AppWindow): Promise<number> => {
    const owner = attachedTo as PageWindow | undefined;
    const html = messageBoxBody(options);
    const style = boxStyle(this.surroundings.boxColours?.());
    const answered = await owner?.ask({ html, style, cancelIndex: cancelIndexOf(options) });
    // `??` lets 0 pass, since that is the first button and a full answer. Without an owner,
    // `answered` is undefined and the box opens at once. Input is held here for the separate
    // window alone.
    return answered ?? withInputHeld(owner, () => this.ask(options, owner));
  };

  readonly showOpen: Dialogs["showOpen"] = (options, attachedTo) =>
    withInputHeld(attachedTo, () => {
      const { filePickers } = this.surroundings;
      // With pickers the left side is a promise, so the chooser does not open after them even when
      // they resolve to an empty list.
      return filePickers?.showOpen(options) ?? this.choose(options, attachedTo as PageWindow | undefined);
    });

  readonly showSave: Dialogs["showSave"] = (options, attachedTo) =>
    withInputHeld(attachedTo, async () => {
      const { filePickers } = this.surroundings;
      if (filePickers) return filePickers.showSave(options);
      const { proposedPath = "" } = options;
      // "/home/a/notes.txt" gives the name "notes.txt" and the folder "/home/a". A bare
      // "notes.txt" gives the name alone, because its `dirname` would be ".", which says nothing
      // about where to start.
      const place = {
        name: basename(proposedPath),
        ...(isAbsolute(proposedPath) && { startIn: dirname(proposedPath) }),
      };
      const request = { ...options, ...place, choose: "new-file" } as const;
      // A chooser that was cancelled answers an empty list, and the default turns that into null.
      const [path = null] = await this.choose(request, attachedTo as PageWindow | undefined);
      return path;
    });

  /**
   * An id that belongs to no box is ignored, so this may be told of any target that goes.
   */
  targetGone(targetId: string): void {
    this.boxes.get(targetId)?.();
  }

  browserEnded(): void {
    // Cancelling only settles promises. The entries leave the map later, in the `finally` of
    // `showBox`, so the map does not change under this loop.
    for (const cancel of this.boxes.values()) cancel();
  }

  private ask(options: MessageBoxOptions, owner: PageWindow | undefined): Promise<number> {
    const cancelled = cancelIndexOf(options);
    return this.showBox(owner, {
      name: "message-box",
      html: messageBoxPage(options, this.surroundings.boxColours?.()),
      policy: MESSAGE_BOX_POLICY,
      script: messageBoxScript(pipeName()),
      cancelled,
      stop: options.stop,
      onLoaded: (session) => fit(session, owner?.targetSession),
      // `in` asks whether the index exists. With two buttons "1" answers 1, while "2", or a text
      // that is no number, counts as cancelling.
      hear: async (told) => (Number(told) in buttonsOf(options) ? Number(told) : cancelled),
    });
  }

  private choose(request: ChooserRequest, owner: PageWindow | undefined): Promise<readonly string[]> {
    // The step goes into the expression as JSON, so quotes and line breaks in file names stay data
    // and do not end the call early.
    const show = (session: DevToolsSession, step: ChooserStep) =>
      session.send("Runtime.evaluate", { expression: `showStep(${JSON.stringify(step)})` });
    return this.showBox<readonly string[]>(owner, {
      name: "chooser",
      html: chooserPage(request, this.surroundings.boxColours?.()),
      policy: CHOOSER_POLICY,
      script: chooserScript(pipeName()),
      cancelled: [],
      async onLoaded(session) {
        await show(session, await firstStep(request));
        await placeInMiddle(session, { around: owner?.targetSession });
      },
      async hear(told, session) {
        if (told === "cancel") return [];
        // A text that is no JSON throws here; `hear` then rejects, and `showBox` answers as if the
        // box had been cancelled.
        const step = await nextStep(request, JSON.parse(told) as ChooserAction);
        if (step.kind === "chosen") return step.paths;
        await show(session, step);
        return undefined;
      },
    });
  }

  private async showBox<Answer>(owner: PageWindow | undefined, box: Box<Answer>): Promise<Answer> {
    const { host } = this.surroundings;
    const name = `${box.name}?${this.nextBox++}`;
    const takeBack = host.addSmallPage(name, box);
    // The promise runs its function at once, so this placeholder is replaced before `cancel` can
    // be called.
    let answered: (answer: Answer) => void = () => undefined;
    const answer = new Promise<Answer>((resolve) => (answered = resolve));
    const cancel = () => answered(box.cancelled);
    box.stop?.addEventListener("abort", cancel);
    let id = "";
    const unwatch: (() => void)[] = [];
    try {
      await host.openWindow(
        `/.runtime/${name}`,
        async ({ session, ...target }) => {
          id = target.id;
          // From here on `targetGone` and `browserEnded` can reach the box, even while it is still
          // being set up.
          this.boxes.set(id, cancel);
          session.on<{ payload: string }>("Runtime.bindingCalled", ({ payload }) => {
            box.hear(payload, session).then((heard) => heard !== undefined && answered(heard), cancel);
          });
          session.on("Page.loadEventFired", () => void box.onLoaded(session).catch(() => undefined));
          // The listeners above are attached before these domains are enabled, so no event falls
          // between. The script acts on documents made after it is added, not on one that is
          // already there.
          await Promise.all([
            session.send("Page.enable"),
            session.send("Runtime.enable"),
            setBackground(session, this.surroundings.boxColours?.().background),
            session.send("Runtime.addBinding", { name: pipeName() }),
            session.send("Page.addScriptToEvaluateOnNewDocument", { source: box.script }),
          ]);
          if (!owner) return;
          // Whoever turns to the window that waits is shown what it waits for.
          unwatch.push(
            owner.on("focus", () => void session.send("Page.bringToFront").catch(() => undefined)),
            owner.on("closed", cancel),
          );
        },
        owner,
      );
      // The `await` matters: with a bare `return` the `finally` would run at once and close the
      // box before anybody had answered, and the `catch` would not see a failure.
      return await answer;
    } catch (error) {
      // The window that was asked about closed meanwhile, with its browser.
      if (owner?.isDestroyed()) return box.cancelled;
      throw error;
    } finally {
      // Runs after an answer, a cancellation and a failure alike, so neither the served page nor
      // the listeners on the owner outlive the box.
      for (const undo of unwatch) undo();
      takeBack();
      this.boxes.delete(id);
      host.closeTarget(id);
    }
  }
}

async function withInputHeld<Answer>(
  window: AppWindow | undefined,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  // A window that is already destroyed has no input to hold; the question is asked all the same.
  // The release stands in a `finally`, so a failed question does not leave the window locked.
  const release = window && !window.isDestroyed() ? (window as PageWindow).holdInput() : () => undefined;
  try {
    return await ask();
  } finally {
    release();
  }
}

/** Makes the box as high as its text. */
async function fit(box: DevToolsSession, around: DevToolsSession | undefined): Promise<void> {
  // The height of the text plus what the window adds around its page. With a `main` of 180, an
  // outer height of 400 and an inner one of 372, the box becomes 180 + 28 = 208 high.
  const expression = "document.querySelector('main').offsetHeight + outerHeight - innerHeight";
  const { result } = await box.send("Runtime.evaluate", { expression, returnByValue: true });
  await placeInMiddle(box, { around, height: Math.ceil((result as { value: number }).value) });
}
