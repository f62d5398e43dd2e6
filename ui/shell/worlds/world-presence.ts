import { bridge } from "../../bridge/devadidov.ts";

/**
 * Whether a folder that held a world still does. Where a drive was connected, its folder can stay behind, empty, and
 * would open as a world in which nothing is written.
 */
export async function isWorldAt(path: string): Promise<boolean> {
  const found = await bridge().gameSystemInspectFolder(path);
  return found.state === "doverodiz" || (found.state === "new" && !found.empty);
}
