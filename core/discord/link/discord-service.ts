/** The one Discord link of the process, and the only way to the bridge program. Building it starts nothing. */
import type { DiscordEnableVoiceResult, DiscordStatusSnapshot } from "../../../common/discord/link.ts";
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import type { BridgeAudioChunk, BridgeCommand, BridgeEvent, BridgeResult } from "../bridge/protocol.ts";
import type { HelloResult } from "../bridge/readers.ts";
import { BridgeRequestError } from "../bridge/request-error.ts";
import { type DiscordBridgeSupervisor, notRunning } from "../bridge/supervisor.ts";
import { type AccountLink, type AccountLinkRoutes, createAccountLink } from "./account-link.ts";
import type { DiscordAudioLink } from "./bridge-link.ts";
import { restoreFromDisk } from "./grant-restore.ts";
import { connect, disconnect, initialise } from "./link-operations.ts";
import { errorName, type LinkOptions, LinkState } from "./link-state.ts";
import { upgradeToVoice } from "./voice-upgrade.ts";

/**
 * These start, stop or sign in the process. Sent from elsewhere, they would change who is signed
 * in without the link's status following, so `requestConnected` refuses them.
 */
const RESERVED_COMMANDS = new Set([
  "hello",
  "shutdown",
  "auth.begin",
  "auth.authorize",
  "auth.restore",
  "auth.signOut",
]);
const DEVICE_COMMANDS = new Set(["devices.list", "devices.setInput", "devices.setOutput"]);
const BEFORE_STOP_TIMEOUT_MS = 1000;

export interface DiscordServiceOptions extends LinkOptions {
  readonly accountRoutes?: AccountLinkRoutes | undefined;
}

/**
 * Holds little state itself: status, user and supervisor live in the one `LinkState` that the
 * imported operations also work on. What is added here is the guard on commands, the hooks before
 * a stop, and the reaction to what the process reports.
 */
export class DiscordService implements DiscordAudioLink {
  readonly accountLink: AccountLink;
  readonly onStatus: DiscordAudioLink["onStatus"];
  /** Once for each new process, whether or not anybody is linked. */
  readonly onBridgeReady: (listener: () => void) => () => void;

