/** Only the window hears of the network. Its reports become one signal here: the network is back. */
import {
  CONNECTIVITY_CHANNEL,
  CONNECTIVITY_WATCH_CHANNEL,
  type ConnectivityReport,
} from "../../../common/bridge/connectivity.ts";
import type { Messages } from "../../../runtime/index.ts";
import { createObservers } from "../../account/observers.ts";
import type { Environment } from "../../base/public-config.ts";
import { resolveVodezizEvizEndpoint } from "./service-address.ts";

const restoration = createObservers("connectivity-restored");

/** The observer only starts its work and returns. */
export const onConnectivityRestored = restoration.add;

export function connectivityWatchIsWarranted(env: Environment = process.env): boolean {
  return resolveVodezizEvizEndpoint(env).ok;
}

/** Before the window loads. Without a service the page's question fails, and it then watches nothing. */
export function attachConnectivityBridge(
  messages: Pick<Messages, "handle" | "listen">,
  env: Environment = process.env,
): void {
  if (!connectivityWatchIsWarranted(env)) return;
  messages.handle(CONNECTIVITY_WATCH_CHANNEL, () => true);
  let lastKnown: ConnectivityReport = "online";
  messages.listen(CONNECTIVITY_CHANNEL, (_sender, state) => {
    if (state === lastKnown || (state !== "online" && state !== "offline")) return;
    lastKnown = state;
    if (state === "online") restoration.tell();
  });
}
