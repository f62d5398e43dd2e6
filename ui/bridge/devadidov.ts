import type { Devadidov } from "../../common/bridge/devadidov.ts";

declare global {
  /** Published by the bridge script before any code of the page runs. */
  var devadidov: Devadidov | undefined;
}

/** The way to the core. For everything that only the application shows. */
export function bridge(): Devadidov {
  const found = bridgeIfPresent();
  if (!found) throw new Error("This needs the Tavro application.");
  return found;
}

/** For what the player companion shows too: in a plain browser there is no core. */
export function bridgeIfPresent(): Devadidov | undefined {
  return globalThis.devadidov;
}
