// The core has one open world or none, and this module alone holds and changes it. Each change moves the
// epoch and tells every observer before it returns, so whoever sees the new world finds nothing left over
// from the old one. A lease ties the requests of one world load together: it is a ticket, not a lock.

import path from "node:path";

import type { LeasedRead, WorldLease } from "../../common/world.ts";

export type WorldChangeObserver = () => void;

let root: string | null = null;
let epoch = 0;
let observers: readonly WorldChangeObserver[] = [];

export function setActiveWorld(next: string | null): void {
  root = next;
  epoch += 1;
  for (const observer of observers) {
    try {
      observer();
    } catch (error) {
      console.error("[devadidov] world-change observer threw:", error);
    }
  }
}

/**
 * Observers run in order of registration, inside the change. One that needs the old world's transaction
 * must not wait for it: a world may be closed from within.
 */
export function onWorldChanged(observer: WorldChangeObserver): () => void {
  observers = [...observers, observer];
  let registered = true;
  return () => {
    if (!registered) return;
    registered = false;
    const index = observers.indexOf(observer);
    if (index >= 0) observers = observers.toSpliced(index, 1);
  };
}

export function activeWorldRoot(): string | null {
  return root;
}

export function requireActiveWorldRoot(): string {
  if (!root) throw new Error("no doverodiz folder is configured");
  return root;
}

/** Compare before and after an await to notice a switch; an old value says nothing about now. */
export function currentWorldEpoch(): number {
  return epoch;
}

/** For recovery before load alone, right after it has verified the open world: a lease grants a read. */
export function issueWorldLease(): WorldLease {
  return { root: path.resolve(requireActiveWorldRoot()), epoch };
}

export type LeaseResolution = { ok: true; root: string } | { ok: false; detail: string };

/** Leases come back from the UI, so nothing about their form is trusted. */
export function resolveLeasedWorld(lease: unknown): LeaseResolution {
  const presented = (typeof lease === "object" && lease !== null ? lease : {}) as Partial<
    Record<keyof WorldLease, unknown>
  >;
  const { root: leasedRoot, epoch: leasedEpoch } = presented;
  const isLease =
    typeof leasedRoot === "string" &&
    leasedRoot !== "" &&
    typeof leasedEpoch === "number" &&
    Number.isInteger(leasedEpoch) &&
    leasedEpoch >= 1;
  if (!isLease) return { ok: false, detail: "this read did not say which world it was for" };
  // The epoch also catches a switch to another world and back, which the roots alone would hide.
  if (leasedEpoch !== epoch) {
    return { ok: false, detail: "Tavro moved to a different world before this read could start" };
  }
  if (!root || path.resolve(leasedRoot) !== path.resolve(root)) {
    return { ok: false, detail: "this read was for a world Tavro is not looking at" };
  }
  return { ok: true, root };
}

/** Runs the read against the core's own root, never against the one the lease names. */
export async function readLeasedWorld<T>(
  lease: unknown,
  read: (root: string) => Promise<T>,
): Promise<LeasedRead<T>> {
  const world = resolveLeasedWorld(lease);
  if (!world.ok) return { ok: false, reason: "world-changed", detail: world.detail };
  return { ok: true, value: await read(world.root) };
}
