// Several readers may trigger the same one-time migration of a world at once. Together they run it once.

import path from "node:path";

const running = new Map<string, Promise<unknown>>();

/**
 * Joins a run of the same writer for the same world that has not settled yet, with its result or its failure;
 * `fn` is then not called. Otherwise starts one.
 */
export function singleFlightPerWorld<T>(writer: string, root: string, fn: () => Promise<T>): Promise<T> {
  const key = `${writer}\0${path.resolve(root)}`;
  const current = running.get(key);
  // One writer always answers one type.
  if (current) return current as Promise<T>;
  const run = fn().finally(() => running.delete(key));
  running.set(key, run);
  return run;
}
