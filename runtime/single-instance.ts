/**
 * One process a data folder. The holder listens on a socket whose place follows from the folder; a
 * second start finds it there, hands over its command line and learns that it must end. When the holder
 * is ending itself, the second start waits for its place instead.
 */
import { createHash } from "node:crypto";
import { chmodSync, lstatSync, mkdirSync, realpathSync, rmSync, statSync } from "node:fs";
import { connect, createServer } from "node:net";
import type { Server, Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

import type { Platform } from "./application-types.ts";

export interface SecondInstance {
  readonly argv: readonly string[];
  readonly workingFolder: string;
}

/** The system cuts longer names of sockets. */
const LONGEST_SOCKET_PATH = 95;
const PATIENCE_MS = 5_000;
/** A holder that ends may first finish what it writes, and then closes its browser. */
const PATIENCE_WITH_ENDING_MS = 10_000;
const ENDS = "ends\n";
/** No command line is longer; a stranger must not fill the memory. */
const LONGEST_HANDOVER = 4_000_000;

/** Hears of a second start. False when this process is ending, and cannot show anything any more. */
type HearSecondInstance = (second: SecondInstance) => boolean;

/** Answers how to give the lock back, or undefined when another process has it and was told. */
export async function lockInstance(
  dataFolder: string,
  platform: Platform,
  own: SecondInstance,
  onSecondInstance: HearSecondInstance,
): Promise<(() => void) | undefined> {
  const address = addressFor(dataFolder, platform);
  const deadline = performance.now() + PATIENCE_WITH_ENDING_MS;
  for (;;) {
    const server = await listen(address, onSecondInstance);
    if (server) return () => void server.close();
    const holder = await handOver(address, own);
    if (holder === "stays" || (holder === "ends" && performance.now() > deadline)) return undefined;
    if (holder === "ends") await pause();
    else if (platform !== "win32") await clearAbandoned(address);
  }
}

function addressFor(dataFolder: string, platform: Platform): string {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  const folder = realpathSync(dataFolder);
  if (platform !== "win32") closeToOthers(folder);
  const key = createHash("sha256").update(folder).digest("hex").slice(0, 24);
  if (platform === "win32") return `\\\\.\\pipe\\instance-${key}`;
  const inFolder = join(folder, "instance.sock");
  if (Buffer.byteLength(inFolder) <= LONGEST_SOCKET_PATH) return inFolder;
  const shared = join(tmpdir(), `instances-${process.getuid?.() ?? 0}`);
  mkdirSync(shared, { recursive: true, mode: 0o700 });
  // Others may write to the system's temporary folder; only a folder of our own can be trusted.
  if (lstatSync(shared).uid !== process.getuid?.()) throw new Error(`${shared} belongs to somebody else.`);
  chmodSync(shared, 0o700);
  return join(shared, `${key}.sock`);
}

/** What lies in it is the person's own. One that is everybody's, like the system's temporary folder, stays so. */
function closeToOthers(folder: string): void {
  const { mode, uid } = statSync(folder);
  const isShared = (mode & 0o1000) !== 0;
  if (uid === process.getuid?.() && !isShared) chmodSync(folder, 0o700);
}

function listen(address: string, hear: HearSecondInstance): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => receive(socket, hear));
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(undefined) : reject(error),
    );
    server.listen(address, () => {
      // The lock alone keeps no process alive.
      server.unref();
      resolve(server);
    });
  });
}

function receive(socket: Socket, hear: HearSecondInstance): void {
  let text = "";
  socket.setEncoding("utf8");
  socket.on("error", () => undefined);
  socket.on("data", (part: string) => {
    text += part;
    if (text.length > LONGEST_HANDOVER) return void socket.destroy();
    if (!text.endsWith("\n")) return;
    const second = readHandover(text);
    socket.end(second && !hear(second) ? ENDS : "taken\n");
  });
}

function readHandover(text: string): SecondInstance | undefined {
  try {
    const { argv, workingFolder } = JSON.parse(text) as Record<string, unknown>;
    const isCommandLine = Array.isArray(argv) && argv.every((argument) => typeof argument === "string");
    return isCommandLine && typeof workingFolder === "string" ? { argv, workingFolder } : undefined;
  } catch {
    return undefined;
  }
}

/** A holder that does not answer still holds. */
function handOver(address: string, own: SecondInstance): Promise<"stays" | "ends" | "gone"> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(`${JSON.stringify(own)}\n`));
    const finish = (holder: "stays" | "ends" | "gone") => {
      socket.destroy();
      resolve(holder);
    };
    socket.setTimeout(PATIENCE_MS, () => finish("stays"));
    socket.once("data", (answer) => finish(String(answer) === ENDS ? "ends" : "stays"));
    socket.once("error", ({ code }: NodeJS.ErrnoException) => {
      if (code === "ECONNREFUSED" || code === "ENOENT") finish("gone");
    });
    // Without an answer: it ended while we spoke.
    socket.once("close", () => finish("ends"));
  });
}

/**
 * Clears the place of a holder that ended without leaving it, as after a crash. Several starts may find
 * it at once, and none may clear away the socket of another that was quicker. So only who made the
 * folder beside it looks once more and clears; a new holder cannot come in between, for the old socket
 * is in its way.
 */
async function clearAbandoned(address: string): Promise<void> {
  const turn = `${address}.turn`;
  try {
    mkdirSync(turn);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    await pause();
    if (ageOf(turn) > PATIENCE_MS) rmSync(turn, { recursive: true, force: true });
    return;
  }
  try {
    // A holder that has just taken the place needs a moment before it answers.
    const isAbandoned = !(await isAlive(address)) && (await pause(), !(await isAlive(address)));
    if (isAbandoned) rmSync(address, { force: true });
  } finally {
    rmSync(turn, { recursive: true, force: true });
  }
}

function isAlive(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once("connect", () => (socket.destroy(), resolve(true)));
    socket.once("error", () => resolve(false));
  });
}

/** The clock may have been put back since. */
function ageOf(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? Math.abs(Date.now() - found.mtimeMs) : 0;
}

function pause(): Promise<void> {
  return new Promise((done) => setTimeout(done, 20));
}
