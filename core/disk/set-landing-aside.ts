/*
 * A person's way out of a world that an unfinished save keeps shut: the files stay exactly as they are, and whatever the
 * save had still to write is kept beside them under names that any editor opens.
 *
 *   1. Each prepared or moved-aside file gets its visible name, unless its bytes stand at its destination anyway.
 *   2. The record gets a name that no longer counts as one. It is not deleted: it tells what the save was about.
 *
 * Whenever this is interrupted, the record is still there, and the next try goes on with what is left.
 *
 * The caller holds the world's transaction and has tried to finish the save.
 */
import { dirname, relative, resolve, sep } from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import { removePatiently, renamePatiently } from "../base/patient-rename.ts";
import { CREATE_CLAIMED_CODE, publishExclusively } from "./landing.ts";
import { isOrdinaryFile, memberHashOf } from "./landing-recovery.ts";
import { readRecoveryIntent, type RecoveryMember, syncDirectory } from "./recovery-records.ts";
import { formerFilePathFor, rivalVersionPathFor, setAsidePathFor } from "./staged-temp-names.ts";
import { confinedFullPath } from "./world-file-access.ts";

/** Answers the files that were kept, relative to the world. */
export async function setLandingAside(root: string, recordPath: string): Promise<string[]> {
  // In a world that was moved the record names the same files, and its texts are worth as much.
  const reading = await readRecoveryIntent(root, recordPath, { evenIfMoved: true });
  const kept: string[] = [];
  for (const member of reading.ok ? reading.intent.members : []) {
    const destination = confinedFullPath(root, member.relativePath)!;
    const staged = confinedFullPath(root, member.tempRelativePath)!;
    const former = formerFilePathFor(staged);
    const live = await contentOf(member, destination);
    // The text that a save replaces is worth keeping only if another program wrote it meanwhile.
    for (const [left, known] of [
      [staged, [live]],
      [former, [live, member.expectedBefore]],
    ] as const) {
      if (!(await isOrdinaryFile(left))) continue;
      const content = await contentOf(member, left);
      if (content !== null && known.includes(content)) await removePatiently(left);
      else kept.push(await keepVisibly(left, destination));
    }
  }
  await renamePatiently(recordPath, setAsidePathFor(recordPath, new Date()));
  await syncDirectory(resolve(root));
  return kept.map((file) => relative(resolve(root), file).split(sep).join("/"));
}

/** Null when nothing can be read there. */
async function contentOf(member: RecoveryMember, path: string): Promise<ByteToken | null> {
  const file = await memberHashOf(member, path);
  return file.state === "present" ? file.hash : null;
}

/** Answers where it is now: under its old name still, if the disk takes no other. */
async function keepVisibly(left: string, destination: string): Promise<string> {
  for (let moment = Date.now(); ; moment++) {
    const visible = rivalVersionPathFor(destination, new Date(moment));
    try {
      await publishExclusively(left, visible);
      await syncDirectory(dirname(visible));
      return visible;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== CREATE_CLAIMED_CODE) return left;
    }
  }
}
