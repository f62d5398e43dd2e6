/**
 * A trip through Node's threads costs several times what a small step of the file system does, so long runs of such
 * steps are made synchronously. These keep the core answering meanwhile.
 */
import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";

import { bytesWhileHeld, noteRead } from "./held-files.ts";

const LONGEST_TURN_MS = 8;
/** In bytes. A larger one could keep the core from its other work. */
export const LARGEST_SMALL_FILE = 256 * 1024;

let turnBegan = 0;

/** Await it between synchronous steps: every 8 ms it lets the core's other work run. */
export async function giveWay(): Promise<void> {
  if (performance.now() - turnBegan < LONGEST_TURN_MS) return;
  await nextTurn();
  turnBegan = performance.now();
}

/** The bytes of a small file; null for a larger one, which the caller reads in the background. */
export async function readIfSmall(path: string): Promise<Buffer | null> {
  await giveWay();
  try {
    return readNowIfSmall(path);
  } catch (error) {
    return bytesWhileHeld(path, error);
  }
}

function readNowIfSmall(path: string): Buffer | null {
  // Opening a named pipe would otherwise wait for its writer, and the whole core with it.
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const facts = fstatSync(file, { bigint: true });
    requirePlainFile(facts, path);
    if (facts.size > LARGEST_SMALL_FILE) return null;
    const bytes = readBytes(file, Number(facts.size));
    noteRead(path, facts, bytes);
    return bytes;
  } finally {
    closeSync(file);
  }
}

/** The error is the system's own for a folder: whoever expects that one handles a pipe and a device alike. */
export function requirePlainFile(facts: Pick<Stats, "isFile">, name: string): void {
  if (!facts.isFile())
    throw Object.assign(new Error(`EISDIR: ${name} is no ordinary file`), { code: "EISDIR" });
}

/** As Node's own reading of a whole file, which would ask for the size once more. */
function readBytes(file: number, size: number): Buffer {
  const bytes = Buffer.allocUnsafe(size);
  let end = 0;
  for (let count = 1; count > 0 && end < size; end += count) {
    count = readSync(file, bytes, end, size - end, null);
  }
  return bytes.subarray(0, end);
}
