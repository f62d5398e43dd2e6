// How the small YAML files in `_world/` that say who a world is are read and replaced.
// A file that cannot be read is never taken for a missing one: that could give the world a second identity.

import path from "node:path";

import { isNotFound } from "../base/file-presence.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { readPlainText } from "../base/plain-files.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { prepareFileInWorld } from "../disk/world-file-access.ts";

export const WORLD_DIRNAME = "_world";

export type WorldFileReading =
  | { state: "absent" }
  | { state: "read-error"; reason: string }
  | { state: "invalid"; reason: string }
  | { state: "parsed"; value: unknown };

export type WorldFileWrite = { ok: true } | { ok: false; message: string };

/** `label` names the file in the log, `shortLabel` in a reason that the user may see. */
export async function readWorldFile(
  file: string,
  { label, shortLabel }: { label: string; shortLabel: string },
): Promise<WorldFileReading> {
  let text: string;
  try {
    text = await readPlainText(file);
  } catch (error) {
    if (isNotFound(error)) return { state: "absent" };
    console.warn(`[devadidov] ${label} read failed (${file}):`, error);
    const { code, message } = error as NodeJS.ErrnoException;
    return { state: "read-error", reason: code || message || "unknown read error" };
  }
  if (text.trim() === "") return { state: "invalid", reason: `${shortLabel} file is empty` };
  try {
    return { state: "parsed", value: yamlCompat.load(text) };
  } catch (error) {
    console.warn(`[devadidov] ${label}: YAML parse failed (${file}):`, error);
    return { state: "invalid", reason: `YAML parse failed: ${(error as Error).message}` };
  }
}

/**
 * Replaces a file of `_world/` whole, flushed before it takes the place of the old one: a torn manifest
 * could never be repaired, and the world's identity would be gone.
 */
export async function writeWorldFileAtomically(
  root: string,
  target: string,
  body: unknown,
): Promise<WorldFileWrite> {
  try {
    await writeFileAtomically(
      await prepareFileInWorld(root, path.relative(root, target)),
      worldFileText(body),
    );
    return { ok: true };
  } catch (error) {
    console.warn(`[devadidov] world file write failed (${target}):`, error);
    return { ok: false, message: (error instanceof Error && error.message) || "unknown write error" };
  }
}

export function worldFileText(body: unknown): string {
  return yamlCompat.dump(body, { lineWidth: 100, noRefs: true });
}

export function isPositiveInteger(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value > 0;
}
