/**
 * One stay in a call, from the join to its end: into the lobby, into the call, and back again after a passing fault.
 *
 * Every wait remembers the generation in which it began. A retry, an interruption and the end each begin a new one, so a
 * late answer moves nothing.
 */
import { isSnowflake } from "../../../common/discord/ids.ts";
import { isLinked } from "../../../common/discord/link.ts";
import type {
  ProductContext,
  VoiceFailureReason,
  VoiceRole,
  VoiceState,
} from "../../../common/discord/voice.ts";
import type { BridgeCommand, BridgeEvent } from "../bridge/protocol.ts";
import { readLobbyJoinResult } from "../bridge/readers.ts";
import { discordErrorCode } from "../bridge/request-error.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import type { Log } from "../log.ts";
import { CallRoster } from "./call-roster.ts";
import { leaveCall, tryToSend } from "./leave-call.ts";
import { failureFor, failureForRefusal, type StepCode, verdictFor } from "./step-failures.ts";
import { askProduct, type LobbyCredential, type ServerLobbySource } from "./voice-seams.ts";

const RETRY_DELAYS_MS = [1000, 3000, 10_000];
const CALL_CONNECT_TIMEOUT_MS = 30_000;
const COMMAND_TIMEOUT_MS = 15_000;
const MAX_EARLY_EVENTS = 128;

export type WayIn = { readonly server: ServerLobbySource } | { readonly credential: LobbyCredential };

type LobbyEvent = Extract<BridgeEvent, { lobbyId: string }>;

/** The manager, as an episode sees it. */
export interface EpisodeOwner {
  readonly link: DiscordBridgeLink;
  readonly log: Log;
  state(): VoiceState;
  enter(state: VoiceState): void;
  /** Something in the snapshot may have changed. */
  changed(): void;
  fail(reason: VoiceFailureReason): void;
}

export const selfIdOn = ({ status }: DiscordBridgeLink) => (isLinked(status) ? status.user.id : null);

export const lacksVoiceAccess = ({ status }: DiscordBridgeLink) =>
  status.state === "connected" && status.voiceAccess !== "granted";

export class VoiceEpisode {
  readonly key: ProductContext;
  readonly role: VoiceRole;
  readonly roster: CallRoster;
  /** As the call has them. */
  self = { muted: false, deafened: false };
  /** Held from the lobby's reply until the lobby or the link is lost. */
  lobbyId: string | null = null;
  /** The retry that is being waited for. */
  attempt: number | null = null;

