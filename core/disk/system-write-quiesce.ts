// Turning a world's history on must not race the system's own writers. Each of them holds a permit around
// its check and its write; the switch-on sets the quiesce and then waits for the permits to come back.
// Counting in memory and importing only paths keeps this below everything that writes.
//
// Lock order: a permit is taken outside the world lock, and drains run before the world lock is taken.

import path from "node:path";

export const SYSTEM_WRITE_DRAIN_TIMEOUT_MS = 10_000;

export type SystemWriteDrainResult = "drained" | "timeout";

interface WorldPermits {
  active: number;
  quiescing: boolean;
  drains: Set<() => void>;
}

const worlds = new Map<string, WorldPermits>();

function permitsOf(root: string): WorldPermits {
  const key = path.resolve(root);
  let permits = worlds.get(key);
  if (!permits) {
    permits = { active: 0, quiescing: false, drains: new Set() };
    worlds.set(key, permits);
  }
  return permits;
}

function forgetIfIdle(root: string): void {
  const key = path.resolve(root);
  const permits = worlds.get(key);
  if (permits && permits.active === 0 && !permits.quiescing && permits.drains.size === 0) worlds.delete(key);
}

/** Runs `fn` holding one permit. The permit exists before the first await, so no drain can miss it. */
export async function withSystemWriteSlot<T>(root: string, fn: () => T | Promise<T>): Promise<T> {
  const permits = permitsOf(root);
  permits.active += 1;
  try {
    return await fn();
  } finally {
    permits.active -= 1;
    if (permits.active === 0) {
      for (const wake of permits.drains) wake();
      permits.drains.clear();
    }
    forgetIfIdle(root);
  }
}

export function drainSystemWrites(
  root: string,
  timeoutMs: number = SYSTEM_WRITE_DRAIN_TIMEOUT_MS,
): Promise<SystemWriteDrainResult> {
  const permits = worlds.get(path.resolve(root));
  if (!permits || permits.active === 0) return Promise.resolve("drained");
  return new Promise((resolve) => {
    const wake = (): void => {
      clearTimeout(timer);
      resolve("drained");
    };
    const timer = setTimeout(() => {
      permits.drains.delete(wake);
      forgetIfIdle(root);
      resolve("timeout");
    }, timeoutMs);
    permits.drains.add(wake);
  });
}

export function beginSystemWriteQuiesce(root: string): void {
  permitsOf(root).quiescing = true;
}

export function endSystemWriteQuiesce(root: string): void {
  const permits = worlds.get(path.resolve(root));
  if (!permits) return;
  permits.quiescing = false;
  forgetIfIdle(root);
}

export function systemWritesQuiescing(root: string): boolean {
  return worlds.get(path.resolve(root))?.quiescing ?? false;
}
