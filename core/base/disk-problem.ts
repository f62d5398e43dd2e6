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

/** What a failed write means to the person whose disk it is. The code stays, for whoever they ask. */
export function diskProblemOf(error: unknown): string {
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  const refusal = REFUSALS.get(code);
  return refusal === undefined ? messageOf(error) : `${refusal} (${code})`;
}
