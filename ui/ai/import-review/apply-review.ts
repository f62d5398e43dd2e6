/** Carries out a review's plan. One write that fails never stops the others. */
import { messageOf } from "../../../common/unknown-values.ts";
import type { CreateWrite, SkippedWrite, UpdateWrite, WritePlan } from "./write-plan.ts";

export interface WriteOperations {
  /** Answers, by key, why a write did not land; those that it does not name have landed. */
  bulkCreate(writes: readonly CreateWrite[]): Promise<ReadonlyMap<string, string>>;
  updateEntry(write: UpdateWrite): Promise<void>;
}

export type LandedOutcome = {
  key: string;
  status: "created" | "updated";
  entryId: string;
  entryType: string;
};
export type ApplyOutcome = LandedOutcome | { key: string; status: SkippedWrite["status"]; message?: string };

export const hasLanded = (outcome: ApplyOutcome): outcome is LandedOutcome => "entryId" in outcome;

export interface ApplyOptions {
  /** Read before each update. One that is not begun has no outcome. */
  signal?: AbortSignal;
  /** Is told how many entries were dealt with, of all that are to be written. */
  onProgress?: (done: number, total: number) => void;
}

/** All new entries land together, before any update. One outcome for each write, in the plan's order. */
export async function applyWritePlan(
  { writes }: WritePlan,
  operations: WriteOperations,
  { signal, onProgress }: ApplyOptions = {},
): Promise<ApplyOutcome[]> {
  const creates = writes.filter((write) => write.kind === "create");
  const total = writes.filter((write) => write.kind !== "skip").length;
  let done = creates.length;
  onProgress?.(0, total);
  const notCreated = await operations
    .bulkCreate(creates)
    .catch((error: unknown) => new Map(creates.map(({ key }) => [key, messageOf(error)])));

  const outcomes: ApplyOutcome[] = [];
  for (const write of writes) {
    if (write.kind === "skip") {
      const { kind: _skip, ...outcome } = write;
      outcomes.push(outcome);
      continue;
    }
    if (write.kind === "update") {
      if (signal?.aborted) continue;
      onProgress?.(done++, total);
    }
    const { key, type: entryType } = write;
    const problem =
      write.kind === "create"
        ? notCreated.get(key)
        : await operations.updateEntry(write).then(() => undefined, messageOf);
    if (problem !== undefined)
      outcomes.push({ key, status: "failed", message: problem || "It could not be saved." });
    else if (write.kind === "create")
      outcomes.push({ key, status: "created", entryId: write.base.id, entryType });
    else outcomes.push({ key, status: "updated", entryId: write.entryId, entryType });
  }
  return outcomes;
}
