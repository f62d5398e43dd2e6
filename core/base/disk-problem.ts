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

/** Where a disk takes no new folder, the error says that the folder is missing. */
const refusalOf = ({ code, syscall }: NodeJS.ErrnoException): string | undefined =>
  code === "ENOENT" && syscall === "mkdir"
    ? "The disk takes no new folder: it may be full, read-only or not connected"
    : REFUSALS.get(code);

/** These say all that there is to know. With the others the code stays, for whoever the person asks. */
const PLAIN: ReadonlySet<unknown> = new Set(["ENOSPC", "EDQUOT"]);

/** What a failed write means to the person whose disk it is. */
export function diskProblemOf(error: unknown): string {
  const failure = (error ?? {}) as NodeJS.ErrnoException;
  const refusal = refusalOf(failure);
  if (refusal === undefined) return messageOf(error);
  return PLAIN.has(failure.code) ? refusal : `${refusal} (${failure.code})`;
}

/** The same for an error that nobody caught. It may come from a read, and then a lock looks like a missing permission. */
export function diskErrorInWords(error: unknown): unknown {
  const failure = (error ?? {}) as NodeJS.ErrnoException;
  const { code, syscall, path } = failure;
  if (syscall === undefined || refusalOf(failure) === undefined) return error;
  if (code !== "EACCES" && code !== "EPERM") return new Error(`${diskProblemOf(error)}.`, { cause: error });
  if (path === undefined) return error;
  const problem = `Another program holds ${basename(path)} at the moment, or Tavro has no permission for it`;
  return new Error(`${problem} (${code}).`, { cause: error });
}
