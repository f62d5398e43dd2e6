/**
 * The runtime's own part of a page. It runs before every other script, opens the socket to the core,
 * keeps the page in its window, and hands the port to the one function that publishes what the page
 * may use. Nothing here is reachable for scripts that come later, so the browser's functions are
 * taken now, before anybody could replace them.
 */
import { decodeMessage, encodeMessage } from "../../common/message-codec.ts";
import type { CoreToPage, PageToCore } from "../../common/page-messages.ts";
import type { PagePort } from "../../common/page-port.ts";
import { contextMenus } from "./context-menu.ts";
import { inputGate } from "./input-gate.ts";
import { questions } from "./question.ts";
import { silenceBrowserKeys } from "./browser-keys.ts";

export interface PageSettings {
  /** The page that gets the bridge; any other gets nothing. */
  readonly address: string;
  readonly socketAddress: string;
  /** A function of the page's global scope that only the browser's debugging pipe hears. */
  readonly pipeName: string;
  readonly facts: unknown;
}

interface Waiting {
  /** What has come ahead of the answer. */
  readonly items: unknown[];
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** What the page tells through the pipe; see `PageNote` in `runtime/page-session.ts`. */
type Note = { readonly kind: "socket"; readonly token: string } | { readonly kind: "page-holds-unload" };

export function startPage(settings: PageSettings, publish: (port: PagePort) => void): void {
  const scope = globalThis as unknown as Record<string, (text: string) => void>;
  const tellPipe = scope[settings.pipeName];
  delete scope[settings.pipeName];
  const isOurPage = location.origin + location.pathname === settings.address;
  if (window !== window.top || !isOurPage || !tellPipe) return;

  const note = (content: Note) => tellPipe(JSON.stringify(content));
  // The core lets one socket in for this token, because the browser itself says over the pipe who made it.
  const token = crypto.randomUUID();
  note({ kind: "socket", token });
  // Of all that the pipe hears, only the console carries objects.
  const debug = console.debug.bind(console);
  const files = findFilePaths((shown) => debug(token, ...shown));
  const menus = contextMenus((message) => socket.post(message));
  const socket = connect(`${settings.socketAddress}?${token}`, {
    "file-paths": files.found,
    "hold-input": inputGate(),
    menu: menus.show,
    "replace-word": menus.replaceWord,
    question: questions((message) => socket.post(message)),
  });
  keepUnloadHeld(note, () => socket.post(["stayed"]));
  silenceBrowserKeys();
  // With its address bubble the browser has given up this key too.
  addEventListener("keydown", ({ key, repeat }) => {
    if (key === "F11" && !repeat) socket.post(["toggle-full-screen"]);
  });
  keepPageInItsWindow(socket.post);
  addEventListener("focus", () => socket.post(["focus"]));
  document.addEventListener("visibilitychange", () => socket.post(["visible", !document.hidden]));

  publish({
    invoke: socket.invoke,
    send: (channel, args) => socket.post(["send", channel, args]),
    on: socket.on,
    facts: settings.facts,
    pathOfFile: files.pathOf,
  });
}

type Post = (message: PageToCore) => void;

/** What the core tells the runtime's own part of the page. */
type Orders = {
  readonly [Kind in "file-paths" | "hold-input" | "menu" | "question" | "replace-word"]: (
    content: Extract<CoreToPage, readonly [Kind, unknown]>[1],
  ) => void;
};

function connect(address: string, orders: Orders) {
  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  const sendNow = WebSocket.prototype.send.bind(socket) as (message: string | Uint8Array) => void;

  let early: (string | Uint8Array)[] | undefined = [];
  let nextId = 1;
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();

  const post: Post = (message) => {
    const encoded = encodeMessage(message);
    if (early) early.push(encoded);
    // While the application ends, the browser would report whatever is still said as an error.
    else if (socket.readyState === WebSocket.OPEN) sendNow(encoded);
  };
  socket.addEventListener("open", () => {
    const waitingMessages = early ?? [];
    early = undefined;
    for (const message of waitingMessages) sendNow(message);
  });
  socket.addEventListener("close", () => {
    for (const { reject } of waiting.values()) reject(new Error("The application has ended."));
    waiting.clear();
  });
  socket.addEventListener("message", (event: MessageEvent<string | ArrayBuffer>) => {
    const { data } = event;
    receive(decodeMessage(typeof data === "string" ? data : new Uint8Array(data)) as CoreToPage);
  });

  function receive(message: CoreToPage): void {
    switch (message[0]) {
      case "answer":
        return take(message[1])?.resolve(message[2]);
      case "portion":
        return void waiting.get(message[1])?.items.push(...message[2]);
      case "answer-with-portions": {
        const [, id, value, key] = message;
        const asked = take(id);
        return asked?.resolve(key === null ? asked.items : { ...(value as object), [key]: asked.items });
      }
      case "error":
        return take(message[1])?.reject(new Error(message[2]));
      case "push":
        return hear(message[1], message[2]);
      case "hold-input":
        return orders["hold-input"](message[1]);
      case "file-paths":
        return orders["file-paths"](message[1]);
      case "menu":
        return orders.menu(message[1]);
      case "question":
        return orders.question(message[1]);
      case "replace-word":
        return orders["replace-word"](message[1]);
      default:
        message satisfies never;
    }
  }

  function take(id: number): Waiting | undefined {
    const found = waiting.get(id);
    waiting.delete(id);
    return found;
  }

  function hear(channel: string, payload: unknown): void {
    for (const listener of Array.from(listeners.get(channel) ?? [])) {
      try {
        listener(payload);
      } catch (error) {
        // As for the browser's own events: one listener that fails does not silence the others.
        reportError(error);
      }
    }
  }

  return {
    post,
    invoke: (channel: string, args: readonly unknown[]) =>
      new Promise<unknown>((resolve, reject) => {
        if (socket.readyState > WebSocket.OPEN) throw new Error("The application has ended.");
        const id = nextId++;
        post(["request", id, channel, args]);
        waiting.set(id, { resolve, reject, items: [] });
      }),
    on: (channel: string, listener: (payload: unknown) => void) => {
      const heard = (payload: unknown) => listener(payload);
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set);
      set.add(heard);
      return () => void set.delete(heard);
    },
  };
}

