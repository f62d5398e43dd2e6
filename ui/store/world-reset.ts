import { noteOtherWorld } from "../services/newest-question.ts";

/**
 * The stores that hold one world's data. They are emptied the moment another world is opened, so that nothing of the
 * one before is shown in the next or saved into it.
 */
const resets = new Set<() => void>();

/** Registers a store; it stays registered as long as the window lives. */
export function resetWithWorld(reset: () => void): void {
  resets.add(reset);
}

export function resetWorldStores(): void {
  noteOtherWorld();
  for (const reset of resets) reset();
}
