import type { Dialogs, FilePickers, MessageBoxOptions } from "./dialog-types.ts";
import type { DevToolsSession } from "./devtools.ts";
import {
  buttonsOf,
  cancelIndexOf,
  MESSAGE_BOX_POLICY,
  MESSAGE_BOX_SIZE,
  messageBoxPage,
  messageBoxScript,
} from "./message-box.ts";
import type { BoxColours } from "./message-box.ts";
import type { PageHost } from "./page-host.ts";
import { pipeName } from "./page-session.ts";
import type { PageWindow } from "./page-window.ts";
import { placeInMiddle } from "./window-place.ts";
import type { AppWindow } from "./window-types.ts";

export interface DialogSurroundings {
  readonly host: PageHost;
  readonly filePickers: FilePickers;
  readonly boxColours: (() => BoxColours) | undefined;
}

export class DesktopDialogs implements Dialogs {
  private readonly surroundings: DialogSurroundings;
  /** Boxes by the page that shows them; called when that page is gone. */
  private readonly boxes = new Map<string, () => void>();
  private nextBox = 1;

  constructor(surroundings: DialogSurroundings) {
    this.surroundings = surroundings;
    surroundings.host.setWindowSize("/.runtime/message-box", MESSAGE_BOX_SIZE);
  }

  // The functions are handed on singly, so they carry their own "this".
  readonly showMessage = (options: MessageBoxOptions, attachedTo?: AppWindow): Promise<number> =>
    withInputHeld(attachedTo, () => this.ask(options, attachedTo as PageWindow | undefined));

  readonly showOpen: Dialogs["showOpen"] = (options, attachedTo) =>
    withInputHeld(attachedTo, () => this.surroundings.filePickers.showOpen(options));

  readonly showSave: Dialogs["showSave"] = (options, attachedTo) =>
    withInputHeld(attachedTo, () => this.surroundings.filePickers.showSave(options));

  targetGone(targetId: string): void {
    this.boxes.get(targetId)?.();
  }

  browserEnded(): void {
    for (const cancel of this.boxes.values()) cancel();
  }

  private async ask(options: MessageBoxOptions, owner: PageWindow | undefined): Promise<number> {
    const { host, boxColours } = this.surroundings;
    const name = `message-box?${this.nextBox++}`;
    const html = messageBoxPage(options, boxColours?.());
    const takeBack = host.addSmallPage(name, { html, policy: MESSAGE_BOX_POLICY });
    let answered: (index: number) => void = () => undefined;
    const answer = new Promise<number>((resolve) => (answered = resolve));
    const cancel = () => answered(cancelIndexOf(options));
    let id = "";
    const unwatch: (() => void)[] = [];
    try {
      await host.openWindow(`/.runtime/${name}`, async ({ session, ...target }) => {
        id = target.id;
        this.boxes.set(id, cancel);
        session.on<{ payload: string }>("Runtime.bindingCalled", ({ payload }) => {
          const index = Number(payload);
          if (index in buttonsOf(options)) answered(index);
          else cancel();
        });
        session.on(
          "Page.loadEventFired",
          () => void fit(session, owner?.targetSession).catch(() => undefined),
        );
        await Promise.all([
          session.send("Page.enable"),
          session.send("Runtime.enable"),
          session.send("Runtime.addBinding", { name: pipeName() }),
          session.send("Page.addScriptToEvaluateOnNewDocument", { source: messageBoxScript(pipeName()) }),
        ]);
        if (!owner) return;
        // Whoever turns to the window that waits is shown what it waits for.
        unwatch.push(
          owner.on("focus", () => void session.send("Page.bringToFront").catch(() => undefined)),
          owner.on("closed", cancel),
        );
      });
      return await answer;
    } finally {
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
  const release = window && !window.isDestroyed() ? (window as PageWindow).holdInput() : () => undefined;
  try {
    return await ask();
  } finally {
    release();
  }
}

/** Makes the box as high as its text. */
async function fit(box: DevToolsSession, around: DevToolsSession | undefined): Promise<void> {
  const expression = "document.querySelector('main').offsetHeight + outerHeight - innerHeight";
  const { result } = await box.send("Runtime.evaluate", { expression, returnByValue: true });
  await placeInMiddle(box, { around, height: Math.ceil((result as { value: number }).value) });
}
