/** Where a manuscript reaches the disk, and where a script from another program is read. */
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";

import {
  MANUSCRIPT_FORMATS,
  type FountainOpenAnswer,
  type ManuscriptFormat,
  type ManuscriptSaveOutcome,
} from "../../../common/documents/manuscripts.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { diskProblemOf } from "../../base/disk-problem.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { exportDestinationProblem } from "../../entries/export-destination.ts";

export const FOUNTAIN_MAX_BYTES = 5 * 1024 * 1024;
const LONGEST_NAME = 120;

export function safeManuscriptFileName(suggested: unknown, format: ManuscriptFormat): string {
  const name = (typeof suggested === "string" ? suggested : "")
    .split(/[/\\]/)
    .at(-1)!
    .replace(/\.[A-Za-z0-9]{1,8}$/, "")
    .replace(/[:*?"<>|\p{Cc}]+/gu, " ")
    .replace(/^[\s.]+/, "")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, LONGEST_NAME);
  return `${name || "Manuscript"}.${MANUSCRIPT_FORMATS[format].extension}`;
}

/** Never inside the open world, where the file would be loaded as an entry, or replace one. */
export async function saveManuscriptFile(
  worldRoot: string | null,
  target: string,
  data: string | Uint8Array,
): Promise<ManuscriptSaveOutcome> {
  const refusal = worldRoot === null ? null : await exportDestinationProblem(worldRoot, target, "file");
  if (refusal !== null) return { ok: false, reason: "destination-refused", message: refusal };
  try {
    // A full disk must not cost the person the earlier export of the same name.
    await writeFileAtomically(target, data);
    return { ok: true, path: target, bytes: Buffer.byteLength(data) };
  } catch (error) {
    return { ok: false, reason: "write-failed", message: `${diskProblemOf(error)}.` };
  }
}

export async function readFountainFile(path: string): Promise<FountainOpenAnswer> {
  try {
    if ((await stat(path)).size > FOUNTAIN_MAX_BYTES) return { ok: false, reason: "too-large" };
    const bytes = await readFile(path);
    if (bytes.includes(0)) return { ok: false, reason: "not-text" };
    return { ok: true, name: basename(path), text: bytes.toString("utf8") };
  } catch (error) {
    return { ok: false, reason: "read-failed", message: messageOf(error) };
  }
}
