/**
 * Stands in for the native bridge program. The core starts a real child process and speaks the real protocol through its
 * pipes; the child passes the bytes on to this side, where all such programs share one Discord and a test can steer them.
 */
import { randomBytes } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { createInterface } from "node:readline";
import type { Duplex } from "node:stream";

import type { DeviceKind } from "../../common/discord/audio-devices.ts";
import type { DiscordUser } from "../../common/discord/link.ts";
import { encodeAudioFrame } from "../../core/discord/bridge/audio-frames.ts";
import { encodeJsonFrame } from "../../core/discord/bridge/frames.ts";
import type {
  BridgeCommand,
  BridgeErrorCode,
  BridgeEventBody,
  ScopeSet,
} from "../../core/discord/bridge/protocol.ts";
import type { DiscordWorld, Grant } from "./discord-state.ts";
import { PEOPLE } from "./frame/accounts.ts";
import type { StandInServer } from "./frame/server.ts";

/** A text is the code of a refusal, and null is no reply at all. */
type Answer = object | BridgeErrorCode | null;

/** The core gives it neither arguments nor variables, so the port stands in its text. */
const programFor = (port: string) => `#!${process.execPath}
const line = require("node:net").connect({ port: ${port}, host: "127.0.0.1", allowHalfOpen: true });
const facts = encodeURIComponent(JSON.stringify({ pid: process.pid, env: process.env }));
line.write("GET /?facts=" + facts + " HTTP/1.1\\r\\nHost: bridge\\r\\nConnection: Upgrade\\r\\nUpgrade: bridge\\r\\n\\r\\n");
process.stdin.pipe(line);
line.pipe(process.stdout);
for (const event of ["end", "error"]) line.on(event, () => process.exit());
`;

/**
 * Writes an executable script that connects back to this server, then wraps each connection in a
 * bridge, added to world.bridges in order of arrival. No upgrade response is sent: the child
 * copies everything from the socket to its standard output, so response headers would land in the
 * middle of the protocol.
 */
export async function installBridgeProgram(path: string, server: StandInServer, world: DiscordWorld) {
  await writeFile(path, programFor(new URL(server.url).port), { mode: 0o755 });
  server.http.on("upgrade", (request, line, head) => {
    // Bytes that arrived together with the upgrade request are put back on the stream. Without
    // this, the first command could be lost.
    line.unshift(head);
    const facts = new URL(request.url ?? "", server.url).searchParams.get("facts") ?? "";
    world.bridges.push(new StandInBridge(world, line, JSON.parse(facts) as StandInBridge["process"]));
  });
}

/**
 * The far end of one child process. A command goes from #hear to #answer, then to #answerSignedIn
 * once there is a user, then to #answerInLobby if it names the entered lobby; each step handles
 * its own commands and passes the rest on. The public fields show a test what the core has asked
 * for, and the public methods play the events that no command causes.
 */
export class StandInBridge {
  readonly process: { readonly pid: number; readonly env: Record<string, string> };
  /**
   * Holds each command in order of arrival, also those that were refused or came while the bridge
   * was hung.
   */
  readonly received: BridgeCommand[] = [];
  /** Commands that are refused with this code, until the row is deleted. */
  readonly refusals = new Map<BridgeCommand["type"], BridgeErrorCode>();
  readonly chosen: Record<DeviceKind, string> = { input: "system-default", output: "system-default" };
  user: DiscordUser | null = null;
  presence: BridgeCommand | null = null;
  lobbyId: string | null = null;
  isInCall = false;
  switches = { muted: false, deafened: false };
  /**
   * startedAt is the zero point for the times of audio frames, seq numbers those frames, and
   * allowed holds the ids of users who may be recorded. Null means that nothing is being captured.
   */
  capture: { captureId: string; startedAt: number; seq: number; allowed: Set<string> } | null = null;

  readonly #world: DiscordWorld;
  readonly #line: Duplex;
  #grant: Grant | undefined;
  #isHung = false;

