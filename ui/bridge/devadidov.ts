import type { Devadidov, WorldSaves } from "../../common/bridge/devadidov.ts";
import type { ForWorld } from "../../common/bridge/kinds.ts";

declare global {
  /** Published by the bridge script before any code of the page runs. */
  var devadidov: Devadidov | undefined;
}

/**
 * Without the saves: a world's git history gets a commit of each. `saveInWorld` in `ui/store/world-commits.ts` sees to
 * that, and for entries the store of the world.
 */
export type ScreenBridge = Omit<Devadidov, keyof WorldSaves>;

/** The way to the core. For everything that only the application shows. */
export function bridge(): ScreenBridge {
  const found = bridgeIfPresent();
  if (!found) throw new Error("This needs the Tavro application.");
  return found;
}

/** The saves, for those two alone. Each says which world it is for: by the time it is sent, another may be open. */
export function savingBridge(forWorld: string | null): WorldSaves {
  const core = bridge() as Devadidov;
  if (forWorld === null) return core;
  const world: ForWorld = { forWorld };
  return new Proxy({} as WorldSaves, {
    get: (_saves, name: keyof WorldSaves) => {
      const save = core[name] as (...sent: unknown[]) => unknown;
      return (...args: unknown[]) => save(...args, world);
    },
  });
}

/** For what the player companion shows too: in a plain browser there is no core. */
export function bridgeIfPresent(): ScreenBridge | undefined {
  return globalThis.devadidov;
}
