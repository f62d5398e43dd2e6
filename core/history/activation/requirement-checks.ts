// What the checks before switching history on answer with.

import { stat } from "node:fs/promises";
import { join } from "node:path";

import type { RequirementCheck } from "../../../common/history/history.ts";
import { messageOf } from "../../../common/unknown-values.ts";

export const complete = (evidence: string): RequirementCheck => ({ state: "complete", evidence });
export const incomplete = (detail: string): RequirementCheck => ({ state: "incomplete", detail });

export function unknownUnless(
  failure: string,
  check: () => Promise<RequirementCheck>,
): Promise<RequirementCheck> {
  return check().catch((error: unknown) => ({
    state: "unknown",
    detail: `${failure} (${messageOf(error)})`,
  }));
}

/** A folder in its place, or a failure to look, is no marker. */
export function isFileAt(root: string, relativePath: string): Promise<boolean> {
  return stat(join(root, relativePath)).then(
    (status) => status.isFile(),
    () => false,
  );
}
