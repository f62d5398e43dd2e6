// The one slot through which a landing tells the identity index what it wrote. It imports nothing: the index needs
// the landing's modules, and the landing must reach the index.

/** `relativePaths` are all of a landing's files in plan order, whatever became of them. */
export type LandingObserver = (
  root: string,
  relativePaths: string[],
  end: "landed" | "refused" | "interrupted",
) => void | Promise<void>;

let observer: LandingObserver | null = null;

/** There is one observer; a later one replaces it. */
export function setLandingObserver(next: LandingObserver | null): void {
  observer = next;
}

/** Runs inside the world's transaction. The observer's failures are its own. */
export async function tellLandingObserver(...landing: Parameters<LandingObserver>): Promise<void> {
  try {
    await observer?.(...landing);
  } catch {
    // The files are what they are: an observer's trouble must not turn a landed save into a failed one.
  }
}
