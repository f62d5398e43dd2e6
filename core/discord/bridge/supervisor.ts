/**
 * The life of the bridge program: the handshake, restarts after a crash within a limit, and the two ways to stop.
 * A restart is a new process. It holds nothing of the old one's sign-in, call or devices, and no command is repeated.
 */
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import { type Log, logAs } from "../log.ts";
import { BridgeConnection } from "./bridge-connection.ts";
import type { BridgeChild } from "./bridge-process.ts";
import {
  type BridgeAudioChunk,
  type BridgeCommand,
  type BridgeEvent,
  type BridgeResult,
  DISCORD_BRIDGE_PROTOCOL_VERSION as VERSION,
} from "./protocol.ts";
import { type HelloResult, readHelloResult } from "./readers.ts";
import { type BridgeRequestCode, BridgeRequestError, discordErrorCode } from "./request-error.ts";

export type SupervisorState = "idle" | "starting" | "ready" | "restarting" | "stopping" | "failed";

export type SupervisorFailure =
  | "bridge-missing"
  | "protocol-mismatch"
  | "handshake-failed"
  | "simulated-bridge"
  | "restart-limit";

const DEFAULTS = {
  handshakeTimeoutMs: 5000,
  requestTimeoutMs: 15_000,
  stopGraceMs: 1500,
  restartDelaysMs: [500, 2000, 5000],
  maxRestarts: 3,
  restartWindowMs: 60_000,
  allowSimulated: false,
};
const QUIT_GRACE_MS = 500;
const CANNOT_START = "could not start the Discord bridge";

export interface SupervisorOptions extends Partial<typeof DEFAULTS> {
  readonly executablePath: string;
  readonly applicationId: string;
  readonly spawn: (executablePath: string) => BridgeChild;
  readonly log?: Log;
  readonly now?: () => number;
}

export const notRunning = () =>
  new BridgeRequestError("bridge-not-running", "the Discord bridge is not running");
const overtaken = () =>
  new BridgeRequestError("bridge-not-running", "the Discord bridge was stopped while starting");

export class DiscordBridgeSupervisor {
  readonly #options: Required<SupervisorOptions>;
  readonly #states = createListeners<[SupervisorState, SupervisorFailure | null]>();
  readonly #events = createListeners<[BridgeEvent]>();
  readonly #audio = createListeners<[BridgeAudioChunk]>();
  readonly #restarts = createListeners<[HelloResult]>();
  #connection: BridgeConnection | null = null;
  #state: SupervisorState = "idle";
  #failure: SupervisorFailure | null = null;
  #hello: HelloResult | null = null;
  #starting: Promise<HelloResult> | null = null;
  #restartTimes: number[] = [];
  #restartTimer: NodeJS.Timeout | undefined;
  #nextId = 1;
  /** Every stop raises it, so that a launch can tell that it was overtaken. */
  #stopEpoch = 0;

  readonly onState = this.#states.add;
  readonly onEvent = this.#events.add;
  readonly onAudio = this.#audio.add;
  /** A new process has taken the place of one that crashed. */
  readonly onRestarted = this.#restarts.add;

