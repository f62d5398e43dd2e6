import type { CrossFamilyRefusal } from "../../../common/cross-family.ts";
import { unresolvedRecoveryState } from "../../disk/recovery-records.ts";

/**
 * Whether a save that did not succeed has changed files, and waits for the next opening of the world. Then nobody may say
 * that nothing was written: a save can also fail its very last proof, with every file in place.
 */
export async function isLeftUnfinished(root: string, { status }: CrossFamilyRefusal): Promise<boolean> {
  if (status === "interrupted-recoverable") return true;
  return status === "write-failed" && (await unresolvedRecoveryState(root)).state !== "none";
}

/** With exactly one full stop between them. */
export function followedBy(reason: string, sentence: string): string {
  return `${reason.replace(/\.+$/, "")}. ${sentence}`;
}