  readonly #way: WayIn;
  readonly #owner: EpisodeOwner;
  /** Discord may speak of a lobby before it has answered which one we are in. */
  #earlyEvents: LobbyEvent[] = [];
  /** As the person left them. A new call begins with the microphone open, and says so before it can be muted again. */
  #wanted = this.self;
  #isRestoringSwitches = false;
  #everConnected = false;
  #retriesUsed = 0;
  #generation = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(key: ProductContext, role: VoiceRole, way: WayIn, owner: EpisodeOwner) {
    this.key = key;
    this.role = role;
    this.#way = way;
    this.#owner = owner;
    const toldHost = "credential" in way ? way.credential.hostDiscordUserId : undefined;
    this.roster = new CallRoster(role === "host" ? selfIdOn(owner.link) : (toldHost ?? null));
  }

  /** At the join, and when the link is back. */
  begin(): void {
    this.#retriesUsed = 0;
    this.halt();
    void this.#run();
  }

  /** Whatever is in flight or waited for comes to nothing. */
  halt(): void {
    this.#generation += 1;
    this.#isRestoringSwitches = true;
    clearTimeout(this.#timer);
  }

  /** The link is down. Nothing is sent, and the context is kept. */
  interrupt(): void {
    this.halt();
    this.#dropLobby();
    this.attempt = null;
    this.#owner.enter("interrupted");
  }

  /** Best effort. A lobby of the auth service's is never left: its members are the service's to set. */
  async hangUp(): Promise<void> {
    this.halt();
    const { lobbyId } = this;
    if (lobbyId === null || this.#owner.link.status.state !== "connected") return;
    const { link, log } = this.#owner;
    await leaveCall(link, log, lobbyId);
    if ("credential" in this.#way) await tryToSend(link, log, { type: "lobby.leave", lobbyId });
  }

  async closeLobby(): Promise<void> {
    try {
      if ("server" in this.#way) await this.#way.server.close?.(this.key);
    } catch {
      this.#owner.log("server lobby close did not complete");
    }
  }

  async setSelf(flag: "muted" | "deafened", on: boolean, lobbyId: string): Promise<boolean> {
    const command: BridgeCommand =
      flag === "muted"
        ? { type: "call.setSelfMute", lobbyId, muted: on }
        : { type: "call.setSelfDeaf", lobbyId, deafened: on };
    const result = await this.#send(command);
    if (typeof result === "string") {
      this.#owner.log(`self ${flag === "muted" ? "mute" : "deaf"} did not complete (${result})`);
      return false;
    }
    this.self = { ...this.self, [flag]: on };
    this.#wanted = { ...this.#wanted, [flag]: on };
    this.#owner.changed();
    return true;
  }

  hear(event: BridgeEvent): void {
    if (!("lobbyId" in event)) return;
    const state = this.#owner.state();
    if (this.lobbyId === event.lobbyId && state !== "leaving") return this.#apply(event);
    const awaitsLobby = this.lobbyId === null && (state === "joining-lobby" || state === "reconnecting");
    if (awaitsLobby && this.#earlyEvents.length < MAX_EARLY_EVENTS) this.#earlyEvents.push(event);
  }

  /** Goes on from where the episode stands. */
  async #run(): Promise<void> {
    const generation = this.#generation;
    const superseded = () => generation !== this.#generation;
    this.attempt = null;
    if (this.lobbyId === null) await this.#enterLobby(superseded);
    const { lobbyId } = this;
    if (superseded() || lobbyId === null) return;

    this.#showProgress();
    if (lacksVoiceAccess(this.#owner.link)) return this.#owner.fail("needs-voice-access");
    const result = await this.#send({ type: "call.start", lobbyId });
    if (superseded()) return;
    if (typeof result === "string") return this.#stepFailed(result);
    if (this.#owner.state() !== "connected")
      this.#timer = setTimeout(() => this.#stepFailed("timeout"), CALL_CONNECT_TIMEOUT_MS).unref();
    await this.#restoreSwitches(lobbyId);
  }

  /** Who had muted themselves must not be heard because a line dropped. */
  async #restoreSwitches(lobbyId: string): Promise<void> {
    const generation = this.#generation;
    const superseded = () => generation !== this.#generation;
    if (this.#wanted.muted && !(await this.setSelf("muted", true, lobbyId)) && !superseded())
      return this.#owner.fail("bridge-error");
    const isDeafened =
      !superseded() && this.#wanted.deafened && (await this.setSelf("deafened", true, lobbyId));
    if (superseded()) return;
    this.#isRestoringSwitches = false;
    this.self = this.#wanted = { ...this.self, deafened: isDeafened };
    this.#owner.changed();
  }

  async #enterLobby(superseded: () => boolean): Promise<void> {
    this.#showProgress();
    const command = await this.#lobbyCommand(superseded);
    if (!command || superseded()) return;
    if (lacksVoiceAccess(this.#owner.link)) return this.#owner.fail("needs-voice-access");
    const result = await this.#send(command);
    const lobbyId = typeof result === "string" ? undefined : readLobbyJoinResult(result)?.lobbyId;
    if (superseded()) {
      if (lobbyId && command.type === "lobby.join")
        void tryToSend(this.#owner.link, this.#owner.log, { type: "lobby.leave", lobbyId });
      return;
    }
    if (typeof result === "string") return this.#stepFailed(result);
    if (!lobbyId || ("lobbyId" in command && command.lobbyId !== lobbyId))
      return this.#stepFailed("malformed-result");

    this.lobbyId = lobbyId;
    this.#owner.enter("in-lobby");
    for (const event of this.#earlyEvents.splice(0))
      if (event.lobbyId === this.lobbyId && !superseded()) this.#apply(event);
  }

  /** The service is asked at every join and rejoin, so that a removal holds from the next one on. */
  async #lobbyCommand(superseded: () => boolean): Promise<BridgeCommand | void> {
    const way = this.#way;
    if ("credential" in way) return { type: "lobby.join", lobbySecret: way.credential.secret.reveal() };
    const answer = await askProduct(() => way.server.ensure(this.key));
    if (superseded()) return;
    if (!answer.ok) {
      if (answer.reason === "unreachable") return this.#stepFailed("offline");
      this.#owner.log(`server lobby not available (${answer.reason})`);
      return this.#owner.fail(failureForRefusal(answer.reason));
    }
    const { lobbyId, hostDiscordUserId } = answer;
    if (!isSnowflake(lobbyId)) return this.#stepFailed("malformed-result");
    if (this.role === "participant" && isSnowflake(hostDiscordUserId)) this.roster.hostId = hostDiscordUserId;
    return { type: "lobby.enter", lobbyId };
  }

  #apply(event: LobbyEvent): void {
    if (event.event === "call") return this.#followCall(event);
    if (event.event === "lobby") {
      if (event.state === "joined") return;
      this.#dropLobby();
      return this.#stepFailed(event.error ?? (event.state === "left" ? "lobby-dropped" : "internal"));
    }
    this.roster.apply(event);
    // Somebody may mute themselves in Discord's own window.
    if (event.event === "voice" && event.userId === selfIdOn(this.#owner.link)) this.#followSwitches(event);
    this.#owner.changed();
  }

  #followSwitches({ muted, deafened }: { muted: boolean; deafened: boolean }): void {
    this.self = { muted, deafened };
    const wanted = this.#wanted;
    // What a call says while it ends or begins can close the microphone for the next one, but not open it.
    const isSettled = !this.#isRestoringSwitches && this.#owner.state() === "connected";
    this.#wanted = isSettled
      ? this.self
      : { muted: muted || wanted.muted, deafened: deafened || wanted.deafened };
  }

  #followCall({ lobbyId, state, error }: Extract<LobbyEvent, { event: "call" }>): void {
    if (state === "joining") return;
    if (state === "reconnecting") return this.#owner.enter(state);
    if (state !== "connected")
      return this.#stepFailed(error ?? (state === "failed" ? "internal" : "call-dropped"));
    clearTimeout(this.#timer);
    this.#everConnected = true;
    this.#retriesUsed = 0;
    this.attempt = null;
    this.#owner.enter(state);
    // It may connect by itself during the wait for a retry, which would have muted again.
    if (this.#isRestoringSwitches) void this.#restoreSwitches(lobbyId);
  }

  #stepFailed(code: StepCode): void {
    const verdict = verdictFor(code, { isConnected: this.#owner.link.status.state === "connected" });
    this.#owner.log(`step failed (${code}) → ${verdict}`);
    if (verdict === "link-down") return this.interrupt();
    const delay = RETRY_DELAYS_MS[this.#retriesUsed];
    if (verdict === "fail" || delay === undefined) return this.#owner.fail(failureFor(code));
    this.attempt = ++this.#retriesUsed;
    this.halt();
    this.#timer = setTimeout(() => void this.#run(), delay).unref();
    this.#showProgress();
  }

  #showProgress(): void {
    if (this.#everConnected) this.#owner.enter("reconnecting");
    else this.#owner.enter(this.lobbyId === null ? "joining-lobby" : "joining-call");
  }

  #dropLobby(): void {
    this.lobbyId = null;
    this.roster.clear();
    this.#earlyEvents = [];
  }

  /** The result, or the code of the failure. */
  #send(command: BridgeCommand) {
    return this.#owner.link.requestConnected(command, COMMAND_TIMEOUT_MS).catch(discordErrorCode);
  }
}
