/** A Join can start Tavro, so it may arrive before any screen exists. It waits here until the window takes it. */
import type { JoinIntent } from "../../../common/discord/joins.ts";
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import { type Log, logAs } from "../log.ts";
import { parseJoinPointer } from "./join-pointer.ts";

const JOIN_INTENT_MAX_PENDING = 8;
const JOIN_INTENT_TTL_MS = 600_000;

export class JoinIntentQueue {
  readonly #arrivals = createListeners<[JoinIntent]>(ignoreFailure);
  readonly #log: Log;
  #waiting: JoinIntent[] = [];

  readonly onJoinIntent = this.#arrivals.add;

  constructor(log: Log = logAs("discord", "warn")) {
    this.#log = log;
  }

  /** What was refused is never logged or kept. */
  receive(joinSecret: unknown): boolean {
    const pointer = parseJoinPointer(joinSecret);
    if (!pointer.ok) {
      this.#log(`a Discord join was refused (${pointer.reason})`);
      return false;
    }
    const { product, targetUid } = pointer;
    const intent = { product, targetUid, receivedAt: Date.now() };
    const others = this.take().filter((other) => other.product !== product || other.targetUid !== targetUid);
    this.#waiting = [...others, intent].slice(-JOIN_INTENT_MAX_PENDING);
    this.#log(`a Discord join was received (${product})`);
    this.#arrivals.tell(intent);
    return true;
  }

  /** Oldest first. */
  take(): JoinIntent[] {
    return this.#waiting.splice(0).filter(({ receivedAt }) => Date.now() - receivedAt < JOIN_INTENT_TTL_MS);
  }

  clear(): void {
    this.#waiting = [];
  }
}

/** No join outlives the link that it came through. */
export function attachJoinQueue(link: DiscordBridgeLink, queue: JoinIntentQueue): void {
  link.onBridgeEvent((event) => {
    if (event.event === "join") queue.receive(event.joinSecret);
  });
  link.onStatus(({ state }) => {
    if (state === "disconnected" || state === "unavailable") queue.clear();
  });
}
