/** The talk with one bridge process: each command gets its reply or fails, and all output is checked before it is passed on. */
import type { Log } from "../log.ts";
import { parseAudioFrame } from "./audio-frames.ts";
import type { BridgeChild } from "./bridge-process.ts";
import { type Frame, FrameDecoder } from "./frames.ts";
import { parseBridgeLine } from "./messages.ts";
import {
  type BridgeAudioChunk,
  type BridgeCommand,
  type BridgeEvent,
  type BridgeReply,
  type BridgeResult,
  encodeCommand,
} from "./protocol.ts";
import { BridgeRequestError } from "./request-error.ts";

/**
 * What the connection needs from whoever holds it: ids, a log, and somewhere to pass on checked
 * events, audio and the exit.
 */
export interface ConnectionOwner {
  readonly log: Log;
  /** Never the same twice, across processes too. */
  nextId(): number;
  onEvent(event: BridgeEvent): void;
  onAudio(chunk: BridgeAudioChunk): void;
  onExit(code: number | null, signal: string | null): void;
}

export class BridgeConnection {
  /**
   * Resolves after the owner has been told of the exit, and never rejects.
   */
  readonly exited: Promise<void>;
  /** JSON frames that were dropped. */
  malformedLines = 0;
  /** Frames that were sound: a sign of life. */
  messagesHeard = 0;
  readonly #child: BridgeChild;
  readonly #owner: ConnectionOwner;
  /**
   * One entry for each command still without an answer, by its id. Calling the entry settles the
   * promise and removes it.
   */
  readonly #waiting = new Map<number, (answer: BridgeResult | BridgeRequestError) => void>();
  /**
   * Goes false on a kill or an exit and is never set back; a new process needs a new connection.
   */
  #isListening = true;

  constructor(child: BridgeChild, owner: ConnectionOwner) {
    this.#child = child;
    this.#owner = owner;
    const decoder = new FrameDecoder();
    child.onData((bytes) => {
      // The flag is checked for each frame, not once for the batch: a bad frame can kill the
      // process halfway through, and the frames behind it must then be dropped.
      for (const frame of decoder.push(bytes)) if (this.#isListening) this.#hear(frame);
    });
    child.onSpawnError(() => this.#failAll("bridge-not-running", "could not start the Discord bridge"));
    this.exited = new Promise((done) =>
      child.onExit((code, signal) => {
        this.#isListening = false;
        // Waiting commands are failed before the owner hears of the exit, so none of the old ones
        // is still pending when it reacts.
        this.#failAll("bridge-crashed", "the Discord bridge exited");
        owner.onExit(code, signal);
        done();
      }),
    );
  }

  /** The line is written before this returns. */
  send(command: BridgeCommand, timeoutMs: number): Promise<BridgeResult> {
    // If the command cannot be encoded, the throw happens inside this executor and becomes a
    // rejection, before any timer or entry exists.
    return new Promise((resolve, reject) => {
      const id = this.#owner.nextId();
      const line = encodeCommand(id, command);
      // Reply, timeout, refused write and exit all end here. Removing the entry means a reply that
      // comes after the timeout finds nobody.
      const settle = (answer: BridgeResult | BridgeRequestError) => {
        clearTimeout(timer);
        this.#waiting.delete(id);
        if (answer instanceof BridgeRequestError) reject(answer);
        else resolve(answer);
      };
      // Unref keeps a pending command from holding the whole program open.
      const timer = setTimeout(
        () => settle(new BridgeRequestError("timeout", `no reply to ${command.type}`)),
        timeoutMs,
      ).unref();
      // Registered before the write, so the entry is there however soon the reply comes.
      this.#waiting.set(id, settle);
      if (!this.#child.write(line))
        settle(new BridgeRequestError("bridge-not-running", "the bridge input is closed"));
    });
  }

  /** Kills the process if it has not left after the grace. */
  askToLeave(graceMs: number): void {
    const timer = setTimeout(() => {
      this.#owner.log("did not exit after shutdown; killing it");
      this.kill();
    }, graceMs).unref();
    void this.exited.then(() => clearTimeout(timer));
    // Written directly and not through send, because nobody waits for a reply: the exit is the
    // answer. Listening stays on, so last events are still passed on.
    this.#child.write(encodeCommand(this.#owner.nextId(), { type: "shutdown" }));
    this.#child.endInput();
  }

  /** Nothing more that it says is heard. */
  kill(): void {
    // Commands still waiting are not failed here; that happens when the exit is reported.
    this.#isListening = false;
    this.#child.endInput();
    this.#child.kill();
  }

  /**
   * A broken stream or a bad audio frame ends the process, while a bad JSON message is only
   * counted and dropped, since the frame boundaries are still known.
   */
  #hear(frame: Frame): void {
    if (frame.kind === "violation") return this.#killFor(`protocol violation (${frame.reason})`);
    if (frame.kind === "audio") {
      const chunk = parseAudioFrame(frame.payload);
      if (!chunk.ok)
        return this.#killFor(`malformed audio frame (${frame.payload.length} bytes): ${chunk.reason}`);
      this.messagesHeard += 1;
      return this.#owner.onAudio(chunk.value);
    }
    const message = parseBridgeLine(frame.text);
    if (!message.ok) {
      this.malformedLines += 1;
      // Logs the length and a fixed reason, never the text itself, which may carry tokens.
      return this.#owner.log(`dropped a malformed message (${frame.text.length} chars): ${message.reason}`);
    }
    this.messagesHeard += 1;
    if (message.value.type === "event") this.#owner.onEvent(message.value);
    else this.#settle(message.value);
  }

  #settle(reply: BridgeReply): void {
    const answer = reply.ok ? reply.result : new BridgeRequestError(reply.error.code, reply.error.message);
    // A reply whose id is not waiting, such as one to a shutdown or one that came too late, is
    // ignored.
    this.#waiting.get(reply.id)?.(answer);
  }

  #killFor(fault: string): void {
    this.#owner.log(`${fault}; restarting the bridge`);
    this.kill();
  }

  #failAll(code: "bridge-not-running" | "bridge-crashed", message: string): void {
    // Each call deletes its own entry during the loop, which a Map allows without skipping others.
    for (const settle of this.#waiting.values()) settle(new BridgeRequestError(code, message));
  }
}
