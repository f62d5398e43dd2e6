/** The debugging session of one page that is shown in a window: what it is prepared with, what it tells. */
import { stat } from "node:fs/promises";

import { SECRET_COOKIE } from "./gateway.ts";
import type { DevToolsSession } from "./devtools.ts";
import type { ConsoleLevel } from "./window-types.ts";

const PIPE_NAME = "__runtimePipe";

/** What the page's scripts tell over the pipe; `runtime/page/page-script.ts` writes it. */
export type PageNote =
  | { readonly kind: "socket"; readonly token: string }
  | { readonly kind: "page-holds-unload" };

export interface PageListeners {
  /** Comes from the top frame alone. */
  onNote(note: PageNote): void;
  onConsole(level: ConsoleLevel, text: string): void;
  /** The page showed files so that we find out where they lie. */
  onFiles(token: string, paths: readonly string[]): void;
  onLoaded(): void;
  /** The page is asked to unload and holds. Answers whether it may stay, or nothing when the person is to say. */
  onUnloadHeld(isLoadingAnew: boolean): Promise<"stay" | "leave" | "ask">;
}

export interface PagePreparation {
  readonly frameId: string;
  /** Runs in every document before its own scripts. */
  readonly script: string;
  readonly backgroundColour: string | undefined;
  /** Maps an address that the network does not know to one that the gateway answers. */
  readonly assetSchemes: readonly string[];
  readonly origin: string;
}

export function pipeName(): string {
  return PIPE_NAME;
}

export async function preparePage(
  session: DevToolsSession,
  preparation: PagePreparation,
  listeners: PageListeners,
): Promise<void> {
  listen(session, preparation, listeners);
  const { backgroundColour, assetSchemes } = preparation;
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Log.enable"),
    session.send("Runtime.addBinding", { name: PIPE_NAME }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: preparation.script }),
    session.send("Fetch.enable", {
      patterns: [
        ...assetSchemes.map((scheme) => ({ urlPattern: `${scheme}://*` })),
        { urlPattern: "*", resourceType: "Document" },
      ],
    }),
    setBackground(session, backgroundColour),
  ]);
}

/** What is painted before the page paints itself. */
export async function setBackground(session: DevToolsSession, colour: string | undefined): Promise<void> {
  if (colour === undefined) return;
  await session.send("Emulation.setDefaultBackgroundColorOverride", { color: parseColour(colour) });
}

