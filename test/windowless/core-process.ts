/** The real core on a desktop without a browser. Its one window is the test that started this process. */
import { rm } from "node:fs/promises";
import { join } from "node:path";

import { messageOf } from "../../common/unknown-values.ts";
import { INTERNAL_APP_NAME } from "../../core/base/data-folder.ts";
import { createCore } from "../../core/start/create-core.ts";
import { DesktopApplication } from "../../runtime/application.ts";
import { AssetSchemes } from "../../runtime/assets.ts";
import type { DesktopOptions } from "../../runtime/desktop-types.ts";
import { EventHub } from "../../runtime/events.ts";
import type { AppWindow, Desktop, RequestHandler, SendListener, WindowEvents } from "../../runtime/index.ts";
import { BrowserSpelling } from "../../runtime/system/browser-spelling.ts";
import { createSystemServices } from "../../runtime/system/system-services.ts";
import type { DesktopCall, FromCore, ToCore } from "./protocol.ts";

/**
 * `process.send` exists only in a process that was forked with a message channel. Started by hand,
 * the core runs on and its messages go nowhere.
 */
const tell = (message: FromCore) => void process.send?.(message);
const push = (channel: string, payload?: unknown) => tell({ kind: "push", channel, payload });
/**
 * A queue, first in, first out, shared by the three dialogs. Each dialog takes one entry, so a
 * choice that is left over goes to the next dialog of whichever kind.
 */
const choices: (readonly string[])[] = [];
const handlers = new Map<string, RequestHandler>();
const listeners = new Set<{ channel: string; listener: SendListener }>();

/**
 * The report leaves before the answer resolves, so the test has the call on its list before it
 * hears of anything the core does with the answer.
 */
function called<Answer>(what: DesktopCall["what"], given: unknown, answer: Answer): Promise<Answer> {
  tell({ kind: "call", call: { what, with: given } });
  return Promise.resolve(answer);
}

const nothing = () => {};
const windowEvents = new EventHub<WindowEvents>();
/**
 * `Object.assign` returns the hub itself. What the core subscribes to on `window` therefore hears
 * what is emitted on `windowEvents` further down.
 */
const window = Object.assign(windowEvents, {
  id: 1,
  isDestroyed: () => false,
  isMinimised: () => false,
  focus: nothing,
  close: nothing,
  send: push,
}) as unknown as AppWindow;
const sender = { window, isTopFrame: true, address: "http://tavro.localhost/" };
const windows: AppWindow[] = [];

const application = new DesktopApplication(
  {
    name: INTERNAL_APP_NAME,
    version: "0.0.0",
    installed: false,
    appFolder: process.cwd(),
    resourcesFolder: join(process.cwd(), "resources"),
  } as DesktopOptions,
  { start: async () => {}, stop: async () => {}, closeWindows: () => true, browserVersion: () => "" },
);

const desktop: Desktop = {
  application,
  assets: new AssetSchemes(),
  spelling: new BrowserSpelling(),
  windows: {
    // Whatever is asked for, the same window takes the first place, so a second call adds none.
    // Before the first call the list is empty.
    create: () => (windows[0] = window),
    all: () => windows,
    createHiddenPage: () => Promise.reject(new Error("This needs a browser: use a window test.")),
    printToPdf: () => Promise.reject(new Error("This needs a browser: use a window test.")),
  },
  messages: {
    handle(channel, handler) {
      // The map would let a second handler replace the first without a word.
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler.`);
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },
    listen(channel, listener) {
      // A new object for each call, so one function may listen twice, and each returned function
      // removes only its own registration.
      const heard = { channel, listener };
      listeners.add(heard);
      return () => void listeners.delete(heard);
    },
    sendToAll: push,
  },
  dialogs: {
    showMessage(options) {
      // With the buttons Save, Discard and Cancel and no `cancelIndex`, the fallback is 2. A
      // prepared "Discard" gives 1; an unknown text or an empty queue gives -1 from `indexOf`, and
      // so 2.
      const { buttons = [], cancelIndex = buttons.length - 1 } = options;
      const pressed = buttons.indexOf(choices.shift()?.[0] ?? "");
      return called("showMessage", options, pressed < 0 ? cancelIndex : pressed);
    },
    showOpen: (options) => called("showOpen", options, choices.shift() ?? []),
    showSave: (options) => called("showSave", options, choices.shift()?.[0] ?? null),
  },
  system: {
    ...createSystemServices({ name: INTERNAL_APP_NAME }),
    // From here on the members stand after the spread, and so win over a service of the same name.
    openAddress: (address) => called("openAddress", address, true),
    openFile: (path) => called("openFile", path, ""),
    showInFolder: (path) => void called("showInFolder", path, null),
    // This deletes for good. The promise of `rm` is itself the answer, so the core waits for the
    // deletion, and a path that does not exist rejects.
    moveToTrash: (path) => called("moveToTrash", path, rm(path, { recursive: true })).then(nothing),
    registerProtocol: async () => true,
  },
};

/**
 * A missing handler, one that throws and one that rejects all end in an `error` message with the
 * same id, by which the test finds the waiting promise.
 */
async function answer(id: number, channel: string, args: readonly unknown[]): Promise<void> {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers the channel "${channel}".`);
    tell({ kind: "answer", id, value: await handler(sender, ...args) });
  } catch (error) {
    tell({ kind: "error", id, message: messageOf(error) });
  }
}

process.on("message", (message: ToCore) => {
  switch (message.kind) {
    case "request":
      return void answer(message.id, message.channel, message.args);
    case "send":
      for (const { channel, listener } of listeners)
        if (channel === message.channel) listener(sender, ...message.args);
      return;
    case "choose":
      return void choices.push(message.choice);
    case "drop":
      return windowEvents.emit("files-given", { paths: [message.path] });
    case "link":
      // A link comes as a second start of the program would bring it, with the address as the only
      // argument.
      return application.emit("second-instance", { argv: [message.url], workingFolder: process.cwd() });
  }
});
// The channel closes when the test's process ends, however that happens. Without this the core
// could outlive it.
process.on("disconnect", () => process.exit());

const core = createCore(desktop);
// The real core goes on too. Without this it would end, and the page wait for ever.
process.on("uncaughtException", (error) => tell({ kind: "failure", stack: String(error?.stack ?? error) }));
// The test gets its bridge only after this message. The channels are those registered by now, and
// one with several listeners is named several times.
void core.start().then(() =>
  tell({
    kind: "ready",
    facts: core.pageFacts,
    channels: [...handlers.keys(), ...[...listeners].map(({ channel }) => channel)],
  }),
);
