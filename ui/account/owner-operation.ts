/** The page's one way to the owner service, for the console and for the studio. Nothing here grants anything. */
import { create } from "zustand";

import type { OwnerOperationResult } from "../../common/owner/answers.ts";
import { type OwnerFailure, ownerFailure } from "../../common/owner/failures.ts";
import type { OwnerOperationRequest } from "../../common/owner/operations.ts";
import { bridge } from "../bridge/devadidov.ts";

/**
 * One flag for the whole page. It goes up when an owner operation is refused with
 * `two-step-required`, and a later operation that succeeds does not lower it: that takes a call to
 * `clear`.
 */
interface TwoStepState {
  required: boolean;
  markRequired: () => void;
  clear: () => void;
}

export const useOwnerTwoStepStore = create<TwoStepState>()((set) => ({
  required: false,
  markRequired: () => set({ required: true }),
  clear: () => set({ required: false }),
}));

export function isTwoStepFailure({ code }: OwnerFailure): boolean {
  return code === "two-step-required";
}

/** Never rejects. */
export async function runOwnerOperation<Request extends OwnerOperationRequest>(
  request: Request,
): Promise<OwnerOperationResult<Request["op"]>> {
  try {
    const result = await bridge().ownerOperation(request);
    // The refusal is still returned after the flag is raised, so the caller must handle it like
    // other failures.
    if (!result.ok && isTwoStepFailure(result)) useOwnerTwoStepStore.getState().markRequired();
    return result as OwnerOperationResult<Request["op"]>;
  } catch {
    // A rejected bridge call becomes an ordinary failure here, so callers test `ok` and need no
    // catch.
    return ownerFailure("operation-failed");
  }
}
