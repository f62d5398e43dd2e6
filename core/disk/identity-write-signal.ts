// The one slot through which a writer of identity-bearing files tells the occupancy index that its
// picture of a world is out of date. It imports nothing, so that every writer and the index itself can
// use it without a dependency cycle.

export type IdentityWriteListener = (root: string, reason: string) => void;

let listener: IdentityWriteListener | null = null;

export function setIdentityWriteListener(next: IdentityWriteListener | null): void {
  listener = next;
}

/** Tells the listener that files were written outside the shared landing; `reason` names the writer. */
export function signalIdentityFilesWritten(root: string, reason: string): void {
  try {
    listener?.(root, reason);
  } catch {
    // The files are written: a listener's trouble must not turn that into a failed write.
  }
}