  readonly #link: LinkState;
  /**
   * Field initialisers run before the constructor body, so `#link` is not set yet. The handler
   * reads it only when a listener fails.
   */
  readonly #events = createListeners<[BridgeEvent]>((error) =>
    this.#link.log(`a Discord event listener failed (${errorName(error)})`),
  );
  readonly #audio = createListeners<[BridgeAudioChunk]>();
  readonly #beforeStop = new Set<() => unknown>();
  #isUpgrading = false;
  #disconnecting: Promise<void> | null = null;

  /**
   * Has to stay below `#events` and `#audio`, as fields are initialised in order.
   */
  readonly onBridgeEvent = this.#events.add;
  readonly onAudio = this.#audio.add;

  constructor(options: DiscordServiceOptions) {
    this.#link = new LinkState(options, (supervisor) => this.#follow(supervisor));
    this.onStatus = this.#link.statuses.add;
    this.onBridgeReady = this.#link.bridgeReady.add;
    this.accountLink = createAccountLink(this.#link, options.accountRoutes);
    // Only on arrival: the account link restates the status itself.
    let wasConnected = false;
    // A change from connected to reconnecting and back asks again, while a second `connected` in a
    // row does not.
    this.onStatus(({ state }) => {
      if (state === "connected" && !wasConnected) void this.accountLink.bringInLine();
      wasConnected = state === "connected";
    });
  }

  get status(): DiscordStatusSnapshot {
    return this.#link.status;
  }

  get bridgeReady(): boolean {
    return this.#link.readyBridge !== null;
  }

  /** The hook runs while the bridge program is still up, to take back what its module has published. */
  onBeforeStop(hook: () => unknown): () => void {
    this.#beforeStop.add(hook);
    return () => void this.#beforeStop.delete(hook);
  }

  initialise(): Promise<void> {
    return initialise(this.#link);
  }

  async connect(): Promise<DiscordStatusSnapshot> {
    await connect(this.#link);
    return this.status;
  }

  async disconnect(): Promise<DiscordStatusSnapshot> {
    const steps = { beforeStop: () => this.#runBeforeStop(), unlinkAccount: this.accountLink.unlink };
    // A Disconnect during another joins it, so the hooks and the unlink run once. The promise is
    // cleared on failure too, which lets a later call try again.
    await (this.#disconnecting ??= disconnect(this.#link, steps).finally(() => (this.#disconnecting = null)));
    return this.status;
  }

  /** Gives up the Connect that is under way. A link that was stored before it stays. */
  async cancelConnect(): Promise<DiscordStatusSnapshot> {
    const link = this.#link;
    // Once a new grant has been asked for, stopping is not enough and the whole Disconnect runs.
    // Before that, the shutdown leaves the stored grant alone.
    if (link.hasAskedForGrant) return this.disconnect();
    await this.shutdown();
    if (link.status.state !== "unavailable") link.setDisconnected();
    return this.status;
  }

  async enableVoice(): Promise<DiscordEnableVoiceResult> {
    const { status } = this;
    if (this.#isUpgrading) return { ok: false, reason: "busy" };
    if (status.state !== "connected" || this.#link.unlinking) return { ok: false, reason: "not-connected" };
    if (status.voiceAccess === "granted") return { ok: true };
    // No await stands between the check of this flag and its setting, so two calls cannot both get
    // through. `finally` clears it on failure as well.
    this.#isUpgrading = true;
    return upgradeToVoice(this.#link, status.user).finally(() => (this.#isUpgrading = false));
  }

  async requestConnected(command: BridgeCommand, timeoutMs?: number): Promise<BridgeResult> {
    if (RESERVED_COMMANDS.has(command.type))
      throw new BridgeRequestError("bad-request", "that command belongs to the Discord service");
    // A ready process is not enough: it may be running for the device picker with nobody signed
    // in.
    const bridge = this.status.state === "connected" && this.#link.readyBridge;
    if (!bridge) throw new BridgeRequestError("not-connected", "Discord is not connected");
    return bridge.request(command, timeoutMs);
  }

  replaceBridge(): void {
    this.#link.supervisor?.replace();
  }

  /** Choosing a device needs a running program, but nobody's account. */
  async requestDevices(command: BridgeCommand, timeoutMs?: number): Promise<BridgeResult> {
    if (!DEVICE_COMMANDS.has(command.type))
      throw new BridgeRequestError("bad-request", "only audio device commands may be sent this way");
    if (!this.#link.readyBridge) throw notRunning();
    return this.#link.readyBridge.request(command, timeoutMs);
  }

  async ensureDeviceBridge(): Promise<boolean> {
    const link = this.#link;
    if (link.status.state === "unavailable" || link.unlinking) return false;
    // Joins the current run instead of superseding it, so that opening the device picker does not
    // give up a Connect or a restore under way. Readiness is read again afterwards, since the wait
    // may end without a process.
    if (!this.bridgeReady) await link.ensureBridge(link.currentRun());
    return this.bridgeReady;
  }

  /** The stored grant stays, here and in `shutdownNow`: the next launch restores the link. */
  async shutdown(): Promise<void> {
    // The order matters: the hooks need a live process, and work under way must be superseded
    // before that process goes.
    await this.#runBeforeStop();
    this.#stopWork();
    await this.#link.supervisor?.stop();
  }

  /** The hooks are started but not waited for. What they send at once still reaches the program before `shutdown`. */
  shutdownNow(): void {
    void this.#runBeforeStop();
    this.#stopWork();
    this.#link.supervisor?.stopNow();
  }

  /**
   * Superseded work finds out when it next checks its run. The timer has to be cleared as well, or
   * a renewal would still start later.
   */
  #stopWork(): void {
    this.#link.supersede();
    clearTimeout(this.#link.refreshTimer);
  }

  async #runBeforeStop(): Promise<void> {
    let timer: NodeJS.Timeout | undefined;
    // One second for all hooks together, not for each. `unref` keeps this timer from holding the
    // process open.
    const patience = new Promise((over) => (timer = setTimeout(over, BEFORE_STOP_TIMEOUT_MS).unref()));
    // The async wrapper turns a hook that throws at once into a rejection, so the others still
    // run. All are started in this same turn, on which `shutdownNow` relies.
    const hooks = Array.from(this.#beforeStop, async (hook) => await hook());
    await Promise.race([Promise.allSettled(hooks), patience]);
    clearTimeout(timer);
  }

  #follow(supervisor: DiscordBridgeSupervisor): void {
    const link = this.#link;
    supervisor.onEvent((event) => this.#hear(event));
    supervisor.onAudio(this.#audio.tell);
    supervisor.onRestarted((hello) => void this.#afterRestart(hello).catch(ignoreFailure));
    supervisor.onState((state, failure) => {
      // Without a user the process ran for devices alone, and its restart leaves the status as it
      // was.
      if (state === "restarting" && link.user) link.setLinked("reconnecting", link.user);
      // Reaching the restart limit counts in any status, other failures only while reconnecting.
      if (failure === "restart-limit" || (failure && link.status.state === "reconnecting"))
        link.setBridgeFailed(failure);
    });
  }

  /** The new process is signed in as nobody. */
  async #afterRestart(hello: HelloResult): Promise<void> {
    const link = this.#link;
    // The status is read after the wait, because a Disconnect or another sign-in may have come in
    // the meantime.
    if (!(await link.acceptBridge(hello)) || link.status.state !== "reconnecting" || link.unlinking) return;
    await restoreFromDisk(link, link.supersede());
  }

  #hear(event: BridgeEvent): void {
    const link = this.#link;
    if (event.event === "tokens") {
      // Without this check, tokens that arrive during or after a Disconnect would write a grant
      // back to disk.
      const hasLink =
        !link.unlinking && ["connecting", "connected", "reconnecting"].includes(link.status.state);
      if (hasLink) void link.persistRotated(event.tokens);
      else link.log("ignored rotated credentials: no Discord link to keep them for");
      return;
    }
    // Listeners are told before the status changes, so one that reads `status` during a connection
    // event still sees the old value.
    this.#events.tell(event);
    if (event.event !== "connection" || !link.user) return;
    // Waiting cannot mend a refused token, so that ends the link. Any other state but `ready`
    // counts as reconnecting.
    if (event.state === "disconnected" && event.error === "invalid-token") void link.expire();
    else link.setLinked(event.state === "ready" ? "connected" : "reconnecting", link.user);
  }
}
