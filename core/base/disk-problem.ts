import { basename } from "node:path";

import { messageOf } from "../../common/unknown-values.ts";

const REFUSALS: ReadonlyMap<unknown, string> = new Map([
  ["ENOSPC", "The disk is full"],
  ["EDQUOT", "Your share of the disk is used up"],
  ["EROFS", "The disk may only be read"],
  ["EACCES", "Tavro has no permission to write there"],
  ["EPERM", "Tavro has no permission to write there"],
  ["EBUSY", "Another program is using the file"],
  ["EIO", "The disk reported a fault"],
]);

/** These say all that there is to know. With the others the code stays, for whoever the person asks. */
const PLAIN: ReadonlySet<unknown> = new Set(["ENOSPC", "EDQUOT"]);

/** What a failed write means to the person whose disk it is. */
export function diskProblemOf(error: unknown): string {
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  const refusal = REFUSALS.get(code);
  if (refusal === undefined) return messageOf(error);
  return PLAIN.has(code) ? refusal : `${refusal} (${code})`;
}

/** The same for an error that nobody caught. It may come from a read, and then a lock looks like a missing permission. */
export function diskErrorInWords(error: unknown): unknown {
  const { code, syscall, path } = (error ?? {}) as NodeJS.ErrnoException;
  if (syscall === undefined || !REFUSALS.has(code)) return error;
  if (code !== "EACCES" && code !== "EPERM") return new Error(`${diskProblemOf(error)}.`, { cause: error });
  if (path === undefined) return error;
  const problem = `Another program holds ${basename(path)} at the moment, or Tavro has no permission for it`;
  return new Error(`${problem} (${code}).`, { cause: error });
}