function listen(session: DevToolsSession, preparation: PagePreparation, listeners: PageListeners): void {
  const { frameId, origin, assetSchemes } = preparation;
  /** The worlds of scripts that belong to the top frame; notes of any other are not believed. */
  let topContexts = new Set<number>();
  let isLoadingAnew = false;

  session.on<ContextCreated>("Runtime.executionContextCreated", ({ context }) => {
    if (context.auxData?.frameId === frameId && context.auxData.isDefault) topContexts.add(context.id);
  });
  session.on("Runtime.executionContextsCleared", () => (topContexts = new Set()));
  session.on<{ payload: string; executionContextId: number }>("Runtime.bindingCalled", (call) => {
    if (topContexts.has(call.executionContextId)) listeners.onNote(JSON.parse(call.payload) as PageNote);
  });

  session.on<ConsoleCall>("Runtime.consoleAPICalled", ({ type, args, executionContextId }) => {
    const [first, ...rest] = args;
    if (type === "debug" && rest.length > 0 && rest.every(({ className }) => className === "File")) {
      if (!topContexts.has(executionContextId)) return;
      void Promise.all(rest.map((file) => pathOfFile(session, file))).then((paths) =>
        listeners.onFiles(String(first?.value), paths),
      );
      return;
    }
    listeners.onConsole(consoleLevel(type), args.map(textOfArgument).join(" "));
    // The browser keeps every object that was ever printed, for as long as somebody could ask for it.
    if (args.some(({ objectId }) => objectId))
      session.send("Runtime.discardConsoleEntries").catch(() => undefined);
  });
  session.on<{ exceptionDetails: ExceptionDetails }>("Runtime.exceptionThrown", ({ exceptionDetails }) => {
    listeners.onConsole(
      "error",
      `${exceptionDetails.text} ${exceptionDetails.exception?.description ?? ""}`.trim(),
    );
  });
  session.on<{ entry: { level: string; text: string; url?: string } }>("Log.entryAdded", ({ entry }) => {
    listeners.onConsole(consoleLevel(entry.level), entry.url ? `${entry.text} (${entry.url})` : entry.text);
  });

  session.on<{ frameId: string; navigationType: string }>("Page.frameStartedNavigating", (event) => {
    // From screen to screen only the address changes; nothing is loaded, and nothing would say that it has ended.
    const isSamePage = ["sameDocument", "historySameDocument"].includes(event.navigationType);
    if (event.frameId === frameId && !isSamePage) isLoadingAnew = true;
  });
  // A page that reloads itself is asked whether it holds before its navigation starts.
  session.on<{ frameId: string; reason: string }>("Page.frameRequestedNavigation", (event) => {
    if (event.frameId === frameId && event.reason === "reload") isLoadingAnew = true;
  });
  session.on<{ frame: { id: string } }>("Page.frameNavigated", ({ frame }) => {
    if (frame.id === frameId) isLoadingAnew = false;
  });
  session.on("Page.loadEventFired", () => {
    // The browser heeds a page that holds its window only after a gesture of the person.
    session.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => undefined);
    listeners.onLoaded();
  });
  session.on<{ type: string; hasBrowserHandler: boolean }>("Page.javascriptDialogOpening", (dialog) => {
    const answer = (accept: boolean) =>
      session.send("Page.handleJavaScriptDialog", { accept }).catch(() => undefined);
    if (dialog.type !== "beforeunload") return dialog.hasBrowserHandler ? undefined : void answer(false);
    void listeners.onUnloadHeld(isLoadingAnew).then((verdict) => {
      if (verdict === "ask" && dialog.hasBrowserHandler) return;
      return answer(verdict !== "stay");
    });
  });
  session.on<{ result: boolean }>("Page.javascriptDialogClosed", ({ result }) => {
    if (!result) isLoadingAnew = false;
  });

  session.on<RequestPaused>("Fetch.requestPaused", ({ requestId, request, resourceType, frameId: from }) => {
    const scheme = assetSchemes.find((name) => request.url.startsWith(`${name}://`));
    const [method, params] = scheme
      ? ["Fetch.continueRequest", { url: `${origin}/${scheme}/${request.url.slice(scheme.length + 3)}` }]
      : resourceType === "Document" && from === frameId && !request.url.startsWith(`${origin}/`)
        ? ["Fetch.failRequest", { errorReason: "Aborted" }]
        : ["Fetch.continueRequest", {}];
    session.send(method as string, { requestId, ...(params as object) }).catch(() => undefined);
  });
}

export async function setSecret(session: DevToolsSession, origin: string, secret: string): Promise<void> {
  const cookie = { name: SECRET_COOKIE, value: secret, domain: new URL(origin).hostname, path: "/" };
  await session.send("Storage.setCookies", { cookies: [{ ...cookie, httpOnly: true, sameSite: "Strict" }] });
}

/** Grants the application's own page what it may use without a question, and refuses it all else. */
export async function setPermissions(session: DevToolsSession, origin: string): Promise<void> {
  const permissions = ["audioCapture", "clipboardReadWrite", "clipboardSanitizedWrite"];
  await session.send("Browser.grantPermissions", { origin, permissions });
}

async function pathOfFile(session: DevToolsSession, file: RemoteValue): Promise<string> {
  try {
    const { path } = await session.send("DOM.getFileInfo", { objectId: file.objectId });
    // A folder can be dropped too, but it is no file that could be read.
    return typeof path === "string" && (await stat(path)).isFile() ? path : "";
  } catch {
    return "";
  }
}

function consoleLevel(type: string): ConsoleLevel {
  if (type === "error" || type === "assert") return "error";
  if (type === "warning") return "warning";
  return type === "debug" || type === "verbose" ? "debug" : "info";
}

function textOfArgument({ type, value, unserializableValue, description }: RemoteValue): string {
  if (type === "string") return String(value);
  return unserializableValue ?? description ?? JSON.stringify(value) ?? type;
}

export function parseColour(colour: string): { r: number; g: number; b: number } {
  const number = Number.parseInt(colour.slice(1, 7), 16);
  return { r: (number >> 16) & 255, g: (number >> 8) & 255, b: number & 255 };
}

interface RemoteValue {
  readonly type: string;
  readonly className?: string;
  readonly value?: unknown;
  readonly unserializableValue?: string;
  readonly description?: string;
  readonly objectId?: string;
}
interface ConsoleCall {
  readonly type: string;
  readonly args: readonly RemoteValue[];
  readonly executionContextId: number;
}
interface ExceptionDetails {
  readonly text: string;
  readonly exception?: RemoteValue;
}
interface ContextCreated {
  readonly context: { readonly id: number; readonly auxData?: { frameId?: string; isDefault?: boolean } };
}
interface RequestPaused {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly request: { readonly url: string };
}