  constructor(options: SupervisorOptions) {
    this.#options = {
      ...DEFAULTS,
      log: logAs("discord-bridge", "warn"),
      now: () => performance.now(),
      ...options,
    };
  }

  get state(): SupervisorState {
    return this.#state;
  }

  get failure(): SupervisorFailure | null {
    return this.#failure;
  }

  get malformedLines(): number {
    return this.#connection?.malformedLines ?? 0;
  }

  /** While one process lives, it answers the very same record. */
  start(): Promise<HelloResult> {
    if (this.#state === "ready" && this.#hello) return Promise.resolve(this.#hello);
    if (this.#starting) return this.#starting;
    if (this.#state === "stopping" && this.#connection) {
      const epoch = this.#stopEpoch;
      return this.#connection.exited.then(() =>
        epoch === this.#stopEpoch ? this.start() : Promise.reject(overtaken()),
      );
    }
    // Whoever waits for the restart that this start brings forward must still hear of the new process.
    const replacesCrashed = this.#state === "restarting";
    clearTimeout(this.#restartTimer);
    this.#restartTimes = [];
    this.#failure = null;
    this.#enter("starting");
    return this.#shareLaunch({ replacesCrashed });
  }

  async request(command: BridgeCommand, timeoutMs = this.#options.requestTimeoutMs): Promise<BridgeResult> {
    const connection = this.#connection;
    if (!connection || this.#state !== "ready") throw notRunning();
    try {
      return await connection.send(command, timeoutMs);
    } catch (error) {
      if (discordErrorCode(error) === "timeout") void this.#killIfHung(connection);
      throw error;
    }
  }

  /** Ends the process at once, and whatever it holds open with it. A new one follows, as after a crash. */
  replace(): void {
    if (this.#state === "ready") this.#connection?.kill();
  }

  /** Resolves once the process has exited. */
  async stop(): Promise<void> {
    await this.#beginStop(this.#options.stopGraceMs)?.exited;
  }

  /** For a quit, which cannot wait. What was asked before this is on the program's input ahead of `shutdown`. */
  stopNow(): void {
    this.#beginStop(Math.min(this.#options.stopGraceMs, QUIT_GRACE_MS));
  }

  #beginStop(graceMs: number): BridgeConnection | null {
    this.#stopEpoch += 1;
    this.#starting = null;
    clearTimeout(this.#restartTimer);
    const connection = this.#connection;
    if (connection) this.#enter("stopping");
    else if (this.#state !== "failed") this.#enter("idle");
    connection?.askToLeave(graceMs);
    return connection;
  }

  #shareLaunch({ replacesCrashed }: { replacesCrashed: boolean }): Promise<HelloResult> {
    const launch = this.#launch().finally(() => {
      if (this.#starting === launch) this.#starting = null;
    });
    this.#starting = launch;
    if (replacesCrashed) launch.then(this.#restarts.tell, ignoreFailure);
    return launch;
  }

  async #launch(): Promise<HelloResult> {
    const { applicationId, handshakeTimeoutMs, allowSimulated } = this.#options;
    const epoch = this.#stopEpoch;
    let connection: BridgeConnection;
    try {
      connection = this.#connection = this.#connect();
    } catch {
      throw this.#failLaunch("bridge-missing", CANNOT_START);
    }
    const answer = await connection
      .send({ type: "hello", protocolVersion: VERSION, applicationId }, handshakeTimeoutMs)
      .catch(discordErrorCode);
    if (epoch !== this.#stopEpoch) throw overtaken();
    if (answer === "bridge-not-running") throw this.#failLaunch("bridge-missing", CANNOT_START, answer);
    if (answer === "protocol-mismatch")
      throw this.#failLaunch(answer, "the Discord bridge refused the protocol version", answer);
    if (typeof answer === "string")
      throw this.#failLaunch("handshake-failed", "the Discord bridge handshake failed", answer);

    const hello = readHelloResult(answer);
    if (!hello) throw this.#failLaunch("handshake-failed", "malformed hello reply");
    if (hello.protocolVersion !== VERSION) {
      const detail = `bridge speaks protocol ${hello.protocolVersion}, Tavro speaks ${VERSION}`;
      throw this.#failLaunch("protocol-mismatch", detail);
    }
    if (hello.simulated && !allowSimulated)
      throw this.#failLaunch("simulated-bridge", "refused a simulated (test-only) bridge");
    this.#hello = hello;
    this.#enter("ready");
    return hello;
  }

  #connect(): BridgeConnection {
    const { spawn, executablePath, log } = this.#options;
    const connection: BridgeConnection = new BridgeConnection(spawn(executablePath), {
      log,
      nextId: () => this.#nextId++,
      onEvent: this.#events.tell,
      onAudio: this.#audio.tell,
      onExit: (code, signal) => {
        if (this.#connection === connection) this.#onExit(code, signal);
      },
    });
    return connection;
  }

  #failLaunch(failure: SupervisorFailure, detail: string, code?: BridgeRequestCode): BridgeRequestError {
    const connection = this.#connection;
    this.#connection = null;
    connection?.kill();
    this.#options.log(`${failure}: ${detail}${code ? ` (${code})` : ""}`);
    this.#failure = failure;
    this.#enter("failed");
    return new BridgeRequestError(failure === "protocol-mismatch" ? failure : "bridge-not-running", detail);
  }

  /** During a launch there is nothing to do: its `hello` fails. */
  #onExit(code: number | null, signal: string | null): void {
    this.#connection = this.#hello = null;
    if (this.#state === "stopping") return this.#enter("idle");
    if (this.#state !== "ready") return;
    this.#options.log(`exited unexpectedly (code ${code}, signal ${signal})`);
    this.#scheduleRestart();
  }

  #scheduleRestart(): void {
    const { now, restartWindowMs, maxRestarts, restartDelaysMs, log } = this.#options;
    const recent = this.#restartTimes.filter((time) => now() - time < restartWindowMs);
    if (recent.length >= maxRestarts) {
      this.#failure = "restart-limit";
      log("crashed too often; giving up until asked again");
      return this.#enter("failed");
    }
    this.#restartTimes = [...recent, now()];
    const delay = restartDelaysMs[recent.length] ?? restartDelaysMs.at(-1);
    this.#restartTimer = setTimeout(() => void this.#shareLaunch({ replacesCrashed: true }), delay).unref();
    this.#enter("restarting");
  }

  /**
   * A late reply may be Discord's fault. The list of devices needs neither a sign-in nor a network, so a program that
   * says nothing at all when asked for it hangs, and is restarted like one that crashed.
   */
  async #killIfHung(connection: BridgeConnection): Promise<void> {
    const heard = connection.messagesHeard;
    await connection.send({ type: "devices.list" }, this.#options.handshakeTimeoutMs).catch(ignoreFailure);
    if (connection !== this.#connection || this.#state !== "ready" || connection.messagesHeard !== heard)
      return;
    this.#options.log("stopped answering; restarting the bridge");
    connection.kill();
  }

  #enter(state: SupervisorState): void {
    this.#state = state;
    this.#states.tell(state, state === "failed" ? this.#failure : null);
  }
}
