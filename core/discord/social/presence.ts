/** Keeps the activity on the person's Discord profile in line with the link and with their choice to show it. */
import type { DiscordPreferences } from "../../../common/discord/friends.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { ignoreFailure } from "../../../common/listeners.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import type { BridgeCommand } from "../bridge/protocol.ts";
import { discordErrorCode } from "../bridge/request-error.ts";
import { type ChoiceStore, createChoiceFile } from "../choice-file.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import { type Log, logAs } from "../log.ts";
import {
  type ActivityIntent,
  presenceCommand,
  presenceCommandProblem,
  readActivityIntent,
} from "./presence-command.ts";

const DISCORD_PREFERENCES_FILENAME = "halvek-discord-preferences.json";

export function createDiscordPreferencesStore(folder: () => string): ChoiceStore<DiscordPreferences> {
  return createChoiceFile(folder, DISCORD_PREFERENCES_FILENAME, (value) => ({
    showActivity: !isMapping(value) || value["showActivity"] !== false,
  }));
}

export class DiscordPresence {
  readonly #link: DiscordBridgeLink;
  readonly #store: ChoiceStore<DiscordPreferences>;
  readonly #log: Log;
  readonly #runs = createKeyedQueue();
  #preferences: Promise<DiscordPreferences> | undefined;
  #desired: ActivityIntent | null = null;
  /** What the bridge program last confirmed; null when that is not known. */
  #applied: BridgeCommand | null = null;

  constructor(link: DiscordBridgeLink, store: ChoiceStore<DiscordPreferences>, log: Log = logAs("discord")) {
    this.#link = link;
    this.#store = store;
    this.#log = log;
    link.onStatus(({ state }) => {
      if (state === "connected") void this.#sync();
      else this.#applied = null;
    });
  }

  /** Whether Discord shows an activity of this person's that others can join. */
  get isJoinable(): boolean {
    return this.#applied?.type === "presence.set" && this.#applied.joinSecret !== undefined;
  }

  preferences(): Promise<DiscordPreferences> {
    return (this.#preferences ??= this.#store.load());
  }

  async setShowActivity(showActivity: boolean): Promise<DiscordPreferences> {
    this.#preferences = Promise.resolve({ showActivity });
    await this.#store
      .save({ showActivity })
      .catch(() => this.#log("could not save the Discord activity preference"));
    await this.#sync();
    return this.preferences();
  }

  /** Null is nothing in particular. False, and nothing changes, for a report that is not sound. */
  async setActivity(report: ActivityIntent | null): Promise<boolean> {
    const intent = readActivityIntent(report);
    if (report !== null && !intent) return false;
    this.#desired = intent;
    await this.#sync();
    return true;
  }

  /** Past the queue, so that the line is written before the program is told to stop. */
  async clearBeforeStop(): Promise<void> {
    if (this.#applied?.type !== "presence.set") return;
    this.#applied = null;
    await this.#link.requestConnected({ type: "presence.clear" }, 1000).catch(ignoreFailure);
  }

  #sync(): Promise<void> {
    return this.#runs.run("presence", async () => {
      const { showActivity } = await this.preferences();
      if (this.#link.status.state !== "connected") return;
      const command = showActivity ? presenceCommand(this.#desired) : ({ type: "presence.clear" } as const);
      const problem = command.type === "presence.set" && presenceCommandProblem(command);
      if (problem) return this.#log(`presence not sent (${problem})`);
      if (JSON.stringify(command) === JSON.stringify(this.#applied)) return;
      const result = await this.#link.requestConnected(command).catch(discordErrorCode);
      if (typeof result === "string") this.#log(`${command.type} failed (${result})`);
      this.#applied = typeof result !== "string" && this.#link.status.state === "connected" ? command : null;
    });
  }
}