  constructor(world: DiscordWorld, line: Duplex, facts: StandInBridge["process"]) {
    this.#world = world;
    this.#line = line;
    this.process = facts;
    line.on("error", () => line.destroy());
    // Covers a connection that breaks without an orderly end. After an "end" it does nothing more,
    // since #leaveCall returns at once when no call is on.
    line.on("close", () => this.#leaveCall());
    // The child closes its side when the core closes its input. Ending this side in return is what
    // makes the child exit, so a hung bridge withholds it and the process stays.
    line.on("end", () => {
      this.#leaveCall();
      if (!this.#isHung) line.end();
    });
    // Commands arrive as one JSON object per line, so readline does the framing.
    createInterface({ input: line })
      .on("error", () => line.destroy())
      .on("line", (text) => this.#hear(JSON.parse(text) as BridgeCommand & { id: number }));
  }

  /**
   * Signal 0 delivers nothing and just tests whether the process can be signalled; the call throws
   * once the process is gone.
   */
  get isRunning(): boolean {
    try {
      return process.kill(this.process.pid, 0);
    } catch {
      return false;
    }
  }

  /**
   * The child exits when its connection ends, so the core sees the process vanish without a reply
   * or a closing event. This works on a hung bridge too.
   */
  crash(): void {
    this.#line.end();
  }

  /** It answers nothing more, and does not leave when asked to. */
  hang(): void {
    this.#isHung = true;
  }

  /**
   * The one way out for replies, events and audio. Bytes are dropped silently when the bridge is
   * hung or the connection can no longer be written to.
   */
  write(bytes: Uint8Array): void {
    if (this.#line.writable && !this.#isHung) this.#line.write(bytes);
  }

  emit(event: BridgeEventBody): void {
    this.write(encodeJsonFrame({ type: "event", ...event }));
  }

  /** Discord no longer counts this user a member. */
  putOut(): void {
    // The id is copied first because the event needs it after the field is cleared, and the call
    // is left first because #leaveCall still needs the field.
    const { lobbyId } = this;
    this.#leaveCall();
    this.lobbyId = null;
    if (lobbyId) this.emit({ event: "lobby", lobbyId, state: "left" });
  }

  /** The samples have just been spoken. Answers whether they were passed on. */
  overhear(speaker: DiscordUser, samples: Int16Array, { despiteConsent = false } = {}): boolean {
    const { capture } = this;
    // Without a capture, or without leave to record this speaker, nothing is sent and no sequence
    // number is used. despiteConsent skips the leave but still needs a capture.
    if (!capture || !(despiteConsent || capture.allowed.has(speaker.id))) return false;
    const endedAtMs = Date.now() - capture.startedAt;
    // At 16,000 samples a second, 16 samples last one millisecond. 8,000 samples that end at 2,000
    // ms start at 1,500; if they end at 300 ms, the start is held at 0 instead of going negative.
    const startedAtMs = Math.max(0, endedAtMs - Math.round(samples.length / 16));
    const who = {
      captureId: capture.captureId,
      userId: speaker.id,
      localMicrophone: speaker.id === this.user?.id,
    };
    // The number is raised before use, so the first frame of a capture has seq 1.
    const when = { seq: ++capture.seq, startedAtMs, endedAtMs, cutAtMaxLength: false };
    this.write(encodeAudioFrame({ ...who, ...when, sampleRate: 16_000, samples }));
    return true;
  }

  /**
   * The id is split off to address the reply, so received holds the bare command.
   */
  #hear({ id, ...sent }: BridgeCommand & { id: number }): void {
    const command = sent as BridgeCommand;
    this.received.push(command);
    if (this.#isHung) return;
    // A planned refusal is looked up first, and the command then has no effect on the bridge: a
    // refused "call.start" starts no call.
    const answer = this.refusals.get(command.type) ?? this.#answer(command);
    if (answer === null) return;
    const outcome =
      typeof answer === "string"
        ? { ok: false, error: { code: answer, message: "the program’s own words" } }
        : { ok: true, result: answer };
    this.write(encodeJsonFrame({ type: "reply", id, ...outcome }));
  }

  #answer(command: BridgeCommand): Answer {
    const world = this.#world;
    // oxlint-disable-next-line typescript/switch-exhaustiveness-check -- the rest is passed on
    switch (command.type) {
      case "hello":
        return {
          protocolVersion: 5,
          bridgeVersion: "1",
          sdk: { state: "available", version: "1" },
          ...world.hello,
        };
      case "shutdown":
        // Gets no reply: the closed connection, and the exit it causes in the child, is the
        // answer.
        this.#line.end();
        return null;
      case "auth.begin":
      case "auth.authorize":
        return this.#authorise(command.type, command.scopes);
      case "auth.restore":
        return this.#signIn(command.accessToken);
      case "auth.signOut":
        // Changes the grant object itself, so whoever else holds that grant sees it as dead.
        // Without revoke, signing out leaves it alive.
        if (command.revoke && this.#grant) this.#grant.isAlive = false;
        // Must come before the user is cleared, because the event that tells the others who left
        // takes its id from that field.
        this.#leaveCall();
        this.user = null;
        return {};
      case "devices.list":
        return {
          ...world.devices,
          currentInput: this.#device("input"),
          currentOutput: this.#device("output"),
        };
      case "devices.setInput":
        return this.#choose("input", command.deviceId);
      case "devices.setOutput":
        return this.#choose("output", command.deviceId);
      default:
        return this.user ? this.#answerSignedIn(command, this.user) : "not-connected";
    }
  }

  #answerSignedIn(command: BridgeCommand, user: DiscordUser): Answer {
    const world = this.#world;
    const friends = world.friendsOf(user);
    // oxlint-disable-next-line typescript/switch-exhaustiveness-check -- the rest is passed on
    switch (command.type) {
      case "presence.set":
      case "presence.clear":
        this.presence = command.type === "presence.set" ? command : null;
        return {};
      case "friends.list":
        return { friends };
      case "invite.send":
        return {};
      case "friends.block":
      case "friends.unblock": {
        const row = friends.find(({ id }) => id === command.userId);
        if (!row) return "not-found";
        // Blocking puts a changed row in the old one's place; unblocking puts nothing there, so
        // the person leaves the list instead of returning as a friend. The splice edits the array
        // that friendsOf returned.
        const kept = command.type === "friends.block" ? [{ ...row, relationship: "blocked" as const }] : [];
        friends.splice(friends.indexOf(row), 1, ...kept);
        return {};
      }
      case "lobby.join":
        // Membership is added first because #enter refuses anyone who is not a member.
        // "lobby.enter" skips this step and so works for existing members alone.
        world.lobbies.get(world.openLobby(command.lobbySecret))?.add(user.id);
        return this.#enter(world.openLobby(command.lobbySecret), user);
      case "lobby.enter":
        return this.#enter(command.lobbyId, user);
      case "capture.allow":
        // An id from an earlier capture, or any id while none is running, is not found, so late
        // consent cannot leak into a newer capture.
        if (this.capture?.captureId !== command.captureId) return "not-found";
        this.capture.allowed[command.allowed ? "add" : "delete"](command.userId);
        return {};
      case "capture.stop":
        this.#stopCapture();
        return {};
      default:
        // Commands that name no lobby end here as unknown. Those that do must name the lobby this
        // bridge has entered, not merely one that exists.
        if (!("lobbyId" in command)) return "unknown-command";
        return command.lobbyId === this.lobbyId ? this.#answerInLobby(command, user) : "not-found";
    }
  }

  /**
   * Events emitted directly here reach the core before the reply, which #hear writes after this
   * returns. A lobby command that is not named in the branches is taken as leaving the call.
   */
  #answerInLobby(command: Extract<BridgeCommand, { lobbyId: string }>, user: DiscordUser): Answer {
    const { lobbyId } = command;
    if (command.type === "call.start") {
      this.isInCall = true;
      // Each call starts unmuted and undeafened, whatever was set in the one before.
      this.switches = { muted: false, deafened: false };
      this.emit({ event: "call", lobbyId, state: "connected" });
      // Introduces both sides: each bridge in the call hears of the newcomer, and the newcomer
      // hears of each other one. The check keeps it from being told of itself twice.
      for (const other of this.#world.inCall(lobbyId)) {
        other.emit(this.#presenceEvent(lobbyId, true));
        if (other !== this) this.emit(other.#presenceEvent(lobbyId, true));
      }
    } else if (command.type === "call.setSelfMute" || command.type === "call.setSelfDeaf") {
      const change =
        command.type === "call.setSelfMute" ? { muted: command.muted } : { deafened: command.deafened };
      // Merges one switch into the pair and then sends both, so deafening someone already muted
      // reports both as true.
      this.switches = { ...this.switches, ...change };
      for (const other of this.#world.inCall(lobbyId))
        other.emit({ event: "voice", lobbyId, userId: user.id, ...this.switches, speaking: false });
    } else if (command.type === "capture.start") {
      const { captureId } = command;
      this.capture = { captureId, startedAt: Date.now(), seq: 0, allowed: new Set() };
      // Delayed until the current work is done, so the reply to "capture.start" is written before
      // the event that says it is active.
      queueMicrotask(() => this.emit({ event: "capture", captureId, state: "active" }));
    } else this.#leaveCall();
    return {};
  }

  #authorise(type: "auth.begin" | "auth.authorize", scopes: ScopeSet): Answer {
    // Returns before an approval is taken, so a request made while signed in does not use up the
    // next planned answer.
    if (this.user) return "bad-request";
    // Takes one planned answer per request. With none left the value is undefined, which counts as
    // approval, and "auth.begin" then signs in the default user.
    const approval = this.#world.approvals.shift();
    if (approval === "never-answer") return null;
    if (approval === "deny") return "auth-denied";
    if (type === "auth.begin") {
      const tokens = this.#world.issue(approval?.as ?? this.#world.userOf(PEOPLE.ada), scopes);
      this.#signIn(tokens.accessToken);
      return { user: this.user, tokens };
    }
    // This path hands out a code and signs nobody in: the bridge has no user until a token arrives
    // through "auth.restore". The verifier is kept under the code so that the exchange can be
    // matched to it.
    const [code, verifier] = [randomBytes(16).toString("hex"), randomBytes(32).toString("base64url")];
    this.#world.codes.set(code, { verifier, scopes, user: approval?.as });
    return { code, codeVerifier: verifier, redirectUri: "http://127.0.0.1/callback" };
  }

  /**
   * A token without a living grant also clears the current user, so a failed restore leaves the
   * bridge signed out.
   */
  #signIn(accessToken: string): Answer {
    this.#grant = this.#world.livingGrant("accessToken", accessToken);
    this.user = this.#grant?.user ?? null;
    return this.user ? { user: this.user } : "invalid-token";
  }

  /**
   * The lobby must exist, the user must be a member, and the grant must carry the "communications"
   * scope. A refusal leaves the lobby entered earlier in place.
   */
  #enter(lobbyId: string, user: DiscordUser): Answer {
    const members = this.#world.lobbies.get(lobbyId);
    if (!members) return "not-found";
    if (!members.has(user.id) || this.#grant?.scopes !== "communications") return "forbidden";
    this.lobbyId = lobbyId;
    this.emit({ event: "lobby", lobbyId, state: "joined" });
    return { lobbyId };
  }

  /**
   * Describes this bridge's own user, whichever bridge sends it on, so it has to be built while
   * the user is still set.
   */
  #presenceEvent(lobbyId: string, present: boolean): BridgeEventBody {
    const { id = "", ...names } = this.user ?? {};
    return { event: "participant", lobbyId, userId: id, present, ...names };
  }

  /**
   * May be called at any time, since it does nothing outside a call. The flag is cleared before
   * the others are told, and a running capture ends with the call. The lobby stays entered, so a
   * new call can start without joining again.
   */
  #leaveCall(): void {
    const { lobbyId } = this;
    if (!this.isInCall || !lobbyId) return;
    this.isInCall = false;
    this.#stopCapture();
    for (const other of this.#world.inCall(lobbyId)) other.emit(this.#presenceEvent(lobbyId, false));
  }

  /**
   * Announces the stop just when something was running, so repeated calls send one event.
   */
  #stopCapture(): void {
    if (this.capture) this.emit({ event: "capture", captureId: this.capture.captureId, state: "stopped" });
    this.capture = null;
  }

  /**
   * Falls back from the chosen device to the default one, then to null when neither is listed. The
   * choice itself is kept, so a device that disappears and returns is current again.
   */
  #device(kind: DeviceKind) {
    const listed = this.#world.devices[kind];
    return (
      listed.find(({ id }) => id === this.chosen[kind]) ?? listed.find(({ isDefault }) => isDefault) ?? null
    );
  }

  /**
   * "system-default" is accepted even when no device is listed, and current is then null. An
   * unknown id changes nothing.
   */
  #choose(kind: DeviceKind, deviceId: string): Answer {
    const exists =
      deviceId === "system-default" || this.#world.devices[kind].some(({ id }) => id === deviceId);
    if (!exists) return "not-found";
    this.chosen[kind] = deviceId;
    return { current: this.#device(kind) };
  }
}
