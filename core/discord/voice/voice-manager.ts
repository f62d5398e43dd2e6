/**
 * Puts this computer into the call of one product's context, and takes it out when that context or the link ends.
 * A join names only the product: the context and the lobby are found here, through the product's adapter.
 */
import type { DiscordStatusSnapshot } from "../../../common/discord/link.ts";
import type {
  DiscordVoiceProduct,
  DiscordVoiceSnapshot,
  ProductContext,
  VoiceCommandError,
  VoiceCommandResult,
  VoiceEndReason,
  VoiceFailureReason,
  VoiceRole,
  VoiceState,
} from "../../../common/discord/voice.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { BridgeEvent } from "../bridge/protocol.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import { type Log, logAs } from "../log.ts";
import { leaveCall } from "./leave-call.ts";
import { LobbyCredentials } from "./lobby-credentials.ts";
import { lacksVoiceAccess, selfIdOn, VoiceEpisode, type WayIn } from "./voice-episode.ts";
import type { ActiveVoiceCall, LobbyCredentialSource, VoiceProductAdapter } from "./voice-seams.ts";

/**
 * Letters, digits and hyphens, 1 to 64 of them; a join whose context has any other id is answered
 * no-context before a state changes.
 */
const CONTEXT_ID = /^[A-Za-z0-9-]{1,64}$/;

/**
 * The manager owns the state and at most one VoiceEpisode, which does the work of a single call
 * and reports back through the callbacks given in #begin. Idle and failed have no episode. Work
 * that waits keeps the generation it started with and compares it afterwards, so that whatever
 * overtook it wins.
 */
export class VoiceManager {
  readonly #link: DiscordBridgeLink;
  readonly #log: Log;
  readonly #credentials: LobbyCredentials;
  readonly #adapters = new Map<DiscordVoiceProduct, { adapter: VoiceProductAdapter; stop: () => void }>();
  readonly #snapshots = createListeners<[DiscordVoiceSnapshot]>();
  readonly #subscriptions: readonly (() => void)[];
  #state: VoiceState = "idle";
  #episode: VoiceEpisode | null = null;
  /** Of the last join, which may have failed before it had an episode. */
  #product: DiscordVoiceProduct | null = null;
  #failure: VoiceFailureReason | null = null;
  #ended: VoiceEndReason | null = null;
  /**
   * Settles when the running leave is done; it is renewed with each new leave and means nothing in
   * states other than leaving.
   */
  #leaving = Promise.resolve();
  /** Every join, leave and end raises it. */
  #generation = 0;
  /**
   * The JSON of the last snapshot told. It starts with the idle one, so that is not told as a
   * change.
   */
  #lastSent: string;

  /** Told only when the snapshot differs from the last. */
  readonly onSnapshot = this.#snapshots.add;

