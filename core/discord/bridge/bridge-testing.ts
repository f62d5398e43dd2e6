/** A bridge process in memory, for tests that run on a fake clock. */
import type { BridgeChild } from "./bridge-process.ts";
import { encodeJsonFrame } from "./frames.ts";
import type { BridgeCommand } from "./protocol.ts";

/**
 * Enough for readHelloResult to accept; simulated is left out and so reads as false.
 */
export const SOUND_HELLO = {
  protocolVersion: 5,
  bridgeVersion: "1",
  sdk: { state: "available", version: "1" },
};

/** A result, the code of a refusal, or null for silence. */
export type Answering = (command: BridgeCommand) => object | string | null;

export class FakeChild implements BridgeChild {
  readonly received: (BridgeCommand & { id: number })[] = [];
  /**
   * Can be replaced in the middle of a test; write looks it up anew for each command.
   */
  answer: Answering;
  isAlive = true;
  /**
   * Set to false to play a program that ignores the end of its input and goes only when killed.
   */
  leavesWhenAsked = true;
  #hear: (bytes: Uint8Array) => void = () => {};
  #exited: (code: number | null, signal: string | null) => void = () => {};

  constructor(answer: Answering) {
    this.answer = answer;
  }

  write(line: string): boolean {
    const command = JSON.parse(line) as BridgeCommand & { id: number };
    this.received.push(command);
    const answer = this.answer(command);
    // A text answer becomes a refusal with that text as its code. An object becomes the result of
    // a good reply.
    const outcome =
      typeof answer === "string" ? { ok: false, error: { code: answer, message: "" } } : { ok: true };
    if (answer !== null) this.say({ type: "reply", id: command.id, result: answer, ...outcome });
    return true;
  }

  say(message: object): void {
    this.print(encodeJsonFrame(message));
  }

  print(bytes: Uint8Array): void {
    // Delivery waits for a microtask, so a reply never arrives inside the write that caused it.
    queueMicrotask(() => this.#hear(bytes));
  }

  endInput(): void {
    if (this.leavesWhenAsked) this.kill();
  }

  kill(): void {
    // The exit is reported once, however often kill is called, and after the caller's own code has
    // finished.
    if (this.isAlive) queueMicrotask(() => this.#exited(null, "SIGKILL"));
    this.isAlive = false;
  }

  onData(listener: (bytes: Uint8Array) => void): void {
    // Holds one listener; a second call replaces the first.
    this.#hear = listener;
  }

  onExit(listener: (code: number | null, signal: string | null) => void): void {
    this.#exited = listener;
  }

  onSpawnError(): void {}
}
