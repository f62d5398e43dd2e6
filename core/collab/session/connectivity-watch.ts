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
let lastKnown: ConnectivityReport = "online";

/** The observer only starts its work and returns. */
export const onConnectivityRestored = restoration.add;

export function connectivityWatchIsWarranted(env: Environment = process.env): boolean {
  return resolveVodezizEvizEndpoint(env).ok;
}

export function reportConnectivity(state: ConnectivityReport): void {
  if (state === lastKnown) return;
  lastKnown = state;
  if (state === "online") restoration.tell();
}

/** Before the window loads. Without a service the page's question fails, and it then watches nothing. */
export function attachConnectivityBridge(
  messages: Pick<Messages, "handle" | "listen">,
  env: Environment = process.env,
): void {
  if (!connectivityWatchIsWarranted(env)) return;
  messages.handle(CONNECTIVITY_WATCH_CHANNEL, () => true);
  messages.listen(CONNECTIVITY_CHANNEL, (_sender, state) => {
    if (state === "online" || state === "offline") reportConnectivity(state);
  });
}
