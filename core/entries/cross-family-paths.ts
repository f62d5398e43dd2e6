import { isAbsolute, relative, resolve } from "node:path";

/** The absolute path of a file that an intent names; null for whatever is no file below the world's root. */
export function confinedTarget(root: string, relativePath: unknown): string | null {
  if (typeof relativePath !== "string" || relativePath === "") return null;
  if (isAbsolute(relativePath) || relativePath.includes("\0")) return null;
  const base = resolve(root);
  const full = resolve(base, relativePath);
  const way = relative(base, full);
  return way === "" || way.startsWith("..") || isAbsolute(way) ? null : full;
}
