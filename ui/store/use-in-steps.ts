import { useEffect, useState } from "react";
import { doInSteps } from "./in-steps.ts";

/**
 * What the work of `begin` gives, and null until then: the window stays free meanwhile. Another `begin` starts anew, so
 * the caller keeps it with `useCallback`.
 */
export function useInSteps<Result>(begin: (() => Generator<void, Result>) | null): Result | null {
  const [done, setDone] = useState<{ begin: typeof begin; result: Result } | null>(null);
  useEffect(() => {
    if (!begin) return;
    let isWanted = true;
    const work = doInSteps(begin(), () => isWanted);
    void work.then((result) => isWanted && setDone({ begin, result: result! }));
    return () => void (isWanted = false);
  }, [begin]);
  return done?.begin === begin ? (done?.result ?? null) : null;
}
