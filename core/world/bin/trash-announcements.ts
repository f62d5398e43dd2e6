/** Says that what the Bin shows has changed. It imports nothing of the Bin, so every road of a removal can use it. */
import type { TrashChangeScope } from "../../../common/bin.ts";

let listener: ((scope: TrashChangeScope) => void) | null = null;

/** There is one listener; a later one replaces it. */
export function setTrashChangedListener(next: typeof listener): void {
  listener = next;
}

/** To be called once a change has landed, never for a refusal. */
export function notifyTrashChanged(scope: TrashChangeScope): void {
  try {
    listener?.(scope);
  } catch {
    // The files are where they are: nobody who listens may turn that into a failed removal.
  }
}
