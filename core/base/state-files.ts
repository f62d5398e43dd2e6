/**
 * Safe writes of small state files: settings, outboxes, histories, marks.
 *
 * One write, step by step, and what the disk holds if the power fails there:
 *   1. The new content goes to a temporary file in the same folder.   The old file, whole.
 *   2. The temporary file is flushed to the disk.                     The old file, whole.
 *   3. It is renamed over the target, and the folder is flushed.      The old file or the new one, never a mixture.
 * Work on one file waits in one queue, so the last call is what stays.
 */
import { randomUUID } from "node:crypto";
import { link, open, rm } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { canReach, isNotFound } from "./file-presence.ts";
import { noteWritten } from "./held-files.ts";
import { renamePatiently } from "./patient-rename.ts";
import { readPlainFile, requireReadableAt } from "./plain-files.ts";

export interface StateFileWriteOptions {
  /** Access rights of the file; 0o600 for what only this user may read. */
  mode?: number;
  /** Names the temporary file where a fixed name is wanted. It must lie in the same folder. */
  temporary?: string;
}

/** A file whose queue the caller holds: nobody else writes to it through this module until the work has ended. */
export interface HeldStateFile {
  write(content: string | Uint8Array, options?: StateFileWriteOptions): Promise<void>;
  /** See `keepUnreadableAside`. */
  keepUnreadableAside(now?: Date): Promise<string | null>;
}

/** Replaces the file whole, after all earlier work on it. Its folder must exist. */
export function writeFileAtomically(
  path: string,
  content: string | Uint8Array,
  options?: StateFileWriteOptions,
): Promise<void> {
  return withStateFile(path, (file) => file.write(content, options));
}

/** Runs a read-modify-write of one file after all earlier work on it, whether that succeeded or not. */
export function withStateFile<Result>(
  path: string,
  work: (file: HeldStateFile) => Promise<Result>,
): Promise<Result> {
  const key = resolve(path);
  const held: HeldStateFile = {
    write: (content, options) => replaceFile(key, content, options),
    keepUnreadableAside: (now) => linkAside(key, now),
  };
  return queues.run(key, () => work(held));
}

export type StateFileReading<State> =
  | { state: "absent" }
  | { state: "read"; value: State }
  /** It is there, but is no UTF-8 text or not one that `parse` understands. */
  | { state: "unreadable" };

/** `parse` throws, or answers null, for a text that it does not understand. A disk that fails throws. */
export async function readStateFile<State>(
  path: string,
  parse: (text: string) => State | null,
): Promise<StateFileReading<State>> {
  let bytes: Buffer;
  try {
    bytes = await readPlainFile(path);
  } catch (error) {
    if (isNotFound(error)) return { state: "absent" };
    throw error;
  }
  try {
    const value = parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    return value === null ? { state: "unreadable" } : { state: "read", value };
  } catch {
    return { state: "unreadable" };
  }
}

export interface StateFileFormat<State> extends StateFileWriteOptions {
  parse: (text: string) => State | null;
  serialise: (state: State) => string;
  /** What a file holds that is not there. */
  empty: () => State;
}

/**
 * The one way to change a small file: in its queue, replaced whole, and one that is not understood kept aside first.
 * `change` answers the new state, or the very one it was given to leave the file alone. Its folder must exist.
 */
export function changeStateFile<State>(
  path: string,
  format: StateFileFormat<State>,
  change: (state: State) => State | Promise<State>,
): Promise<State> {
  return withStateFile(path, async (file) => {
    const reading = await readStateFile(path, format.parse);
    const before = reading.state === "read" ? reading.value : format.empty();
    const after = await change(before);
    if (after === before) return after;
    if (reading.state === "unreadable") await file.keepUnreadableAside();
    await file.write(format.serialise(after), format);
    return after;
  });
}

/**
 * Keeps a file that could not be read or understood as `<name>.unreadable-<UTC stamp>`. Call it before the first write
 * that would replace such a file: it may hold a person's work, damaged or written by a newer version. Answers the path
 * of the kept file, or null when there was nothing to keep. Throws when the file cannot be kept; do not write then.
 */
export function keepUnreadableAside(path: string, now?: Date): Promise<string | null> {
  return withStateFile(path, (file) => file.keepUnreadableAside(now));
}

const queues = createKeyedQueue();

async function replaceFile(
  path: string,
  content: string | Uint8Array,
  options: StateFileWriteOptions = {},
): Promise<void> {
  requireReadableAt(path, content);
  const temporary = options.temporary ?? `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "w", options.mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    noteWritten(temporary, { content });
    await renamePatiently(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
  await flushFolder(dirname(path));
}

/** Makes the rename itself last. Not every system can flush a folder; the file is whole without it. */
async function flushFolder(folder: string): Promise<void> {
  try {
    const handle = await open(folder, "r");
    await handle.sync().finally(() => handle.close());
  } catch {
    // Windows refuses to open a folder.
  }
}

async function linkAside(path: string, now = new Date()): Promise<string | null> {
  const stamp = now.toISOString().replaceAll(/[-:.]/g, "");
  for (let attempt = 1; ; attempt++) {
    const aside = `${path}.unreadable-${stamp}${attempt === 1 ? "" : `-${attempt}`}`;
    if (await canReach(aside)) continue;
    try {
      // A second name leaves the file in place until the new one replaces it, so at no moment is there none.
      await link(path, aside);
    } catch (error) {
      if (isNotFound(error)) return null;
      // Some disks know no second names.
      await renamePatiently(path, aside);
    }
    return aside;
  }
}