  constructor(link: DiscordBridgeLink, log: Log = logAs("discord-voice")) {
    this.#link = link;
    this.#log = log;
    this.#credentials = new LobbyCredentials(log);
    this.#lastSent = JSON.stringify(this.snapshot());
    this.#subscriptions = [
      link.onStatus((status) => this.#followLink(status)),
      link.onBridgeEvent((event) => this.#hear(event)),
    ];
  }

  /**
   * The failure and the end reason outlive their states in the fields, so each is shown only in
   * the state it explains.
   */
  snapshot(): DiscordVoiceSnapshot {
    const [state, episode] = [this.#state, this.#episode];
    return {
      state,
      product: episode || state === "failed" ? this.#product : null,
      role: episode?.role ?? null,
      failure: state === "failed" ? this.#failure : null,
      ended: state === "idle" ? this.#ended : null,
      host: episode?.role === "host" ? "self" : (episode?.roster.hostPresence() ?? "unknown"),
      self: episode?.self ?? { muted: false, deafened: false },
      attempt: episode?.attempt ?? null,
      participants: episode?.roster.participants(selfIdOn(this.#link)) ?? [],
    };
  }

  activeCall(): ActiveVoiceCall | null {
    const episode = this.#episode;
    return this.#state === "connected" && episode?.lobbyId
      ? { lobbyId: episode.lobbyId, ...episode.key }
      : null;
  }

  /** Replaces an earlier adapter of the same product. Answers the way to unregister it. */
  registerProduct(adapter: VoiceProductAdapter): () => void {
    const { product } = adapter;
    // The old subscription goes first, or a replaced adapter would still trigger #followContext.
    this.#adapters.get(product)?.stop();
    const registration = { adapter, stop: adapter.contexts.onChange(() => this.#followContext(product)) };
    this.#adapters.set(product, registration);
    this.#followContext(product);
    return () => {
      // After a replacement this registration is no longer the one in the map, and a late
      // unregister must not remove its successor.
      if (this.#adapters.get(product) !== registration) return;
      registration.stop();
      this.#adapters.delete(product);
      this.#followContext(product);
    };
  }

  /** A join that fails later still answers ok; the failure shows in the snapshot. */
  async join(product: DiscordVoiceProduct): Promise<VoiceCommandResult> {
    if (this.#state === "leaving") return this.#answer("busy");
    // Joining the product whose episode is running is answered ok and starts nothing; a join from
    // failed goes on as a fresh one.
    if (this.#state !== "idle" && this.#state !== "failed")
      return this.#answer(this.#episode?.key.product === product ? undefined : "another-voice-active");
    if (this.#link.status.state !== "connected") return this.#answer("not-linked");
    const { serverLobby, credentials, contexts } = this.#adapters.get(product)?.adapter ?? {};
    if (!serverLobby && !credentials) return this.#answer("product-unavailable");
    const context = contexts?.current();
    if (!context || !CONTEXT_ID.test(context.contextId)) return this.#answer("no-context");

    this.#generation += 1;
    this.#product = product;
    const key = { product, contextId: context.contextId };
    if (lacksVoiceAccess(this.#link)) this.#fail("needs-voice-access");
    else if (serverLobby) this.#begin(key, context.role, { server: serverLobby });
    else if (credentials) await this.#joinBySecret(key, context.role, credentials);
    return this.#answer();
  }

  async leave(): Promise<VoiceCommandResult> {
    await this.#leaveWith("user");
    return this.#answer();
  }

  setSelfMute(muted: boolean): Promise<VoiceCommandResult> {
    return this.#setSelf("muted", muted);
  }

  setSelfDeaf(deafened: boolean): Promise<VoiceCommandResult> {
    return this.#setSelf("deafened", deafened);
  }

  beforeDiscordDisconnect(): Promise<void> {
    return this.#leaveWith("discord-disconnected");
  }

  async shutdown(): Promise<void> {
    await this.#leaveWith("app-quit");
    this.shutdownNow();
  }

  /** Sends nothing: the bridge program is stopped next, and that ends the call. */
  shutdownNow(): void {
    this.#endTo("app-quit");
    this.#credentials.forgetAll();
    for (const stop of this.#subscriptions) stop();
    for (const { stop } of this.#adapters.values()) stop();
    this.#adapters.clear();
  }

  async #joinBySecret(key: ProductContext, role: VoiceRole, source: LobbyCredentialSource): Promise<void> {
    const generation = this.#generation;
    this.#enter("joining-lobby");
    const credential = await (role === "host"
      ? this.#credentials.forHost(key, source, selfIdOn(this.#link))
      : this.#credentials.forParticipant(key, source));
    // A leave, a disconnected link or a shutdown during the wait has raised the generation; the
    // credential is then dropped.
    if (generation !== this.#generation) return;
    // A string is the reason for a failure. The context is checked again because #followContext
    // looks only at an episode, and none existed during the wait.
    if (typeof credential === "string") this.#fail(credential);
    else if (this.#isCurrent(key, role)) this.#begin(key, role, { credential });
    else this.#endTo("context-ended");
  }

  #begin(key: ProductContext, role: VoiceRole, way: WayIn): void {
    this.#episode = new VoiceEpisode(key, role, way, {
      link: this.#link,
      log: this.#log,
      state: () => this.#state,
      enter: (state) => this.#enter(state),
      changed: () => this.#send(),
      fail: (reason) => this.#fail(reason),
    });
    // Begun only after it is stored, since its callbacks build snapshots from #episode.
    this.#episode.begin();
  }

  async #setSelf(flag: "muted" | "deafened", on: boolean): Promise<VoiceCommandResult> {
    const call = this.activeCall();
    if (!call || !this.#episode) return this.#answer("not-in-call");
    return this.#answer((await this.#episode.setSelf(flag, on, call.lobbyId)) ? undefined : "command-failed");
  }

  #hear(event: BridgeEvent): void {
    if (this.#episode) return this.#episode.hear(event);
    // It connected too late: the microphone is open, and no screen says so.
    if (event.event === "call" && event.state === "connected")
      void leaveCall(this.#link, this.#log, event.lobbyId);
  }

  /**
   * The states disconnected and unavailable end the call; any other state but connected only
   * interrupts it. On connected the same episode begins again, which is how a mute survives:
   * reconnecting gives interrupted, then connected sends the lobby, call and mute commands anew.
   */
  #followLink({ state }: DiscordStatusSnapshot): void {
    if (state === "disconnected" || state === "unavailable") return this.#endTo("discord-disconnected");
    const isInterrupted = this.#state === "interrupted";
    if (state === "connected" && isInterrupted) this.#episode?.begin();
    // A second interruption would repeat the first, and a leave must not turn into a rejoin.
    if (state !== "connected" && !isInterrupted && this.#state !== "leaving") this.#episode?.interrupt();
  }

  /**
   * A move from context "table" to "another" ends the call, and so does a changed role or an
   * adapter that was removed; calls of other products go on.
   */
  #followContext(product: DiscordVoiceProduct): void {
    this.#credentials.keepOnly(product, this.#adapters.get(product)?.adapter.contexts.current()?.contextId);
    const episode = this.#episode;
    if (episode?.key.product === product && !this.#isCurrent(episode.key, episode.role))
      void this.#leaveWith("context-ended");
  }

  #isCurrent({ product, contextId }: ProductContext, role: VoiceRole): boolean {
    const current = this.#adapters.get(product)?.adapter.contexts.current();
    return current?.contextId === contextId && current.role === role;
  }

  /** Only a leave of this very call is shared: one that was overtaken may still be running. */
  async #leaveWith(reason: VoiceEndReason): Promise<void> {
    // From failed this goes to idle, so a leave also clears a failure.
    if (this.#state === "idle" || this.#state === "failed") return this.#endTo(reason);
    // A second caller waits for the same leave, and the first one's reason stands.
    if (this.#state !== "leaving") this.#leaving = this.#doLeave(reason);
    await this.#leaving;
  }

  async #doLeave(reason: VoiceEndReason): Promise<void> {
    const generation = ++this.#generation;
    const episode = this.#episode;
    // Started before the state becomes leaving, because the episode can read the state through its
    // callback.
    const hangingUp = episode?.hangUp();
    this.#enter("leaving");
    await hangingUp;
    // Only the host closes the lobby, and only when the context itself has ended, not on a plain
    // leave.
    if (reason === "context-ended" && episode?.role === "host") await episode.closeLobby();
    // If the link went down meanwhile, #endTo has already run and a new join may be active; ending
    // here would stop that one.
    if (generation === this.#generation) this.#endTo(reason);
  }

  #fail(reason: VoiceFailureReason): void {
    void this.#episode?.hangUp();
    this.#log(`failed (${reason})`);
    this.#episode = null;
    this.#failure = reason;
    this.#enter("failed");
  }

  #endTo(reason: VoiceEndReason): void {
    // Keeps the first reason: a shutdown after a leave still shows why the call ended.
    if (this.#state === "idle") return;
    this.#generation += 1;
    this.#episode?.halt();
    this.#episode = null;
    this.#ended = reason;
    // Entered last, since #enter tells the snapshot and must find the episode gone and the reason
    // set.
    this.#enter("idle");
  }

  #enter(state: VoiceState): void {
    if (state !== this.#state) this.#log(`${this.#state} → ${state}`);
    this.#state = state;
    this.#send();
  }

  #send(): void {
    const snapshot = this.snapshot();
    const text = JSON.stringify(snapshot);
    if (text === this.#lastSent) return;
    // Noted before telling, so a listener that causes another send is compared with this snapshot
    // and not the one before.
    this.#lastSent = text;
    this.#snapshots.tell(snapshot);
  }

  #answer(error?: VoiceCommandError): VoiceCommandResult {
    const voice = this.snapshot();
    return error ? { ok: false, error, voice } : { ok: true, voice };
  }
}
