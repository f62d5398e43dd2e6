import { rm } from "node:fs/promises";

/** The browser's processes may still write for a moment after their parent is gone. */
export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
}
