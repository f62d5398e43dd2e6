/** Three ways to ask whether something stands at a path. They differ in what an answer means that the disk cannot give. */
import { access, lstat } from "node:fs/promises";

import { isNothingThere } from "./state-files.ts";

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
