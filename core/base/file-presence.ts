/**
 * Whether something stands at a path: what a failed step says about it, and three ways to ask. These differ in what an
 * answer means that the disk cannot give.
 */
import { access, lstat } from "node:fs/promises";

export function isNotFound(error: unknown): boolean {
  return error instanceof Error && (error as NodeJS.ErrnoException).code === "ENOENT";
}

/** As `isNotFound`, and also when a file stands in the place of a folder on the way: nothing can lie below it. */
export function isNothingThere(error: unknown): boolean {
  return isNotFound(error) || (error instanceof Error && (error as NodeJS.ErrnoException).code === "ENOTDIR");
}

/** Anything that stands there counts, a link to nothing included. Throws when the disk cannot tell. */
export async function isSomethingAt(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (isNothingThere(error)) return false;
    throw error;
  }
}

/** For whoever may only go on when the path is proven empty. */
export function mayBeSomethingAt(path: string): Promise<boolean> {
  return isSomethingAt(path).catch(() => true);
}

/** For whoever wants to use what is there. Links are followed; what cannot be reached is as good as gone. */
export function canReach(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
