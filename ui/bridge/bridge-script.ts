/**
 * The one trusted script of the page. It runs before any code of the page, alone holds the port to
 * the core, and publishes `devadidov`, which can do what the table of calls says and nothing else.
 *
 * 1. Build a function for each call. The one for sign-in links listens at once, for a link may have started the
 *    application, and its outcome comes before there is a screen.
 * 2. Publish them.
 * 3. Offer the core the online state; it may want none.
 */
import {
  CONNECTIVITY_CHANNEL,
  CONNECTIVITY_WATCH_CHANNEL,
  type ConnectivityReport,
} from "../../common/bridge/connectivity.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import type { ListenerCall, Call } from "../../common/bridge/kinds.ts";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import type { PagePort } from "../../common/page-port.ts";

/** Opening links again and again must not fill the page's memory. */
const MAX_PENDING_CALLBACKS = 8;

type Listener = (...heard: unknown[]) => void;

/** What the script needs of the page: its global scope. */
export interface PageScope {
  readonly navigator?: { readonly onLine?: boolean };
  readonly addEventListener?: (event: "online" | "offline", listener: () => void) => void;
}

export function publishBridge(port: PagePort, page = globalThis as PageScope): void {
  const devadidov: Record<string, unknown> = {};
  for (const [name, call] of Object.entries(bridgeCalls)) devadidov[name] = functionOf(call, port);
  Object.defineProperty(page, "devadidov", {
    value: Object.freeze(devadidov as Devadidov),
    enumerable: true,
  });
  void watchConnectivity(port, page);
}

function functionOf(call: Call, port: PagePort): (...args: never) => unknown {
  switch (call.kind) {
    case "request":
      return (...args) => port.invoke(call.channel, call.toSend(...args));
    case "listener":
      return call.buffered ? bufferedSubscription(call, port) : subscription(call, port);
    case "send":
      return (...args: unknown[]) => port.send(call.channel, args);
    case "facts":
      return () => port.facts;
    case "dropped-file-path":
      return (file: unknown) => port.pathOfFile(file);
    default:
      return call satisfies never;
  }
}

function subscription(call: ListenerCall<readonly unknown[], unknown>, port: PagePort) {
  return (listener: Listener) =>
    port.on(call.channel, (payload) => {
      const heard = call.toHeard(payload);
      if (heard) listener(...heard);
    });
}

/** One subscriber at a time. What is pushed while there is none waits for the next. */
function bufferedSubscription(call: ListenerCall<readonly unknown[], unknown>, port: PagePort) {
  const pending: (readonly unknown[])[] = [];
  let subscriber: Listener | null = null;

  subscription(
    call,
    port,
  )((...heard) => {
    if (subscriber) return subscriber(...heard);
    if (pending.length === MAX_PENDING_CALLBACKS) pending.shift();
    pending.push(heard);
  });

  return (listener: Listener) => {
    subscriber = listener;
    for (let heard = pending.shift(); heard; heard = pending.shift()) listener(...heard);
    return () => {
      if (subscriber === listener) subscriber = null;
    };
  };
}

async function watchConnectivity(port: PagePort, page: PageScope): Promise<void> {
  try {
    // Refused when no service cares, which is as good an answer as any.
    if ((await port.invoke(CONNECTIVITY_WATCH_CHANNEL, [])) !== true) return;
    const { navigator } = page;
    if (!page.addEventListener || typeof navigator?.onLine !== "boolean") return;
    const report = () => {
      const state: ConnectivityReport = navigator.onLine ? "online" : "offline";
      port.send(CONNECTIVITY_CHANNEL, [state]);
    };
    // A page that starts without a network hears no "offline" event, so it says so itself.
    report();
    page.addEventListener("online", report);
    page.addEventListener("offline", report);
  } catch {
    // Nothing in the page depends on the watch.
  }
}
