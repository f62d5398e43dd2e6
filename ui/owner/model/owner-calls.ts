/** How every store of the console asks the owner service. */
import { create, type StoreApi } from "zustand";

import type { OwnerOperationResult } from "../../../common/owner/answers.ts";
import { isRoleLost } from "../../../common/owner/failures.ts";
import type { OwnerOperationRequest } from "../../../common/owner/operations.ts";
import { runOwnerOperation, useOwnerTwoStepStore } from "../../account/owner-operation.ts";
import { resetWithAccount } from "../../community/model/session-reset.ts";

/** The service has just said that this account is no longer the owner. The shell then closes the console. */
export const useRoleLostStore = create(() => ({ roleLost: false }));

const resets: (() => void)[] = [];

export function resetOwnerStores(): void {
  useRoleLostStore.setState({ roleLost: false });
  for (const reset of resets) reset();
}

resetWithAccount(() => {
  resetOwnerStores();
  useOwnerTwoStepStore.getState().clear();
});

/** `survives` is what a reset leaves as it is. */
export function ownerCallsOf<State>(
  store: StoreApi<State>,
  survives: (state: State) => Partial<State> = () => ({}),
) {
  let timesReset = 0;

  function reset(): void {
    timesReset++;
    store.setState({ ...store.getInitialState(), ...survives(store.getState()) });
  }
  resets.push(reset);

  /** Null when the store was reset while the answer was on its way: it must change nothing then. */
  async function run<Request extends OwnerOperationRequest>(
    request: Request,
  ): Promise<OwnerOperationResult<Request["op"]> | null> {
    const asked = timesReset;
    const result = await runOwnerOperation(request);
    if (asked !== timesReset) return null;
    if (!result.ok && isRoleLost(result)) useRoleLostStore.setState({ roleLost: true });
    return result;
  }

  return { run, reset };
}
