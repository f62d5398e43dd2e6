// Which world is open, for whom. What was read or decided under one binding counts for nothing under another, so
// callers ask again after every wait.

import path from "node:path";

import { currentSignInEpoch } from "../../account/session-notices.ts";
import { activeWorldRoot, currentWorldEpoch } from "../../world/world-lease.ts";

export interface WorldBinding {
  root: string;
  /** Moves whenever a world is opened or closed, the same one again included. */
  epoch: number;
  /** Moves when somebody signs in or out. */
  identity: number;
}

/** Null while no world is open. */
export function currentWorldBinding(): WorldBinding | null {
  const root = activeWorldRoot();
  return root
    ? { root: path.resolve(root), epoch: currentWorldEpoch(), identity: currentSignInEpoch() }
    : null;
}

export function bindingsMatch(a: WorldBinding | null, b: WorldBinding | null): boolean {
  return a !== null && b !== null && a.root === b.root && a.epoch === b.epoch && a.identity === b.identity;
}

/** Whether that world has stayed open, whoever is signed in by now. */
export function isSameWorld(binding: WorldBinding): boolean {
  const now = currentWorldBinding();
  return now?.root === binding.root && now.epoch === binding.epoch;
}