/**
 * The page cannot know whether its window may close, so it always holds, and the core decides. When
 * the page is only loading anew, what counts is whether its own scripts hold too; they are listened to
 * here, because a held page cannot be asked.
 */
function keepUnloadHeld(note: (content: Note) => void, sayStayed: () => void): void {
  // Unlike a timer it is not late in a window that nobody sees, and what was typed comes before it.
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = sayStayed;
  addEventListener("beforeunload", (event) => {
    port2.postMessage(null);
    const hold = event.preventDefault.bind(event);
    const holdOfPage = () => {
      note({ kind: "page-holds-unload" });
      hold();
    };
    Object.defineProperty(event, "preventDefault", { value: holdOfPage });
    Object.defineProperty(event, "returnValue", {
      get: () => "",
      set: (text: unknown) => {
        if (text) holdOfPage();
      },
    });
    hold();
  });
}

function keepPageInItsWindow(post: Post): void {
  const refuseWindow = (address: string) => post(["new-window", new URL(address, location.href).href]);

  navigation.addEventListener("navigate", (event) => {
    const stays = event.destination.sameDocument || event.navigationType === "reload";
    if (stays || event.downloadRequest !== null || !event.cancelable) return;
    event.preventDefault();
    post(["navigation", event.destination.url]);
  });

  window.open = (address) => {
    if (address) refuseWindow(String(address));
    return null;
  };
  const refuseLink = (event: MouseEvent) => {
    if (event.defaultPrevented || !(event.target instanceof Element)) return;
    const link = event.target.closest<HTMLAnchorElement>("a[href]");
    if (!link || link.hasAttribute("download")) return;
    const asksForWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      /^(?!_self$|_top$|_parent$)./.test(link.target);
    if (!asksForWindow) return;
    event.preventDefault();
    refuseWindow(link.href);
  };
  addEventListener("click", refuseLink);
  addEventListener("auxclick", refuseLink);

  // Unless told otherwise, a file manager hears that its file was moved.
  const copyFile = ({ dataTransfer }: DragEvent) => {
    if (dataTransfer?.types.includes("Files") && /copy|all/i.test(dataTransfer.effectAllowed))
      dataTransfer.dropEffect = "copy";
  };
  addEventListener("dragenter", copyFile, { capture: true });
  addEventListener("dragover", copyFile, { capture: true });
  // A file that nobody takes would open in a window of its own.
  const refuseFile = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  addEventListener("dragenter", refuseFile);
  addEventListener("dragover", refuseFile);
  addEventListener("drop", refuseFile);
}

/**
 * The page asks for the path of a file and wants it at once, but only the browser's debugging pipe can
 * tell it. So a drop, or a choice of files, is held back until the paths are here, and then happens
 * anew as if nothing had been.
 */
function findFilePaths(showFiles: (files: readonly File[]) => void) {
  const paths = new WeakMap<File, string>();
  const asked: { readonly files: readonly File[]; readonly goOn: () => void }[] = [];

  const findThen = (files: readonly File[], goOn: () => void) => {
    asked.push({ files, goOn });
    showFiles(files);
  };
  const areKnown = (files: readonly File[]) => files.every((file) => paths.has(file));

  addEventListener(
    "drop",
    (event) => {
      const dropped = event.dataTransfer;
      if (!event.isTrusted || !dropped || dropped.files.length === 0) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const files = [...dropped.files];
      // What was dropped can be read only now; the copy can be read again later.
      const copy = new DataTransfer();
      for (const type of dropped.types) if (type !== "Files") copy.setData(type, dropped.getData(type));
      for (const file of files) copy.items.add(file);
      copy.dropEffect = dropped.dropEffect;
      const target = event.composedPath()[0] ?? window;
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
      const again = { ...place, dataTransfer: copy, bubbles: true, cancelable: true, composed: true };
      findThen(files, () => {
        // The copy may hold the same files under new objects.
        [...copy.files].forEach((file, index) => paths.set(file, paths.get(files[index] as File) ?? ""));
        target.dispatchEvent(new DragEvent("drop", again));
      });
    },
    { capture: true },
  );

  const holdChoice = (event: Event) => {
    const input = event.composedPath()[0];
    if (!(input instanceof HTMLInputElement) || input.type !== "file") return;
    const files = [...(input.files ?? [])];
    if (areKnown(files)) return;
    event.stopImmediatePropagation();
    // The browser tells a choice as "input" and then as "change"; one search serves both.
    if (event.type === "input") return;
    findThen(files, () => {
      input.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
      input.dispatchEvent(new Event("change", { bubbles: true }));
    });
  };
  addEventListener("input", holdChoice, { capture: true });
  addEventListener("change", holdChoice, { capture: true });

  return {
    pathOf: (file: unknown) => (file instanceof File ? (paths.get(file) ?? "") : ""),
    found: (found: readonly string[]) => {
      const search = asked.shift();
      search?.files.forEach((file, index) => paths.set(file, found[index] ?? ""));
      search?.goOn();
    },
  };
}
